// The lobby's clock: seconds on the server's time scale. All countdowns of the game use it.
#pragma once

#include <functional>
#include <limits>

namespace core {

class GameClock {
 public:
  double now() const { return now_; }  // minus infinity until the first login has set it

  void setGametime(double seconds) { now_ = seconds; }
  void adjustGametime(double seconds);  // ignores differences below one second
  void advance(double seconds) { now_ += seconds; }

  // The part of the duration that has passed, 0 to 1; 1 if it is 0
  double progress(double start, double duration) const;
  double elapsed(double start) const;  // seconds since `start`; never below 0
  bool exceeded(double start, double duration) const { return now_ - start >= duration; }

  using Motion = std::function<double()>;  // returns the current value of a moving number
  // These return a function. Its value moves from `start` to `end` within `duration` seconds from now.
  Motion linearMotion(double start, double end, double duration) const;
  Motion coslerpMotion(double start, double end, double duration) const;
  Motion scurveMotion(double start, double end, double duration) const;

  // A sine wave between lo and hi, with `freq` radians per second.
  double periodic(double freq, double lo, double hi, double phase = 0) const;

 private:
  double now_ = -std::numeric_limits<double>::infinity();
};

}  // namespace core
