// An exit of a room. The open door appears over the closed one once the room is cleared.
#pragma once

#include "battle/board/entity.h"

namespace battle {

struct RoomObject;

class RoomExit : public Entity {
 public:
  RoomExit(Game& game, const RoomObject& tile);

  void Open() { visible = isCollidable = true; }
  bool isOpen() const { return visible; }

  bool HitTest(int mx, int my) const override;  // true anywhere on the cell, even beside the picture
};

}  // namespace battle
