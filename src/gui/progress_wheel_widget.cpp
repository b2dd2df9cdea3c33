#include "gui/progress_wheel_widget.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace gui {

using std::numbers::pi;

static constexpr double thickness = 4, softEdge = 1;  // widths, in units

// Returns the opacity of a streak at a point: 1 inside, falling to 0 at its soft edge. The streak begins at
// the origin and extends to the right; its ends are round.
static double opacityOfStreak(double length, double x, double y) {
  // The streak's middle line runs from x = `radius` to x = `length - radius`. All points within `radius` of
  // it are inside.
  constexpr double radius = thickness / 2;
  const double beyondLeftEnd = radius - x;
  const double beyondRightEnd = x - (length - radius);
  const double beyondEnds = std::max({beyondLeftEnd, beyondRightEnd, 0.0});
  const double distance = std::hypot(beyondEnds, y);  // from the middle line
  return std::clamp((radius + softEdge / 2 - distance) / softEdge, 0.0, 1.0);
}

// Draws one streak of the wheel in white.
static runtime::TexturePtr drawStreak(double length) {
  constexpr int density = 2;  // pixels per unit
  const int width = static_cast<int>(std::ceil(density * (length + 2 * softEdge)));
  const int height = static_cast<int>(density * (thickness + 2 * softEdge));
  const auto picture = std::make_shared<runtime::Picture>(width, height);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      // The pixel's centre, in units from the middle of the streak's left end
      const double unitsX = (x + 0.5) / density - softEdge;
      const double unitsY = (y + 0.5) / density - softEdge - thickness / 2;
      const double opacity = opacityOfStreak(length, unitsX, unitsY);
      const auto alpha = static_cast<runtime::Picture::Pixel>(std::lround(255 * opacity));
      picture->pixels()[y * width + x] = alpha << 24 | 0xFFFFFF;
    }
  }
  return std::make_shared<runtime::Texture>(picture, density);
}

// Returns how many streaks a wheel has. Their number grows more slowly than the wheel.
static int streaks_num(double innerRadius) {
  const double circumference = 2 * pi * innerRadius;
  const double number = std::pow(circumference / 5, 0.4);
  return std::max(8, static_cast<int>(number));
}

ProgressWheelWidget::ProgressWheelWidget(const runtime::Application& application, double radius,
                                         double innerRadius)
    : clock_(*application.clock),
      radius_(radius),
      innerRadius_(innerRadius),
      numStreaks_(streaks_num(innerRadius)),
      speed_(std::clamp(50 / radius, 1.5, 2.5)),  // larger wheels turn more slowly
      streak_(drawStreak(radius - innerRadius)) {
  touchable = false;
}

std::optional<runtime::Rectangle> ProgressWheelWidget::contentBounds(const runtime::Matrix& toSpace) const {
  return toSpace.boundsOf({-radius_, -radius_, 2 * radius_, 2 * radius_});
}

// Draws the streaks like the spokes of a wheel.
void ProgressWheelWidget::draw(runtime::Canvas& canvas) const {
  const double turned = speed_ * clock_.milliseconds() / 1000;  // radians
  for (int i = 0; i < numStreaks_; ++i) {
    const double share = static_cast<double>(i) / numStreaks_;  // of the circle, 0 to 1
    const double angle = 2 * pi * share + turned;
    const double cos = std::cos(angle), sin = std::sin(angle);
    const runtime::Matrix rotation{cos, sin, -sin, cos, 0, 0};
    // Moves the streak from the centre to the right, so that it begins at the inner radius.
    const runtime::Matrix shiftFromCenter{.tx = innerRadius_ - softEdge, .ty = -streak_->height() / 2};

    // Each streak darkens and then starts again from the brightest colour, once for each radian of the turn.
    const double darkness = std::fmod(share + turned, 1);
    constexpr runtime::Rgb brightest = 0xCBD8FF, darkest = 0x000C30;
    const runtime::Color color(runtime::mix(brightest, darkest, darkness));
    canvas.draw(*streak_, rotation * shiftFromCenter, color);
  }
}

}  // namespace gui
