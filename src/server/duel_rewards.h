// Rewards for duels
#pragma once

#include <cstdint>
#include <string>

#include "runtime/record.h"

namespace server {

class Duel;
class Game;
class Player;

// Counts a fight against a player or a boss. False if the player has fought so often lately that it earns
// nothing
bool countFight(Game& game, Player& player);

// Limits what players can win by bets in a day. Losses make room for more.
bool mayWin(const Player& player, std::uint32_t bet);

// Pays both players. Their login records name the duel until they fetch its results.
void bookDuel(Game& game, const Duel& duel, const std::string& code, std::uint32_t bet);
// For a duel against a bot that the player has left. True if it is called off, and the login record names it,
// too; false if the player has left too many lately, so that it is a defeat.
bool callOff(Player& player, const std::string& uuid);
runtime::Record fetchDuelResults(Player& player, const std::string& uuid);

}  // namespace server
