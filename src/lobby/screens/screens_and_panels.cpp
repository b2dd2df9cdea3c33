#include "lobby/screens/screens_and_panels.h"

#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_arena.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_matchmaking.h"
#include "lobby/screens/screen_playerinfo.h"
#include "lobby/screens/screen_portal.h"
#include "lobby/screens/screen_raid.h"
#include "lobby/screens/screen_worldmap.h"

#include "gui/registry.inl"

namespace lobby {

ScreensAndPanels::ScreensAndPanels(Gui& gui) : Registry(gui) {}
ScreensAndPanels::~ScreensAndPanels() = default;

}  // namespace lobby
