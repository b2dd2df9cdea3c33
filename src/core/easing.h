// Easing curves: how something moves from its start (0) to its end (1) as time passes from 0 to 1.
#pragma once

namespace core::easing {

using Curve = double (*)(double t);

double linear(double t);
double quad_in(double t), quad_out(double t), quad_inout(double t);
double cubic_in(double t), cubic_out(double t), cubic_inout(double t);
double quart_in(double t), quart_out(double t), quart_inout(double t);
double quint_in(double t), quint_out(double t), quint_inout(double t);  // also known as "strong"
double sine_in(double t), sine_out(double t), sine_inout(double t);
double circ_in(double t), circ_out(double t), circ_inout(double t);
double expo_in(double t), expo_out(double t), expo_inout(double t);  // exponential; expo_in ends at 0.999
double back_in(double t), back_out(double t), back_inout(double t);  // overshoots and comes back
double elastic_in(double t), elastic_out(double t), elastic_inout(double t);  // oscillates
double bounce_in(double t), bounce_out(double t), bounce_inout(double t);

inline double Eval(Curve curve, double t, double lo, double hi) { return lo + curve(t) * (hi - lo); }

// The "back" curves with a given overshoot, and the "elastic" curves with a given amplitude and period.
// Amplitudes below 1 count as 1.
double back_in(double t, double overshoot), back_out(double t, double overshoot),
    back_inout(double t, double overshoot);
double elastic_in(double t, double amplitude, double period),
    elastic_out(double t, double amplitude, double period),
    elastic_inout(double t, double amplitude, double period);

inline double ParametricEval(double (*curve)(double, double), double t, double lo, double hi,
                             double overshoot) {
  return lo + curve(t, overshoot) * (hi - lo);
}
inline double ParametricEval(double (*curve)(double, double, double), double t, double lo, double hi,
                             double amplitude, double period) {
  return lo + curve(t, amplitude, period) * (hi - lo);
}

}  // namespace core::easing
