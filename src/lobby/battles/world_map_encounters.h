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

  void touched(const Encounter& encounter);
  void ressurectBoss(const Encounter& dead);  // asks for confirmation; costs a revival point
  // Cells of dead bosses whose revival the player has paid for, but who haven't been fought yet
  std::vector<std::uint32_t> revived;

 private:
  bool requireCompleteDeck();
  void meet(const Encounter& encounter);
  void consume(const Encounter& encounter, runtime::Record params,
               std::function<void(const runtime::RecordPtr& answer)> on_answer);

  void openChest(const Encounter& encounter);
  void emptyMine(const Encounter& encounter);

  void fight(const Encounter& encounter, bool ressurected);
  void ressurectedBossBeaten(const Encounter& encounter);
  void bossBeaten(const Encounter& encounter, double power);
  struct Reward {                                // only one of these is set
    const InventoryUnitCardSKU* card = nullptr;  // the player gets a shard of this card
    const BossBonus* bonus = nullptr;
  };
  Reward rewardFor(const Encounter& encounter) const;
  void takeReward(const Reward& reward, const runtime::Record& answer);
  // Shows the map again after the dialog has closed.
  void showResults(const Dialog_BossResults::Result& result, const std::string& info = {});

  Client& client_;
  WorldMapVisit& visit_;
};

}  // namespace lobby
