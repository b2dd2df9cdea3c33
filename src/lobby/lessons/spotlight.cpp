#include "lobby/lessons/spotlight.h"

#include <algorithm>
#include <cmath>

#include "gui/gui.h"

namespace lobby {

using runtime::Point, runtime::Rectangle;

// The picture's corners keep their size, while its middle is stretched.
static constexpr double hole_picture_size = 128, hole_picture_corner = 63, hole_radius = 51;

Spotlight::Spotlight(gui::Gui& gui)
    : hole_picture_(make<gui::Panel>(gui.picture("tutorial_hole"),
                                     /*border=*/Point{hole_picture_corner, hole_picture_corner},
                                     /*size=*/Point{hole_picture_size, hole_picture_size})) {}

bool Spotlight::isAt(const std::optional<Rectangle>& spot, Point stage_size) const {
  return spot == spot_ && stage_size == stage_size_;
}

void Spotlight::moveTo(const std::optional<Rectangle>& spot, Point stage_size, double pixels_per_unit) {
  spot_ = spot;
  stage_size_ = stage_size;
  dark_rectangles_.clear();
  hole_picture_.visible = spot.has_value();
  if (spot) {
    coverWithHole(*spot, pixels_per_unit);
  } else {
    darkenOutside(/*area=*/{});  // an empty area: darkens everything
  }
}

// Lays a dark picture with a hole over the spot, and darkens the stage around the picture. From left to
// right, the picture shows: dark edge | bright margin | spot | bright margin | dark edge
void Spotlight::coverWithHole(const Rectangle& spot, double pixels_per_unit) {
  const double shorter_side = std::min(spot.width, spot.height);
  const double margin = std::clamp(0.15 * shorter_side, 8 * pixels_per_unit, 24 * pixels_per_unit);

  // Around small spots, the hole ends in half circles. Around larger ones, these would cover the spot's
  // corners. A round corner cuts off 0.29 of its radius from both sides, which must fit into the margin. So
  // the radius is 1 / 0.29 = 3.4 margins at most.
  const double half_circle_radius = shorter_side / 2 + margin;
  const double largest_radius = 3.4 * margin;
  const double radius = std::min(half_circle_radius, largest_radius);
  const double scale = radius / hole_radius;
  const double dark_edge = (hole_picture_size / 2 - hole_radius) * scale;

  // Whole pixels, so that there is no seam between the picture and its surroundings
  const double border = margin + dark_edge;
  const double width = std::round(spot.width + 2 * border);
  const double height = std::round(spot.height + 2 * border);
  const double left = std::round(spot.center().x - width / 2);
  const double top = std::round(spot.center().y - height / 2);
  hole_picture_.setPosition({left, top});
  hole_picture_.setScale(scale);
  hole_picture_.resize({width / scale, height / scale});  // stretches it between its round corners
  darkenOutside({left, top, width, height});
}

// Covers the stage with four dark rectangles around the area.
void Spotlight::darkenOutside(const Rectangle& area) {
  const auto [stage_width, stage_height] = stage_size_;
  const Rectangle above{0, 0, stage_width, area.y};
  const Rectangle below{0, area.bottom(), stage_width, stage_height - area.bottom()};
  const Rectangle left{0, area.y, area.x, area.height};
  const Rectangle right{area.right(), area.y, stage_width - area.right(), area.height};
  for (const Rectangle& part : {above, below, left, right}) darken(part);
}

void Spotlight::darken(const Rectangle& part) {
  constexpr runtime::Rgb night = 0x0A0610;
  const bool is_visible = part.width > 0 && part.height > 0;  // false if the area reaches the stage's edge
  if (is_visible) dark_rectangles_.rectangle(part, night);
}

}  // namespace lobby
