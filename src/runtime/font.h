// Fonts turn the characters of a text into pictures.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/texture.h"

namespace runtime {

// All lengths are in the font's own units. In a text of size 20, `size()` units are 20 pixels.
class Font {
 public:
  struct Image {
    TexturePtr texture;  // null if the glyph is invisible, like a blank
    double x, y;         // position of the texture's top left corner, relative to the glyph
  };
  // What a glyph looks like. Belongs to the font.
  class Shape {
   public:
    virtual ~Shape() = default;
    virtual Rectangle bounds() const = 0;  // relative to the glyph's position
    // Returns a picture that is sharp if one unit of the font is drawn with this many pixels.
    virtual const Image& image(double pixelsPerUnit) const = 0;
  };
  // A shape in its place, relative to the left end of its cluster and the top of the line
  struct Glyph {
    const Shape* shape;
    double x, y;
  };
  // Characters that are drawn as a unit: mostly one, sometimes a letter with its accents.
  struct Cluster {
    std::size_t character;  // index of the cluster's first character in the text
    double advance;
    int level;  // embedding level of bidirectional text; odd: from right to left
    std::size_t firstGlyph, numGlyphs;
  };
  struct Line {
    std::vector<Cluster> clusters;  // in the order of the text
    std::vector<Glyph> glyphs;
  };

  virtual ~Font() = default;
  double size() const { return size_; }
  double lineHeight() const { return lineHeight_; }

  // Arranges the glyphs of a text without line breaks.
  virtual Line layOut(std::u32string_view text) const = 0;

 protected:
  double size_ = 1, lineHeight_ = 1;
};
using FontPtr = std::shared_ptr<const Font>;

}  // namespace runtime
