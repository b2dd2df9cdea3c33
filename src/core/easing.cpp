#include "core/easing.h"

#include <cmath>
#include <numbers>

#include "runtime/log.h"

namespace core {
namespace easing {

using std::numbers::pi;

// The other two forms of a curve: turned about its middle, and both halves joined.
template <Curve in>
static double outOf(double t) {
  return 1 - in(1 - t);
}
template <Curve in>
static double inoutOf(double t) {
  return t < 0.5 ? in(2 * t) / 2 : 1 - in(2 - 2 * t) / 2;
}

double linear(double t) { return t; }

double quad_in(double t) { return t * t; }
double quad_out(double t) { return outOf<quad_in>(t); }
double quad_inout(double t) { return inoutOf<quad_in>(t); }

double cubic_in(double t) { return t * t * t; }
double cubic_out(double t) { return outOf<cubic_in>(t); }
double cubic_inout(double t) { return inoutOf<cubic_in>(t); }

double quart_in(double t) { return t * t * t * t; }
double quart_out(double t) { return outOf<quart_in>(t); }
double quart_inout(double t) { return inoutOf<quart_in>(t); }

double quint_in(double t) { return t * t * t * t * t; }
double quint_out(double t) { return outOf<quint_in>(t); }
double quint_inout(double t) { return inoutOf<quint_in>(t); }

double sine_in(double t) { return 1 - std::cos(t * pi / 2); }
double sine_out(double t) { return std::sin(t * pi / 2); }
double sine_inout(double t) { return (1 - std::cos(t * pi)) / 2; }

double circ_in(double t) { return 1 - std::sqrt(1 - t * t); }
double circ_out(double t) { return outOf<circ_in>(t); }
double circ_inout(double t) { return inoutOf<circ_in>(t); }

double expo_in(double t) { return t == 0 ? 0 : std::exp2(10 * (t - 1)) - 0.001; }
double expo_out(double t) { return t == 1 ? 1 : 1 - std::exp2(-10 * t); }
double expo_inout(double t) {
  if (t == 0 || t == 1) return t;
  return t < 0.5 ? std::exp2(20 * t - 10) / 2 : 1 - std::exp2(10 - 20 * t) / 2;
}

static double windUp(double t, double overshoot) { return t * t * ((overshoot + 1) * t - overshoot); }
static double backFar(double t) { return windUp(t, 1.70158 * 1.525); }
double back_in(double t) { return windUp(t, 1.70158); }
double back_out(double t) { return outOf<back_in>(t); }
double back_inout(double t) { return inoutOf<backFar>(t); }

// Swings, `period` long, that grow towards the end.
static double swing(double t, double period) {
  return -std::exp2(10 * (t - 1)) * std::sin((t - 1 - period / 4) * 2 * pi / period);
}
double elastic_in(double t) { return t == 0 || t == 1 ? t : swing(t, 0.3); }
double elastic_out(double t) { return outOf<elastic_in>(t); }
static double elasticSlow(double t) { return t == 0 || t == 1 ? t : swing(t, 0.45); }
double elastic_inout(double t) { return inoutOf<elasticSlow>(t); }

double bounce_out(double t) {
  constexpr double step = 1 / 2.75, steepness = 7.5625;
  const auto arc = [t](double middle, double lowest) {
    return steepness * (t - middle * step) * (t - middle * step) + lowest;
  };
  if (t < step) return arc(0, 0);
  if (t < 2 * step) return arc(1.5, 0.75);
  if (t < 2.5 * step) return arc(2.25, 0.9375);
  return arc(2.625, 0.984375);
}
double bounce_in(double t) { return outOf<bounce_out>(t); }
double bounce_inout(double t) { return inoutOf<bounce_in>(t); }

}  // namespace easing

EaseNumber::EaseNumber(const GameClock& clock, double value, double unitsPerSecond, easing::Curve curve)
    : clock_(&clock), value_(value), start_(value), target_(value), speed_(unitsPerSecond), curve_(curve) {
  ASSERT(unitsPerSecond > 0);
}

double EaseNumber::value() {
  if (!startTime_) return value_;
  const double passed = clock_->progress(*startTime_, duration_);
  const double share = curve_(passed);
  value_ = (1 - share) * start_ + share * target_;
  if (passed == 1) startTime_.reset();
  return value_;
}

void EaseNumber::setTarget(double target) {
  if (target == target_) return;
  const double passed = startTime_ ? (clock_->now() - *startTime_) / duration_ : 0;
  start_ = value();
  target_ = target;
  duration_ = std::abs(target - start_) / speed_;
  if (duration_ < 1e-6) {
    setInstant(target);
  } else {
    startTime_ = clock_->now() - passed * duration_;
  }
}

void EaseNumber::setInstant(double value) {
  value_ = start_ = target_ = value;
  startTime_.reset();
}

}  // namespace core
