// Which part of a map the stage shows.
#pragma once

#include <optional>

#include "lobby/worldmap/places.h"
#include "runtime/application.h"

namespace lobby {

class Viewport {
 public:
  explicit Viewport(const runtime::Application& application) : application_(application) {}

  runtime::Point target;       // the place in the middle
  std::optional<double> zoom;  // at which a small map fits the window

  // Pixels for each unit of the map: on a phone a hex is at least as high as a finger can hit.
  double scale() const;
  runtime::Point toWorld(runtime::Point stage_point) const;
  runtime::Rectangle shown() const;

 private:
  const runtime::Application& application_;
};

}  // namespace lobby
