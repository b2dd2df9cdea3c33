// All screens of the lobby, and the panel above them.
#pragma once

#include "gui/registry.h"
#include "lobby/screens/screen.h"

namespace lobby {

class ScreensAndPanels : public Registry {
 public:
  explicit ScreensAndPanels(Gui& gui);
  ~ScreensAndPanels();

  View<class Panel_LobbyTop> panel_lobby_top{*this, "panel_lobby_top"};
  View<class Screen_Lobby> screen_lobby{*this, "screen_lobby"};
  View<class Screen_PlayerInfo> screen_playerinfo{*this, "screen_playerinfo"};
  View<class Screen_Portal> screen_portal{*this, "screen_portal"};
  View<class Screen_Raid> screen_raid{*this, "screen_raid"};
  View<class Screen_Arena> screen_arena{*this, "screen_arena"};
  View<class Screen_MatchMaking> screen_matchmaking{*this, "screen_matchmaking"};
  View<class Screen_WorldMap> screen_worldmap{*this, "screen_worldmap"};
  View<class Screen_WorldMapLoading> dlg_loading_worldmap{*this, "dlg_loading_worldmap"};
};

}  // namespace lobby
