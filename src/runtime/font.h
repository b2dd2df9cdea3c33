// What turns the characters of a text into pictures.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/texture.h"

namespace runtime {

// All lengths are in the font's own units, of which `size` make the size of its texts.
class Font {
 public:
  // One shape, at its place from the left end of its cluster and from the top of the line.
  struct Glyph {
    const void* shape;  // known to the font
    double x, y;
  };
  // Characters that stand together: mostly one, sometimes a letter with its accents.
  struct Cluster {
    std::size_t character;  // the first of them in the text
    double advance;
    int level;  // how deep it is embedded in text of the other direction; odd: from right to left
    std::size_t firstGlyph, numGlyphs;
  };
  struct Line {
    std::vector<Cluster> clusters;  // in the order of the text
    std::vector<Glyph> glyphs;
  };
  struct Image {
    TexturePtr texture;  // none: nothing is seen of it
    double x, y;         // of its corner, from the glyph's place
  };

  virtual ~Font() = default;
  double size() const { return size_; }
  double lineHeight() const { return lineHeight_; }

  virtual Line layOut(std::u32string_view text) const = 0;  // without line breaks
  virtual Rectangle bounds(const Glyph& glyph) const = 0;   // of what is drawn, from the glyph's place
  // Sharp where one unit takes so many pixels.
  virtual const Image& image(const Glyph& glyph, double pixels) const = 0;

 protected:
  double size_ = 1, lineHeight_ = 1;
};
using FontPtr = std::shared_ptr<const Font>;

}  // namespace runtime
