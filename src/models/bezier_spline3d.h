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
  double computePartialLength(double start, double end, double dt) const;  // in steps of dt

 protected:
  Vector3 B0, B1, B2, B3;
};

// Its t also runs from 0 to 1, and is divided among the curves by their lengths.
class BezierSpline3D {
 public:
  void setWithKnots(std::span<const Vector3> pKnots);  // at least two
  void reset() { segments.clear(); }

  Vector3 evalPosition(double t) const;
  Vector3 evalTangent(double t) const;  // of length 1
  Vector3 evalNormal(double t) const;   // the direction in which the curve bends, of length 1
  double length() const;

 private:
  struct CurveSegment : BezierFunction3D {
    double accumTime = 0, accumLength = 0;  // at its end
  };
  struct Place {
    const CurveSegment& segment;
    double t;
  };
  Place find(double t) const;

  std::vector<CurveSegment> segments;
};

}  // namespace models
