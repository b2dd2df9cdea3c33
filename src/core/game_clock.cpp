/*
 * Computes fades, waves and motions from one stored time, `now_`. The motion functions capture the
 * time of their creation and call `progress` again whenever they are invoked, so they follow later
 * changes of the clock. They also capture its address: the clock must outlive them and not move.
 */
#include "core/game_clock.h"

#include <algorithm>
#include <cmath>

#include "core/numbers.h"

namespace core {

void GameClock::adjustGametime(double seconds) {
  const double difference = std::abs(now_ - seconds);
  // At 10, a time of 10.9 is ignored and 11 is taken over. Before the first login the difference
  // is infinite, so any finite time is.
  if (difference >= 1) now_ = seconds;
}

double GameClock::progress(double start, double duration) const {
  // At the start, 0 / 0 would give NaN, which `clamp` lets through.
  if (duration == 0) return 1;
  const double passedShare = (now_ - start) / duration;
  return std::clamp(passedShare, 0., 1.);
}

double GameClock::elapsed(double start) const { return std::max(0., now_ - start); }

GameClock::Motion GameClock::linearMotion(double start, double end, double duration) const {
  const double startTime = now_;
  return [=, this] {
    const double passedShare = progress(startTime, duration);
    return lerp(start, end, passedShare);
  };
}

// As `linearMotion`, but slower at both ends: the motion follows a cosine.
GameClock::Motion GameClock::coslerpMotion(double start, double end, double duration) const {
  const double startTime = now_;
  return [=, this] {
    const double passedShare = progress(startTime, duration);
    return coslerp(start, end, passedShare);
  };
}

// As `linearMotion`, but slower at both ends: the motion follows an S-shaped curve.
GameClock::Motion GameClock::scurveMotion(double start, double end, double duration) const {
  const double startTime = now_;
  return [=, this] {
    const double passedShare = progress(startTime, duration);
    return lerp(start, end, scurve(passedShare));
  };
}

double GameClock::periodic(double freq, double lo, double hi, double phase) const {
  const double wave = std::sin(now_ * freq + phase);  // -1 to 1
  return remap(wave, -1, 1, lo, hi);
}

}  // namespace core
