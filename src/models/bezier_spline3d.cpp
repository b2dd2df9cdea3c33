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
  const double s = 1 - t;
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
  double length = 0, reached = start;
  Vector3 previous = getValue(start);
  const auto advance = [&](double t) {
    const Vector3 next = getValue(reached = t);
    length += Distance(previous, next);
    previous = next;
  };
  for (double t = start + dt; t <= end; t += dt) advance(t);
  if (reached < end) advance(end);
  return length;
}

void BezierSpline3D::setWithKnots(std::span<const Vector3> pKnots) {
  ASSERT(pKnots.size() > 1);
  const auto knot = [&](std::size_t i) { return pKnots[std::min(i, pKnots.size() - 1)]; };
  segments.assign(pKnots.size() - 1, {});
  double length = 0;
  for (std::size_t i = 0; i < segments.size(); ++i) {
    const Vector3 before = knot(i > 0 ? i - 1 : 0);
    segments[i].setFromEnds(knot(i), (knot(i + 1) - before) * 0.5, knot(i + 1),
                            (knot(i + 2) - knot(i)) * 0.5);
    segments[i].accumLength = length += segments[i].computePartialLength(0, 1, 0.01);
  }
  for (CurveSegment& segment : segments) segment.accumTime = segment.accumLength / length;
  segments.back().accumTime = 1;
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
  const auto [segment, local] = find(t);
  return segment.getValue(local);
}

Vector3 BezierSpline3D::evalTangent(double t) const {
  const auto [segment, local] = find(t);
  return segment.getDerivative(local).normalized();
}

Vector3 BezierSpline3D::evalNormal(double t) const {
  const auto [segment, local] = find(t);
  return segment.get2ndDerivative(local).normalized();
}

double BezierSpline3D::length() const {
  ASSERT(!segments.empty());
  return segments.back().accumLength;
}

}  // namespace models
