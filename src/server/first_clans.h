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

// Whether this is the id of a bot: a member of server.json's clans, who never logs in
bool isBot(const std::string& player);
// Whether the player's picture is the same as the default picture for this id
bool looksLike(const Player& player, const std::string& id);

// Draws a bot with a similar rating as the opponent in a duel. Excludes bots that the player has met lately,
// or that have the player's picture. Returns "" if none is left.
std::string drawClanBot(Game& game, Player& player);
// Remembers the opponent, so that the player doesn't meet the same one again soon.
void rememberOpponent(Player& player, const std::string& opponent);

// Model players are the records in server.json of which new players get a copy. Returns the clan that such a
// player leads, in the format of login records, or null.
runtime::Record clanOfModelPlayer(const runtime::Record& serverJson, const runtime::Record& modelPlayer,
                                  const std::string& leaderId);

}  // namespace server
