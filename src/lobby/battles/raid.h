// Raids: the player robs another player of similar strength, whose cards are played by the computer.
#pragma once

#include <cstddef>
#include <string>

#include "lobby/battles/battle_data.h"

namespace lobby {

class Client;
struct BattleEnd;
struct RaidCandidate;
struct RaidForces;

// `forces`: the player's fused units and card levels
BattleData raidBattle(const GameSession& session, const RaidForces& forces, const RaidCandidate& victim,
                      runtime::PRNG& chance);

class Raid {
 public:
  explicit Raid(Client& client);
  void modalQueryAndShowRaid();  // finds candidates, and lets the player choose one

 private:
  void showRaid(const runtime::Record& candidates);
  void speedUp();
  void choose(const RaidCandidate& candidate, std::size_t slot);
  void launch(const RaidCandidate& candidate, const RaidForces& forces, const std::string& salt);
  void finish(const std::string& salt, bool victory);
  void showResults(const runtime::Record& answer, bool victory);

  Client& client_;
};

}  // namespace lobby
