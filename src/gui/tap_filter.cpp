#include "gui/tap_filter.h"

#include <algorithm>
#include <limits>

namespace gui {

// Taps are ignored for this many milliseconds after a change was drawn, which is longer than the pause in a
// double tap. Including the frame that draws the change, it is normally less than 400 ms: players who know
// the way tap the same place again on purpose after that time.
static constexpr double reactionTime = 350;

TapFilter::TapFilter(runtime::Application& application, const runtime::Container& lobby)
    : application_(application), lobby_(lobby) {
  // Listeners with a higher priority are called first. This one is called before that of the lessons, so that
  // lessons don't react to ignored taps.
  constexpr int beforeLessons = 1;
  const auto onPointer = [this](runtime::PointerEvent& event) { filter(event); };
  pointer_ = application.stage.pointerFilter.add(onPointer, beforeLessons);

  // Called after all other listeners, since these may still change something in the same frame.
  constexpr int last = std::numeric_limits<int>::min();
  const auto onFrame = [this](double /*seconds*/) { countFrame(); };
  frames_ = application.stage.frame.add(onFrame, last);
}

void TapFilter::pause() {
  pauseRepeated();
  allIgnoredUntil_ = repeatedIgnoredUntil_;
}

void TapFilter::pauseRepeated() {
  pressBeforePause_ = lastPress_;
  repeatedIgnoredUntil_ = std::numeric_limits<double>::infinity();  // until `countFrame` sets it
  framesUntilVisible_ = 2;  // this frame draws the change, which is visible from the next one on
}

// Called in each frame. Sets when the pauses end, as soon as the player can see the last change.
void TapFilter::countFrame() {
  if (framesUntilVisible_ == 0) return;  // nothing has changed
  --framesUntilVisible_;
  if (framesUntilVisible_ > 0) return;

  const double end = application_.clock->milliseconds() + reactionTime;
  allIgnoredUntil_ = std::min(allIgnoredUntil_, end);
  repeatedIgnoredUntil_ = std::min(repeatedIgnoredUntil_, end);
}

bool TapFilter::ignores(runtime::Point place) const {
  const bool areAllIgnored = application_.clock->milliseconds() < allIgnoredUntil_;
  return areAllIgnored || ignoresAsRepeated(place);
}

// Whether a tap is ignored because the player has tapped the same place just before something changed.
bool TapFilter::ignoresAsRepeated(runtime::Point place) const {
  if (!pressBeforePause_) return false;  // the player hadn't pressed anything yet
  const bool isPauseOver = application_.clock->milliseconds() >= repeatedIgnoredUntil_;
  if (isPauseOver) return false;

  const double fingerWidth = application_.stage.stageHeight() / 9.0;
  const double distance = (place - *pressBeforePause_).length();
  return distance < fingerWidth;
}

// Called for each pointer event before its target gets it. Stops presses and taps that have to be ignored. If
// a press was ignored, so is the tap that follows when the finger is lifted.
void TapFilter::filter(runtime::PointerEvent& event) {
  const bool isPress = event.kind == runtime::PointerEvent::press;
  const bool isTap = event.kind == runtime::PointerEvent::tap;
  if (!isPress && !isTap) return;

  const bool wasPressIgnored = isTap && ignoresClick_;
  ignoresClick_ = wasPressIgnored || ignores(event.position);
  if (ignoresClick_ && lobby_.contains(*event.target)) event.stop();
  if (isPress) handlePress(event);
}

// Remembers the place, with which the next pause compares later taps. If the press itself was ignored as a
// repetition, the pause begins again, except on buttons that only close a view.
void TapFilter::handlePress(const runtime::PointerEvent& press) {
  lastPress_ = press.position;
  const std::string& name = press.target->name;
  const bool closesView = name == "btn_close" || name == "btn_back";
  if (ignoresAsRepeated(press.position) && !closesView) pauseRepeated();
}

}  // namespace gui
