// The results of a run through the dungeon. A dialog shows how it went, and opens the loot: a boss's recipe,
// or what was in the chest.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "runtime/record.h"

namespace lobby {

class Client;
class Dialog_DungeonResult;
struct DungeonEntry;
struct InventorySpecialCardSKU;

class DungeonResults {
 public:
  enum class BossFight { none, lost, won };

  explicit DungeonResults(Client& client) : client_(client) {}
  // `answer` is the server's to the report of the run, and contains the reward.
  void show(const DungeonEntry& entry, BossFight boss_fight, const runtime::Record& answer);

 private:
  using SpecialCards = std::vector<const InventorySpecialCardSKU*>;
  struct Loot {
    std::string recipe;              // id of the card; "" if there is none
    std::string chest;               // the resource in the chest; "" if there is no chest
    std::uint32_t chest_amount = 0;  // of this resource
    SpecialCards special_cards;      // if these are in the chest
  };
  void open(Dialog_DungeonResult& dialog, const Loot& loot);
  bool isTapTooEarly() const;
  Loot takeLoot(const runtime::Record& answer);
  SpecialCards takeSpecialCards(const std::string& ids);
  void openLoot(const Loot& loot);
  void openChest(const Loot& loot);
  void showCards(SpecialCards cards);
  void offerRecipe(const std::string& id);

  Client& client_;
  double shown_at_ = 0;  // milliseconds of the device's clock
};

}  // namespace lobby
