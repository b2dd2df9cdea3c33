/*
 * Converts between cairo's pixels, which are premultiplied by alpha, and the picture files. Each
 * writer takes a copy of the pixels from pixelsOf, checks or converts it for its format, and saves
 * it. readPicture goes the other way: it picks a decoder by the file's extension and returns a
 * cairo surface again.
 */
#include "formats.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <stdexcept>
#include <vector>

#include "files.h"
#include "gpu/texture_file.h"
#include "runtime/picture.h"
#include "runtime/pixels.h"

namespace {

constexpr int paintingQuality = 90;  // JPEG quality, from 0 to 100

// Returns the pixels as 0xAARRGGBB, premultiplied by alpha.
std::vector<std::uint32_t> pixelsOf(const Surface& picture) {
  cairo_surface_flush(picture.get());  // finishes drawing
  // The pixels are read as one run, so each row must take exactly four bytes per pixel, without
  // padding.
  const auto* pixels = reinterpret_cast<const std::uint32_t*>(cairo_image_surface_get_data(picture.get()));
  const std::size_t count = std::size_t(widthOf(picture)) * heightOf(picture);
  return {pixels, pixels + count};
}

// Undoes the multiplication of a pixel's colour by its alpha.
std::uint32_t unpremultiplied(std::uint32_t pixel) {
  const std::uint32_t alpha = pixel >> 24;
  // Avoids a division by zero; a fully transparent pixel has no colour to recover.
  if (alpha == 0) return 0;
  const auto dividedByAlpha = [alpha](std::uint32_t channel) {
    // For example, a channel of 64 at alpha 128 gives (16320 + 64) / 128 = 128. A premultiplied
    // channel never exceeds alpha, so the result stays within 255 and can't spill into the next
    // channel.
    return (channel * 255 + alpha / 2) / alpha;  // adding half of the divisor rounds the result
  };
  const std::uint32_t red = dividedByAlpha(pixel >> 16 & 255);
  const std::uint32_t green = dividedByAlpha(pixel >> 8 & 255);
  const std::uint32_t blue = dividedByAlpha(pixel & 255);
  return alpha << 24 | red << 16 | green << 8 | blue;
}

// Creates a picture from pixels in another format, which `convert` changes into premultiplied 0xAARRGGBB.
template <class Convert>
Surface surfaceOf(int width, int height, const std::uint32_t* pixels, Convert convert) {
  Surface surface = newSurface(width, height);
  auto* output = reinterpret_cast<std::uint32_t*>(cairo_image_surface_get_data(surface.get()));
  const std::size_t count = std::size_t(width) * height;
  std::transform(pixels, pixels + count, output, convert);
  cairo_surface_mark_dirty(surface.get());  // informs cairo about the new pixels
  return surface;
}

}  // namespace

void writePicture(const Surface& picture, const std::filesystem::path& file) {
  const std::vector<std::uint32_t> pixels = pixelsOf(picture);
  const auto isTransparent = [](std::uint32_t pixel) { return pixel == 0; };
  // Comparing with 0 is enough, because premultiplied colours are 0 wherever alpha is.
  const bool isEmpty = std::ranges::all_of(pixels, isTransparent);
  if (isEmpty) throw std::runtime_error(file.stem().string() + ": the picture is empty");

  runtime::Picture output(widthOf(picture), heightOf(picture));
  std::ranges::transform(pixels, output.pixels(), unpremultiplied);
  output.save(file);
}

void writePainting(const Surface& picture, const std::filesystem::path& file) {
  const std::vector<std::uint32_t> pixels = pixelsOf(picture);
  const auto isTransparent = [](std::uint32_t pixel) {
    const std::uint32_t alpha = pixel >> 24;
    // At alpha 255, premultiplied and plain colours are equal, so the pixels can be copied below
    // without unpremultiplied.
    return alpha != 255;
  };
  if (std::ranges::any_of(pixels, isTransparent))
    throw std::runtime_error(file.stem().string() +
                             ": has transparent pixels, which 'opaque' in the manifest doesn't allow");

  runtime::Picture output(widthOf(picture), heightOf(picture));
  std::ranges::copy(pixels, output.pixels());
  writeText(output.encodeJpeg(paintingQuality), file);
}

void writeTexture(const Surface& picture, const std::filesystem::path& file) {
  std::vector<std::uint32_t> pixels = pixelsOf(picture);
  // Textures stay premultiplied, unlike PNG files; readPicture applies the same swap to get
  // cairo's order back.
  std::ranges::transform(pixels, pixels.begin(), runtime::swapRedAndBlue);
  const std::string texture = gpu::packTexture(pixels, widthOf(picture), heightOf(picture));
  writeText(texture, file);
}

Surface readPicture(const std::filesystem::path& file) {
  // cairo premultiplies the colours while it reads a PNG, so no conversion follows.
  if (file.extension() == ".png") return Surface(cairo_image_surface_create_from_png(file.c_str()));

  if (file.extension() == ".texture") {
    const std::string texture = readText(file);
    const gpu::TextureHeader header(texture);
    const std::string bytes = gpu::unpackTexture(texture);
    // This points into `bytes`, which has to live until surfaceOf has copied the pixels.
    const auto* pixels = reinterpret_cast<const std::uint32_t*>(bytes.data());
    return surfaceOf(header.width, header.height, pixels, runtime::swapRedAndBlue);
  }

  // Every other extension ends up here.
  const std::shared_ptr<const runtime::Picture> painting = runtime::Picture::load(file);  // a JPEG
  const std::uint32_t* pixels = painting->pixels();
  return surfaceOf(painting->width(), painting->height(), pixels, /*convert=*/std::identity());
}
