#include "lobby/start/map_loading.h"

#include "lobby/client.h"
#include "lobby/screens/screen_worldmap.h"

namespace lobby {

void showMapLoading(Client& client, std::function<void()> on_tick) {
  Screen_WorldMapLoading& screen = client.screens.get<Screen_WorldMapLoading>();
  screen.wg_panel.visible = true;  // says that the map is loading; hidden once the map is open
  client.frame.showScreen(screen, {.onTick = std::move(on_tick)});
}

void closeMapLoading(Client& client) {
  client.frame.closeScreen(client.screens.get<Screen_WorldMapLoading>());
}

}  // namespace lobby
