// A chest that stands in the hero's way. It is empty, and disappears when the player taps it while the hero
// is beside it. The rooms of this version have none.
#pragma once

#include "battle/board/entity.h"
#include "battle/effects.h"

namespace battle {

class CardCell;

class CardObjectChestDungeon : public Entity {
 public:
  CardObjectChestDungeon(Game& game, const CardCell& cell);

  void HandleTap(runtime::Point hero);  // `hero` is the hero's position

  void Added() override;
  void Removed() override;

 private:
  EffectHandle glint_;
};

}  // namespace battle
