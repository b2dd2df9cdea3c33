#include "gui/stack_motion.h"

#include <algorithm>

#include "core/easing.h"
#include "gui/placement.h"
#include "runtime/stage.h"

namespace gui {

using runtime::Point;

StackMotion::StackMotion(const runtime::Stage& stage, runtime::Container& element, Kind kind,
                         InterstitialEffect effect)
    : stage_(stage),
      element_(std::static_pointer_cast<runtime::Container>(element.shared_from_this())),
      kind_(kind),
      effect_(effect) {
  const runtime::Rectangle bounds = ownBounds(element);
  // Elements normally begin at their origin, or left of it. One that begins right of it, such as at x = 50,
  // keeps this distance: it is shown 50 units right of the stage's middle.
  const double left = std::min(0.0, bounds.x);
  const double top = std::min(0.0, bounds.y);
  size_ = {bounds.width, bounds.height};
  center_ = {left + size_.x / 2, top + size_.y / 2};
}

// Returns how the `fade` effect shows the element at a progress from 0 to 1.
StackMotion::Pose StackMotion::poseAt(double progress) const {
  using namespace core::easing;
  const double scaling = std::min(1.0, back_out(progress));  // 0 to 1, without the curve's overshoot
  const auto scaleFromTo = [&](double start, double end) { return start + (end - start) * scaling; };
  const double opacity = circ_out(progress);
  switch (kind_) {
    case zoomIn:
      return {.scale = scaleFromTo(1.35, 1), .alpha = opacity};
    case zoomOut:
      return {.scale = scaleFromTo(1, 1.35), .alpha = 1 - opacity};
    case slideIn:
      return {.scale = scaleFromTo(0.2, 1), .alpha = opacity, .cornerShare = expo_in(1 - progress)};
    default:  // slideOut
      return {.scale = scaleFromTo(1, 0.2), .alpha = 1 - opacity, .cornerShare = expo_out(progress)};
  }
}

void StackMotion::apply(double progress, double globalScale) const {
  if (effect_ == InterstitialEffect::instantSwap) return;  // the owner places the element
  Pose pose;  // without the fade effect: in its normal size, in the middle of the stage
  if (effect_ == InterstitialEffect::fade) {
    pose = poseAt(progress);
    element_->alpha = pose.alpha;
  }

  const double stageWidth = stage_.stageWidth();
  const double stageHeight = stage_.stageHeight();
  // Elements take up at most 85% of the stage's width and 80% of its height.
  const double scaleForWidth = 0.85 * stageWidth / size_.x;
  const double scaleForHeight = 0.8 * stageHeight / size_.y;
  const double largestScale = std::min(scaleForWidth, scaleForHeight);
  const double scale = std::min(pose.scale * globalScale, largestScale);
  element_->setScale(scale);

  const Point middle{stageWidth * 0.5, stageHeight * 0.5};
  const Point center = middle * (1 - pose.cornerShare);  // the top left corner is at (0, 0)
  element_->setPosition(center - center_ * scale);
}

}  // namespace gui
