// What players get for money or for watching a video. Clients read the goods from a record, add them to what
// they show, and confirm that. Then the server adds the same goods to the player's own record.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Game;
class Player;
class Rules;
struct Product;

// Returns the goods for a product, such as {"pkg_emeralds": 50}. Some are drawn for this player.
runtime::Record goodsOf(Game& game, const Player& player, const Product& product);
// Returns the reward for a video, which is one of the types that `startVideo` accepts.
runtime::Record goodsForVideo(const Rules& rules, const runtime::Record& type);

// Gives the player what one of the functions above has returned.
void giveGoods(Game& game, Player& player, const runtime::Record& goods);

}  // namespace server
