// A turning wheel that is shown while something loads.
#pragma once

#include "runtime/application.h"
#include "runtime/canvas.h"
#include "runtime/texture.h"

namespace gui {

// The widget's position is the centre of the wheel.
class ProgressWheelWidget : public runtime::DisplayObject {
 public:
  ProgressWheelWidget(const runtime::Application& application, double radius, double innerRadius);

  std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override;
  void draw(runtime::Canvas& canvas) const override;

 private:
  const runtime::Clock& clock_;
  const double radius_, innerRadius_;
  const int numStreaks_;
  const double speed_;  // radians a second
  const runtime::TexturePtr streak_;
};

}  // namespace gui
