// What somebody sees who sits before a lobby.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "lobby/client.h"

namespace lobby {

class WorldMap;

std::string placeOf(Client& client);  // the screen, and what lies above it

struct Control {
  runtime::Point middle;
  std::string name, place;
};
std::vector<Control> controlsOf(Client& client, std::size_t most = 1000);  // that a press would reach

// All that the kingdom tells, but how long something still takes, and what sparing the wait costs
std::string homeText(Client& client);

// What a battle's last box says: "victory", "defeat" or "draw". "": it goes on
std::string resultOnBoard(const Client& client);

// The places that he has explored. None: no map of his world is open.
using Places = std::set<std::uint32_t>;
std::optional<Places> exploredOnMap(Client& client);

}  // namespace lobby
