#include "gui/scroll_bars.h"

#include <algorithm>

namespace gui {

static constexpr double barThickness = 4, shortestBar = 100, shortestBarBeyondEnd = 10;  // in content units
static constexpr double barMargin = 2;  // in units of the container

static std::shared_ptr<runtime::Shape> makeInvisibleBar() {
  const auto bar = std::make_shared<runtime::Shape>();
  bar->alpha = 0;
  bar->touchable = false;
  return bar;
}

// Returns a bar's length in units of the content. If a third of the content is visible, the bar takes up a
// third of the viewport. It gets shorter while the content is beyond an end.
static double lengthOfBar(const ScrollBars::Extent& extent) {
  const double shareOfViewport = extent.visibleSize * extent.visibleSize / extent.contentSize;
  const double length = std::max(shortestBar, shareOfViewport);
  const double beyondEnd = std::max(-extent.position, extent.position - 1);  // above 0 if it is beyond one
  if (beyondEnd <= 0) return length;
  return std::max(shortestBarBeyondEnd, length - extent.visibleSize * beyondEnd);
}

ScrollBars::ScrollBars(runtime::Application& application, const runtime::Container& content,
                       runtime::Container& container)
    : application_(application),
      content_(content),
      container_(container),
      vertical_(makeInvisibleBar()),
      horizontal_(makeInvisibleBar()) {}

ScrollBars::~ScrollBars() {
  vertical_->removeFromParent();
  horizontal_->removeFromParent();
}

void ScrollBars::update(const runtime::Rectangle& viewport, const std::optional<Extent>& vertical,
                        const std::optional<Extent>& horizontal) {
  for (const auto& bar : {vertical_, horizontal_}) {
    const bool isInContainer = bar->parent() == &container_;
    if (!isInContainer) container_.addChild(bar);  // it is new, or the container's owner has removed it
  }

  updateBar(*vertical_, /*along=*/verticalAxis, /*across=*/horizontalAxis, viewport, vertical);
  updateBar(*horizontal_, /*along=*/horizontalAxis, /*across=*/verticalAxis, viewport, horizontal);
}

// Draws and places the bar that shows the position along one axis. It is at the viewport's edge on the other
// one.
void ScrollBars::updateBar(runtime::Shape& bar, const ScrollAxis& along, const ScrollAxis& across,
                           const runtime::Rectangle& viewport, const std::optional<Extent>& extent) const {
  bar.visible = extent.has_value();
  if (!extent) return;

  runtime::Point size;  // in units of the content
  along.coordinate(size) = lengthOfBar(*extent);
  across.coordinate(size) = barThickness;
  bar.clear();
  bar.rectangle({0, 0, size.x, size.y}, /*color=*/0xCCCCCC, /*alpha=*/0.5, /*cornerRadius=*/1);
  bar.color = content_.color;
  bar.scaleX = content_.scaleX;
  bar.scaleY = content_.scaleY;

  const runtime::Point sizeInContainer{size.x * bar.scaleX, size.y * bar.scaleY};
  const double freeLength = along.size(viewport) - along.coordinate(sizeInContainer);
  const double scrolledShare = std::clamp(extent->position, 0.0, 1.0);  // the bar stays in the viewport
  const double edge = across.start(viewport) + across.size(viewport);
  runtime::Point place;
  along.coordinate(place) = along.start(viewport) + freeLength * scrolledShare;
  across.coordinate(place) = edge - across.coordinate(sizeInContainer) - barMargin;
  bar.setPosition(place);
}

void ScrollBars::showScrollBars() {
  fadeDelay_.cancel();
  fading_.remove();
  vertical_->alpha = 1;
  horizontal_->alpha = 1;
}

void ScrollBars::hideScrollBars() {
  constexpr double delay = 250;  // milliseconds
  fadeDelay_ = runtime::DelayedCall(application_.timers, delay, [this] { startFading(); });
}

void ScrollBars::startFading() {
  constexpr int fadeFrames = 5;
  auto fadeStep = [this, framesLeft = fadeFrames](double /*seconds*/) mutable {
    --framesLeft;
    const double highestAlpha = framesLeft * (1.0 / fadeFrames);
    vertical_->alpha = std::min(vertical_->alpha, highestAlpha);  // bars that weren't shown stay at 0
    horizontal_->alpha = std::min(horizontal_->alpha, highestAlpha);
    if (framesLeft == 0) fading_.remove();
  };
  fading_ = application_.stage.frame.add(fadeStep);
}

}  // namespace gui
