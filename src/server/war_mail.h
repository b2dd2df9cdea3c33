// Mail to the players who take part in a clan war. Its sender is their own clan.
#pragma once

#include "server/clan_war.h"
#include "server/war_team.h"

namespace server {

class Game;

void mailWarStart(Game& game, const ClanWar& war, std::uint32_t team, const Recruit& recruit);
// Informs the player whose fighter has died and, if another fighter has killed it, the killer. `turn` is
// counted from 0.
void mailDeath(Game& game, const ClanWar& war, const ClanWar::Fall& fall, std::uint32_t turn);
// The mail also contains the players' own rewards, in coins for each of their actions.
void mailWarResults(Game& game, const ClanWar& war);

}  // namespace server
