#include "runtime/geometry.h"

#include <algorithm>
#include <cmath>

namespace runtime {

double Point::length() const { return std::sqrt(x * x + y * y); }

bool Rectangle::contains(Point point) const {
  return point.x >= x && point.y >= y && point.x < right() && point.y < bottom();
}

bool Rectangle::intersects(const Rectangle& other) const {
  return x < other.right() && other.x < right() && y < other.bottom() && other.y < bottom();
}

Rectangle Rectangle::united(const Rectangle& other) const {
  if (other.empty()) return *this;
  if (empty()) return other;
  const double left = std::min(x, other.x), top = std::min(y, other.y);
  return {left, top, std::max(right(), other.right()) - left, std::max(bottom(), other.bottom()) - top};
}

Matrix Matrix::operator*(const Matrix& inner) const {
  const Point origin = *this * Point{inner.tx, inner.ty};
  return {a * inner.a + c * inner.b,
          b * inner.a + d * inner.b,
          a * inner.c + c * inner.d,
          b * inner.c + d * inner.d,
          origin.x,
          origin.y};
}

Matrix Matrix::inverted() const {
  const double determinant = a * d - b * c;
  if (determinant == 0) return {0, 0, 0, 0, 0, 0};
  return {d / determinant,
          -b / determinant,
          -c / determinant,
          a / determinant,
          (c * ty - d * tx) / determinant,
          (b * tx - a * ty) / determinant};
}

Rectangle Matrix::boundsOf(const Rectangle& box) const {
  const Point corners[] = {*this * Point{box.x, box.y}, *this * Point{box.right(), box.y},
                           *this * Point{box.x, box.bottom()}, *this * Point{box.right(), box.bottom()}};
  Point low = corners[0], high = corners[0];
  for (Point corner : corners) {
    low = {std::min(low.x, corner.x), std::min(low.y, corner.y)};
    high = {std::max(high.x, corner.x), std::max(high.y, corner.y)};
  }
  return {low.x, low.y, high.x - low.x, high.y - low.y};
}

}  // namespace runtime
