// Three players who can be robbed, and the attempts that are left.
#pragma once

#include "lobby/data/raid_candidate.h"
#include "lobby/screens/screen.h"

namespace lobby {

class GameSession;

class Screen_Raid : public Screen {
 public:
  using Candidates = std::array<std::optional<RaidCandidate>, 3>;

  explicit Screen_Raid(Gui& gui) : Screen(gui, "asset_dlg_raid_candidates") {}
  void fillup(GameSession& session, const Candidates& candidates);
  void update(GameSession& session);  // once a frame
  std::optional<std::string_view> title() const override;

  Button &btn_back = child("btn_back"), &btn_speedup = child("wg_speedup.btn_speedup");
  Button& btn_raids_rewads = child("wg_speedup.btn_raids_rewads");  // shown by the code that opens the screen
  struct Slot {
    Symbol& slot;
    Button& btn_select = slot.child("btn_select");
    TextField &lbl_reward = slot.child("btn_select.lbl_reward"), &lbl_name = slot.child("lbl_name"),
              &lbl_rating = slot.child("lbl_rating");
    Symbol& wg_avatar_frame = slot.child("wg_avatar_frame");
  };
  std::array<Slot, 3> wg_slots = children("wg_slot");

 private:
  TextField& lbl_trials_ = child("lbl_trials");
  DisplayObject& wg_speedup_ = child("wg_speedup");
  std::array<TextField*, 3> lbl_timers_{&textField("wg_speedup.lbl_timer1"),
                                        &textField("wg_speedup.lbl_timer2"),
                                        &textField("wg_speedup.lbl_timer3")};
  TextField& lbl_speedup_price_ = child("wg_speedup.lbl_speedup_price");
};

}  // namespace lobby
