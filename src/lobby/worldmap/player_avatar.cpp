#include "lobby/worldmap/player_avatar.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/worldmap/places.h"
#include "runtime/image.h"

namespace lobby {

PlayerAvatar::PlayerAvatar(gui::Gui& gui, const ClanWarPlayer& player, const runtime::TexturePtr& picture,
                           bool own)
    : player(player), sign_(std::make_shared<Sign>(gui)) {
  if (picture) {
    const runtime::Rectangle& box = sign_->wg_avatar_mask.bounds();
    auto& image = sign_->wg_avatar_mask.make<runtime::Image>(picture);
    image.setWidth(box.width);
    image.setHeight(box.height);
  }
  sign_->lbl_name.setText(core::TruncateCompositeName(player.name, 14));
  sign_->wg_blue_pad.visible = player.team == 0;
  sign_->wg_red_pad.visible = player.team == 1;
  sign_->wg_own_plate.visible = own;
}

runtime::Point PlayerAvatar::position() const { return FractionalHexToWorldspacePixel(player.position()); }

void PlayerAvatar::update(gpu::ManagedContext3D& context) {
  bool changed = false;
  const auto show = [&changed](runtime::DisplayObject& badge, gui::TextField& label, bool visible,
                               const std::string& text) {
    changed |= badge.visible != visible || (visible && label.text() != text);
    badge.visible = visible;
    if (visible) label.setText(text);
  };
  show(sign_->wg_debuff, sign_->lbl_debuff, player.debuff() > 0, "-" + std::to_string(player.debuff()));
  show(sign_->wg_buff, sign_->lbl_buff, player.buff() > 0, "+" + std::to_string(player.buff()));
  show(sign_->lbl_power, sign_->lbl_power, true, std::to_string(player.hp()));
  const double now = sign_->gui.loop.clock.now();
  if (changed && next_invalidate_time_ == never) next_invalidate_time_ = now + 0.1;
  if (texture_ && now < next_invalidate_time_) return;
  next_invalidate_time_ = never;
  bake(context);
}

void PlayerAvatar::bake(gpu::ManagedContext3D& context) {
  constexpr double height = 136, upscale = 2;  // height on the map; pixels of the texture for each unit
  const runtime::Rectangle& bounds = sign_->bounds();
  const double scale = height / bounds.height, finer = scale * upscale;
  const runtime::PicturePtr picture = sign_->gui.application.draw(
      *sign_, static_cast<int>(bounds.width * finer), static_cast<int>(bounds.height * finer),
      {finer, 0, 0, finer, -bounds.x * finer, -bounds.y * finer});
  texture_ = context.TextureInstanceFromBitmapData(picture);
  const double width = picture->width() / upscale;
  quad_ = {{-0.55 * width, -0.77 * height, width, picture->height() / upscale}, {0, 0, 1, 1}};
}

}  // namespace lobby
