// The lobby's present: seconds on the server's time scale. Whatever the game counts down runs on it.
#pragma once

#include <functional>
#include <limits>

namespace core {

class GameClock {
 public:
  double now() const { return now_; }  // minus infinity until the first login has set it

  void setGametime(double seconds) { now_ = seconds; }
  void adjustGametime(double seconds);  // leaves differences below one second alone
  void advance(double seconds) { now_ += seconds; }

  double progress(double start, double duration) const;  // 0 to 1; 1 for a duration of 0
  double elapsed(double start) const;                    // never below 0
  bool exceeded(double start, double duration) const { return now_ - start >= duration; }

  // Numbers that run from start to end in `duration` seconds from now. They read this clock when called.
  using Motion = std::function<double()>;
  Motion linearMotion(double start, double end, double duration) const;
  Motion coslerpMotion(double start, double end, double duration) const;
  Motion scurveMotion(double start, double end, double duration) const;

  // Swings between lo and hi, `freq` radians a second.
  double periodic(double freq, double lo, double hi, double phase = 0) const;

 private:
  double now_ = -std::numeric_limits<double>::infinity();
};

}  // namespace core
