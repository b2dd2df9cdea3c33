// Friends of the player's social network: choosing one, and the quest of the referral program.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "lobby/dialogs/view.h"
#include "platform/social_network_user.h"

namespace lobby {

class Dialog_UserSelector : public Symbol {
 public:
  explicit Dialog_UserSelector(Gui& gui);

  using Profile = platform::SocialNetworkUser;
  // `can_invite` shows a button that opens the social network's own dialog for invitations.
  void fillup(std::vector<Profile> profiles, bool can_invite,
              std::function<void(const Profile& chosen)> on_select_fn);
  std::size_t page() const { return page_; }
  void setPage(std::size_t page);

  Button &btn_close = child("btn_close"), &btn_invite_big = child("btn_invite_big"),
         &btn_invite_small = child("btn_invite_small"), &btn_scroll_left = child("btn_scroll_left"),
         &btn_scroll_right = child("btn_scroll_right");

 private:
  struct Slot {
    Symbol& slot;
    TextField& lbl_name = slot.child("lbl_name");
    Button& btn_select = slot.child("btn_select");
    DisplayObject& wg_frame = slot.child("wg_frame");
  };
  void fillSlot(Slot& slot, const Profile& profile);

  std::array<Slot, 8> slots_ = children("wg_slot");
  std::vector<Profile> profiles_;
  std::size_t page_ = 0;
  std::function<void(const Profile&)> on_select_fn_;
};

class Dialog_ReferralProgram : public Symbol {
 public:
  explicit Dialog_ReferralProgram(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_refprog") {}
  // Task 1: the player names the friend who sent the invitation (progress 0 or 1). Task 2: two friends name
  // the player (progress: how many have done so).
  void fillup(std::uint32_t task1_progress, std::uint32_t task2_progress);

  Button &btn_take = child("btn_take"), &btn_task1 = child("btn_task1"), &btn_task2 = child("btn_task2"),
         &btn_close = child("btn_close");

 private:
  TextField &lbl_task1_progress_ = child("lbl_task1_progress"),
            &lbl_task2_progress_ = child("lbl_task2_progress");
};

}  // namespace lobby
