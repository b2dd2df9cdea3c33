// Which part of a map the stage shows.
#pragma once

#include "lobby/worldmap/places.h"
#include "runtime/application.h"

namespace lobby {

class Viewport {
 public:
  explicit Viewport(const runtime::Application& application) : application_(application) {}

  runtime::Point target;  // the place in the middle
  double zoom = 1;        // on a computer, whose display may be much larger than a small map

  // Pixels for each unit of the map: on a phone a hex is as high as a finger can hit.
  double scale() const;
  runtime::Point toWorld(runtime::Point stage_point) const;
  runtime::Rectangle shown() const;

 private:
  const runtime::Application& application_;
};

}  // namespace lobby
