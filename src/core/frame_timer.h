// How long frames take, for a game clock that runs smoothly.
//
// Single frames may take much longer than others, even hours if the device was in standby. If the game clock
// followed exactly, all animations would jump. So it advances by an average, and makes up for a long frame
// in the frames after it.
#pragma once

#include <vector>

#include "runtime/clock.h"

namespace core {

// All times are in seconds.
class FrameTimer {
 public:
  explicit FrameTimer(const runtime::Clock& clock) : clock_(clock), lastFrameAt_(clock.unixTime()) {}

  void start() { lastFrameAt_ = clock_.unixTime(); }  // the first frame is measured from this call
  // The time since the last call of `measure`. This may be hours, or negative if the device's clock was set
  // back.
  double sinceLastFrame() const { return (clock_.unixTime() - lastFrameAt_) / 1000; }
  void measure();  // measures that time, and begins the next frame
  bool hasMeasured() const { return !frameTimes_.empty(); }
  double average() const { return average_; }  // smoothed over half a second; 1 before the first frame

  // Returns by how much the game clock has to advance now: in all, never more than the measured time.
  double takeStep();

 private:
  void add(double frameTime);

  const runtime::Clock& clock_;
  double lastFrameAt_;              // on the device's clock, in milliseconds
  std::vector<double> frameTimes_;  // those of the last half second, the newest first
  double average_ = 1;
  double lag_ = 0;  // the measured time for which the game clock hasn't advanced yet
};

}  // namespace core
