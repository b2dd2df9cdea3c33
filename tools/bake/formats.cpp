#include "formats.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <stdexcept>
#include <utility>
#include <vector>

#include "files.h"
#include "gpu/managed_texture.h"
#include "runtime/picture.h"

namespace {

constexpr int paintingQuality = 90;  // JPEG quality, from 0 to 100

// Returns the pixels as 0xAARRGGBB, premultiplied by alpha.
std::vector<std::uint32_t> pixelsOf(const Surface& picture) {
  cairo_surface_flush(picture.get());
  const auto* first = reinterpret_cast<const std::uint32_t*>(cairo_image_surface_get_data(picture.get()));
  return {first, first + std::size_t(cairo_image_surface_get_width(picture.get())) *
                             cairo_image_surface_get_height(picture.get())};
}

// Returns a pixel's colour as it was before it was premultiplied by alpha.
std::uint32_t withoutAlpha(std::uint32_t pixel) {
  const std::uint32_t alpha = pixel >> 24;
  if (alpha == 0) return 0;
  const auto channel = [&](int shift) { return ((pixel >> shift & 255) * 255 + alpha / 2) / alpha << shift; };
  return alpha << 24 | channel(16) | channel(8) | channel(0);
}

std::uint32_t redAndBlueSwapped(std::uint32_t pixel) {
  return (pixel & 0xFF00FF00) | (pixel >> 16 & 255) | (pixel & 255) << 16;
}

}  // namespace

void writePicture(const Surface& picture, const std::filesystem::path& file) {
  const std::vector<std::uint32_t> pixels = pixelsOf(picture);
  if (std::ranges::all_of(pixels, [](std::uint32_t pixel) { return pixel == 0; }))
    throw std::runtime_error(file.stem().string() + ": the picture is empty");
  runtime::Picture plain(cairo_image_surface_get_width(picture.get()),
                         cairo_image_surface_get_height(picture.get()));
  std::ranges::transform(pixels, plain.pixels(), withoutAlpha);
  plain.save(file);
}

void writePainting(const Surface& picture, const std::filesystem::path& file) {
  const std::vector<std::uint32_t> pixels = pixelsOf(picture);
  if (std::ranges::any_of(pixels, [](std::uint32_t pixel) { return pixel >> 24 != 255; }))
    throw std::runtime_error(file.stem().string() +
                             ": has transparent pixels, which 'opaque' in the manifest doesn't allow");
  runtime::Picture painting(cairo_image_surface_get_width(picture.get()),
                            cairo_image_surface_get_height(picture.get()));
  std::ranges::copy(pixels, painting.pixels());
  writeText(painting.encodeJpeg(paintingQuality), file);
}

void writeTexture(const Surface& picture, const std::filesystem::path& file) {
  std::vector<std::uint32_t> pixels = pixelsOf(picture);
  std::ranges::transform(pixels, pixels.begin(), redAndBlueSwapped);
  writeText(gpu::packTexture(pixels, cairo_image_surface_get_width(picture.get()),
                             cairo_image_surface_get_height(picture.get())),
            file);
}

Surface readPicture(const std::filesystem::path& file) {
  if (file.extension() == ".png") return Surface(cairo_image_surface_create_from_png(file.c_str()));
  const auto fill = [](int width, int height, const std::uint32_t* from, auto change) {
    Surface picture = newSurface(width, height);
    std::transform(from, from + std::size_t(width) * height,
                   reinterpret_cast<std::uint32_t*>(cairo_image_surface_get_data(picture.get())), change);
    cairo_surface_mark_dirty(picture.get());
    return picture;
  };
  if (file.extension() == ".texture") {
    const std::string container = readText(file);
    const gpu::TextureHeader header(container);
    const std::string pixels = gpu::unpackTexture(container);
    return fill(header.width, header.height, reinterpret_cast<const std::uint32_t*>(pixels.data()),
                redAndBlueSwapped);
  }
  const runtime::PicturePtr painting = runtime::Picture::load(file);
  return fill(painting->width(), painting->height(), std::as_const(*painting).pixels(), std::identity());
}
