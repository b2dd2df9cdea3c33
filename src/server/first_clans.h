// The clans of server.json, whose members are bots. They exist from the start, so that nobody plays alone.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Database;
class Game;
class Player;
class Rules;

// Adds the clans of server.json to a database that has no clans. If it is an old one, its players' clans are
// converted first (`old_clans.h`).
void beginClans(const Rules& rules, Database& database, double unixTime);

// A new player's record is a copy of a model player, which may name a clan. Adds the player to this clan. The
// first player to join becomes its leader.
void joinInitialClan(Game& game, Player& player);

// Model players are the records in server.json of which new players get a copy. Returns the clan that such a
// player names, for `modelPlayer`; null without a clan. It is in the format of login records, and the player
// leads it in place of a bot.
runtime::Record clanOfModelPlayer(const runtime::Record& serverJson, const runtime::Record& modelPlayer,
                                  const std::string& leaderId);

}  // namespace server
