#include "gui/progress_wheel_widget.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace gui {

using std::numbers::pi;

ProgressWheelWidget::ProgressWheelWidget(const runtime::Application& application, double radius,
                                         double inner_radius)
    : clock_(*application.clock),
      radius(radius),
      inner_radius(inner_radius),
      streaks_num(std::max(8, static_cast<int>(std::pow(2 * pi * inner_radius / 5, 0.4)))),
      speed(std::clamp(50 / radius, 1.5, 2.5)) {
  touchable = false;
}

std::optional<runtime::Rectangle> ProgressWheelWidget::contentBounds(const runtime::Matrix& toSpace) const {
  return toSpace.boundsOf({-radius, -radius, 2 * radius, 2 * radius});
}

void ProgressWheelWidget::draw(runtime::Canvas& canvas) const {
  const double turned = speed * clock_.milliseconds() / 1000;
  streaks_.clear();
  for (int i = 0; i < streaks_num; ++i) {
    const double share = static_cast<double>(i) / streaks_num, angle = 2 * pi * share + turned;
    const runtime::Point direction{std::cos(angle), std::sin(angle)};
    const runtime::Rgb color = runtime::mix(0xCBD8FF, 0x000C30, std::fmod(share + turned, 1));
    streaks_.line(direction * inner_radius, direction * radius, 4, color);
  }
  streaks_.draw(canvas);
}

}  // namespace gui
