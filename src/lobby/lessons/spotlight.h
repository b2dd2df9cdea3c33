// Darkens the stage, except for a spot with round corners.
#pragma once

#include <optional>

#include "gui/panel.h"
#include "runtime/container.h"
#include "runtime/shape.h"

namespace gui {
class Gui;
}

namespace lobby {

// All positions and sizes are in pixels of the stage. How dark it gets is set by `alpha`.
class Spotlight : public runtime::Container {
 public:
  explicit Spotlight(gui::Gui& gui);

  // Without a spot, the whole stage is dark. `pixels_per_unit` is the scale of the gui.
  void moveTo(const std::optional<runtime::Rectangle>& spot, runtime::Point stage_size,
              double pixels_per_unit);
  bool isAt(const std::optional<runtime::Rectangle>& spot, runtime::Point stage_size) const;

 private:
  void coverWithHole(const runtime::Rectangle& spot, double pixels_per_unit);
  void darkenOutside(const runtime::Rectangle& area);
  void darken(const runtime::Rectangle& part);

  gui::Panel& hole_picture_;  // a dark picture with a round hole, which can be stretched
  runtime::Shape& dark_rectangles_ = make<runtime::Shape>();
  // The place of the last call; before the first one, no spot is at this place
  std::optional<runtime::Rectangle> spot_ = runtime::Rectangle{};
  runtime::Point stage_size_;
};

}  // namespace lobby
