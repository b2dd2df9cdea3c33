#include "gui/scroll_bars.h"

#include <algorithm>

namespace gui {

// In units of the content
static constexpr double barThickness = 4, shortestBar = 100, shortestBarBeyondEnd = 10;
static constexpr double barMargin = 2;  // in units of the container

static std::shared_ptr<runtime::Shape> makeInvisibleBar() {
  const auto bar = std::make_shared<runtime::Shape>();
  bar->alpha = 0;
  bar->touchable = false;
  return bar;
}

// Returns how far a bar is moved. `freeLength` is the part of the viewport that the bar doesn't take up.
static double scrolled(double freeLength, double position) {
  const double scrolledShare = std::clamp(position, 0.0, 1.0);  // it stays in the viewport
  return freeLength * scrolledShare;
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

  vertical_->visible = vertical.has_value();
  if (vertical) {
    const double length = lengthOf(*vertical);
    drawInContentUnits(*vertical_, /*width=*/barThickness, /*height=*/length);
    vertical_->x = viewport.right() - barThickness * vertical_->scaleX - barMargin;
    vertical_->y = viewport.y + scrolled(viewport.height - length * vertical_->scaleY, vertical->position);
  }
  horizontal_->visible = horizontal.has_value();
  if (horizontal) {
    const double length = lengthOf(*horizontal);
    drawInContentUnits(*horizontal_, /*width=*/length, /*height=*/barThickness);
    horizontal_->x =
        viewport.x + scrolled(viewport.width - length * horizontal_->scaleX, horizontal->position);
    horizontal_->y = viewport.bottom() - barThickness * horizontal_->scaleY - barMargin;
  }
}

// If a third of the content is visible, the bar takes up a third of the viewport. It gets shorter while the
// content is beyond an end.
double ScrollBars::lengthOf(const Extent& extent) {
  const double shareOfViewport = extent.visibleSize * extent.visibleSize / extent.contentSize;
  const double length = std::max(shortestBar, shareOfViewport);
  const double beyondEnd = std::max(-extent.position, extent.position - 1);  // above 0 if it is beyond one
  if (beyondEnd <= 0) return length;
  return std::max(shortestBarBeyondEnd, length - extent.visibleSize * beyondEnd);
}

void ScrollBars::drawInContentUnits(runtime::Shape& bar, double width, double height) const {
  bar.clear();
  bar.rectangle({0, 0, width, height}, /*color=*/0xCCCCCC, /*alpha=*/0.5, /*cornerRadius=*/1);
  bar.scaleX = content_.scaleX;
  bar.scaleY = content_.scaleY;
  bar.color = content_.color;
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
