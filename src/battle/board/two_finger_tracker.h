// Follows a gesture of two fingers. Nothing uses it yet, because buttons zoom the board.
#pragma once

#include <array>
#include <map>

#include "runtime/geometry.h"

namespace battle {

class TwoFingerTracker {
 public:
  void Update(const std::map<int, runtime::Point>& touches);  // called in each frame with all fingers

  bool isZooming = false;  // reset when the gesture ends, but never set yet
  // Their positions in this frame and in the previous one. A new gesture begins without a movement.
  std::array<runtime::Point, 2> current{}, previous{};
  runtime::Point vector() const { return current[0] - current[1]; }
  runtime::Point previousVector() const { return previous[0] - previous[1]; }

 private:
  bool isTracking_ = false;  // exactly two fingers touch the screen
};

}  // namespace battle
