// Encounters on the player's world map: chests and mines to empty, and bosses to fight. Dead bosses can be
// revived for another fight.
//
// An encounter begins when the server has stored the map, and its result is reported. During a fight the map
// is closed, so what happens after it only concerns the map's data.
#pragma once

#include <functional>

#include "lobby/battles/boss_rewards.h"
#include "lobby/battles/encounter.h"
#include "runtime/record.h"

namespace lobby {

class BossRevivals;
class Client;
class WorldMapSync;
class WorldMapVisit;

class WorldMapEncounters {
 public:
  WorldMapEncounters(Client& client, WorldMapVisit& visit, WorldMapSync& sync, BossRevivals& revivals)
      : client_(client), visit_(visit), sync_(sync), revivals_(revivals) {}

  void handleTouch(const Encounter& encounter);  // called when the player taps the encounter's cell

 private:
  bool requireCompleteDeck();
  void start(const Encounter& encounter);
  // Reports to the server that the player has emptied the cell.
  void consume(const Encounter& encounter, runtime::Record params,
               std::function<void(const runtime::RecordPtr& answer)> on_answer);

  void openChest(const Encounter& encounter);
  void emptyMine(const Encounter& encounter);

  void fight(const Encounter& boss);
  void handleVictory(const Encounter& boss);

  void offerRevival(const Encounter& dead_boss);
  void fightRevivedBoss(const Encounter& dead_boss);
  void handleVictoryOverRevivedBoss(const Encounter& boss);

  Client& client_;
  WorldMapVisit& visit_;
  WorldMapSync& sync_;
  BossRevivals& revivals_;
  BossRewards rewards_{client_};
};

}  // namespace lobby
