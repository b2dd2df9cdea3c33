// The choice of a worker for a free slot of a mine: a robot or a friend.
#pragma once

#include "gui/gui.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_AssignMiner : public Symbol {
 public:
  explicit Dialog_AssignMiner(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_assign_miner") {}
  struct Workers {
    std::uint32_t total_miners, free_miners;
    bool friends_can_help;  // true if the player's social network supports it
    std::uint32_t total_assigned_appfriends, total_appfriends;
  };
  void fillup(const Workers& workers) {
    lbl_total_miners_value_.setText(std::to_string(workers.total_miners));
    lbl_free_miners_value_.setText(std::to_string(workers.free_miners));
    btn_assign.setEnabled(workers.free_miners > 0);
    wg_friend_block_.visible = workers.friends_can_help;
    // Each friend can only work in one mine.
    const bool is_any_friend_free = workers.total_assigned_appfriends < workers.total_appfriends;
    btn_assign_friend.setEnabled(is_any_friend_free);
    wg_exclamation_sign_.visible = is_any_friend_free;
    const std::string friends = gui.language.tr(
        "Друзья:\n%1/%2", "Friends:\n%1/%2", {workers.total_assigned_appfriends, workers.total_appfriends});
    lbl_friends_.setText(friends);
  }

  Button &btn_assign = child("btn_assign"), &btn_close = child("btn_close"),
         &btn_assign_friend = child("wg_friend_block.btn_assign_friend");

 private:
  TextField &lbl_total_miners_value_ = child("lbl_total_miners_value"),
            &lbl_free_miners_value_ = child("lbl_free_miners_value"),
            &lbl_friends_ = child("wg_friend_block.lbl_friends");
  DisplayObject &wg_friend_block_ = child("wg_friend_block"),
                &wg_exclamation_sign_ = child("wg_friend_block.wg_exclamation_sign");
};

}  // namespace lobby
