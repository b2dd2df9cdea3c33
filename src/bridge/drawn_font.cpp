/*
 * Turns a drawn text into a bitmap font by rendering it once and recording where each character
 * landed. The version for a list of characters only lays them out in a text field and passes that
 * on.
 */
#include "bridge/drawn_font.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "runtime/bitmap_font.h"
#include "runtime/text.h"

namespace bridge {

runtime::FontPtr fontFromText(runtime::Application& application, const runtime::TextField& text) {
  const runtime::Point size = text.textSize();
  // Rounding up keeps a fractional last pixel, and a size of 0 still gives a picture of one pixel.
  const int width = std::max(1, static_cast<int>(std::ceil(size.x)));
  const int height = std::max(1, static_cast<int>(std::ceil(size.y)));
  const runtime::PicturePtr picture = application.draw(text, width, height);

  std::map<char32_t, runtime::Rectangle> boxes;  // where each character is in the picture
  std::size_t index = 0;
  for (const char32_t code : runtime::decode(text.text())) {
    const runtime::Rectangle box = text.characterBox(index);
    // A repeated character keeps its last box, and one with an empty box gets none.
    if (!box.empty()) boxes[code] = box;
    ++index;
  }
  const double lineHeight = size.y / text.numLines();
  return std::make_shared<runtime::BitmapFont>(picture, boxes, text.style().size, lineHeight);
}

runtime::FontPtr fontFromCharacters(runtime::Application& application, const runtime::FontPtr& font,
                                    const std::string& characters, double size) {
  const runtime::TextField text(font, characters, {.size = size});
  return fontFromText(application, text);
}

}  // namespace bridge
