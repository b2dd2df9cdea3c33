// All screens of the lobby, and the panel above them.
#pragma once

#include "gui/registry.h"
#include "lobby/screens/screen.h"

namespace lobby {

class ScreensAndPanels : public Registry {
 public:
  explicit ScreensAndPanels(Gui& gui);
  ~ScreensAndPanels();

  // The kingdom
  View<class Panel_LobbyTop> panel_lobby_top{*this, "panel_lobby_top"};
  View<class Screen_Lobby> screen_lobby{*this, "screen_lobby"};
  View<class Screen_Mine> screen_mine{*this, "screen_mine"};
  View<class Screen_Trophies> screen_trophies{*this, "screen_trophies"};
  View<class Screen_Library> screen_library{*this, "screen_library"};

  // Cards
  View<class Screen_Deck> screen_deck{*this, "screen_deck"};
  View<class Screen_CardUpgrade> screen_cardupgrade{*this, "screen_cardupgrade"};
  View<class Screen_SkillUnlock> screen_skillupgrade{*this, "screen_skillupgrade"};
  View<class Screen_Fusing> screen_fusing{*this, "screen_fusing"};
  View<class Screen_Booster> screen_booster{*this, "screen_booster"};

  // Shop
  View<class Screen_Shop> screen_shop{*this, "screen_shop"};
  View<class Screen_Bank> screen_bank{*this, "screen_bank"};
  View<class Dialog_Lottery> screen_lottery{*this, "screen_lottery"};

  // Clans
  View<class Screen_ClanSearch> screen_clansearch{*this, "screen_clansearch"};
  View<class Screen_ClanCreate> screen_clancreate{*this, "screen_clancreate"};
  View<class Screen_Clanhall> screen_clanhall{*this, "screen_clanhall"};
  View<class Screen_ClanTreasury> screen_clantreasury{*this, "screen_clantreasury"};
  View<class Screen_ClanInfo> screen_claninfo{*this, "screen_claninfo"};
  View<class Screen_ClanLog> screen_clanlog{*this, "screen_clanlog"};
  View<class Screen_Clanshop> screen_clanshop{*this, "screen_clanshop"};
  View<class Screen_ClanAltar> screen_clanaltar{*this, "screen_clanaltar"};
  View<class Screen_ClanWarList> screen_clanwarlist{*this, "screen_clanwarlist"};
  View<class Screen_ClanWarInfo> screen_clanwarinfo{*this, "screen_clanwarinfo"};
  View<class Screen_WorldMap_ClanWar> screen_worldmap_clanwar{*this, "screen_worldmap_clanwar"};

  // People
  View<class Screen_PlayerInfo> screen_playerinfo{*this, "screen_playerinfo"};
  View<class Screen_Ranking> screen_ranking{*this, "screen_ranking"};

  // Events
  View<class Screen_WarlockEvent> screen_warlock{*this, "screen_warlock"};

  // Battles
  View<class Screen_MatchMaking> screen_matchmaking{*this, "screen_matchmaking"};
  View<class Screen_Portal> screen_portal{*this, "screen_portal"};
  View<class Screen_Raid> screen_raid{*this, "screen_raid"};
  View<class Screen_Arena> screen_arena{*this, "screen_arena"};
  View<class Screen_WorldMap> screen_worldmap{*this, "screen_worldmap"};
  View<class Screen_WorldMapLoading> dlg_loading_worldmap{*this, "dlg_loading_worldmap"};
};

}  // namespace lobby
