// The phase after the hero's, in which the room's traps act one after another.
#pragma once

#include <cstddef>

namespace battle {

class Room;

class DungeonPhase {
 public:
  explicit DungeonPhase(Room& room) : room_(room) {}

  void Begin();
  bool isActive() const { return isActive_; }

 private:
  void RunTrapsFrom(std::size_t index);

  Room& room_;
  bool isActive_ = false;
};

}  // namespace battle
