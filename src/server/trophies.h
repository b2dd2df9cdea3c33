// Trophy chests: whatever a player does may bring one, and it waits in his warehouse until its time has come.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Game;
class Player;

// Puts a chest of that size ("SMALL") into his warehouse, and into the answer. False: there is no place for
// it, as the answer says, and it is lost.
bool giveTrophyChest(Game& game, Player& player, const std::string& size, runtime::Record& answer);

// A chest for a "duel", "raid", "purchase", "card_upgrade" or "building_upgrade", as often as "rules.finds"
// says. Not for what a lesson makes him do: there he couldn't close its dialog.
void maybeFindTrophyChest(Game& game, Player& player, const std::string& occasion, runtime::Record& answer);

}  // namespace server
