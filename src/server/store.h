// Purchases with real money. A store reports that a player has paid, and then the goods wait as a transaction
// until the client has confirmed it. Only then are they added to the player's record, so a login never gives
// them twice. Call all functions within Game::runTransaction.
#pragma once

#include <string>
#include <vector>

#include "runtime/record.h"

namespace server {

class Game;
class Player;

// The player whom a store's report names in its "payload"; throws a Refusal if there is none
Player& payerOf(Game& game, const runtime::Record& report);
// Saves a payment, which has an "id", a "product" and the "payload". If it is repeated, nothing changes.
// Throws a Refusal for unknown products and players.
void bookPayment(Game& game, const runtime::Record& payment);
// Returns what the client should add to the player's items next, or null if there is nothing.
runtime::Record nextTransaction(Game& game, Player& player);
// Called when the client has confirmed a transaction: adds its items to the player's. Ignores unknown ids.
void endTransaction(Game& game, Player& player, const std::string& id);

// Draws the cards of a booster.
std::vector<std::string> drawBooster(Game& game, const std::string& booster);

}  // namespace server
