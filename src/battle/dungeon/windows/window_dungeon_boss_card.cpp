#include "battle/dungeon/windows/window_dungeon_boss_card.h"

#include "battle/card_info.h"
#include "battle/dungeon/mode_dungeon.h"
#include "runtime/text.h"

namespace battle {

// Bosses show the skill pictures of their cards in duels. Only the cobra has a different one, since it heals
// in duels but poisons in the dungeon.
static std::string skillPicture(const CardInfo& card) {
  if (card.name == "c_green_cobra") return "poison_skill";
  return card.name + "_skill";
}

// Called when the window opens.
void WindowDungeonBossCard::Added() {
  DungeonCard::Added();
  const CardInfo& card = *boss_.cardInfo;
  const std::string title = game.Text(TextBank::DUNGEON_BOSS) + runtime::toUpper(card.title);  // "BOSS COBRA"
  Fill({.card = card,
        .typeID = boss_.typeID,
        .stat = boss_.stat,
        .health = boss_.health,
        .damage = boss_.power,
        .title = title,
        .skills = {skillOfBoss()}});
  AddCloseButton([this] { FlyOut(); });
}

SkillText WindowDungeonBossCard::skillOfBoss() const {
  const CardInfo& card = *boss_.cardInfo;
  const std::size_t lastUnderscore = card.name.rfind('_');
  const std::string bossName = runtime::toUpper(card.name.substr(lastUnderscore + 1));  // such as "COBRA"
  SkillText skill;
  skill.picture = skillPicture(card);
  skill.name = game.Text(TextBank::DUNGEON_SKILL);
  skill.description = game.Text(TextBank::DUNGEON_BOSS_SKILL + bossName);
  return skill;
}

}  // namespace battle
