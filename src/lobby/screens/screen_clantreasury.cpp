/*
 * Offers three donations and shows the honour waiting to be collected. `fillup` keeps a copy of
 * the prices, from which the click handlers take the price they pass to the purchase callback.
 * `showPendingHonor` also works alone, when only the waiting honour changes.
 */
#include "lobby/screens/screen_clantreasury.h"

#include "core/formats.h"
#include "gui/gui.h"

namespace lobby {

Screen_ClanTreasury::Screen_ClanTreasury(Gui& gui) : Screen(gui, "asset_dlg_treasury") {
  for (std::uint32_t i = 0; i < wg_slots_.size(); ++i) {
    wg_slots_[i].btn_purchase.onClick([this, i] { on_purchase_fn_(i, pricelist_[i]); });
  }
}

std::optional<std::string_view> Screen_ClanTreasury::title() const {
  return gui.language.tr("КАЗНА КЛАНА", "CLAN TREASURY");
}

// Members get one point of honour for each 100 coins. Returns the points in the shortest form, such as "10",
// "2.5" or "2.05".
static std::string honorFor(std::uint32_t coins) {
  const std::string points = std::to_string(coins / 100);
  const std::uint32_t hundredths = coins % 100;
  if (hundredths == 0) return points;

  // 250 coins leave 50 hundredths, which are shortened to give "2.5".
  const bool is_one_decimal_enough = hundredths % 10 == 0;
  if (is_one_decimal_enough) return points + "." + std::to_string(hundredths / 10);
  // 205 coins leave 5 hundredths. Without the padding to "05", the result would read "2.5" instead
  // of "2.05".
  return points + "." + core::Zeropad(hundredths, 2);
}

void Screen_ClanTreasury::fillup(const Prices& pricelist, std::uint32_t pending_honor,
                                 Purchase on_purchase_fn) {
  pricelist_ = pricelist;
  on_purchase_fn_ = std::move(on_purchase_fn);
  showPendingHonor(pending_honor);
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    const std::uint32_t coins = pricelist[i];
    wg_slots_[i].lbl_price.setText(core::FormatPrice(coins));
    wg_slots_[i].lbl_amount.setText(honorFor(coins));
  }
}

void Screen_ClanTreasury::showPendingHonor(std::uint32_t points) {
  lbl_pending_honor_.setText(core::FormatPrice(points));
  // With nothing to collect, the button is disabled.
  btn_collect.setEnabled(points > 0);
}

}  // namespace lobby
