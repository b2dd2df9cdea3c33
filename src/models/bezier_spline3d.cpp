#include "models/bezier_spline3d.h"

#include <algorithm>

#include "runtime/log.h"

namespace models {

void BezierFunction3D::setFromEnds(Vector3 start, Vector3 start_tangent, Vector3 end, Vector3 end_tangent) {
  setFromControlPoints(start, start + start_tangent * (1 / 3.), end - end_tangent * (1 / 3.), end);
}

void BezierFunction3D::setFromControlPoints(Vector3 b0, Vector3 b1, Vector3 b2, Vector3 b3) {
  B0 = b0, B1 = b1, B2 = b2, B3 = b3;
}

Vector3 BezierFunction3D::getValue(double t) const {
  const double s = 1 - t;  // B0 has the whole weight at the beginning, B3 at the end
  return B0 * (s * s * s) + B1 * (3 * s * s * t) + B2 * (3 * s * t * t) + B3 * (t * t * t);
}

Vector3 BezierFunction3D::getDerivative(double t) const {
  const double s = 1 - t;
  return (B1 - B0) * (3 * s * s) + (B2 - B1) * (6 * t * s) + (B3 - B2) * (3 * t * t);
}

Vector3 BezierFunction3D::get2ndDerivative(double t) const {
  return ((B2 - B1 * 2 + B0) * (1 - t) + (B3 - B2 * 2 + B1) * t) * 6;
}

double BezierFunction3D::computePartialLength(double start, double end, double dt) const {
  double length = 0, measuredUpTo = start;
  Vector3 lastPoint = getValue(start);
  const auto addLengthUpTo = [&](double t) {
    const Vector3 point = getValue(t);
    length += Distance(lastPoint, point);
    lastPoint = point;
    measuredUpTo = t;
  };
  for (double t = start + dt; t <= end; t += dt) addLengthUpTo(t);
  if (measuredUpTo < end) addLengthUpTo(end);
  return length;
}

void BezierSpline3D::setWithKnots(std::span<const Vector3> pKnots) {
  ASSERT(pKnots.size() > 1);
  const std::size_t last = pKnots.size() - 1;
  segments.assign(last, {});
  double length = 0;
  for (std::size_t i = 0; i < segments.size(); ++i) {
    const Vector3 start = pKnots[i], end = pKnots[i + 1];
    // At each knot, the spline runs parallel to the line between the knots before and after it.
    const Vector3 beforeStart = pKnots[i > 0 ? i - 1 : 0], afterEnd = pKnots[std::min(i + 2, last)];
    segments[i].setFromEnds(start, (end - beforeStart) * 0.5, end, (afterEnd - start) * 0.5);
    length += segments[i].computePartialLength(0, 1, /*dt=*/0.01);
    segments[i].accumLength = length;
  }
  const bool areAllKnotsEqual = length == 0;  // then the first curve takes up the whole time
  for (CurveSegment& segment : segments) {
    segment.accumTime = areAllKnotsEqual ? 1 : segment.accumLength / length;
  }
}

// Finds the curve for a time, and the time within this curve. Where two curves meet, it is the first one.
BezierSpline3D::Place BezierSpline3D::find(double t) const {
  ASSERT(t >= 0 && t <= 1 && !segments.empty());
  const auto segment = std::ranges::lower_bound(segments, t, {}, &CurveSegment::accumTime);
  ASSERT(segment != segments.end());
  const double begin = segment == segments.begin() ? 0 : std::prev(segment)->accumTime;
  const double duration = segment->accumTime - begin;
  return {*segment, duration > 0 ? std::clamp((t - begin) / duration, 0., 1.) : 0};
}

Vector3 BezierSpline3D::evalPosition(double t) const {
  const auto [segment, localTime] = find(t);
  return segment.getValue(localTime);
}

Vector3 BezierSpline3D::evalTangent(double t) const {
  const auto [segment, localTime] = find(t);
  return segment.getDerivative(localTime).normalized();
}

Vector3 BezierSpline3D::evalNormal(double t) const {
  const auto [segment, localTime] = find(t);
  return segment.get2ndDerivative(localTime).normalized();
}

double BezierSpline3D::length() const {
  ASSERT(!segments.empty());
  return segments.back().accumLength;
}

}  // namespace models
