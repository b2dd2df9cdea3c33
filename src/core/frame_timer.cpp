#include "core/frame_timer.h"

#include <algorithm>
#include <cmath>

namespace core {

void FrameTimer::measure() {
  const double now = clock_.unixTime();
  const double passed = (now - lastFrameAt_) / 1000;
  lastFrameAt_ = now;

  constexpr double longest = 1;
  constexpr double usual = 1 / 60.;  // for a time that can't be right
  const double frameTime = passed > 0 ? std::min(passed, longest) : usual;
  lag_ += frameTime;
  add(frameTime);
}

// Computes the average again, in which newer frames weigh more.
void FrameTimer::add(double frameTime) {
  frameTimes_.insert(frameTimes_.begin(), frameTime);

  // Forgets the frames before the last half second.
  constexpr double remembered = 0.5;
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
  average_ = weightedSum / totalWeight;
}

double FrameTimer::takeStep() {
  const double usualStep = std::min(lag_, average_);
  // After a long frame, the clock lags by more than that. Each frame makes up for a tenth of the rest.
  const double olderLag = std::max(0.0, lag_ - average_);
  const double step = usualStep + olderLag * 0.1;
  lag_ -= step;
  return step;
}

}  // namespace core
