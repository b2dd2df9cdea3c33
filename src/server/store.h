// Purchases with real money. A store reports that a player has paid, and then the items wait as a transaction
// until the client has confirmed it. Only then are they added to the player's record, so a login never gives
// them twice.
#pragma once

#include "server/game.h"

namespace server {

// All products with their prices, as stores list them
runtime::Record storePrices(const Rules& rules);

// Starts, resumes or cancels a VIP subscription, as reported by the store, and returns its id. Players can
// only have one at a time.
std::string changeSubscription(Game& game, const runtime::Record& change);
runtime::Record subscriptionsOf(const Player& player);  // as clients read them

// Starts a video for a reward: emeralds, catalysts, scrolls, bosscoins or raids. It must be reported within a
// day, as a payment for the product "video". Each start takes a point, and these regenerate slowly.
void startVideo(Player& player, const std::string& type);

// Opens an order, which some stores need before a purchase. With its ids, the payment gateway can ask whether
// it was paid.
runtime::Record openOrder(Game& game, Player& player, const std::string& product);
// Whether the order with these two ids was paid
bool isPaid(Game& game, const std::string& txn, const std::string& order);

// Call all of these within Game::runTransaction. A payment has an "id", a "product" and the "payload" that
// names the player; if it is repeated, nothing changes. Throws a Refusal for unknown products and players.
void bookPayment(Game& game, const runtime::Record& payment);
// Returns what the client should add to the player's items next, or null if there is nothing.
runtime::Record nextTransaction(Game& game, Player& player);
// Called when the client has confirmed a transaction: adds its items to the player's. Ignores unknown ids.
void endTransaction(Game& game, Player& player, const std::string& id);

// Draws the cards of a booster.
std::vector<std::string> drawBooster(Game& game, const std::string& booster);

}  // namespace server
