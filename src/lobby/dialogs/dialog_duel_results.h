// The result of a duel, and its rewards.
#pragma once

#include "lobby/dialogs/view.h"

namespace lobby {

struct DuelResults;
struct VipParams;

class Dialog_DuelResults : public Symbol {
 public:
  explicit Dialog_DuelResults(Gui& gui);
  // `vip` contains the bonuses of VIP accounts. Other players see what they would have gained with them.
  void fillup(const DuelResults& results, const VipParams& vip);

  // Whether the player may post a victory in a social network when the dialog closes. The dialog has no
  // switch for that, so nothing is posted.
  static constexpr bool share_allowed() { return false; }

  Button &btn_close = child("btn_close"), &btn_purchase_vip = child("btn_purchase_vip"),
         &btn_mmr_info = child("btn_mmr_info");

 private:
  void showResult(const DuelResults& results);
  void showGains(const DuelResults& results);
  void showRewardNote(const DuelResults& results);
  void showVipOffer(const DuelResults& results, const VipParams& vip);
  void showGainsWithVip(const DuelResults& results, const VipParams& vip);

  const double close_x_ = btn_close.x;
  DisplayObject &wg_victory_ = child("wg_victory"), &wg_defeat_ = child("wg_defeat"),
                &wg_draw_ = child("wg_draw");
  DisplayObject& wg_emeralds_ = child("wg_emeralds");
  TextField &lbl_reward_note_ = child("wg_vip"), &lbl_emeralds_ = child("wg_emeralds.lbl_emeralds");
  DisplayObject& wg_vip_reason_ = child("wg_vip_reason");
  TextField &lbl_reason_ = child("lbl_reason"), &lbl_rating_ = child("lbl_rating_value"),
            &lbl_mmr_ = child("lbl_mmr_value"), &lbl_coins_ = child("lbl_coins_value"),
            &lbl_time_ = child("lbl_game_time_value"), &lbl_turns_ = child("lbl_total_turns_value"),
            &lbl_special_cards_ = child("lbl_golden_cards_value"),
            &lbl_vip_rating_ = child("wg_vip_reason.lbl_rating_value"),
            &lbl_vip_coins_ = child("wg_vip_reason.lbl_coins_value");
};

}  // namespace lobby
