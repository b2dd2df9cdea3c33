// One card: what it can do, how strong the player's own card is, and what can be improved.
#pragma once

#include "gui/panel.h"
#include "lobby/data/game_session.h"
#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_CardInfo : public Symbol {
 public:
  explicit Dialog_CardInfo(Gui& gui);
  struct Shown {
    std::optional<core::Text> title = {};  // not set: "CARD"
    const InventoryCardSKU& sku;
    const InventoryCard* item = nullptr;  // the player's own card or a prize; null if only its kind is shown
    std::uint32_t raise_limit_price = 0;  // runes; 0 if the player doesn't own such a card
    bool disable_dissipation = false, disable_upgrade = false;
    bool enable_obtain_info = false;  // shows the button that explains how to get such a card
    bool upgraded_card_mode = false;  // shows what has become of the card, and nothing to do with it
  };
  void fillup(ItemIcons& icons, GameSession& session, const Shown& shown);

  Button &btn_close = child("btn_close"), &btn_upgrade = child("btn_upgrade"),
         &btn_unlock_skill = child("wg_skill.btn_unlock_skill"),
         &btn_increase_limit = child("btn_increase_limit"), &btn_altar = child("btn_altar"),
         &btn_obtain_info = child("btn_obtain_info"), &btn_dissipate = child("wg_dissipation.btn_dissipate"),
         &btn_dissipate_all = child("wg_dissipation.btn_dissipate_all"),
         &btn_info = child("wg_dissipation.btn_info");
  DisplayObject& wg_card = child("wg_card_place");  // lessons point at it

 private:
  // Each of these also hides its parts if the card doesn't need them.
  void showKind(const Shown& shown);
  void showLevel(const Shown& shown);
  void showLimit(const Shown& shown);
  void showSkill(const Shown& shown);
  void showUpgrade(GameSession& session, const Shown& shown);
  void showIcon(ItemIcons& icons, const Shown& shown);
  void fitDescription(const Shown& shown);
  void placeCloseButton();

  TextField &lbl_title_ = child("wg_title_bar.lbl_title"), &lbl_cardname_ = child("lbl_cardname"),
            &lbl_carddescription_ = child("lbl_carddescription"), &lbl_carddetail_ = child("lbl_carddetail"),
            &lbl_cardlevel_ = child("lbl_cardlevel"), &lbl_limit_ = child("lbl_limit"),
            &lbl_limit_price_ = child("btn_increase_limit.lbl_price"),
            &lbl_skill_header_ = child("wg_skill.lbl_skill_header"),
            &lbl_skill_desc_ = child("wg_skill.lbl_skill_desc"),
            &lbl_upgrade_caution_ = child("lbl_upgrade_caution");
  DisplayObject &wg_level_pad_ = child("wg_level_pad"),
                &wg_special_card_icon_ = child("wg_special_card_icon"),
                &wg_dissipation_ = child("wg_dissipation"),
                &wg_skill_place_ = child("wg_skill.wg_skill_place");
  Symbol& wg_skill_ = child("wg_skill");
  gui::Panel& wg_description_ = child("wg_description");
  std::array<DisplayObject*, 4> wg_elements_{
      &displayObject("wg_element_fire"), &displayObject("wg_element_water"),
      &displayObject("wg_element_earth"), &displayObject("wg_element_air")};
  const double close_x_in_layout_ = btn_close.x, limit_x_in_layout_ = lbl_limit_.x;
  const std::shared_ptr<runtime::Filter> filter_locked_;
};

// The same card after an attempt to upgrade it
class Dialog_UpgradedUnitCardInfo : public Dialog_CardInfo {
 public:
  explicit Dialog_UpgradedUnitCardInfo(Gui& gui);
  // To be called instead of `fillup`. Also shows arrows beside the values that have changed.
  void fillup2(ItemIcons& icons, GameSession& session, const InventoryCardSKU& sku, const InventoryCard& item,
               bool downgraded);
};

class Dialog_ProductInfo : public Symbol {
 public:
  explicit Dialog_ProductInfo(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_productinfo") {}
  Button &btn_buy = child("btn_buy"), &btn_back = child("btn_back");
};

}  // namespace lobby
