// What the player has, has done and is.
#pragma once

#include "lobby/dialogs/user_stats_pane.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_PlayerInfo : public Screen {
 public:
  explicit Screen_PlayerInfo(Gui& gui) : Screen(gui, "asset_dlg_playerinfo") {}
  void fillup(User& user, const GameSession& session);
  std::optional<std::string_view> title() const override;

  Button& btn_back = child("btn_back");
  Button& btn_catalysts_info = child("wg_currencies.wg_catalysts.btn_info");
  Button& btn_chestkeys_info = child("wg_currencies.wg_chestkeys.btn_info");
  Button& btn_honor_info = child("wg_currencies.wg_honor.btn_info");
  Button& btn_runes_info = child("wg_currencies.wg_runes.btn_info");
  Button& btn_scrolls_info = child("wg_currencies.wg_scrolls.btn_info");
  Button& btn_tomes_info = child("wg_currencies.wg_tomes.btn_info");

 private:
  Widget_UserStatsPane user_stats_pages_{symbol("wg_stats")};
  TextField& lbl_rank_ = child("lbl_rank");
  TextField& lbl_notice_ = child("lbl_notice");
  Symbol& wg_rank_icon_ = child("wg_rank_icon");
};

}  // namespace lobby
