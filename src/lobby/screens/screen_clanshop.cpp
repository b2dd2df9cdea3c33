/*
 * Shows one category of items at a time in three slots, and hands taps on their buttons to
 * callbacks. `fillup` must come first, since it stores the session, icons and discount that
 * `showItem` reads. `activateCategory` then marks the category's button and fills the slots
 * through `refreshActivePage`.
 */
#include "lobby/screens/screen_clanshop.h"

#include "core/formats.h"
#include "gui/gui.h"

namespace lobby {

Screen_Clanshop::Screen_Clanshop(Gui& gui) : Screen(gui, "asset_dlg_clanshop") {
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    Slot& slot = wg_slots_[i];
    slot.symbol.visible = false;
    // Reads the item and price at the time of the tap, so one handler serves whatever the slot
    // shows later.
    slot.btn_buy.onClick([this, &slot, i] { on_purchase_click_fn_(*slot.sku, *slot.price, i); });
    slot.btn_info.onClick([this, &slot] { on_item_info_click_fn_(*slot.sku); });
  }
}

std::optional<std::string_view> Screen_Clanshop::title() const {
  return gui.language.tr("ВОЕНТОРГ", "CLAN SHOP");
}

void Screen_Clanshop::fillup(const GameSession& session, ItemIcons& icons, std::uint32_t discount_perc,
                             Purchase on_purchase_click_fn, Describe on_item_info_click_fn) {
  session_ = &session;
  icons_ = &icons;
  discount_perc_ = discount_perc;
  on_purchase_click_fn_ = std::move(on_purchase_click_fn);
  on_item_info_click_fn_ = std::move(on_item_info_click_fn);
  // Without this, reopening the same category would return early in `activateCategory` and keep
  // the old items.
  active_cat_.reset();
  for (Button* button : buttons_by_category) SetDisplayObjectSelectionState(*button, false);
}

void Screen_Clanshop::activateCategory(ClanShopItemType category, const ItemIds& ids) {
  // New ids for the open category are ignored here; `refreshActivePage` takes them.
  if (category == active_cat_) return;
  active_cat_ = category;
  // The enum's value is the button's index, so both must keep the same order.
  const auto active_index = static_cast<std::size_t>(category);
  for (std::size_t i = 0; i < buttons_by_category.size(); ++i) {
    const bool is_active = i == active_index;
    SetDisplayObjectSelectionState(*buttons_by_category[i], is_active);
  }
  refreshActivePage(ids);
}

void Screen_Clanshop::refreshActivePage(const ItemIds& ids) {
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    wg_slots_[i].symbol.visible = false;  // until showItem has found an item for this slot
    if (i < ids.size()) showItem(wg_slots_[i], ids[i]);
  }
}

// Offers the item for honour. Leaves the slot hidden if the item is unknown or has no price.
void Screen_Clanshop::showItem(Slot& slot, const std::string& id) {
  const auto& prices = session_->server_vars.clanshop_pricelist;
  const auto price = prices.find(id);
  slot.sku = session_->items.find(id);
  const bool is_for_sale = slot.sku && price != prices.end();
  if (!is_for_sale) {
    session_->log.once("item not found in shop_pricelist: " + id);
    return;
  }

  slot.symbol.visible = true;
  slot.price = &price->second;
  slot.lbl_iteminfo.setText(slot.sku->name);
  // Rounded down: at 15 percent off, 99 becomes 99 * 85 / 100 = 84. The discount must not exceed
  // 100, as the subtraction is unsigned. The purchase callback still gets the entry with the full
  // price.
  const std::uint32_t reduced_price = slot.price->price * (100 - discount_perc_) / 100;
  slot.lbl_price.setText(core::FormatPrice(reduced_price));

  constexpr double icon_size = 170, icon_x = 29, icon_y = 32;
  const auto icon = icons_->createIcon(*slot.sku, icon_size, icon_size);
  // Replaces the previous item's icon. The new one is drawn behind the button.
  slot.symbol.replaceChildUnder(icon, "wg_icon", slot.btn_buy, icon_x, icon_y);
}

}  // namespace lobby
