// Rewards for duels
#pragma once

#include <cstdint>
#include <string>

#include "runtime/record.h"

namespace server {

class Duel;
class Game;
class Player;

// Counts a fight against a player or a boss. Returns false if it earns nothing, after too many recent ones.
bool countFightUnlessTooOften(Game& game, Player& player);

// Whether the player can still win this bet today. The sum of won bets is limited; lost ones are subtracted.
bool mayWin(const Player& player, std::uint32_t bet);

// Pays both players. Their login records name the duel until they fetch its results.
void payForDuel(Game& game, const Duel& duel, const std::string& code, std::uint32_t bet);
// Called if a player has left a duel against a bot. Returns true if the duel is called off; the login record
// then names it, as after `payForDuel`. Returns false if it is a defeat, after the player has left too many.
bool tryToCallOff(Player& player, const std::string& uuid);
// Returns the answer with the results of the player's last duel; an empty record for other duels.
runtime::Record fetchDuelResults(Player& player, const std::string& uuid);

}  // namespace server
