// A font file: arranges and draws its glyphs.
#pragma once

#include <ft2build.h>
#include <hb.h>

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "runtime/font.h"
#include FT_FREETYPE_H

namespace runtime {

// Lengths are in units of the typeface, 1000 of which are the font's size.
class FontFile {
 public:
  static constexpr int unitsPerEm = 1000;
  static constexpr double heightAboveBaseline = 937.5;  // of a line

  // `index` is the number of the font in its file. Throws std::runtime_error naming the file.
  FontFile(std::shared_ptr<FT_LibraryRec_> freeType, const std::string& path, int index, bool isGameFont);
  ~FontFile();
  FontFile(const FontFile&) = delete;

  const std::string& path() const { return path_; }
  int index() const { return index_; }
  bool has(char32_t code) const { return FT_Get_Char_Index(face_, code) != 0; }

  // Adds the characters from `start` up to `end` to the line. They must have the same script and direction.
  // `level` is their embedding level in bidirectional text.
  void addRun(std::u32string_view text, std::size_t start, std::size_t end, int level,
              Font::Line& line) const;

  static Rectangle bounds(const Font::Glyph& glyph);  // see Font::bounds
  // Returns a picture of the glyph, which is drawn when it is first needed in this size.
  static const Font::Image& image(const Font::Glyph& glyph, double pixelsPerUnit);

 private:
  // Pixels per em at which glyphs are drawn. They are shown at 0.65 to 0.92 times that size, which keeps them
  // sharp even at positions between two pixels of the screen.
  static constexpr std::array drawnSizes{23, 32, 45, 64, 91, 128, 181, 256};
  struct Shape {  // of a glyph
    const FontFile& font;
    const unsigned number;                                                     // of the glyph in the font
    mutable std::array<std::optional<Font::Image>, drawnSizes.size()> images;  // by index in `drawnSizes`
  };

  void arrange(std::u32string_view text, std::size_t start, std::size_t end, bool isRightToLeft) const;
  Font::Image draw(unsigned glyphNumber, int size) const;

  const std::shared_ptr<FT_LibraryRec_> freeType_;
  const std::string path_;
  const int index_;
  const bool isGameFont_;  // true for the game's typeface, false for the system's fonts
  FT_Face face_ = nullptr;
  hb_font_t* font_ = nullptr;
  hb_buffer_t* buffer_ = nullptr;                       // the result of `arrange`
  mutable std::unordered_map<unsigned, Shape> shapes_;  // by the number of the glyph
};

}  // namespace runtime
