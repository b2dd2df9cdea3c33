// What a duel brings to those who fought it.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Duel;
class Game;
class Player;

// Notes for each player what he has earned. He gets it when he asks for it; until then his login record names
// the duel. A bet changes hands at once.
void bookDuel(Game& game, const Duel& duel, const std::string& code, std::uint32_t bet);
runtime::Record payDuel(Player& player, const std::string& uuid);  // pays once, but tells it again

}  // namespace server
