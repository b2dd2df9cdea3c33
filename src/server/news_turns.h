// Decides when players get news, such as chat messages.
//
// Clients that get news poll again at once, and other requests have to wait meanwhile. So players are divided
// into groups that have their turns one after the other.
#pragma once

#include <optional>

namespace server {

class NewsTurns {
 public:
  static constexpr unsigned numGroups = 10;

  void grantToAll() { turnsLeft_ = numGroups; }  // called when there is news
  // Returns the next group whose turn is due, if there is one. Call it again until there is none. Each group
  // has a turn in every `interval`. Times are in milliseconds.
  std::optional<unsigned> nextGroup(double now, double interval);

 private:
  unsigned lastGroup_ = 0;   // the last one that had a turn
  unsigned turnsLeft_ = 0;   // how many groups after it will have one; then none until there is more news
  double nextTurn_ = -1000;  // when the next group has its turn
};

}  // namespace server
