// Bots play when there are too few players. Those that are members of server.json's clans have a record in
// the database, like players; others are only made up for one raid or duel.
#pragma once

#include <string>

namespace server {

class Game;
class Player;

// Ids of bots are such as "se@~Vera". Players' names can't begin with "~".
std::string botId(const std::string& platform, const std::string& name);
inline constexpr char clanBotsPlatform[] = "se";  // that of players without a network
std::string nameOfBot(const std::string& id);
bool isBot(const std::string& id);

// Draws a clan's bot with a similar rating as the opponent in a duel, and remembers it. Excludes bots that
// the player has met lately, or that have the player's picture. Returns "" if none is left.
std::string drawClanBot(Game& game, Player& player);
// Remembers an opponent that was chosen in another way, so that `drawClanBot` doesn't draw it soon.
void rememberOpponent(Player& player, const std::string& opponent);
// Whether the player's picture is the same as the default picture for this id
bool looksLike(const Player& player, const std::string& id);

}  // namespace server
