// Ignores taps that were meant for what the player saw a moment before.
//
// When a dialog suddenly appears or disappears, the player may already be about to tap something else in the
// same place. So views pause taps whenever they change suddenly. The pause lasts until shortly after the
// player can see the change, and only affects the lobby: battles and lessons still get all taps.
#pragma once

#include <optional>

#include "runtime/application.h"

namespace gui {

class TapFilter {
 public:
  // `lobby` contains everything that the pauses affect.
  TapFilter(runtime::Application& application, const runtime::Container& lobby);

  // Ignores all taps. Those in the same place as the last one prolong the pause for this place, unless they
  // hit a button that only closes a view.
  void pause();
  // Like `pause`, but only ignores taps in the same place as the last one. Players who know the way may
  // already tap the next control, which is elsewhere.
  void pauseRepeated();

  bool ignores(runtime::Point place) const;  // whether a tap would be ignored now
  // Whether the click that is being handled should be ignored. For controls outside of the lobby's views,
  // which get all taps.
  bool ignoresClick() const { return ignoresClick_; }

 private:
  void filter(runtime::PointerEvent& event);
  void handlePress(const runtime::PointerEvent& press);
  bool ignoresAsRepeated(runtime::Point place) const;
  void countFrame();

  runtime::Application& application_;
  const runtime::Container& lobby_;

  // When the pauses end, in milliseconds. Infinite until the player can see the change.
  double allIgnoredUntil_ = 0, repeatedIgnoredUntil_ = 0;
  int framesUntilVisible_ = 0;  // 0 if the player can see the last change
  std::optional<runtime::Point> lastPress_, pressBeforePause_;
  bool ignoresClick_ = false;  // applies to the current press, and to the tap that may follow it
  runtime::Listener pointer_, frames_;
};

}  // namespace gui
