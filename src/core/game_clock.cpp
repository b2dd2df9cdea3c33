#include "core/game_clock.h"

#include <algorithm>
#include <cmath>

#include "core/numbers.h"

namespace core {

void GameClock::adjustGametime(double seconds) {
  if (std::abs(now_ - seconds) >= 1) now_ = seconds;
}

double GameClock::progress(double start, double duration) const {
  return duration == 0 ? 1 : std::clamp((now_ - start) / duration, 0., 1.);
}

double GameClock::elapsed(double start) const { return std::max(0., now_ - start); }

GameClock::Motion GameClock::linearMotion(double start, double end, double duration) const {
  return [=, this, begun = now_] { return lerp(start, end, progress(begun, duration)); };
}

GameClock::Motion GameClock::coslerpMotion(double start, double end, double duration) const {
  return [=, this, begun = now_] { return coslerp(start, end, progress(begun, duration)); };
}

GameClock::Motion GameClock::scurveMotion(double start, double end, double duration) const {
  return [=, this, begun = now_] { return lerp(start, end, scurve(progress(begun, duration))); };
}

double GameClock::periodic(double freq, double lo, double hi, double phase) const {
  return remap(std::sin(now_ * freq + phase), -1, 1, lo, hi);
}

}  // namespace core
