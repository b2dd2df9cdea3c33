// Introduces the boss when his room is entered.
#pragma once

#include "battle/dungeon/windows/dungeon_card.h"

namespace battle {

class CardObjectUnitDungeon;

class WindowDungeonBossCard : public DungeonCard {
 public:
  WindowDungeonBossCard(Game& game, const CardObjectUnitDungeon& boss) : DungeonCard(game), boss_(boss) {}

  void Added() override;

 private:
  const CardObjectUnitDungeon& boss_;
};

}  // namespace battle
