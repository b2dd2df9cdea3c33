// The lobby's main loop: everything that it does in each frame, in a fixed order.
#pragma once

#include <functional>
#include <limits>
#include <vector>

#include "core/frame_timer.h"
#include "core/game_clock.h"
#include "core/task.h"
#include "runtime/signal.h"

namespace core {

// Each frame calls the tick, the listeners of `enterFrame`, the updateables and the jobs that are due, and
// then advances the clock, so that all of them see the same time. An error in one doesn't stop the others.
class FrameLoop {
 public:
  FrameLoop(const runtime::Clock& clock, runtime::Errors& errors);

  void start() { timer_.start(); }  // the duration of the first frame is measured from this call
  void frame();                     // called by the loop's owner, first in each frame of the stage

  GameClock clock;
  Task task;
  std::function<void()> tick;    // called first in each frame; set by the lobby
  runtime::Signal<> enterFrame;  // sent in each frame, to listeners in the order in which they were added
  // Calls `update` once a frame until it returns false.
  void registerUpdateable(std::function<bool()> update);
  // Whether there was a pause, such as standby, and the first frame after it hasn't ended yet
  bool isResuming() const;
  runtime::Signal<> resumed;  // sent at the end of that frame, when the game clock is behind

  // Seconds, smoothed over half a second; 1 before the first frame
  double lastFrameTime() const { return timer_.average(); }
  // When the pointer was last used, on the game clock. Set by the owner.
  double lastUserInteractionTime = -std::numeric_limits<double>::infinity();

 private:
  void callUpdateables();

  runtime::Errors& errors_;
  FrameTimer timer_;
  bool isEndOfPause_ = false;  // set in the first frame after a pause, once `timer_` has measured it
  std::vector<std::function<bool()>> updateables_;
};

}  // namespace core
