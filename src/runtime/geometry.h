// Points, rectangles and 2D matrices.
#pragma once

namespace runtime {

struct Point {
  double x = 0, y = 0;

  bool operator==(const Point&) const = default;
  Point operator+(Point other) const { return {x + other.x, y + other.y}; }
  Point operator-(Point other) const { return {x - other.x, y - other.y}; }
  Point operator*(double factor) const { return {x * factor, y * factor}; }
  double length() const;
};

struct Rectangle {
  double x = 0, y = 0, width = 0, height = 0;

  bool operator==(const Rectangle&) const = default;
  double right() const { return x + width; }
  double bottom() const { return y + height; }
  Point center() const { return {x + width / 2, y + height / 2}; }
  bool empty() const { return width <= 0 || height <= 0; }
  bool contains(Point point) const;
  bool intersects(const Rectangle& other) const;
  Rectangle united(const Rectangle& other) const;  // an empty rectangle adds nothing
};

// Maps (x, y) to (a·x + c·y + tx, b·x + d·y + ty).
struct Matrix {
  double a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;

  bool operator==(const Matrix&) const = default;
  Point operator*(Point point) const {
    return {a * point.x + c * point.y + tx, b * point.x + d * point.y + ty};
  }
  Matrix operator*(const Matrix& inner) const;     // applies `inner` first
  Matrix inverted() const;                         // all zeros if there is no inverse (scale 0)
  Rectangle boundsOf(const Rectangle& box) const;  // axis-aligned bounds of the mapped box
};

}  // namespace runtime
