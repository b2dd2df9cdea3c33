// Three players who can be robbed, and the attempts that are left. Opened by `Navigator::searchRaid`.
#pragma once

#include "lobby/data/raid_candidate.h"
#include "lobby/screens/screen.h"

namespace lobby {

class GameSession;

class Screen_Raid : public Screen {
 public:
  using Candidates = std::array<std::optional<RaidCandidate>, 3>;

  explicit Screen_Raid(Gui& gui) : Screen(gui, "asset_dlg_raid_candidates") {}
  // A candidate that isn't set is shown as "opponent not found".
  void fillup(GameSession& session, const Candidates& candidates);
  void update(GameSession& session);  // once a frame
  std::optional<std::string_view> title() const override;

  Button &btn_back = child("btn_back"), &btn_speedup = child("wg_speedup.btn_speedup");
  Button& btn_raids_rewads = child("wg_speedup.btn_raids_rewads");  // shown by the code that opens the screen
  struct Slot {
    Symbol& symbol;
    Button& btn_select = symbol.child("btn_select");
    TextField &lbl_reward = symbol.child("btn_select.lbl_reward"), &lbl_name = symbol.child("lbl_name"),
              &lbl_rating = symbol.child("lbl_rating");
    Symbol& wg_avatar_frame = symbol.child("wg_avatar_frame");
  };
  std::array<Slot, 3> wg_slots = children("wg_slot");

 private:
  void showCandidate(const Slot& slot, const RaidCandidate& candidate);
  void showNoCandidate(const Slot& slot);
  void replaceAvatar(const Slot& slot, const std::string& url, std::uint32_t login_platform);

  TextField& lbl_trials_ = child("lbl_trials");
  DisplayObject& wg_speedup_ = child("wg_speedup");
  std::array<TextField*, 3> lbl_timers_{&textField("wg_speedup.lbl_timer1"),
                                        &textField("wg_speedup.lbl_timer2"),
                                        &textField("wg_speedup.lbl_timer3")};
  TextField& lbl_speedup_price_ = child("wg_speedup.lbl_speedup_price");
};

}  // namespace lobby
