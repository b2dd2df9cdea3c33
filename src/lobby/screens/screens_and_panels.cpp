/*
 * Fills the registry of the lobby's screens in its constructor, with one entry per type. Each
 * entry pairs a C++ class with a text name, and other code asks for a screen by its class, as the
 * bank does with `screens.get<Screen_Bank>()`. The entries are grouped by the part of the game
 * they belong to, and their classes are declared in the headers included here.
 */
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

namespace lobby {

// Registers all screens. Each is created when it is first needed. The names are only used by tools.
ScreensAndPanels::ScreensAndPanels(gui::Gui& gui) : Registry(gui) {
  // The kingdom
  add<Panel_LobbyTop>("panel_lobby_top");
  add<Screen_Lobby>("screen_lobby");
  add<Screen_Mine>("screen_mine");
  add<Screen_Trophies>("screen_trophies");
  add<Screen_Library>("screen_library");

  // Cards
  add<Screen_Deck>("screen_deck");
  add<Screen_CardUpgrade>("screen_cardupgrade");
  // The name needn't match the class: this one says `skillupgrade` for `Screen_SkillUnlock`. When
  // a tool mentions a name, search for the string and not for the class.
  add<Screen_SkillUnlock>("screen_skillupgrade");
  add<Screen_Fusing>("screen_fusing");
  add<Screen_Booster>("screen_booster");

  // Shop
  add<Screen_Shop>("screen_shop");
  add<Screen_Bank>("screen_bank");
  // A dialog class, but registered in the same way as the screens and with the same prefix in its
  // name.
  add<Dialog_Lottery>("screen_lottery");

  // Clans
  add<Screen_ClanSearch>("screen_clansearch");
  add<Screen_ClanCreate>("screen_clancreate");
  add<Screen_Clanhall>("screen_clanhall");
  add<Screen_ClanTreasury>("screen_clantreasury");
  add<Screen_ClanInfo>("screen_claninfo");
  add<Screen_ClanLog>("screen_clanlog");
  add<Screen_Clanshop>("screen_clanshop");
  add<Screen_ClanAltar>("screen_clanaltar");
  add<Screen_ClanWarList>("screen_clanwarlist");
  add<Screen_ClanWarInfo>("screen_clanwarinfo");
  add<Screen_WorldMap_ClanWar>("screen_worldmap_clanwar");

  // People
  add<Screen_PlayerInfo>("screen_playerinfo");
  add<Screen_Ranking>("screen_ranking");

  // Events
  add<Screen_WarlockEvent>("screen_warlock");

  // Battles
  add<Screen_MatchMaking>("screen_matchmaking");
  add<Screen_Portal>("screen_portal");
  add<Screen_Raid>("screen_raid");
  add<Screen_Arena>("screen_arena");
  add<Screen_WorldMap>("screen_worldmap");
  // No header in the include list is named after this class, so its declaration comes with one of
  // the others. Removing an include that looks spare can break this line.
  add<Screen_WorldMapLoading>("dlg_loading_worldmap");
}

}  // namespace lobby
