// A player who looks for a duel.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace server {

class Rules;

struct Seeker {
  std::string player;
  int version;       // of the client's gameplay rules
  int checksum = 0;  // the client's bridge::battleChecksum; 0 for older clients, which don't send it
  std::vector<std::string> maps;
  std::uint32_t bet = 0;    // coins, in the arena
  bool acceptsBot = false;  // gets a bot if the opponent doesn't come
  std::uint32_t league = 0;
  bool acceptsNextLeague = false;  // also meets its players
  std::string clientRun = {};      // identifies the client program from its start until it is closed

  bool hasSameRules(const Seeker& other) const;  // and the same cards
  // Returns the maps on which these two players can meet; an empty list if they can't meet.
  std::vector<std::string> mapsToMeet(const Seeker& other, const Rules& rules) const;
};

}  // namespace server
