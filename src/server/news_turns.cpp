#include "server/news_turns.h"

#include <algorithm>

namespace server {

std::optional<unsigned> NewsTurns::nextGroup(double now, double interval) {
  // After a time without news, the next turn was due long ago. It is moved to one interval ago, in which each
  // group has one turn. So all groups get the first news at once.
  nextTurn_ = std::max(nextTurn_, now - interval);
  const bool isDue = turnsLeft_ > 0 && nextTurn_ <= now;
  if (!isDue) return std::nullopt;

  --turnsLeft_;
  nextTurn_ += interval / numGroups;  // with 500 ms, one group gets its news every 50 ms
  lastGroup_ = (lastGroup_ + 1) % numGroups;
  return lastGroup_;
}

}  // namespace server
