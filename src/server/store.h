// What players pay for with money. A store says that they have paid, and then the goods wait as a transaction
// until the player's client has them. Only then do they enter his record, so a login never gives them twice.
#pragma once

#include "server/game.h"

namespace server {

// All products with their prices, as stores list them
runtime::Record storePrices(const Rules& rules);

// Starts, resumes or cancels a subscription to VIP, as the store tells it, and gives its id. One at a time.
std::string changeSubscription(Game& game, const runtime::Record& change);
runtime::Record subscriptionsOf(const Player& player);  // as clients read them

// A video that he may watch for a reward: emeralds, catalysts, scrolls, bosscoins or raids. It has to be told
// as a payment for the product "video" within ten minutes. He has only so many points for that.
void startVideo(Player& player, const std::string& type);

// Some stores sell only what the server has been told of before: an order, by which the payment gateway knows
// whether it was paid.
runtime::Record openOrder(Game& game, Player& player, const std::string& product);
bool isPaid(Game& game, const std::string& txn, const std::string& order);

// All of these only within a change. A payment has an "id", a "product" and the "payload" that names the
// player; told again, it changes nothing. Refuses what isn't for sale or for nobody.
void bookPayment(Game& game, const runtime::Record& payment);
runtime::Record nextTransaction(Game& game, Player& player);  // what a client applies, or null
void endTransaction(Game& game, Player& player,
                    const std::string& id);  // he has it; nothing for an unknown one

// What a booster holds this time
std::vector<std::string> drawBooster(Game& game, const std::string& booster);

}  // namespace server
