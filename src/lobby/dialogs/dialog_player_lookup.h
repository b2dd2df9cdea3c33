// What all players can see of another player.
#pragma once

#include "lobby/dialogs/user_stats_pane.h"
#include "runtime/input_field.h"

namespace lobby {

class Clan;
class GameSession;
class User;

class Dialog_PlayerLookup : public Symbol {
 public:
  explicit Dialog_PlayerLookup(Gui& gui) : Symbol(gui, "asset_dlg_player_lookup") {}
  // `session` is that of the player who opens the dialog. `clan` is null if `player` has none.
  void fillup(User& player, const Clan* clan, const GameSession& session);

  Button& btn_close = child("btn_close");
  Button& btn_achievements = child("btn_achievements");
  Button& btn_clan_kick = child("btn_clan_kick");  // only shown to the leader of this player's clan
  Button& btn_admin_goto = child("wg_admin.btn_admin_goto");  // opens the player's page in the social network

 private:
  void showName(const User& player);
  void showAvatar(const User& player);
  static bool canKick(const User& player, const Clan* clan, const GameSession& session);

  Widget_UserStatsPane user_stats_pages_{symbol("wg_stats")};
  TextField& lbl_player_name_ = child("lbl_player_name");
  DisplayObject& wg_avatar_frame_ = child("wg_avatar_frame");
  Symbol& wg_rank_icon_ = child("wg_rank_icon");
  DisplayObject& wg_vip_ = child("wg_vip");
  Symbol& wg_clan_ = child("wg_clan");
  DisplayObject& wg_admin_ = child("wg_admin");  // only for developers
  runtime::InputField& lbl_admin_id_ = child("wg_admin.lbl_admin_id");
};

}  // namespace lobby
