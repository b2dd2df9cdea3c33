#include "battle/board/two_finger_tracker.h"

#include <iterator>

namespace battle {

void TwoFingerTracker::Update(const std::map<int, runtime::Point>& touches) {
  const bool wasZooming = isZooming;
  isZooming = touches.size() == 2;
  if (!isZooming) return;

  const auto first = touches.begin();
  const auto second = std::next(first);
  const std::array<runtime::Point, 2> positions{first->second, second->second};
  previous = wasZooming ? current : positions;
  current = positions;
}

}  // namespace battle
