#include "lobby/map_surroundings.h"

#include "lobby/client.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_worldmap.h"

namespace lobby {

void showMapLoading(Client& client) { client.frame.showScreen(client.screens.dlg_loading_worldmap()); }

void closeMapLoading(Client& client, std::function<void()> on_close) {
  client.frame.closeScreen(std::move(on_close));
}

void makeRoomForMap(Client& client, bool isOpen) {
  client.screens.panel_lobby_top().visible = client.frame.wg_background->visible = !isOpen;
}

}  // namespace lobby
