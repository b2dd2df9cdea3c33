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
  const auto addSlice = [&](double top, double topInset, double bottom, double bottomInset) {
    areas_.push_back({{{{box.x + topInset, top},
                        {box.right() - topInset, top},
                        {box.x + bottomInset, bottom},
                        {box.right() - bottomInset, bottom}}},
                      color,
                      static_cast<float>(alpha)});
  };
  const int numSlices = radiusY > 0 ? std::clamp(static_cast<int>(radiusY), 2, 16) : 0;
  // The outer edge of the next slice: its distance from the top or bottom of the box, and from the sides.
  double outerDepth = 0, outerInset = radiusX;
  for (int i = 1; i <= numSlices; ++i) {
    const double angle = std::numbers::pi / 2 * i / numSlices;
    const double innerDepth = radiusY * (1 - std::cos(angle)), innerInset = radiusX * (1 - std::sin(angle));
    addSlice(box.y + outerDepth, outerInset, box.y + innerDepth, innerInset);
    addSlice(box.bottom() - innerDepth, innerInset, box.bottom() - outerDepth, outerInset);
    outerDepth = innerDepth;
    outerInset = innerInset;
  }
  const bool hasStraightSides = box.height > 2 * radiusY;
  if (hasStraightSides) addSlice(box.y + radiusY, 0, box.bottom() - radiusY, 0);
  return *this;
}

Shape& Shape::line(Point from, Point to, double thickness, Rgb color, double alpha) {
  const Point way = to - from;
  const double length = way.length();
  // From the middle of the line to its lower edge, if the line leads to the right
  const Point down = length > 0 ? Point{-way.y, way.x} * (thickness / 2 / length) : Point{};
  const Point topLeft = from - down, topRight = to - down, bottomLeft = from + down, bottomRight = to + down;
  areas_.push_back({{{topLeft, topRight, bottomLeft, bottomRight}}, color, static_cast<float>(alpha)});
  return *this;
}

std::optional<Rectangle> Shape::contentBounds(const Matrix& toSpace) const {
  const auto isLeftOf = [](Point one, Point other) { return one.x < other.x; };
  const auto isAbove = [](Point one, Point other) { return one.y < other.y; };
  std::optional<Rectangle> bounds;
  for (const Area& area : areas_) {
    const auto [left, right] = std::minmax_element(area.corners.begin(), area.corners.end(), isLeftOf);
    const auto [top, bottom] = std::minmax_element(area.corners.begin(), area.corners.end(), isAbove);
    const Rectangle box = toSpace.boundsOf({left->x, top->y, right->x - left->x, bottom->y - top->y});
    bounds = bounds ? bounds->united(box) : box;
  }
  return bounds;
}

bool Shape::covers(Point point) const {
  // A point is inside if it is on the same side of all edges.
  const auto isInside = [&](const Area& area) {
    constexpr int cornersAround[] = {0, 1, 3, 2, 0};
    bool isLeftOfAny = false, isRightOfAny = false;
    for (int i = 0; i < 4; ++i) {
      const Point corner = area.corners[cornersAround[i]];
      const Point edge = area.corners[cornersAround[i + 1]] - corner;
      const double crossProduct = edge.x * (point.y - corner.y) - edge.y * (point.x - corner.x);
      if (crossProduct < 0) isLeftOfAny = true;
      if (crossProduct > 0) isRightOfAny = true;
    }
    return isLeftOfAny != isRightOfAny;
  };
  return std::any_of(areas_.begin(), areas_.end(), isInside);
}

void Shape::draw(Canvas& canvas) const {
  for (const Area& area : areas_) canvas.fill(area.corners, Color(area.color), area.alpha);
}

}  // namespace runtime
