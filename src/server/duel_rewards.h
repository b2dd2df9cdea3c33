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
// Called if a player has left a duel against a bot. Returns true if the duel is called off; the login record
// then names it, as after `bookDuel`. Returns false if it is a defeat, because the player has left too many
// lately.
bool callOff(Player& player, const std::string& uuid);
runtime::Record fetchDuelResults(Player& player, const std::string& uuid);

}  // namespace server
