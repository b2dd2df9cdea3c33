#include "runtime/font_file.h"

#include <algorithm>
#include <stdexcept>

namespace runtime {

static constexpr int precision = 64;               // HarfBuzz returns integers, in fractions of a unit
static constexpr double narrowing = 0.95;          // makes the game's typeface narrower, but not other fonts
static constexpr double boldNarrowing = 0.88;      // as `narrowing`, for its bold weight, which is wider
static constexpr double largestShownScale = 0.92;  // see `Outline::drawnSizes`

// By how much a font is made narrower.
static double widthFactorOf(FT_Face face, bool isGameFont) {
  if (!isGameFont) return 1;
  const bool isBold = face->style_flags & FT_STYLE_FLAG_BOLD;
  return isBold ? boldNarrowing : narrowing;
}

FontFile::FontFile(std::shared_ptr<FT_LibraryRec_> freeType, const std::string& path, int index,
                   bool isGameFont)
    : freeType_(std::move(freeType)), path_(path), index_(index), isGameFont_(isGameFont) {
  FT_Face face = nullptr;
  const FT_Error error = FT_New_Face(freeType_.get(), path.c_str(), index, &face);
  if (error) throw std::runtime_error(path + ": not a font");
  face_.reset(face);

  hb_blob_t* const blob = hb_blob_create_from_file(path.c_str());
  const int indexInFile = index & 0xFFFF;  // the other bits select a variant of a variable font
  hb_face_t* const harfbuzzFace = hb_face_create(blob, static_cast<unsigned>(indexInFile));
  font_.reset(hb_font_create(harfbuzzFace));
  hb_face_destroy(harfbuzzFace);  // `font_` still uses both
  hb_blob_destroy(blob);

  const double widthFactor = widthFactorOf(face, isGameFont);
  constexpr int scale = unitsPerEm * precision;  // HarfBuzz counts in fractions of a unit
  hb_font_set_scale(font_.get(), static_cast<int>(scale * widthFactor), scale);
  constexpr FT_Fixed one = 0x10000;  // FreeType's number for the factor 1
  FT_Matrix matrix{.xx = static_cast<FT_Fixed>(widthFactor * one), .xy = 0, .yx = 0, .yy = one};
  FT_Set_Transform(face, &matrix, /*delta=*/nullptr);
}

// Returns the glyphs of these characters, from left to right.
FontFile::Buffer FontFile::arranged(std::u32string_view text, std::size_t start, std::size_t end,
                                    bool isRightToLeft) const {
  constexpr unsigned on = 1, off = 0;
  constexpr unsigned first = HB_FEATURE_GLOBAL_START, last = HB_FEATURE_GLOBAL_END;  // the whole text
  static const hb_feature_t features[] = {
      {HB_TAG('l', 'n', 'u', 'm'), on, first, last},    // digits as high as capitals
      {HB_TAG('t', 'n', 'u', 'm'), on, first, last},    // digits of equal width
      {HB_TAG('l', 'i', 'g', 'a'), off, first, last},   // no ligatures
      {HB_TAG('c', 'a', 'l', 't'), off, first, last}};  // no shapes that depend on the neighbours
  Buffer buffer(hb_buffer_create());
  hb_buffer_add_utf32(buffer.get(), reinterpret_cast<const std::uint32_t*>(text.data()),
                      static_cast<int>(text.size()), static_cast<unsigned>(start),
                      static_cast<int>(end - start));
  hb_buffer_set_direction(buffer.get(), isRightToLeft ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
  hb_buffer_guess_segment_properties(buffer.get());                       // recognises the script
  const std::size_t numFeatures = isGameFont_ ? std::size(features) : 0;  // the system's keep theirs
  hb_shape(font_.get(), buffer.get(), features, numFeatures);
  return buffer;
}

void FontFile::addRun(std::u32string_view text, std::size_t start, std::size_t end, int level,
                      Font::Line& line) {
  const bool isRightToLeft = level % 2 == 1;
  const Buffer buffer = arranged(text, start, end, isRightToLeft);
  const auto inUnits = [](hb_position_t length) { return length / double{precision}; };

  unsigned numGlyphs = 0;
  const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(buffer.get(), &numGlyphs);
  const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer.get(), &numGlyphs);
  const auto numClustersBefore = static_cast<std::ptrdiff_t>(line.clusters.size());
  for (unsigned i = 0; i < numGlyphs; ++i) {
    const bool beginsCluster = i == 0 || infos[i].cluster != infos[i - 1].cluster;
    if (beginsCluster) {
      line.clusters.push_back({.character = infos[i].cluster,
                               .advance = 0,
                               .level = level,
                               .firstGlyph = line.glyphs.size(),
                               .numGlyphs = 0});
    }
    Font::Cluster& cluster = line.clusters.back();

    const unsigned number = infos[i].codepoint;  // despite its name, the number of a glyph in the font
    const auto [entry, isNew] = outlines_.try_emplace(number, *this, number);  // keeps an existing one
    // Relative to the cluster's left end and the line's top. HarfBuzz measures y from the baseline upwards.
    const double x = cluster.advance + inUnits(positions[i].x_offset);
    const double y = heightAboveBaseline - inUnits(positions[i].y_offset);
    line.glyphs.push_back({.shape = &entry->second, .x = x, .y = y});
    cluster.advance += inUnits(positions[i].x_advance);
    ++cluster.numGlyphs;
  }
  // HarfBuzz returns them from left to right, but a line needs them in the order of the text.
  if (isRightToLeft) std::reverse(line.clusters.begin() + numClustersBefore, line.clusters.end());
}

Rectangle FontFile::Outline::bounds() const {
  hb_glyph_extents_t box{};
  hb_font_get_glyph_extents(font_.font_.get(), glyphNumber_, &box);
  // HarfBuzz's y axis points up: `y_bearing` is the height of the upper edge, and `height` is negative.
  return {.x = box.x_bearing / double{precision},
          .y = -box.y_bearing / double{precision},
          .width = box.width / double{precision},
          .height = -box.height / double{precision}};
}

const Font::Image& FontFile::Outline::image(double pixelsPerUnit) const {
  const double pixelsPerEm = pixelsPerUnit * unitsPerEm;
  // Chooses the smallest size that looks sharp when it is shown, otherwise the largest one.
  constexpr std::size_t largest = drawnSizes.size() - 1;
  std::size_t i = 0;
  while (i < largest && pixelsPerEm > largestShownScale * drawnSizes[i]) ++i;

  std::optional<Font::Image>& image = images_[i];
  if (!image) image = font_.draw(glyphNumber_, drawnSizes[i]);
  return *image;
}

// Draws a glyph with `size` pixels per em. Returns an empty image if it has no visible pixels.
Font::Image FontFile::draw(unsigned glyphNumber, int size) {
  FT_Set_Pixel_Sizes(face_.get(), /*width=*/0, static_cast<unsigned>(size));  // 0: the same as the height
  const FT_Error error =
      FT_Load_Glyph(face_.get(), glyphNumber, FT_LOAD_RENDER | FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP);
  if (error) return {};
  const FT_Bitmap& bitmap = face_->glyph->bitmap;
  const int width = static_cast<int>(bitmap.width);
  const int height = static_cast<int>(bitmap.rows);
  if (width == 0 || height == 0 || bitmap.pixel_mode != FT_PIXEL_MODE_GRAY) return {};

  // A transparent border keeps the edges smooth at positions between two pixels of the screen.
  constexpr int margin = 1;
  const int fullWidth = width + 2 * margin;
  const int fullHeight = height + 2 * margin;
  const auto picture = std::make_shared<Picture>(fullWidth, fullHeight, /*fill=*/0x00FFFFFF);
  // The picture is white. Its alpha says how much of each pixel the glyph covers.
  for (int y = 0; y < height; ++y) {
    const unsigned char* alphas = bitmap.buffer + y * bitmap.pitch;
    Picture::Pixel* pixels = picture->pixels() + (y + margin) * fullWidth + margin;
    for (int x = 0; x < width; ++x) pixels[x] |= Picture::Pixel{alphas[x]} << 24;
  }

  const double unitsPerPixel = static_cast<double>(unitsPerEm) / size;
  const double pixelsPerUnit = 1 / unitsPerPixel;
  // FreeType measures the glyph's top from the baseline upwards.
  return {.texture = std::make_shared<Texture>(picture, /*scale=*/pixelsPerUnit),
          .x = (face_->glyph->bitmap_left - margin) * unitsPerPixel,
          .y = -(face_->glyph->bitmap_top + margin) * unitsPerPixel};
}

}  // namespace runtime
