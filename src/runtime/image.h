// A texture in the display tree.
#pragma once

#include "runtime/display_object.h"
#include "runtime/texture.h"

namespace runtime {

class Image : public DisplayObject {
 public:
  explicit Image(TexturePtr texture = nullptr) : texture(std::move(texture)) {}

  TexturePtr texture;  // null: nothing is shown, and the size is 0
  Rgb tint = 0xFFFFFF;
  bool smoothing = true;
  bool hitByPixels = false;  // true: the pointer only hits visible pixels, not transparent ones

  Image& center();  // moves the pivot to the texture's middle
  // Whether the texture has a pixel that isn't fully transparent at this point. There must be a texture.
  bool isVisibleAt(Point point) const;

  std::optional<Rectangle> contentBounds(const Matrix& toSpace) const override;
  bool covers(Point point) const override;
  void draw(Canvas& canvas) const override;
};

}  // namespace runtime
