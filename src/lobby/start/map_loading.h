// The loading screen of the world map and of clan war maps. It stays open below the map until the player
// leaves it.
#pragma once

#include <functional>

namespace lobby {

class Client;

// `on_tick` is called in each frame in which no map covers the loading screen.
void showMapLoading(Client& client, std::function<void()> on_tick = {});
void closeMapLoading(Client& client);

}  // namespace lobby
