#include "core/easing.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace core::easing {

using std::numbers::pi;

// Returns the "out" form of an "in" curve: the same curve, rotated about its middle.
template <Curve in>
static double outOf(double t) {
  return 1 - in(1 - t);
}
// Returns the "inout" form of an "in" curve: both other forms one after the other, each at half its size.
template <Curve in>
static double inoutOf(double t) {
  if (t < 0.5) return in(2 * t) / 2;
  return 1 - in(2 - 2 * t) / 2;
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

// Ends at 0.999 instead of 1.
double expo_in(double t) {
  if (t == 0) return 0;                    // a power of 2 is never 0
  return std::exp2(10 * (t - 1)) - 0.001;  // begins at nearly 0, since 2 to the power of -10 is about 0.001
}
double expo_out(double t) {
  if (t == 1) return 1;  // the power of 2 below is never 0
  return 1 - std::exp2(-10 * t);
}
double expo_inout(double t) {
  if (t == 0 || t == 1) return t;  // the powers of 2 below are never 0
  if (t < 0.5) return std::exp2(20 * t - 10) / 2;
  return 1 - std::exp2(10 - 20 * t) / 2;
}

double back_in(double t, double overshoot) { return t * t * ((overshoot + 1) * t - overshoot); }
double back_out(double t, double overshoot) { return 1 - back_in(1 - t, overshoot); }
double back_inout(double t, double overshoot) {
  const double larger = overshoot * 1.525;  // makes up for the halving of both curves
  if (t < 0.5) return back_in(2 * t, larger) / 2;
  return 1 - back_in(2 - 2 * t, larger) / 2;
}
constexpr double usualOvershoot = 1.70158;
double back_in(double t) { return back_in(t, usualOvershoot); }
double back_out(double t) { return back_out(t, usualOvershoot); }
double back_inout(double t) { return back_inout(t, usualOvershoot); }

// An oscillation around 0 that fades on both sides of t = 0, where its value is -1
static double oscillation(double t, double amplitude, double period) {
  amplitude = std::max(1.0, amplitude);
  const double phase = std::asin(1 / amplitude);       // makes the value at t = 0 exactly -1
  const double fading = std::exp2(-10 * std::abs(t));  // 1 at t = 0
  return amplitude * fading * std::sin(t * 2 * pi / period - phase);
}
double elastic_in(double t, double amplitude, double period) {
  if (t == 0 || t == 1) return t;
  return -oscillation(t - 1, amplitude, period);
}
double elastic_out(double t, double amplitude, double period) {
  if (t == 0 || t == 1) return t;
  return 1 + oscillation(t, amplitude, period);
}
double elastic_inout(double t, double amplitude, double period) {
  if (t == 1) return 1;
  if (t < 0.5) return elastic_in(2 * t, amplitude, period) / 2;
  return 1 + oscillation(2 * t - 1, amplitude, period) / 2;  // begins at 0.5, as oscillation(0) is -1
}
double elastic_in(double t) { return elastic_in(t, 1, 0.3); }
double elastic_out(double t) { return elastic_out(t, 1, 0.3); }
double elastic_inout(double t) { return elastic_inout(t, 1, 0.45); }

// Reaches 1 along a parabola, then bounces back from there three times, each time half as long as before.
double bounce_out(double t) {
  constexpr double step = 1 / 2.75;  // the time until the curve first reaches 1
  // Each part of the curve is a piece of the same parabola, which rises by 1 within a step. Its lowest point
  // is at the time `middle`, in steps, and has the value `lowest`.
  const auto parabola = [t](double middle, double lowest) {
    const double distance = t - middle * step;
    constexpr double steepness = 2.75 * 2.75;
    return steepness * distance * distance + lowest;
  };
  if (t < step) return parabola(/*middle=*/0, /*lowest=*/0);
  if (t < 2 * step) return parabola(1.5, 0.75);
  if (t < 2.5 * step) return parabola(2.25, 0.9375);
  return parabola(2.625, 0.984375);  // the last and smallest jump, which ends at 1
}
double bounce_in(double t) { return outOf<bounce_out>(t); }
double bounce_inout(double t) { return inoutOf<bounce_in>(t); }

}  // namespace core::easing
