// Introduces the boss. Opened by ModeDungeon when the hero has entered the boss's room.
#pragma once

#include "battle/dungeon/windows/dungeon_card.h"

namespace battle {

class DungeonEnemy;

class WindowDungeonBossCard : public DungeonCard {
 public:
  WindowDungeonBossCard(Game& game, const DungeonEnemy& boss) : DungeonCard(game), boss_(boss) {}

  void Added() override;

 private:
  SkillText skillOfBoss() const;

  const DungeonEnemy& boss_;
};

}  // namespace battle
