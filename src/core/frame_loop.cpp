#include "core/frame_loop.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace core {

FrameLoop::FrameLoop(const runtime::Clock& clock, runtime::Errors& errors)
    : task(this->clock, errors), deviceClock_(clock), errors_(errors), lastFrameAt_(clock.unixTime()) {}

void FrameLoop::registerUpdateable(std::function<bool()> update) {
  updateables_.push_back(std::move(update));
}

void FrameLoop::start() { lastFrameAt_ = deviceClock_.unixTime(); }

void FrameLoop::frame() {
  if (tick) errors_.guard(tick);  // catches and logs errors
  enterFrame.dispatch(errors_);
  callUpdateables();

  const bool isFirst = frameTimes_.empty();
  const double passed = measureFrame();
  task.executeAll();
  advanceClock();

  constexpr double shortestPause = 5;  // seconds
  // The first frame includes the login, which may take long but isn't a pause.
  const bool wasPaused = passed > shortestPause && !isFirst;
  if (wasPaused) resumed.dispatch(errors_);
}

// Calls the newest function first. Functions that are registered by these calls wait for the next frame.
void FrameLoop::callUpdateables() {
  std::size_t i = updateables_.size();
  while (i > 0) {
    --i;
    // Taken out of the list, since the call may extend the list, which moves its elements in memory.
    std::function<bool()> update = std::move(updateables_[i]);
    bool continues = true;  // stays true if the call throws
    errors_.guard([&] { continues = update(); });
    if (continues) {
      updateables_[i] = std::move(update);
    } else {
      updateables_.erase(updateables_.begin() + static_cast<std::ptrdiff_t>(i));
    }
  }
}

// Returns the seconds since the last frame. This may be hours after standby, or negative if the device's
// clock was set back. So the game clock and the smoothed frame time get a plausible time instead.
double FrameLoop::measureFrame() {
  const double now = deviceClock_.unixTime();
  const double passed = (now - lastFrameAt_) / 1000;
  lastFrameAt_ = now;

  constexpr double longest = 1;  // seconds, as all times here
  constexpr double usual = 1 / 60.;
  const double frameTime = passed > 0 ? std::min(passed, longest) : usual;
  gameClockLag_ += frameTime;  // until `advanceClock` advances the game clock
  addFrameTime(frameTime);
  return passed;
}

// Smooths the frame time: computes the average of the last half second, in which newer frames weigh more.
void FrameLoop::addFrameTime(double seconds) {
  frameTimes_.insert(frameTimes_.begin(), seconds);

  // Forgets the frames before the last half second.
  constexpr double remembered = 0.5;  // seconds
  double sum = 0;
  std::size_t count = 0;
  while (count < frameTimes_.size() && sum <= remembered) {
    sum += frameTimes_[count];
    ++count;
  }
  frameTimes_.resize(count);

  double totalWeight = 0;
  double weightedSum = 0;
  for (std::size_t i = 0; i < count; ++i) {
    // From 0 for the newest frame to almost 1 for the oldest
    const double age = static_cast<double>(i) / static_cast<double>(count);
    const double weight = std::exp(-2. * age);
    totalWeight += weight;
    weightedSum += weight * frameTimes_[i];
  }
  smoothedFrameTime_ = weightedSum / totalWeight;
}

// Advances the game clock by the smoothed frame time, but never beyond the time that has really passed.
void FrameLoop::advanceClock() {
  const double usualStep = std::min(gameClockLag_, smoothedFrameTime_);
  // After a long frame, the clock lags by more than that. Each frame makes up for a tenth of the rest.
  const double olderLag = std::max(0.0, gameClockLag_ - smoothedFrameTime_);
  const double step = usualStep + olderLag * 0.1;
  clock.advance(step);
  gameClockLag_ -= step;
}

}  // namespace core
