// Raids: the player robs another player of similar strength, whose cards are played by the computer. Opened
// by `Navigator::searchRaid`.
#pragma once

#include <cstddef>
#include <string>

#include "lobby/battles/battle_data.h"
#include "lobby/requests.h"
#include "lobby/screens/screen_raid.h"

namespace lobby {

class Client;
struct BattleEnd;

// `forces`: the player's fused units and card levels
BattleData raidBattle(const GameSession& session, const RaidForces& forces, const RaidCandidate& victim,
                      runtime::PRNG& chance);

class Raid {
 public:
  explicit Raid(Client& client);
  void modalQueryAndShowRaid();  // finds candidates, and lets the player choose one

 private:
  void showRaid(const runtime::Record& found);
  Screen_Raid::Candidates readCandidates(const runtime::Record& found) const;
  void openScreen(const Screen_Raid::Candidates& candidates);
  void offerVideoForRaids();
  void speedUp();
  void buyAttempts(const Requests::Price& price);
  void choose(const RaidCandidate& candidate, std::size_t slot);
  bool begin(const RaidCandidate& candidate, const runtime::Record& answer);
  void launch(const RaidCandidate& candidate, const RaidForces& forces, const std::string& signing_salt);
  void finish(const std::string& signing_salt, bool victory);
  void showResults(const runtime::Record& answer, bool victory);

  Client& client_;
};

}  // namespace lobby
