// A way out of a cleared room: a closed door, over which the open one appears.
#pragma once

#include "battle/board/entity.h"

namespace battle {

struct RoomObject;

class RoomExit : public Entity {
 public:
  RoomExit(Game& game, const RoomObject& tile);

  void Open() { visible = isCollidable = true; }
  bool isOpen() const { return visible; }

  bool HitTest(int mx, int my) const override;  // true on the whole cell, whatever the picture shows
};

}  // namespace battle
