// Which dead bosses the player has revived for another fight.
//
// A revival costs a point, and lasts until the boss is dead again. If the fight can't begin, or if the game
// is closed during it, the player can fight the boss later without paying again.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "lobby/battles/encounter.h"
#include "runtime/record.h"

namespace lobby {

class Client;

class BossRevivals {
 public:
  explicit BossRevivals(Client& client) : client_(client) {}

  bool isPaid(const Encounter& boss) const;
  bool canPay() const;
  // Uses up a revival point, and removes the dead boss from the map. The server has to save both before the
  // fight begins.
  void pay(const Encounter& boss);
  // Called if the server couldn't be reached. Returns the dead boss to the map, where the player can fight it
  // later.
  void postponeFight(const Encounter& boss);

  // Defeats are reported when the map is loaded the next time.
  void rememberDefeatBy(const Encounter& boss);
  std::optional<std::uint32_t> unreportedDefeat() const;  // the boss's cell, as the server stores it
  void markDefeatReported();
  void readPaid(const runtime::Record& map_answer);  // the bosses that can still be fought; called after that

 private:
  Client& client_;
  std::vector<std::uint32_t> paid_;  // the bosses' cells, as the server stores them
};

}  // namespace lobby
