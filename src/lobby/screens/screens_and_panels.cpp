#include "lobby/screens/screens_and_panels.h"

#include "lobby/screens/dialog_lottery.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_arena.h"
#include "lobby/screens/screen_bank.h"
#include "lobby/screens/screen_booster.h"
#include "lobby/screens/screen_card_upgrade.h"
#include "lobby/screens/screen_clanaltar.h"
#include "lobby/screens/screen_clancreate.h"
#include "lobby/screens/screen_clanhall.h"
#include "lobby/screens/screen_claninfo.h"
#include "lobby/screens/screen_clanlog.h"
#include "lobby/screens/screen_clansearch.h"
#include "lobby/screens/screen_clanshop.h"
#include "lobby/screens/screen_clantreasury.h"
#include "lobby/screens/screen_clanwarinfo.h"
#include "lobby/screens/screen_clanwarlist.h"
#include "lobby/screens/screen_deck.h"
#include "lobby/screens/screen_fusing.h"
#include "lobby/screens/screen_library.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_matchmaking.h"
#include "lobby/screens/screen_mine.h"
#include "lobby/screens/screen_playerinfo.h"
#include "lobby/screens/screen_portal.h"
#include "lobby/screens/screen_raid.h"
#include "lobby/screens/screen_ranking.h"
#include "lobby/screens/screen_shop.h"
#include "lobby/screens/screen_skill_unlock.h"
#include "lobby/screens/screen_trophies.h"
#include "lobby/screens/screen_warlock_event.h"
#include "lobby/screens/screen_worldmap.h"
#include "lobby/screens/screen_worldmap_clanwar.h"

#include "gui/registry.inl"

namespace lobby {

ScreensAndPanels::ScreensAndPanels(Gui& gui) : Registry(gui) {}
ScreensAndPanels::~ScreensAndPanels() = default;

}  // namespace lobby
