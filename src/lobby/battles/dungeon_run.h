// Entering the dungeon, and the results of a run. Opened by `Navigator::enterDungeon`.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "lobby/battles/battle_data.h"
#include "lobby/requests.h"
#include "runtime/signal.h"

namespace lobby {

class Client;
class Dialog_DungeonResult;
struct BattleEnd;
struct InventorySpecialCardSKU;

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
  enum class BossFight { none, lost, won };
  void showResults(const DungeonEntry& entry, BossFight boss_fight, const runtime::Record& answer);
  using SpecialCards = std::vector<const InventorySpecialCardSKU*>;
  struct Loot {
    std::string recipe;              // id of the card; "" if there is none
    std::string chest;               // the resource in the chest; "" if there is no chest
    std::uint32_t chest_amount = 0;  // of this resource
    SpecialCards special_cards;      // if these are in the chest
  };
  Loot takeLoot(const runtime::Record& answer);  // adds the loot to the player's record
  SpecialCards takeSpecialCards(const std::string& ids);
  void openResults(Dialog_DungeonResult& dialog, const Loot& loot);
  bool isTapTooEarly() const;
  void openLoot(const Loot& loot);
  void openChest(const Loot& loot);
  void offerRecipe(const std::string& id);
  void showCards(SpecialCards cards);  // shows them one after another

  Client& client_;
  double results_shown_at_ = 0;  // milliseconds of the device's clock
  runtime::Listener frames_;
};

}  // namespace lobby
