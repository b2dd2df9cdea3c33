// Runs through the dungeon, for members of a clan. Each costs an entry, but a run that was interrupted can be
// repeated for free. Opened by `Navigator::enterDungeon`.
#pragma once

#include "lobby/battles/dungeon_entry.h"
#include "lobby/battles/dungeon_results.h"
#include "lobby/requests/requests.h"
#include "runtime/signal.h"

namespace lobby {

class Client;
struct BattleEnd;

class DungeonRuns {
 public:
  explicit DungeonRuns(Client& client);

 private:
  void announceFreeEntryIfDue();
  void enterDungeon();  // sells an entry to members of a clan
  void buyEntry(const Requests::Price& price);
  void handleEntry(const runtime::Record& answer);
  void useUpEntry();
  void launchDungeon(const DungeonEntry& entry);
  void report(const DungeonEntry& entry, const BattleEnd& end);

  Client& client_;
  DungeonResults results_{client_};
  runtime::Listener frames_;
};

}  // namespace lobby
