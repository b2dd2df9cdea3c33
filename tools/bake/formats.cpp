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
  const auto* pixels = reinterpret_cast<const std::uint32_t*>(cairo_image_surface_get_data(picture.get()));
  const std::size_t count = std::size_t(cairo_image_surface_get_width(picture.get())) *
                            cairo_image_surface_get_height(picture.get());
  return {pixels, pixels + count};
}

// Undoes the multiplication of a pixel's colour by its alpha.
std::uint32_t unpremultiplied(std::uint32_t pixel) {
  const std::uint32_t alpha = pixel >> 24;
  if (alpha == 0) return 0;
  const auto divided = [&](std::uint32_t channel) { return (channel * 255 + alpha / 2) / alpha; };  // rounded
  return alpha << 24 | divided(pixel >> 16 & 255) << 16 | divided(pixel >> 8 & 255) << 8 |
         divided(pixel & 255);
}

std::uint32_t redAndBlueSwapped(std::uint32_t pixel) {
  return (pixel & 0xFF00FF00) | (pixel >> 16 & 255) | (pixel & 255) << 16;
}

// Creates a picture from pixels in another format, which `convert` changes into premultiplied 0xAARRGGBB.
template <class Convert>
Surface surfaceOf(int width, int height, const std::uint32_t* pixels, Convert convert) {
  Surface surface = newSurface(width, height);
  auto* output = reinterpret_cast<std::uint32_t*>(cairo_image_surface_get_data(surface.get()));
  std::transform(pixels, pixels + std::size_t(width) * height, output, convert);
  cairo_surface_mark_dirty(surface.get());
  return surface;
}

}  // namespace

void writePicture(const Surface& picture, const std::filesystem::path& file) {
  const std::vector<std::uint32_t> pixels = pixelsOf(picture);
  if (std::ranges::all_of(pixels, [](std::uint32_t pixel) { return pixel == 0; }))
    throw std::runtime_error(file.stem().string() + ": the picture is empty");
  runtime::Picture plain(cairo_image_surface_get_width(picture.get()),
                         cairo_image_surface_get_height(picture.get()));
  std::ranges::transform(pixels, plain.pixels(), unpremultiplied);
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
  if (file.extension() == ".texture") {
    const std::string container = readText(file);
    const gpu::TextureHeader header(container);
    const std::string pixels = gpu::unpackTexture(container);
    return surfaceOf(header.width, header.height, reinterpret_cast<const std::uint32_t*>(pixels.data()),
                     redAndBlueSwapped);
  }
  const runtime::PicturePtr painting = runtime::Picture::load(file);
  return surfaceOf(painting->width(), painting->height(), std::as_const(*painting).pixels(), std::identity());
}
