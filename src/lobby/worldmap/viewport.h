// Which part of a map the stage shows.
#pragma once

#include <optional>

#include "lobby/worldmap/places.h"
#include "runtime/application.h"

namespace lobby {

class Viewport {
 public:
  explicit Viewport(const runtime::Application& application) : application_(application) {}

  runtime::Point target;               // the point in the middle of the stage
  std::optional<double> scale_to_fit;  // set for small maps: the scale at which the map fits the window

  // Pixels per unit of the map. On a phone, a hex is at least high enough to be tapped with a finger.
  double scale() const;
  // Returns the point of the map that is shown at this point of the stage.
  runtime::Point toWorld(runtime::Point stage_point) const;
  runtime::Rectangle shown() const;  // the visible part of the map

 private:
  const runtime::Application& application_;
};

}  // namespace lobby
