#include "lobby/dialogs/dialog_user_selector.h"

#include "core/formats.h"
#include "gui/gui.h"

namespace lobby {

Dialog_UserSelector::Dialog_UserSelector(Gui& gui) : Symbol(gui, "asset_dlg_user_selector") {
  for (std::size_t i = 0; i < slots_.size(); ++i) {
    slots_[i].btn_select.onClick([this, i] {
      const std::size_t index = page_ * slots_.size() + i;
      on_select_fn_(profiles_.at(index));
    });
  }
}

void Dialog_UserSelector::fillup(std::vector<Profile> profiles, bool can_invite,
                                 std::function<void(const Profile&)> on_select_fn) {
  profiles_ = std::move(profiles);
  on_select_fn_ = std::move(on_select_fn);
  btn_invite_big.visible = can_invite && profiles_.empty();
  btn_invite_small.visible = can_invite && !profiles_.empty();
  showPage(0);
}

void Dialog_UserSelector::showPage(std::size_t page) {
  page_ = page;
  for (std::size_t i = 0; i < slots_.size(); ++i) {
    Slot& slot = slots_[i];
    const std::size_t index = page * slots_.size() + i;
    const bool is_used = index < profiles_.size();
    slot.symbol.visible = is_used;
    if (is_used) fillSlot(slot, profiles_[index]);
  }

  std::size_t last_page = 0;
  if (!profiles_.empty()) last_page = (profiles_.size() - 1) / slots_.size();
  btn_scroll_left.setEnabled(page > 0);
  btn_scroll_right.setEnabled(page < last_page);
}

// Shows a friend's name and picture.
void Dialog_UserSelector::fillSlot(Slot& slot, const Profile& profile) {
  constexpr std::size_t longest_name = 13;
  slot.lbl_name.setText(core::TruncateName(profile.first_name, profile.last_name, longest_name));

  const runtime::Rectangle frame = slot.wg_frame.getBounds(&slot.symbol);
  const auto avatar = gui.images.GetAvatarInstance(
      {profile.pic_small_url, profile.pic_normal_url, profile.pic_big_url}, frame.width, frame.height,
      /*wheel_outer_diameter=*/75, /*wheel_inner_diameter=*/35, ImageLoaderCache::AVATAR_NORMAL_SIZE);
  slot.symbol.replaceChild(avatar, "avatar", frame.x, frame.y);
}

}  // namespace lobby
