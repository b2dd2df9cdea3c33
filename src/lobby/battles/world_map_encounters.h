// Encounters on the player's world map: chests and mines to empty, and bosses to fight. Dead bosses can be
// revived for another fight.
//
// An encounter begins when the server has stored the map, and its result is reported. During a fight the map
// is closed, so what happens after it only concerns the map's data.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "core/cell.h"
#include "lobby/battles/boss_rewards.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class WorldMap;
class WorldMapSync;
class WorldMapVisit;

struct Encounter {
  core::Cell cell;
  int x = 0, y = 0;
  std::uint32_t slot = 0;         // index of the cell in the server's storage
  std::shared_ptr<WorldMap> map;  // outlives its view, which is destroyed when a fight begins
  bool ressurected = false;       // a dead boss whom the player revives for the fight
};

class WorldMapEncounters {
 public:
  WorldMapEncounters(Client& client, WorldMapVisit& visit, WorldMapSync& sync)
      : client_(client), visit_(visit), sync_(sync) {}

  // Called when a map is loaded. Reads the bosses whose revival the player has paid for, but who haven't been
  // fought yet.
  void readRevivedBosses(const runtime::Record& answer);
  void handleTouch(const Encounter& encounter);  // called when the player taps the encounter's cell

 private:
  bool requireCompleteDeck();
  void start(const Encounter& encounter);
  // Reports to the server that the player has emptied the cell.
  void consume(const Encounter& encounter, runtime::Record params,
               std::function<void(const runtime::RecordPtr& answer)> on_answer);

  void openChest(const Encounter& encounter);
  void emptyMine(const Encounter& encounter);

  void ressurectBoss(const Encounter& dead);
  void payRessurection(const Encounter& dead);
  void fightRessurectedBoss(const Encounter& dead);
  void fight(const Encounter& encounter);
  void handleDefeat(const Encounter& encounter);
  void handleVictoryOverRessurectedBoss(const Encounter& encounter);
  void handleVictory(const Encounter& encounter, double power);

  Client& client_;
  WorldMapVisit& visit_;
  WorldMapSync& sync_;
  BossRewards rewards_{client_};
  std::vector<std::uint32_t> paid_revivals_;  // cells of dead bosses, as the server stores them
};

}  // namespace lobby
