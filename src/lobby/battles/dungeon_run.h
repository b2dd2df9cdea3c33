// Runs through the dungeon, for members of a clan. Each costs an entry, but a run that was interrupted can be
// repeated for free. Opened by `Navigator::enterDungeon`.
#pragma once

#include <string>

#include "lobby/battles/battle_data.h"
#include "lobby/battles/dungeon_results.h"
#include "lobby/requests.h"
#include "runtime/signal.h"

namespace lobby {

class Client;
struct BattleEnd;

// What the server has decided about a run before it begins
struct DungeonEntry {
  explicit DungeonEntry(const runtime::Record& answer);
  bool hasBoss() const { return boss_encounter_room >= 0; }

  int boss_encounter_room = -1, chest_encounter_room = -1;  // -1 if there is none
  std::string boss_reward, target_recipe;  // target_recipe: the boss's card, whose recipe can be won
  double difficulty = 1;
};
BattleData dungeonRun(const GameSession& session, const DungeonEntry& entry);

class DungeonRuns {
 public:
  explicit DungeonRuns(Client& client);

 private:
  void enterDungeon();  // sells an entry to members of a clan
  void buyEntry(const Requests::Price& price);
  void launchDungeon(const DungeonEntry& entry);
  void announceFreeEntryIfDue();
  void handleEntry(const runtime::Record& answer);
  void rememberEntry();
  void report(const DungeonEntry& entry, const BattleEnd& end);

  Client& client_;
  DungeonResults results_{client_};
  runtime::Listener frames_;
};

}  // namespace lobby
