// Purchases with real money. A store reports that a player has paid. The payment then waits in the player's
// record until the client has got the goods and confirmed that. Only then are they added to the record, so a
// login never gives them twice. Call all functions within Game::runTransaction.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Game;
class Player;

// The player whom a store's report names in its "payload"; throws a Refusal if there is none
Player& payerOf(Game& game, const runtime::Record& report);
// Saves a payment, which has an "id", a "product" and the "payload". If it is repeated, nothing changes.
// Throws a Refusal for unknown products and players.
void bookPayment(Game& game, const runtime::Record& payment);

// Returns the goods of the oldest payment, with its id, or null if no payment is waiting. They stay the same
// until the client has confirmed them.
runtime::Record nextGoods(Game& game, Player& player);
// Called when the client has confirmed the goods of this payment: gives them to the player. Ignores unknown
// ids.
void confirmGoods(Game& game, Player& player, const std::string& paymentId);

}  // namespace server
