#include "formats.h"

#include <algorithm>
#include <cstdint>
#include <stdexcept>
#include <utility>
#include <vector>

#include "files.h"
#include "gpu/managed_texture.h"
#include "runtime/picture.h"

namespace {

constexpr int paintingQuality = 90;  // of 100

// Premultiplied, 0xAARRGGBB
std::vector<std::uint32_t> pixelsOf(const Surface& picture) {
  cairo_surface_flush(picture.get());
  const auto* first = reinterpret_cast<const std::uint32_t*>(cairo_image_surface_get_data(picture.get()));
  return {first, first + std::size_t(cairo_image_surface_get_width(picture.get())) *
                             cairo_image_surface_get_height(picture.get())};
}

}  // namespace

void writePainting(const Surface& picture, const std::filesystem::path& file) {
  const std::vector<std::uint32_t> pixels = pixelsOf(picture);
  if (std::ranges::any_of(pixels, [](std::uint32_t pixel) { return pixel >> 24 != 255; }))
    throw std::runtime_error(file.stem().string() + ": is clear in places, so it can't be a painting");
  runtime::Picture painting(cairo_image_surface_get_width(picture.get()),
                            cairo_image_surface_get_height(picture.get()));
  std::ranges::copy(pixels, painting.pixels());
  writeText(painting.encodeJpeg(paintingQuality), file);
}

Surface readPicture(const std::filesystem::path& file) {
  if (file.extension() == ".png") return Surface(cairo_image_surface_create_from_png(file.c_str()));
  const runtime::PicturePtr painting = runtime::Picture::load(file);
  Surface picture = newSurface(painting->width(), painting->height());
  std::copy_n(std::as_const(*painting).pixels(), painting->width() * painting->height(),
              reinterpret_cast<std::uint32_t*>(cairo_image_surface_get_data(picture.get())));
  cairo_surface_mark_dirty(picture.get());
  return picture;
}

void writeTexture(const Surface& picture, const std::filesystem::path& file) {
  std::vector<std::uint32_t> pixels = pixelsOf(picture);
  for (std::uint32_t& pixel : pixels)  // red first
    pixel = (pixel & 0xFF00FF00) | (pixel >> 16 & 255) | (pixel & 255) << 16;
  writeText(gpu::packTexture(pixels, cairo_image_surface_get_width(picture.get()),
                             cairo_image_surface_get_height(picture.get())),
            file);
}
