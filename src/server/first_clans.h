// The clans of server.json, so that nobody plays alone. Their members are players like others.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Database;
class Game;
class Player;
class Rules;

// A database that has no clans yet gets these. Before clans were shared, each lay in its members' records:
// they move first.
void beginClans(const Rules& rules, Database& database, double unixTime);

// Whoever is made as a member of a clan joins it. The first of them leads it.
void enrol(Game& game, Player& player);

// Members of the file's clans never log in.
bool isBot(const std::string& player);
bool looksLike(const Player& player, const std::string& id);  // by the picture that is drawn for the id

// One of them whose rating is near, for a duel: not always the same, and with another face; "": there is none
std::string drawOpponent(Game& game, Player& player);
void noteMet(Player& player, const std::string& opponent);  // he isn't met again soon

// As a model player's login shows his clan: he leads it.
runtime::Record clanOfModel(const runtime::Record& file, const runtime::Record& player,
                            const std::string& qvuid);

}  // namespace server
