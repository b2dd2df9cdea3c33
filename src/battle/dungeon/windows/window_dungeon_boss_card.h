// Introduces the boss. Opened by ModeDungeon when the hero has entered the boss's room.
#pragma once

#include "battle/dungeon/windows/dungeon_card.h"

namespace battle {

class CardObjectUnitDungeon;

class WindowDungeonBossCard : public DungeonCard {
 public:
  WindowDungeonBossCard(Game& game, const CardObjectUnitDungeon& boss) : DungeonCard(game), boss_(boss) {}

  void Added() override;

 private:
  SkillText skillOfBoss() const;
  double estimatedHealth() const;
  int estimatedDamage() const;

  const CardObjectUnitDungeon& boss_;
};

}  // namespace battle
