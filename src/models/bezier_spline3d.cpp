#include "models/bezier_spline3d.h"

#include <algorithm>

#include "runtime/log.h"

namespace models {

// Sets the curve by its ends, and its direction and speed at each of them.
void BezierFunction3D::setFromEnds(Vector3 start, Vector3 start_tangent, Vector3 end, Vector3 end_tangent) {
  // A Bezier curve's derivative at its start is three times the way from the first control point to the
  // second one. The same applies to its end.
  const Vector3 second = start + start_tangent * (1 / 3.);
  const Vector3 third = end - end_tangent * (1 / 3.);
  setFromControlPoints(start, second, third, end);
}

void BezierFunction3D::setFromControlPoints(Vector3 b0, Vector3 b1, Vector3 b2, Vector3 b3) {
  B0 = b0;
  B1 = b1;
  B2 = b2;
  B3 = b3;
}

Vector3 BezierFunction3D::getValue(double t) const {
  // The weights of the control points add up to 1. B0 has the whole weight at the beginning, B3 at the end.
  const double s = 1 - t;
  const double weight0 = s * s * s;
  const double weight1 = 3 * s * s * t;
  const double weight2 = 3 * s * t * t;
  const double weight3 = t * t * t;
  return B0 * weight0 + B1 * weight1 + B2 * weight2 + B3 * weight3;
}

Vector3 BezierFunction3D::getDerivative(double t) const {
  // It only depends on the ways between the control points.
  const Vector3 way1 = B1 - B0;
  const Vector3 way2 = B2 - B1;
  const Vector3 way3 = B3 - B2;
  const double s = 1 - t;
  return way1 * (3 * s * s) + way2 * (6 * t * s) + way3 * (3 * t * t);
}

Vector3 BezierFunction3D::get2ndDerivative(double t) const {
  // It changes linearly from the start to the end.
  const Vector3 sixth_at_start = B2 - B1 * 2 + B0;
  const Vector3 sixth_at_end = B3 - B2 * 2 + B1;
  return (sixth_at_start * (1 - t) + sixth_at_end * t) * 6;
}

double BezierFunction3D::computePartialLength(double start, double end, double dt) const {
  double length = 0;
  double measured_up_to = start;
  Vector3 last_point = getValue(start);
  for (double t = start + dt; t <= end; t += dt) {
    const Vector3 point = getValue(t);
    length += Distance(last_point, point);
    last_point = point;
    measured_up_to = t;
  }
  const bool has_rest = measured_up_to < end;  // shorter than a step
  if (has_rest) length += Distance(last_point, getValue(end));
  return length;
}

void BezierSpline3D::setWithKnots(std::span<const Vector3> p_knots) {
  ASSERT(p_knots.size() > 1);
  const std::size_t last_knot = p_knots.size() - 1;
  const std::size_t num_curves = last_knot;  // one from each knot to the next one
  segments.assign(num_curves, {});
  double length = 0;
  for (std::size_t i = 0; i < num_curves; ++i) {
    const Vector3 start = p_knots[i];
    const Vector3 end = p_knots[i + 1];
    // The first knot and the last one have no neighbour on one side, and count as this neighbour themselves.
    const Vector3 before_start = p_knots[i > 0 ? i - 1 : 0];
    const Vector3 after_end = p_knots[std::min(i + 2, last_knot)];
    // At each knot, the spline runs parallel to the line between the knots before and after it.
    const Vector3 start_tangent = (end - before_start) * 0.5;
    const Vector3 end_tangent = (after_end - start) * 0.5;

    CurveSegment& curve = segments[i];
    curve.setFromEnds(start, start_tangent, end, end_tangent);
    length += curve.computePartialLength(/*start=*/0, /*end=*/1, /*dt=*/0.01);
    curve.accumLength = length;
  }
  distributeTime();
}

// Gives each curve a part of the time from 0 to 1, according to its length.
void BezierSpline3D::distributeTime() {
  const double length = segments.back().accumLength;
  const bool are_all_knots_equal = length == 0;
  for (CurveSegment& segment : segments) {
    if (are_all_knots_equal) {
      segment.accumTime = 1;  // so the first curve takes up the whole time
    } else {
      segment.accumTime = segment.accumLength / length;
    }
  }
}

// Finds the curve for a time, and the time within this curve. Where two curves meet, it is the first one.
BezierSpline3D::Place BezierSpline3D::find(double t) const {
  ASSERT(t >= 0 && t <= 1 && !segments.empty());
  // The first curve that doesn't end before `t`. Each curve begins when the one before it ends.
  const auto segment = std::ranges::lower_bound(segments, t, {}, &CurveSegment::accumTime);
  ASSERT(segment != segments.end());
  const bool is_first = segment == segments.begin();
  const double begin = is_first ? 0 : std::prev(segment)->accumTime;
  const double duration = segment->accumTime - begin;

  double time_in_segment = 0;
  if (duration > 0) time_in_segment = std::clamp((t - begin) / duration, 0., 1.);
  return {*segment, time_in_segment};
}

Vector3 BezierSpline3D::evalPosition(double t) const {
  const auto [segment, local_time] = find(t);
  return segment.getValue(local_time);
}

Vector3 BezierSpline3D::evalTangent(double t) const {
  const auto [segment, local_time] = find(t);
  return segment.getDerivative(local_time).normalized();
}

Vector3 BezierSpline3D::evalNormal(double t) const {
  const auto [segment, local_time] = find(t);
  return segment.get2ndDerivative(local_time).normalized();
}

double BezierSpline3D::length() const {
  ASSERT(!segments.empty());
  return segments.back().accumLength;
}

}  // namespace models
