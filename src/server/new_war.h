// Draws what a clan war begins with: a field, and both teams on it.
#pragma once

#include <array>

#include "server/clan_war.h"
#include "server/war_team.h"

namespace server {

class Clan;
class Game;

struct WarSide {
  Clan& clan;
  WarTeam team;
};

// Returns a new war, which isn't saved yet. The first side is the blue team.
ClanWar drawWar(Game& game, const std::array<WarSide, 2>& sides);

}  // namespace server
