// Subscriptions to VIP, which is a status for a limited time. The store that has sold a subscription renews
// and cancels it; players can only have one at a time.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Game;
class Player;

// Starts, resumes or cancels a subscription, as reported by the store, and returns its id. The report's "id"
// is that of the product to subscribe to, or of the subscription to resume or cancel.
std::string changeSubscription(Game& game, const runtime::Record& report);
runtime::Record subscriptionsOf(const Player& player);  // as clients read them
// Begins the next period when one has expired, unless the subscription was cancelled.
void renewSubscription(Player& player);

}  // namespace server
