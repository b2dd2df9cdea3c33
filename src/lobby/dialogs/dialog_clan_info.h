// Any clan, with its statistics.
#pragma once

#include "lobby/dialogs/clan_brief.h"
#include "lobby/dialogs/statistics.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_ClanInfo : public Symbol {
 public:
  explicit Dialog_ClanInfo(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_claninfo") {}
  void fillup(const Clan& clan) {
    fillupClanBrief(symbol("wg_clan"), clan);
    fillupClanStatsPage(stats_, clan, gui.language);
  }

  Button& btn_close = child("btn_close");

 private:
  Widget_UserStatsPane stats_{symbol("wg_stats")};
};

}  // namespace lobby
