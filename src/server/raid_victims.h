// Whom players can raid: other players with a similar rating, and bots if there are too few.
#pragma once

#include <vector>

#include "runtime/record.h"

namespace server {

class Game;
class Player;

// Returns three victims as clients read them. Better ones come later, where there is more to take.
std::vector<runtime::Record> findVictims(Game& game, const Player& player);
// Returns a player in this format. "grinds" has the levels of the cards.
runtime::Record describeForRaid(const Game& game, const Player& player);
// Victories make the next raids harder, and defeats easier, so that everybody wins about two of three.
void updateRaidDifficulty(Player& player, bool victory);

}  // namespace server
