// A run through the dungeon: what the server has decided about it, and the battle that follows from that.
#pragma once

#include <string>

#include "lobby/battles/battle_data.h"
#include "runtime/record.h"

namespace lobby {

struct DungeonEntry {
  explicit DungeonEntry(const runtime::Record& answer);  // the server's answer to a request to enter
  bool hasBoss() const { return boss_encounter_room >= 0; }
  bool hasChest() const { return chest_encounter_room >= 0; }

  int boss_encounter_room, chest_encounter_room;  // -1 if there is none
  std::string boss_reward;
  std::string target_recipe;  // the boss's card, whose recipe can be won
  double difficulty;
};

// Describes the run for the battle module. The player must be in a clan, which provides the hero.
BattleData dungeonRun(const GameSession& session, const DungeonEntry& entry);

}  // namespace lobby
