#include "core/easing.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>
#include <numbers>

#include "runtime/log.h"
#include "runtime/record.h"

namespace core {
namespace easing {

using std::numbers::pi;

// Derive the other forms from an "in" curve: "out" is rotated about its middle, "inout" joins both halves.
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

double back_in(double t, double overshoot) { return t * t * ((overshoot + 1) * t - overshoot); }
double back_out(double t, double overshoot) { return 1 - back_in(1 - t, overshoot); }
double back_inout(double t, double overshoot) {
  const double further = overshoot * 1.525;
  return t < 0.5 ? back_in(2 * t, further) / 2 : 1 - back_in(2 - 2 * t, further) / 2;
}
constexpr double usualOvershoot = 1.70158;
double back_in(double t) { return back_in(t, usualOvershoot); }
double back_out(double t) { return back_out(t, usualOvershoot); }
double back_inout(double t) { return back_inout(t, usualOvershoot); }

// An oscillation around 0 that fades on both sides of t = 0
static double swing(double t, double amplitude, double period) {
  amplitude = std::max(1.0, amplitude);
  return amplitude * std::exp2(-10 * std::abs(t)) * std::sin(t * 2 * pi / period - std::asin(1 / amplitude));
}
double elastic_in(double t, double amplitude, double period) {
  return t == 0 || t == 1 ? t : -swing(t - 1, amplitude, period);
}
double elastic_out(double t, double amplitude, double period) {
  return t == 0 || t == 1 ? t : 1 + swing(t, amplitude, period);
}
double elastic_inout(double t, double amplitude, double period) {
  if (t == 0 || t == 1) return t;
  const double swung = swing(2 * t - 1, amplitude, period) / 2;
  return t < 0.5 ? -swung : 1 + swung;
}
double elastic_in(double t) { return elastic_in(t, 1, 0.3); }
double elastic_out(double t) { return elastic_out(t, 1, 0.3); }
double elastic_inout(double t) { return elastic_inout(t, 1, 0.45); }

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

void EaseNumber::setValue(double value) {
  const double target = target_;
  setInstant(value);
  setTarget(target);
}

void EaseNumber::setInstant(double value) {
  value_ = start_ = target_ = value;
  startTime_.reset();
}

std::string EaseNumber::toString() const {
  std::string text = "[EaseNumber ";
  for (const double value : {startTime_.value_or(-1), start_, target_, duration_}) {
    text += runtime::toText(value) + ", ";
  }
  return text + runtime::toText(speed_) + "]";
}

}  // namespace core
