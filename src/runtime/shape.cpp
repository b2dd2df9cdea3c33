#include "runtime/shape.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "runtime/canvas.h"

namespace runtime {

Shape& Shape::rectangle(Rectangle box, Rgb color, double alpha, double cornerRadius) {
  const double radius = std::clamp(cornerRadius, 0.0, std::min(box.width, box.height) / 2);
  return add(box, radius, radius, color, alpha);
}

Shape& Shape::ellipse(Rectangle box, Rgb color, double alpha) {
  return add(box, box.width / 2, box.height / 2, color, alpha);
}

// Adds a box with rounded corners. Its top and bottom are approximated by slices with straight sides.
Shape& Shape::add(Rectangle box, double radiusX, double radiusY, Rgb color, double alpha) {
  // Adds a slice between the heights `top` and `bottom`. Its upper edge is shorter than the box by `topInset`
  // on each side, its lower edge by `bottomInset`.
  const auto addSlice = [&](double top, double topInset, double bottom, double bottomInset) {
    const Point topLeft{box.x + topInset, top};
    const Point topRight{box.right() - topInset, top};
    const Point bottomLeft{box.x + bottomInset, bottom};
    const Point bottomRight{box.right() - bottomInset, bottom};
    areas_.push_back({{topLeft, topRight, bottomLeft, bottomRight}, color, static_cast<float>(alpha)});
  };

  const int numSlices = radiusY > 0 ? std::clamp(static_cast<int>(radiusY), 2, 16) : 0;
  // The outer edge of the next slice: its distance from the top or bottom of the box, and from the sides.
  double outerDepth = 0;
  double outerInset = radiusX;
  for (int i = 1; i <= numSlices; ++i) {
    const double angle = std::numbers::pi / 2 * i / numSlices;
    const double innerDepth = radiusY * (1 - std::cos(angle));
    const double innerInset = radiusX * (1 - std::sin(angle));
    addSlice(box.y + outerDepth, outerInset, box.y + innerDepth, innerInset);
    addSlice(box.bottom() - innerDepth, innerInset, box.bottom() - outerDepth, outerInset);
    outerDepth = innerDepth;
    outerInset = innerInset;
  }
  const bool hasStraightSides = box.height > 2 * radiusY;
  if (hasStraightSides) addSlice(box.y + radiusY, /*topInset=*/0, box.bottom() - radiusY, /*bottomInset=*/0);
  return *this;
}

Shape& Shape::line(Point from, Point to, double thickness, Rgb color, double alpha) {
  const Point way = to - from;
  const double length = way.length();
  // Half of the thickness, at right angles to the line. It points down if the line leads to the right.
  Point down;
  if (length > 0) down = Point{-way.y, way.x} * (thickness / 2 / length);

  const Point topLeft = from - down;
  const Point topRight = to - down;
  const Point bottomLeft = from + down;
  const Point bottomRight = to + down;
  areas_.push_back({{topLeft, topRight, bottomLeft, bottomRight}, color, static_cast<float>(alpha)});
  return *this;
}

std::optional<Rectangle> Shape::contentBounds(const Matrix& toSpace) const {
  std::optional<Rectangle> bounds;
  for (const Area& area : areas_) {
    const auto& [topLeft, topRight, bottomLeft, bottomRight] = area.corners;
    const double left = std::min({topLeft.x, topRight.x, bottomLeft.x, bottomRight.x});
    const double top = std::min({topLeft.y, topRight.y, bottomLeft.y, bottomRight.y});
    const double right = std::max({topLeft.x, topRight.x, bottomLeft.x, bottomRight.x});
    const double bottom = std::max({topLeft.y, topRight.y, bottomLeft.y, bottomRight.y});
    const Rectangle box = toSpace.boundsOf({left, top, right - left, bottom - top});
    bounds = bounds ? bounds->united(box) : box;
  }
  return bounds;
}

// Whether the point is inside the quadrilateral. Then it is on the same side of all edges.
static bool isInside(const std::array<Point, 4>& corners, Point point) {
  const auto& [topLeft, topRight, bottomLeft, bottomRight] = corners;
  const Point cornersAround[] = {topLeft, topRight, bottomRight, bottomLeft, topLeft};
  bool isLeftOfAny = false;
  bool isRightOfAny = false;
  for (int i = 0; i < 4; ++i) {
    const Point corner = cornersAround[i];
    const Point edge = cornersAround[i + 1] - corner;
    const Point toPoint = point - corner;
    const double crossProduct = edge.x * toPoint.y - edge.y * toPoint.x;  // its sign shows the side
    if (crossProduct < 0) isLeftOfAny = true;
    if (crossProduct > 0) isRightOfAny = true;
  }
  return isLeftOfAny != isRightOfAny;
}

bool Shape::covers(Point point) const {
  for (const Area& area : areas_) {
    if (isInside(area.corners, point)) return true;
  }
  return false;
}

void Shape::draw(Canvas& canvas) const {
  for (const Area& area : areas_) canvas.fill(area.corners, Color(area.color), area.alpha);
}

}  // namespace runtime
