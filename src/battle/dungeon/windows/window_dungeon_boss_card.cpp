#include "battle/dungeon/windows/window_dungeon_boss_card.h"

#include <algorithm>
#include <cmath>

#include "battle/card_info.h"
#include "battle/dungeon/mode_dungeon.h"
#include "runtime/text.h"

namespace battle {

// Bosses show the skill pictures of their cards in duels. Only the cobra has a different one, since it heals
// in duels but poisons in the dungeon.
static std::string skillPicture(const CardInfo& card) {
  return card.name == "c_green_cobra" ? "poison_skill" : card.name + "_skill";
}

// The health and damage on this card are estimates that grow evenly from room to room. The boss's actual
// values grow faster: see Dungeon::healthScale and powerScale.
void WindowDungeonBossCard::Added() {
  DungeonCard::Added();
  const CardInfo& card = *boss_.cardInfo;
  const DungeonStat& stat = boss_.stat;
  const int room = boss_.room.mode.roomIndex;
  const double difficulty = boss_.room.mode.dungeon.difficulty;
  const std::string bossName = runtime::toUpper(card.name.substr(card.name.rfind('_') + 1));  // "COBRA"
  const SkillText skill{.picture = skillPicture(card),
                        .name = game.Text(TextBank::DUNGEON_SKILL),
                        .description = game.Text(TextBank::DUNGEON_BOSS_SKILL + bossName)};
  const double estimatedHealth = std::floor(stat.hp * (stat.hp_mult + room * 0.5) * difficulty);
  const double estimatedDamage = stat.damage * (1 + room) * difficulty;
  Fill({.card = card,
        .typeID = boss_.typeID,
        .stat = stat,
        .health = std::max(1., estimatedHealth),
        .damage = static_cast<int>(estimatedDamage),
        .title = game.Text(TextBank::DUNGEON_BOSS) + runtime::toUpper(card.title),
        .skills = {skill}});
  AddCloseButton([this] { FlyOut(); });
}

}  // namespace battle
