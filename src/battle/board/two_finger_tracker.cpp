/*
 * Turns each frame's touches into a pair of current and previous positions while exactly two
 * fingers are down.
 */
#include "battle/board/two_finger_tracker.h"

#include <iterator>

namespace battle {

void TwoFingerTracker::Update(const std::map<int, runtime::Point>& touches) {
  const bool wasTracking = isTracking_;
  isTracking_ = touches.size() == 2;
  if (!isTracking_) {
    isZooming = false;
    return;
  }

  // The map is sorted by its keys, so each finger keeps its index while both stay down.
  const auto first = touches.begin();
  const auto second = std::next(first);
  const std::array<runtime::Point, 2> positions{first->second, second->second};
  previous = wasTracking ? current : positions;
  current = positions;
}

}  // namespace battle
