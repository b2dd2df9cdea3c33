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

// HarfBuzz arranges the glyphs, FreeType draws them. Lengths are in units of the typeface, 1000 of which are
// the font's size.
class FontFile {
 public:
  static constexpr int unitsPerEm = 1000;
  // All lines have the same height, whatever fonts they contain.
  static constexpr double heightAboveBaseline = 937.5, heightBelowBaseline = 265.5;

  // `index` is the number of the font in its file. Throws std::runtime_error naming the file.
  FontFile(std::shared_ptr<FT_LibraryRec_> freeType, const std::string& path, int index, bool isGameFont);
  FontFile(const FontFile&) = delete;

  const std::string& path() const { return path_; }
  int index() const { return index_; }
  bool has(char32_t code) const { return FT_Get_Char_Index(face_.get(), code) != 0; }

  // Adds the characters from `start` up to `end` to the line. They must have the same script and direction.
  // `level` is their embedding level in bidirectional text.
  void addRun(std::u32string_view text, std::size_t start, std::size_t end, int level, Font::Line& line);

 private:
  // A shape of the font. It is drawn when it is first needed in a size.
  class Outline : public Font::Shape {
   public:
    Outline(FontFile& font, unsigned glyphNumber) : font_(font), glyphNumber_(glyphNumber) {}
    Rectangle bounds() const override;
    const Font::Image& image(double pixelsPerUnit) const override;

   private:
    // Pixels per em at which glyphs are drawn. They are shown at 0.65 to 0.92 times that size, which keeps
    // them sharp even at positions between two pixels of the screen.
    static constexpr std::array drawnSizes{23, 32, 45, 64, 91, 128, 181, 256};

    FontFile& font_;
    const unsigned glyphNumber_;
    mutable std::array<std::optional<Font::Image>, drawnSizes.size()> images_;  // a cache, by `drawnSizes`
  };
  struct Delete {
    void operator()(FT_Face face) const { FT_Done_Face(face); }
    void operator()(hb_font_t* font) const { hb_font_destroy(font); }
    void operator()(hb_buffer_t* buffer) const { hb_buffer_destroy(buffer); }
  };
  using Buffer = std::unique_ptr<hb_buffer_t, Delete>;

  Buffer arranged(std::u32string_view text, std::size_t start, std::size_t end, bool isRightToLeft) const;
  Font::Image draw(unsigned glyphNumber, int size);

  const std::shared_ptr<FT_LibraryRec_> freeType_;
  const std::string path_;
  const int index_;
  const bool isGameFont_;  // true for the game's typeface, false for the system's fonts
  std::unique_ptr<FT_FaceRec_, Delete> face_;
  std::unique_ptr<hb_font_t, Delete> font_;
  std::unordered_map<unsigned, Outline> outlines_;  // by the number of the glyph
};

}  // namespace runtime
