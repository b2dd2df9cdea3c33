#include "gui/progress_wheel_widget.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace gui {

using std::numbers::pi;

static constexpr double thickness = 4, softEdge = 1;

// Draws one streak of the wheel: a white line with round ends and soft edges.
static runtime::TexturePtr streakOf(double length) {
  constexpr int density = 2;  // pixels per unit
  const auto picture =
      std::make_shared<runtime::Picture>(static_cast<int>(std::ceil(density * (length + 2 * softEdge))),
                                         static_cast<int>(density * (thickness + 2 * softEdge)));
  constexpr double radius = thickness / 2;
  for (int y = 0; y < picture->height(); ++y) {
    for (int x = 0; x < picture->width(); ++x) {
      const double along = (x + 0.5) / density - softEdge, aside = (y + 0.5) / density - softEdge - radius;
      const double beyond = std::max({radius - along, along - (length - radius), 0.0});
      const double cover = std::clamp(radius + softEdge / 2 - std::hypot(beyond, aside), 0.0, 1.0);
      picture->pixels()[y * picture->width() + x] =
          static_cast<runtime::Picture::Pixel>(std::lround(255 * cover)) << 24 | 0xFFFFFF;
    }
  }
  return std::make_shared<runtime::Texture>(picture, density);
}

ProgressWheelWidget::ProgressWheelWidget(const runtime::Application& application, double radius,
                                         double inner_radius)
    : clock_(*application.clock),
      radius(radius),
      inner_radius(inner_radius),
      streaks_num(std::max(8, static_cast<int>(std::pow(2 * pi * inner_radius / 5, 0.4)))),
      speed(std::clamp(50 / radius, 1.5, 2.5)),
      streak_(streakOf(radius - inner_radius)) {
  touchable = false;
}

std::optional<runtime::Rectangle> ProgressWheelWidget::contentBounds(const runtime::Matrix& toSpace) const {
  return toSpace.boundsOf({-radius, -radius, 2 * radius, 2 * radius});
}

void ProgressWheelWidget::draw(runtime::Canvas& canvas) const {
  const double turned = speed * clock_.milliseconds() / 1000;
  for (int i = 0; i < streaks_num; ++i) {
    const double share = static_cast<double>(i) / streaks_num, angle = 2 * pi * share + turned;
    const double cos = std::cos(angle), sin = std::sin(angle);
    const runtime::Matrix outwards{cos, sin, -sin, cos, 0, 0};
    const runtime::Point corner = outwards * runtime::Point{inner_radius - softEdge, -streak_->height() / 2};
    canvas.draw(*streak_, {cos, sin, -sin, cos, corner.x, corner.y},
                runtime::Color(runtime::mix(0xCBD8FF, 0x000C30, std::fmod(share + turned, 1))));
  }
}

}  // namespace gui
