// Lets the player choose a friend of the social network. There are several pages of them.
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
  void showPreviousPage() { showPage(page_ - 1); }  // the scroll buttons are disabled at the ends
  void showNextPage() { showPage(page_ + 1); }

  Button &btn_close = child("btn_close"), &btn_invite_big = child("btn_invite_big"),
         &btn_invite_small = child("btn_invite_small"), &btn_scroll_left = child("btn_scroll_left"),
         &btn_scroll_right = child("btn_scroll_right");

 private:
  struct Slot {
    Symbol& symbol;
    TextField& lbl_name = symbol.child("lbl_name");
    Button& btn_select = symbol.child("btn_select");
    DisplayObject& wg_frame = symbol.child("wg_frame");
  };
  void showPage(std::size_t page);
  void fillSlot(Slot& slot, const Profile& profile);

  std::array<Slot, 8> slots_ = children("wg_slot");
  std::vector<Profile> profiles_;
  std::size_t page_ = 0;
  std::function<void(const Profile&)> on_select_fn_;
};

}  // namespace lobby
