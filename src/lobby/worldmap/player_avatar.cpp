#include "lobby/worldmap/player_avatar.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/worldmap/places.h"
#include "runtime/image.h"

namespace lobby {

// `own` is true for the sign of the player who sees the map. `picture` can be null.
PlayerAvatar::PlayerAvatar(gui::Gui& gui, const ClanWarPlayer& player, const runtime::TexturePtr& picture,
                           bool own)
    : player(player), sign_(std::make_shared<Sign>(gui)) {
  if (picture) {
    const runtime::Rectangle& frame = sign_->wg_avatar_mask.bounds();
    auto& image = sign_->wg_avatar_mask.make<runtime::Image>(picture);
    image.setWidth(frame.width);
    image.setHeight(frame.height);
  }
  constexpr std::size_t longest_name = 14;
  sign_->lbl_name.setText(core::TruncateCompositeName(player.name, longest_name));
  sign_->wg_blue_pad.visible = player.team == 0;
  sign_->wg_red_pad.visible = player.team == 1;
  sign_->wg_own_plate.visible = own;
}

runtime::Point PlayerAvatar::position() const { return FractionalHexToWorldspacePixel(player.position()); }

// Shows this text on the badge, or hides the badge. Returns true if it looks different now.
static bool updateBadge(runtime::DisplayObject& badge, gui::TextField& label, bool is_visible,
                        const std::string& text) {
  const bool has_appeared_or_vanished = badge.visible != is_visible;
  const bool has_new_text = is_visible && label.text() != text;
  badge.visible = is_visible;
  if (is_visible) label.setText(text);
  return has_appeared_or_vanished || has_new_text;
}

// Shows how much others weaken and strengthen the player, and the player's health. Returns true if the sign
// looks different now.
bool PlayerAvatar::updateBadges() {
  const std::uint32_t debuff = player.debuff();
  const std::uint32_t buff = player.buff();
  const bool is_debuff_new =
      updateBadge(sign_->wg_debuff, sign_->lbl_debuff, debuff > 0, "-" + std::to_string(debuff));
  const bool is_buff_new = updateBadge(sign_->wg_buff, sign_->lbl_buff, buff > 0, "+" + std::to_string(buff));
  gui::TextField& lbl_power = sign_->lbl_power;  // a badge that only consists of its label
  const bool is_power_new =
      updateBadge(lbl_power, lbl_power, /*isVisible=*/true, std::to_string(player.hp()));
  return is_debuff_new || is_buff_new || is_power_new;
}

void PlayerAvatar::update(gpu::ManagedContext3D& context) {
  const bool is_changed = updateBadges();
  const double now = sign_->gui.loop.clock.now();
  const bool is_redraw_planned = redraw_time_ != never;
  if (is_changed && !is_redraw_planned) redraw_time_ = now + 0.1;  // further changes until then are included

  const bool is_first_update = !texture_;
  if (!is_first_update && now < redraw_time_) return;
  redraw_time_ = never;
  drawIntoTexture(context);
}

// Draws the sign with the player's picture and name into a texture, which the map shows.
void PlayerAvatar::drawIntoTexture(gpu::ManagedContext3D& context) {
  constexpr double height_on_map = 136;
  constexpr double pixels_per_unit =
      2;  // of the map, so that the sign isn't blurred when the map is enlarged
  const runtime::Rectangle& bounds = sign_->bounds();
  const double scale = height_on_map / bounds.height * pixels_per_unit;
  const int width = static_cast<int>(bounds.width * scale);
  const int height = static_cast<int>(bounds.height * scale);
  // Moves the sign's upper left corner to that of the picture.
  const runtime::Matrix sign_to_picture{scale, 0, 0, scale, -bounds.x * scale, -bounds.y * scale};
  const runtime::PicturePtr picture = sign_->gui.application.draw(*sign_, width, height, sign_to_picture);
  texture_ = context.textures.TextureInstanceFromBitmapData(picture);

  // The point of the sign that is at the player's position, as fractions of its size
  constexpr double anchor_x = 0.55;
  constexpr double anchor_y = 0.77;
  const double width_on_map = picture->width() / pixels_per_unit;
  const double left = -anchor_x * width_on_map;
  const double top = -anchor_y * height_on_map;
  const runtime::Rectangle place{left, top, width_on_map, picture->height() / pixels_per_unit};
  constexpr runtime::Rectangle whole_texture{0, 0, 1, 1};
  quad_ = {place, whole_texture};
}

}  // namespace lobby
