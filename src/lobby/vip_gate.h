// Who may found and manage a clan.
#pragma once

#include <functional>

namespace lobby {

class Client;

// Calls `on_allowed` if the player has a VIP account. Otherwise offers one first, and calls `on_refused` if
// the player doesn't buy it.
void checkVipStatusForClanManagement(
    Client& client, std::function<void()> on_allowed, std::function<void()> on_refused = [] {});

}  // namespace lobby
