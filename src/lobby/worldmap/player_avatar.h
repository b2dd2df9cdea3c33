// A participant of a clan war on its map: a small sign, drawn into a texture when something on it changes.
#pragma once

#include <limits>

#include "gpu/dynamic_quad_batch.h"
#include "gui/symbol.h"
#include "gui/text_field.h"
#include "lobby/data/clan_war.h"

namespace lobby {

class PlayerAvatar {
 public:
  PlayerAvatar(gui::Gui& gui, const ClanWarPlayer& player, const runtime::TexturePtr& picture, bool own);

  const ClanWarPlayer& player;
  runtime::Point position() const;

  // Call this in each frame. Changes appear a tenth of a second later. Must not be called while the context
  // is drawing.
  void update(gpu::ManagedContext3D& context);
  const gpu::TexturePtr& texture() const { return texture_; }
  const gpu::BakedAtlasElement& quad() const { return quad_; }  // relative to position()

 private:
  struct Sign : gui::Symbol {
    explicit Sign(gui::Gui& gui) : Symbol(gui, "asset_mc_clanwar_player") {}
    gui::TextField &lbl_name = child("lbl_name"), &lbl_power = child("lbl_power");
    Symbol& wg_avatar_mask = child("wg_avatar_mask");
    runtime::DisplayObject &wg_blue_pad = child("wg_blue_pad"), &wg_red_pad = child("wg_red_pad"),
                           &wg_own_plate = child("wg_own_plate");
    Symbol &wg_buff = child("wg_buff"), &wg_debuff = child("wg_debuff");
    gui::TextField &lbl_buff = wg_buff.child("lbl_buff"), &lbl_debuff = wg_debuff.child("lbl_debuff");
  };
  bool updateBadges();
  void drawIntoTexture(gpu::ManagedContext3D& context);

  static constexpr double never = std::numeric_limits<double>::infinity();

  const std::shared_ptr<Sign> sign_;
  double redraw_time_ = never;  // when the sign's last change is drawn into the texture
  gpu::TexturePtr texture_;
  gpu::BakedAtlasElement quad_;
};

}  // namespace lobby
