#include "lobby/screens/screen_shop.h"

#include "core/dates.h"
#include "gui/gui.h"

namespace lobby {

Screen_Shop::Screen_Shop(Gui& gui) : Screen(gui, "asset_dlg_shop") {
  for (Slot& slot : wg_slots_) {
    slot.btn_buy.onClick([this, &slot] { on_purchase_click_fn_(*slot.sku, *slot.price); });
    slot.btn_info.onClick([this, &slot] { on_item_info_click_fn_(*slot.sku); });
  }
}

std::optional<std::string_view> Screen_Shop::title() const { return gui.language.tr("ЛАВКА", "MAGIC SHOP"); }

void Screen_Shop::fillup(const GameSession& session, ItemIcons& icons, Purchase on_purchase_click_fn,
                         Describe on_item_info_click_fn) {
  session_ = &session;
  icons_ = &icons;
  on_purchase_click_fn_ = std::move(on_purchase_click_fn);
  on_item_info_click_fn_ = std::move(on_item_info_click_fn);
  resetCategory();
}

void Screen_Shop::resetCategory() {
  active_cat_.reset();
  for (Button* button : buttons_by_category) SetDisplayObjectSelectionState(*button, false);
}

void Screen_Shop::activateCategory(ShopItemType category, std::optional<double> generic_vip_ends) {
  if (category == active_cat_ && !generic_vip_ends) return;
  resetCategory();
  active_cat_ = category;
  SetDisplayObjectSelectionState(*buttons_by_category.at(static_cast<std::size_t>(category)), true);
  if (generic_vip_ends) {
    showVip(*generic_vip_ends);
  } else {
    showGoods(idsOf(category));
  }
}

const std::vector<std::string>& Screen_Shop::idsOf(ShopItemType category) const {
  const AllItemsDatabase& items = session_->items;
  switch (category) {
    case ShopItemType::CATEGORY_BOOSTERS:
      return items.boosters;
    case ShopItemType::CATEGORY_CATALYSTS:
      return items.catalysts;
    case ShopItemType::CATEGORY_CHESTS:
      return items.chests;
    case ShopItemType::CATEGORY_ELIXIRS:
      return items.elixirs;
    case ShopItemType::CATEGORY_VIP:
      return items.vips;
    default:
      return packs_category;
  }
}

void Screen_Shop::showGoods(const std::vector<std::string>& ids) {
  booster_for_tutorial = nullptr;
  wg_vip_.visible = false;
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    Slot& slot = wg_slots_[i];
    slot.slot.visible = i < ids.size();
    if (!slot.slot.visible) continue;
    const auto price = session_->server_vars.shop_pricelist.find(ids[i]);
    ASSERT(price != session_->server_vars.shop_pricelist.end(),
           ("item not found in shop_pricelist: " + ids[i]).c_str());
    slot.price = &price->second;
    slot.sku = session_->items.find(ids[i]);
    ASSERT(slot.sku, ids[i].c_str());
    slot.lbl_iteminfo.setText(slot.sku->name);
    slot.wg_coins.visible = slot.price->currency == CurrencyType::CURRENCY_COINS;
    slot.wg_price_hard.visible = !slot.wg_coins.visible;
    (slot.wg_coins.visible ? slot.lbl_coins : slot.lbl_emeralds).setText(std::to_string(slot.price->price));
    slot.slot.replaceChildUnder(icons_->getIcon(*slot.sku, 170, 170, nullptr, true), "wg_icon", slot.btn_buy,
                                29, 32);
    if (!booster_for_tutorial) booster_for_tutorial = &slot.btn_buy;
  }
}

void Screen_Shop::showVip(double ends) {
  wg_vip_.visible = true;
  for (Slot& slot : wg_slots_) slot.slot.visible = false;
  wg_vip_.textField("lbl_desc").setText(session_->items.vipDescription(session_->server_vars));
  wg_vip_.textField("lbl_period_end")
      .setText(core::FormatLongDate(gui.language, ends) + "\n" + core::FormatShortTime(gui.language, ends));
}

}  // namespace lobby
