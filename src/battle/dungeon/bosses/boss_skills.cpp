#include "battle/dungeon/bosses/boss_skills.h"

#include <algorithm>

#include "battle/dungeon/rooms/room.h"

namespace battle {

std::span<const BossSkill> bossSkills() { return {}; }

void BossAttack(CardObjectUnitDungeon& boss, const Done& done) {
  const auto skills = bossSkills();
  const std::string word = boss.cardInfo->word();
  const auto skill = std::ranges::find_if(skills, [&](const BossSkill& skill) { return word == skill.boss; });
  if (skill == skills.end()) return boss.EnemyAttack(done);
  skill->act(boss, *boss.room.playerUnit, done);
}

}  // namespace battle
