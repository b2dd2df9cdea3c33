// Who may found and manage a clan.
#pragma once

#include <functional>

namespace lobby {

class Client;

// Calls `answer(true)` if the player has a VIP account. Otherwise offers one first.
void checkVipStatusForClanManagement(Client& client, std::function<void(bool may)> answer);

}  // namespace lobby
