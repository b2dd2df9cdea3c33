// A raid: the player robs another player of similar strength, whose cards are played by the computer.
#pragma once

#include <cstddef>
#include <string>

#include "lobby/battles/battle_data.h"
#include "lobby/data/raid_candidate.h"
#include "runtime/record.h"

namespace lobby {

class Client;

// Describes the battle. `forces` are the player's fused units and card levels.
BattleData raidBattle(const GameSession& session, const RaidForces& forces, const RaidCandidate& victim,
                      runtime::PRNG& chance);

class Raid {
 public:
  explicit Raid(Client& client) : client_(client) {}
  // Begins the raid if the player has attempts left. `slot` is the candidate's place on the screen.
  void begin(const RaidCandidate& candidate, std::size_t slot);

 private:
  bool launch(const RaidCandidate& candidate, const runtime::Record& answer);
  void runBattle(const RaidCandidate& candidate, const RaidForces& forces, const std::string& signing_salt);
  void finish(const std::string& signing_salt, bool victory);
  void showResults(const runtime::Record& answer, bool victory);

  Client& client_;
};

}  // namespace lobby
