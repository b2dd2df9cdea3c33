// Curves in space: a cubic Bezier curve, and a spline of such curves through a list of knots.
#pragma once

#include <span>
#include <vector>

#include "core/vector3.h"

namespace models {

using core::Vector3;

class BezierFunction3D {
 public:
  void setFromEnds(Vector3 start, Vector3 start_tangent, Vector3 end, Vector3 end_tangent);
  void setFromControlPoints(Vector3 b0, Vector3 b1, Vector3 b2, Vector3 b3);

  // t runs from 0 to 1
  Vector3 getValue(double t) const;
  Vector3 getDerivative(double t) const;
  Vector3 get2ndDerivative(double t) const;
  // Measures the length in steps of `dt`.
  double computePartialLength(double start, double end, double dt) const;

 protected:
  Vector3 B0, B1, B2, B3;
};

// A spline of curves through all knots. `t` runs from 0 to 1 over the whole spline, and longer curves take up
// a larger part of this range.
class BezierSpline3D {
 public:
  void setWithKnots(std::span<const Vector3> p_knots);  // needs at least two knots
  void reset() { segments.clear(); }

  Vector3 evalPosition(double t) const;
  Vector3 evalTangent(double t) const;  // of length 1
  Vector3 evalNormal(double t) const;   // the direction in which the curve bends, of length 1
  double length() const;

 private:
  struct CurveSegment : BezierFunction3D {
    double accumTime = 0, accumLength = 0;  // time and length of the spline up to the end of this curve
  };
  struct Place {
    const CurveSegment& segment;
    double t;
  };
  void distributeTime();
  Place find(double t) const;

  std::vector<CurveSegment> segments;
};

}  // namespace models
