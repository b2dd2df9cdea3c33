// Who may found and manage a clan.
#pragma once

#include <functional>

namespace lobby {

class Client;

// Only players with a VIP account manage a clan. The others are offered one first.
void checkVipStatusForClanManagement(Client& client, std::function<void(bool may)> answer);

}  // namespace lobby
