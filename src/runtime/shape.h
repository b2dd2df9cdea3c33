// Plain areas of colour in the display tree.
#pragma once

#include <array>
#include <vector>

#include "runtime/display_object.h"

namespace runtime {

// The pointer only hits the filled areas.
class Shape : public DisplayObject {
 public:
  // Each adds an area and returns the shape itself.
  Shape& rectangle(Rectangle box, Rgb color = 0xFFFFFF, double alpha = 1, double cornerRadius = 0);
  Shape& ellipse(Rectangle box, Rgb color = 0xFFFFFF, double alpha = 1);
  Shape& line(Point from, Point to, double thickness, Rgb color = 0xFFFFFF, double alpha = 1);
  void clear() { areas_.clear(); }

  std::optional<Rectangle> contentBounds(const Matrix& toSpace) const override;
  bool covers(Point point) const override;
  void draw(Canvas& canvas) const override;

 private:
  struct Area {
    std::array<Point, 4> corners;  // top left, top right, bottom left, bottom right
    Rgb color;
    float alpha;
  };
  Shape& add(Rectangle box, double radiusX, double radiusY, Rgb color, double alpha);

  std::vector<Area> areas_;
};

}  // namespace runtime
