// The loading screen of the player's world and of clan wars' fields. It stays open below the map until he
// leaves.
#pragma once

#include <functional>

namespace lobby {

class Client;

void showMapLoading(Client& client, std::function<void()> on_tick = {});  // while no map lies above it
void closeMapLoading(Client& client);

}  // namespace lobby
