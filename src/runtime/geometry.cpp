/*
 * Calculates with rectangles, stored as a corner and a size, and with matrices that scale, rotate,
 * skew and move. Nothing is changed in place: each function returns a new value. Rectangles are
 * turned into edges to be combined, and back into a size for the result.
 */
#include "runtime/geometry.h"

#include <algorithm>
#include <cmath>

namespace runtime {

double Point::length() const { return std::sqrt(x * x + y * y); }

bool Rectangle::contains(Point point) const {
  // The left and upper edges belong to the rectangle, the others don't. Of two neighbours that
  // meet at x = 10, only the right one contains that point.
  return point.x >= x && point.y >= y && point.x < right() && point.y < bottom();
}

// Rectangles that merely touch don't intersect.
bool Rectangle::intersects(const Rectangle& other) const {
  return x < other.right() && other.x < right() && y < other.bottom() && other.y < bottom();
}

Rectangle Rectangle::united(const Rectangle& other) const {
  // Without these checks, an empty rectangle at (0, 0) would stretch the result to the origin.
  if (other.empty()) return *this;
  if (empty()) return other;
  const double leftEdge = std::min(x, other.x);
  const double topEdge = std::min(y, other.y);
  const double rightEdge = std::max(right(), other.right());
  const double bottomEdge = std::max(bottom(), other.bottom());
  return {leftEdge, topEdge, rightEdge - leftEdge, bottomEdge - topEdge};
}

// The product of two matrices with the columns (a, b), (c, d) and (tx, ty)
Matrix Matrix::operator*(const Matrix& inner) const {
  // The inner translation is mapped like any point: a scale of 2 with tx = 10, applied after a
  // move by 3, gives 2 * 3 + 10 = 16.
  const Point translation = *this * Point{inner.tx, inner.ty};
  return {.a = a * inner.a + c * inner.b,
          .b = b * inner.a + d * inner.b,
          .c = a * inner.c + c * inner.d,
          .d = b * inner.c + d * inner.d,
          .tx = translation.x,
          .ty = translation.y};
}

Matrix Matrix::inverted() const {
  const double determinant = a * d - b * c;
  if (determinant == 0) return {0, 0, 0, 0, 0, 0};
  // For a = d = 2 and tx = 10, the determinant is 4, and the result has a = 0.5 and tx = -20 / 4 =
  // -5. It maps 16 back to 3.
  return {.a = d / determinant,
          .b = -b / determinant,
          .c = -c / determinant,
          .d = a / determinant,
          .tx = (c * ty - d * tx) / determinant,
          .ty = (b * tx - a * ty) / determinant};
}

Rectangle Matrix::boundsOf(const Rectangle& box) const {
  const Point topLeft = *this * Point{box.x, box.y};
  const Point topRight = *this * Point{box.right(), box.y};
  const Point bottomLeft = *this * Point{box.x, box.bottom()};
  const Point bottomRight = *this * Point{box.right(), box.bottom()};

  // The matrix may rotate and mirror, so any of the corners can be the leftmost one.
  const double left = std::min({topLeft.x, topRight.x, bottomLeft.x, bottomRight.x});
  const double top = std::min({topLeft.y, topRight.y, bottomLeft.y, bottomRight.y});
  const double right = std::max({topLeft.x, topRight.x, bottomLeft.x, bottomRight.x});
  const double bottom = std::max({topLeft.y, topRight.y, bottomLeft.y, bottomRight.y});
  return {left, top, right - left, bottom - top};
}

}  // namespace runtime
