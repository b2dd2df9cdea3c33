// What a player sees of a lobby.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "lobby/client.h"

namespace lobby {

class WorldMap;

std::string placeOf(Client& client);  // names the screen and the dialogs above it

struct Control {
  runtime::Point middle;
  std::string name, place;
};
std::vector<Control> controlsOf(Client& client, std::size_t most = 1000);  // controls that a tap would reach

// Returns all texts and controls of the home screen, except for remaining times and the prices for skipping
// them.
std::string homeText(Client& client);

// Returns the result in a battle's last box: "victory", "defeat" or "draw"; "" while the battle runs.
std::string resultOnBoard(const Client& client);

using Places = std::set<std::uint32_t>;
// Returns the places that were explored; not set if no world map is open.
std::optional<Places> exploredOnMap(Client& client);

}  // namespace lobby
