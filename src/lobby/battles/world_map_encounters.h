// What the player meets on his map: chests and mines that he empties, and bosses whom he fights.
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
  std::uint32_t slot = 0;         // in the server's storage
  std::shared_ptr<WorldMap> map;  // is needed after its view, which ends when a fight begins
};

class WorldMapEncounters {
 public:
  WorldMapEncounters(Client& client, WorldMapVisit& visit) : client_(client), visit_(visit) {}

  void touched(const Encounter& encounter);
  void ressurectBoss(const Encounter& dead);  // for a revival point, if the player wants to
  std::vector<std::uint32_t> revived;  // the words of those who have cost a point, and weren't fought yet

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
  struct Reward {                                // one of both
    const InventoryUnitCardSKU* card = nullptr;  // of which he gets a shard
    const BossBonus* bonus = nullptr;
  };
  Reward rewardFor(const Encounter& encounter) const;
  void takeReward(const Reward& reward, const runtime::Record& answer);
  void showResults(const Dialog_BossResults::Result& result, const std::string& info = {});  // then the map

  Client& client_;
  WorldMapVisit& visit_;
};

}  // namespace lobby
