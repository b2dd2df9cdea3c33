// Encounters on the player's world map: chests and mines to empty, and bosses to fight.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "core/cell.h"
#include "lobby/dialogs/dialog_boss_results.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class WorldMap;
class WorldMapVisit;
struct BossBonus;

struct Encounter {
  core::Cell cell;
  int x = 0, y = 0;
  std::uint32_t slot = 0;         // index of the cell in the server's storage
  std::shared_ptr<WorldMap> map;  // outlives its view, which is destroyed when a fight begins
};

class WorldMapEncounters {
 public:
  WorldMapEncounters(Client& client, WorldMapVisit& visit) : client_(client), visit_(visit) {}

  void handleTouch(const Encounter& encounter);
  // Asks whether to revive a dead boss for a revival point, and then begins the fight.
  void ressurectBoss(const Encounter& dead);
  // Cells of dead bosses whose revival the player has paid for, but who haven't been fought yet
  std::vector<std::uint32_t> paid_revivals;

 private:
  bool requireCompleteDeck();
  void start(const Encounter& encounter);
  // Reports to the server that the player has emptied the cell.
  void consume(const Encounter& encounter, runtime::Record params,
               std::function<void(const runtime::RecordPtr& answer)> on_answer);

  void openChest(const Encounter& encounter);
  void emptyMine(const Encounter& encounter);

  void payRessurection(const Encounter& dead);
  void fightRessurectedBoss(const Encounter& dead);
  void fight(const Encounter& encounter, bool ressurected);
  void handleDefeat(const Encounter& encounter, bool ressurected);
  void handleVictoryOverRessurectedBoss(const Encounter& encounter);
  void handleVictory(const Encounter& encounter, double power);
  struct Reward {                                // only one of these is set
    const InventoryUnitCardSKU* card = nullptr;  // the player gets a shard of this card
    const BossBonus* bonus = nullptr;
  };
  Reward rewardFor(const Encounter& encounter) const;
  void takeReward(const Reward& reward, const runtime::Record& answer);
  // `shards`: the player's shards of the reward's card; null if the reward is a bonus or a complete card
  void showReward(const Reward& reward, const InventoryItem* shards, const runtime::Record& answer);
  // `info` explains the reward when the player asks for it.
  void showResults(const Dialog_BossResults::Result& result, const std::string& info = {});
  void showVictory(Dialog_BossResults& dialog);
  void showWithVideoOffer(Dialog_BossResults& dialog);

  Client& client_;
  WorldMapVisit& visit_;
};

}  // namespace lobby
