#include "lobby/screens/miner_slot.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/data/game_session.h"

namespace lobby {

void MinerSlot::showOnly(const runtime::DisplayObject& part) {
  wg_locked_.visible = &part == &wg_locked_;
  btn_add_friend.visible = &part == &btn_add_friend;
  wg_worker_.visible = &part == &wg_worker_;
}

void MinerSlot::showWorker(const GameSession& session, const std::string& worker) {
  showOnly(wg_worker_);
  const bool is_robot = worker == InventoryBuildingMine::MINER;
  wg_robot_.visible = is_robot;
  wg_socialuser_.visible = !is_robot;
  if (!is_robot) showFriend(session, worker);
}

// Shows the name and picture of a friend.
void MinerSlot::showFriend(const GameSession& session, const std::string& id) {
  TextField& lbl_name = wg_socialuser_.child("lbl_name");
  runtime::DisplayObject& wg_missing_user = wg_socialuser_.child("wg_missing_user");
  const auto found = session.socialuser_map.find(id);
  const bool is_still_friend = found != session.socialuser_map.end();
  wg_missing_user.visible = !is_still_friend;
  if (!is_still_friend) {
    lbl_name.setText(slot_.gui.language.tr("Давний друг", "Old friend"));
    return;
  }

  const platform::SocialNetworkUser& user = found->second;
  lbl_name.setText(core::TruncateName(user.first_name, user.last_name, /*max_len=*/12));
  const runtime::Rectangle place = wg_missing_user.getBounds(&wg_socialuser_);
  constexpr double loading_wheel_diameter = 15, loading_wheel_hole = 5;  // shown until the picture is loaded
  const auto avatar = slot_.gui.images.GetAvatarInstance(
      {user.pic_small_url, user.pic_normal_url, user.pic_big_url}, place.width, place.height,
      loading_wheel_diameter, loading_wheel_hole, gui::ImageLoaderCache::AVATAR_NORMAL_SIZE);
  wg_socialuser_.replaceChild(avatar, "avatar", place.x, place.y);
}

}  // namespace lobby
