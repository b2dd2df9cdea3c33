// What the player's world and the fields of clan wars ask of the lobby around them. A map is drawn beneath
// everything else, and its loading screen stays open below it until he leaves.
#pragma once

#include <functional>

namespace lobby {

class Client;

void showMapLoading(Client& client, std::function<void()> on_tick = {});  // while no map lies above it
void closeMapLoading(Client& client);
void makeRoomForMap(Client& client, bool isOpen);  // hides the top panel and the background

}  // namespace lobby
