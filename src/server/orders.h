// Orders, which some stores need before a purchase. With an order's ids, the payment gateway can ask whether
// it was paid.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Game;
class Player;

// Returns the order's two ids for the client. Throws a Refusal if there is no such product.
runtime::Record openOrder(Game& game, Player& player, const std::string& product);
bool isPaid(Game& game, const std::string& txn, const std::string& order);
// Marks the player's order for this product as paid. Not all stores need orders, so there may be none.
void closeOrder(Game& game, Player& player, const std::string& product);

}  // namespace server
