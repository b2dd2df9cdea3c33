#include "lobby/screens/friends_ribbon.h"

#include "gui/gui.h"
#include "lobby/data/game_session.h"

namespace lobby {

FriendsRibbon::FriendsRibbon(const Symbol& ribbon)
    : wg_slot_refprog(ribbon.child("wg_slot_refprog")), slots_(ribbon.children("wg_slot")) {
  for (Symbol* slot : slots_) {
    const auto invite = [this, &gui = slot->gui](const runtime::PointerEvent&) {
      constexpr std::nullptr_t usual_sound = nullptr;
      gui.ClickHandlerShim(usual_sound, invite_fn);
    };
    clicks_.push_back(gui::addClickListener(slot->gui, *slot, invite));
  }
}

// The slots without a friend show a cross.
void FriendsRibbon::reconstructAppfriendsRibbon(const GameSession& session) {
  for (std::size_t i = 0; i < slots_.size(); ++i) {
    Symbol& slot = *slots_[i];
    const bool is_last = i + 1 == slots_.size();  // always shows the cross
    const bool has_friend = !is_last && i < session.appfriends.size();
    slot.setClickable(!has_friend);
    slot.displayObject("wg_cross").visible = !has_friend;
    slot.removeChild("avatar");
    if (!has_friend) continue;

    const std::string& uid = session.appfriends[i];
    addAvatar(slot, session.socialuser_map.at(uid));
  }
}

// Adds the friend's picture. A small wheel turns in its place until the picture has been loaded.
void FriendsRibbon::addAvatar(Symbol& slot, const platform::SocialNetworkUser& user) {
  constexpr double size = 68, loading_wheel_diameter = 32, loading_wheel_hole = 16;
  const auto avatar = slot.gui.images.GetAvatarInstance(
      {user.pic_small_url, user.pic_normal_url, user.pic_big_url}, size, size, loading_wheel_diameter,
      loading_wheel_hole, gui::ImageLoaderCache::AVATAR_NORMAL_SIZE);
  avatar->setPosition({4, 4});  // inside the slot's rim
  slot.addChildUnder(avatar, "avatar", slot.displayObject("wg_reflection"));
}

void FriendsRibbon::offerPrize(bool on) {
  wg_slot_refprog.visible = on;
  slots_.back()->visible = !on;
}

}  // namespace lobby
