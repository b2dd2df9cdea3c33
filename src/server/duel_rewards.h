// What a duel brings to those who fought it.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Duel;
class Game;
class Player;

// Gives each player what is his. His login record names the duel until he asks for its results.
void bookDuel(Game& game, const Duel& duel, const std::string& code, std::uint32_t bet);
runtime::Record duelResults(Player& player, const std::string& uuid);

}  // namespace server
