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
    const runtime::Rectangle& frame = sign_->wg_avatar_mask.bounds();
    auto& image = sign_->wg_avatar_mask.make<runtime::Image>(picture);
    image.setWidth(frame.width);
    image.setHeight(frame.height);
  }
  sign_->lbl_name.setText(core::TruncateCompositeName(player.name, 14));
  sign_->wg_blue_pad.visible = player.team == 0;
  sign_->wg_red_pad.visible = player.team == 1;
  sign_->wg_own_plate.visible = own;
}

runtime::Point PlayerAvatar::position() const { return FractionalHexToWorldspacePixel(player.position()); }

// Returns true if the badge looks different now.
static bool updateBadge(runtime::DisplayObject& badge, gui::TextField& label, bool isVisible,
                        const std::string& text) {
  const bool isChanged = badge.visible != isVisible || (isVisible && label.text() != text);
  badge.visible = isVisible;
  if (isVisible) label.setText(text);
  return isChanged;
}

void PlayerAvatar::update(gpu::ManagedContext3D& context) {
  bool isChanged = updateBadge(sign_->wg_debuff, sign_->lbl_debuff, player.debuff() > 0,
                               "-" + std::to_string(player.debuff()));
  isChanged |=
      updateBadge(sign_->wg_buff, sign_->lbl_buff, player.buff() > 0, "+" + std::to_string(player.buff()));
  gui::TextField& lbl_power = sign_->lbl_power;  // a badge that only consists of its label
  isChanged |= updateBadge(lbl_power, lbl_power, /*isVisible=*/true, std::to_string(player.hp()));

  const double now = sign_->gui.loop.clock.now();
  const bool isRedrawPlanned = redraw_time_ != never;
  if (isChanged && !isRedrawPlanned) redraw_time_ = now + 0.1;  // further changes until then are included
  const bool isDue = !texture_ || now >= redraw_time_;
  if (!isDue) return;
  redraw_time_ = never;
  drawIntoTexture(context);
}

void PlayerAvatar::drawIntoTexture(gpu::ManagedContext3D& context) {
  constexpr double heightOnMap = 136, pixelsPerUnit = 2;
  const runtime::Rectangle& bounds = sign_->bounds();
  const double scale = heightOnMap / bounds.height * pixelsPerUnit;
  const runtime::PicturePtr picture = sign_->gui.application.draw(
      *sign_, static_cast<int>(bounds.width * scale), static_cast<int>(bounds.height * scale),
      {scale, 0, 0, scale, -bounds.x * scale, -bounds.y * scale});
  texture_ = context.TextureInstanceFromBitmapData(picture);

  const double widthOnMap = picture->width() / pixelsPerUnit;
  constexpr double anchorX = 0.55, anchorY = 0.77;  // the part of the sign that is at the player's position
  const runtime::Rectangle place{-anchorX * widthOnMap, -anchorY * heightOnMap, widthOnMap,
                                 picture->height() / pixelsPerUnit};
  constexpr runtime::Rectangle wholeTexture{0, 0, 1, 1};
  quad_ = {place, wholeTexture};
}

}  // namespace lobby
