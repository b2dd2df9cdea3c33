// Trophy chests, which players find by chance in many activities. Each waits in the warehouse until it can be
// opened.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Game;
class Player;

// Puts a chest of that size ("SMALL") into the player's warehouse, and into the answer. False if there is no
// place for it; the answer says so, and the chest is lost.
bool giveTrophyChest(Game& game, Player& player, const std::string& size, runtime::Record& answer);

// Gives a chest with the chance that "rules.finds" sets for the occasion: "duel", "raid", "purchase",
// "card_upgrade" or "building_upgrade". Don't call it for actions in a lesson, where players couldn't close
// the chest's dialog.
void maybeFindTrophyChest(Game& game, Player& player, const std::string& occasion, runtime::Record& answer);

}  // namespace server
