// The lobby's heartbeat: everything that it does once a frame, in a fixed order.
#pragma once

#include <functional>
#include <limits>
#include <vector>

#include "core/game_clock.h"
#include "core/task.h"
#include "runtime/clock.h"
#include "runtime/signal.h"

namespace core {

// A frame: the tick, the frame's listeners, the updateables, the jobs that are due; then the clock moves on.
// All of them read the same time, and an error in one stops none of the others.
class FrameLoop {
 public:
  FrameLoop(const runtime::Clock& clock, runtime::Errors& errors);

  void start();  // the first frame is measured from this call
  void frame();  // whoever owns the loop calls it first in each frame of the stage

  GameClock clock;
  Task task;
  std::function<void()> tick;                             // the lobby's own
  runtime::Signal<> enterFrame;                           // one who listens anew comes last
  void registerUpdateable(std::function<bool()> update);  // called once a frame until it answers false
  runtime::Signal<> resumed;  // after a pause, such as the computer's sleep: the clock has fallen behind

  double lastFrameTime() const { return smoothed_; }  // seconds, smoothed over half a second; 1 at first
  // When the pointer was last used, on the game clock. Whoever hears of it says so here.
  double lastUserInteractionTime = -std::numeric_limits<double>::infinity();

 private:
  bool measure();  // was there a pause?

  const runtime::Clock& device_;
  runtime::Errors& errors_;
  std::vector<std::function<bool()>> updateables_;
  std::vector<double> frameTimes_;  // the newest first
  double lastReading_, smoothed_ = 1;
  double clockLag_ = 0;  // seconds that have passed, but not on the clock
};

}  // namespace core
