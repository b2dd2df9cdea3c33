// The clans of server.json, whose members are bots. They exist from the start, so that nobody plays alone.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Database;
class Game;
class Player;
class Rules;

// Adds the clans of server.json to a database that has no clans. In old databases each member's record
// contains a copy of the clan; these copies are converted first.
void beginClans(const Rules& rules, Database& database, double unixTime);

// A new player's record is a copy of a model player, which may name a clan. Adds the player to this clan. The
// first player to join becomes its leader.
void joinInitialClan(Game& game, Player& player);

// Model players are the records in server.json of which new players get a copy. Returns the clan that such a
// player leads, in the format of login records, or null.
runtime::Record clanOfModelPlayer(const runtime::Record& serverJson, const runtime::Record& modelPlayer,
                                  const std::string& leaderId);

}  // namespace server
