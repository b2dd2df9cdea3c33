// What a duel brings to those who fought it.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/record.h"

namespace server {

class Duel;
class Game;
class Player;

// One more duel or boss. False: he has fought so often lately that it brings him nothing.
bool countFight(Game& game, Player& player);

// Bets bring nobody more than the rules say. What he loses gives him room again.
bool mayWin(const Player& player, std::uint32_t bet);

// Gives each player what is his. His login record names the duel until he asks for its results.
void bookDuel(Game& game, const Duel& duel, const std::string& code, std::uint32_t bet);
// A duel against the computer that was broken off. True: it is called off, and his login record names it,
// too; false: he has left so many today that it is a defeat.
bool callOff(Player& player, const std::string& uuid);
runtime::Record fetchDuelResults(Player& player, const std::string& uuid);

}  // namespace server
