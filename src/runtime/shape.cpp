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
  const auto slice = [&](double top, double topInset, double bottom, double bottomInset) {
    areas_.push_back({{{{box.x + topInset, top},
                        {box.right() - topInset, top},
                        {box.x + bottomInset, bottom},
                        {box.right() - bottomInset, bottom}}},
                      color,
                      static_cast<float>(alpha)});
  };
  const int numSlices = radiusY > 0 ? std::clamp(static_cast<int>(radiusY), 2, 16) : 0;
  // The outer edge of the next slice: its distance from the top or bottom of the box, and from the sides.
  double height = 0, inset = radiusX;
  for (int i = 1; i <= numSlices; ++i) {
    const double angle = std::numbers::pi / 2 * i / numSlices;
    const double nextHeight = radiusY * (1 - std::cos(angle)), nextInset = radiusX * (1 - std::sin(angle));
    slice(box.y + height, inset, box.y + nextHeight, nextInset);
    slice(box.bottom() - nextHeight, nextInset, box.bottom() - height, inset);
    height = nextHeight, inset = nextInset;
  }
  if (box.height > 2 * radiusY) slice(box.y + radiusY, 0, box.bottom() - radiusY, 0);
  return *this;
}

Shape& Shape::line(Point from, Point to, double thickness, Rgb color, double alpha) {
  const Point way = to - from;
  const double length = way.length();
  const Point side = length > 0 ? Point{-way.y, way.x} * (thickness / 2 / length) : Point{};
  areas_.push_back({{{from - side, to - side, from + side, to + side}}, color, static_cast<float>(alpha)});
  return *this;
}

std::optional<Rectangle> Shape::contentBounds(const Matrix& toSpace) const {
  std::optional<Rectangle> all;
  for (const Area& area : areas_) {
    const auto [left, right] = std::minmax_element(area.corners.begin(), area.corners.end(),
                                                   [&](Point a, Point b) { return a.x < b.x; });
    const auto [top, bottom] = std::minmax_element(area.corners.begin(), area.corners.end(),
                                                   [&](Point a, Point b) { return a.y < b.y; });
    const Rectangle box = toSpace.boundsOf({left->x, top->y, right->x - left->x, bottom->y - top->y});
    all = all ? all->united(box) : box;
  }
  return all;
}

bool Shape::covers(Point point) const {
  const auto holds = [&](const Area& area) {
    constexpr int around[] = {0, 1, 3, 2, 0};
    int left = 0, right = 0;
    for (int i = 0; i < 4; ++i) {
      const Point corner = area.corners[around[i]], side = area.corners[around[i + 1]] - corner;
      const double turn = side.x * (point.y - corner.y) - side.y * (point.x - corner.x);
      left += turn<0, right += turn> 0;
    }
    return (left == 0) != (right == 0);  // the point is inside if it is on the same side of all edges
  };
  return std::any_of(areas_.begin(), areas_.end(), holds);
}

void Shape::draw(Canvas& canvas) const {
  for (const Area& area : areas_) canvas.fill(area.corners, Color(area.color), area.alpha);
}

}  // namespace runtime
