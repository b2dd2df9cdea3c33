// Draws what a duel begins with: the map, who moves first, both hands and, if nobody else was found, a bot as
// the opponent.
#pragma once

#include <string>
#include <vector>

#include "server/duel.h"
#include "server/seeker.h"

namespace server {

// Returns a new duel between two players, or between a single one and a bot, on one of these maps.
Duel::Setup drawDuel(Game& game, const std::vector<Seeker>& players, const std::vector<std::string>& maps);

}  // namespace server
