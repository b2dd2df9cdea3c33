// What players discover on the world map: bosses, chests and resources. Their clients draw it at random, so
// the server can only reject numbers that luck doesn't explain.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "core/cell.h"
#include "lobby/worldmap/discoveries.h"

namespace server {

class Player;

// How often each of `lobby::discoveries` was found
using FindCounts = std::array<std::uint32_t, std::size(lobby::discoveries)>;

// Return what can be discovered in the cell, or its index in `lobby::discoveries`. Throw a Refusal if there
// is nothing.
const lobby::Discovery& requireDiscovery(const core::Cell& cell);
std::size_t indexOfDiscovery(const core::Cell& cell);

// Adds new finds to the player's totals. Throws a Refusal if there are too many for the cells that the player
// has explored. `explored` is the number of new ones.
void countFinds(Player& player, const FindCounts& found, std::uint32_t explored);

}  // namespace server
