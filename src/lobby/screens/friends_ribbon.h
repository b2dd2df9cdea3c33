// The friends who play the game, at the bottom of the home screen. A click on any of the ribbon's slots
// invites more.
#pragma once

#include <functional>
#include <vector>

#include "lobby/dialogs/view.h"

namespace platform {
struct SocialNetworkUser;
}

namespace lobby {

class GameSession;

class FriendsRibbon {
 public:
  explicit FriendsRibbon(const Symbol& ribbon);
  FriendsRibbon(const FriendsRibbon&) = delete;

  // Shows the friends of the session, as far as there are slots.
  void reconstructAppfriendsRibbon(const GameSession& session);
  void offerPrize(bool on);  // replaces the last slot by the button of the referral program

  std::function<void()> invite_fn = [] {};
  Symbol& wg_slot_refprog;

 private:
  void addAvatar(Symbol& slot, const platform::SocialNetworkUser& user);

  std::array<Symbol*, 7> slots_;
  std::vector<runtime::Listener> clicks_;
};

}  // namespace lobby
