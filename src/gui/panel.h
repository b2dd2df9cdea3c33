// A frame or a background of any size, made from one picture (nine-slice scaling).
#pragma once

#include <array>

#include "runtime/display_object.h"
#include "runtime/texture.h"

namespace gui {

// The picture's corners keep their size, while its edges and its middle stretch. If `border.y` is 0, the
// picture is scaled to the panel's height first, so that only its middle stretches.
class Panel : public runtime::DisplayObject {
 public:
  Panel(const runtime::TexturePtr& picture, runtime::Point border, runtime::Point size);

  void resize(runtime::Point size) { size_ = size; }
  runtime::Point size() const { return size_; }
  runtime::Point border() const;  // the drawn border, which is smaller if the panel has no room for it

  std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override;
  void draw(runtime::Canvas& canvas) const override;

 private:
  std::array<runtime::TexturePtr, 9> pieces_;  // the parts of the picture, row by row; null if empty
  runtime::Point pictureSize_, border_, size_;
};

}  // namespace gui
