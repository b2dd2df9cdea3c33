#include "core/frame_loop.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace core {

FrameLoop::FrameLoop(const runtime::Clock& clock, runtime::Errors& errors)
    : task(this->clock, errors), device_(clock), errors_(errors), lastReading_(clock.unixTime()) {}

void FrameLoop::registerUpdateable(std::function<bool()> update) {
  updateables_.push_back(std::move(update));
}

void FrameLoop::start() { lastReading_ = device_.unixTime(); }

void FrameLoop::frame() {
  if (tick) errors_.guard(tick);
  enterFrame.dispatch(errors_);
  for (std::size_t i = updateables_.size(); i-- > 0;) {
    auto update = std::move(updateables_[i]);  // taken out of the list, which the call may extend
    bool again = true;                         // stays true if the call throws
    errors_.guard([&] { again = update(); });
    if (again) {
      updateables_[i] = std::move(update);
    } else {
      updateables_.erase(updateables_.begin() + static_cast<std::ptrdiff_t>(i));
    }
  }
  const bool paused = measure();
  task.executeAll();
  // The clock advances by the smoothed frame time, but never gets ahead of the time that has really passed.
  constexpr double caught_up = 0.1;  // how much of its remaining lag the clock makes up for in each frame
  const double step = std::min(clockLag_, smoothed_ + (clockLag_ - smoothed_) * caught_up);
  clock.advance(step);
  clockLag_ -= step;
  if (paused) resumed.dispatch(errors_);
}

bool FrameLoop::measure() {
  constexpr double longest = 1, usual = 1 / 60., kept = 0.5, pause = 5;  // seconds
  const double reading = device_.unixTime();
  const double passed = (reading - std::exchange(lastReading_, reading)) / 1000;
  const double measured = passed > 0 ? std::min(passed, longest) : usual;
  // The first frame includes the login, which may take long but isn't a pause.
  const bool is_first = frameTimes_.empty();
  clockLag_ += measured;

  frameTimes_.insert(frameTimes_.begin(), measured);
  double sum = 0;
  std::size_t count = 0;
  while (count < frameTimes_.size() && sum <= kept) sum += frameTimes_[count++];
  frameTimes_.resize(count);

  double weights = 0, weighted = 0;
  for (std::size_t i = 0; i < count; ++i) {
    const double weight = std::exp(-2. * static_cast<double>(i) / static_cast<double>(count));
    weights += weight;
    weighted += weight * frameTimes_[i];
  }
  smoothed_ = weighted / weights;
  return passed > pause && !is_first;
}

}  // namespace core
