#include "lobby/dialogs/dialog_purchases.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

static ItemIcons::Icon createSquareIcon(ItemIcons& icons, const InventorySKU& sku, double size) {
  return icons.createIcon(sku, size, size);
}

void Dialog_ChestCoins::fillup(ItemIcons& icons, const InventoryChestSKU& chest_sku, std::uint32_t coins,
                               const std::optional<std::string>& alt_text) {
  const ItemIcons::Icon icon = createSquareIcon(icons, chest_sku, /*size=*/200);
  replaceChild(icon, "wg_icon", /*x=*/84, /*y=*/205);
  const std::string_view default_text =
      gui.language.tr("Вы открыли сундук и нашли внушительную горсть звонких монет:",
                      "You've opened the chest and found a pile of coins:");
  textField("lbl_note").setText(alt_text ? *alt_text : default_text);

  constexpr std::size_t most_characters = 6;
  std::string amount = core::FormatPrice(coins);
  const bool is_too_long = amount.size() > most_characters;
  if (is_too_long) amount = core::FormatAndFitValue(coins, most_characters);  // such as "1234K"
  textField("lbl_coins").setText(amount);
}

void Dialog_PurchasedItems::fillup(ItemIcons& icons, std::string_view title, std::string_view desc,
                                   const InventorySKU& sku, std::uint32_t amount) {
  TextField& lbl_amount = child("lbl_amount");
  const ItemIcons::Icon icon = createSquareIcon(icons, sku, /*size=*/250);
  replaceChildUnder(icon, "wg_icon", lbl_amount, /*x=*/275, /*y=*/189);
  textField("wg_title_bar.lbl_title").setText(title);
  textField("lbl_note").setText(desc);
  lbl_amount.setText("x" + std::to_string(amount));
}

void Dialog_PurchasedEmeralds::fillup(std::uint32_t amount, std::string_view text) {
  textField("lbl_amount").setText(core::FormatPrice(amount));
  textField("lbl_note").setText(text);
}

// Dialog_PurchasedVIP and Dialog_PurchasedRank use the same layout, so each sets its own title.

Dialog_PurchasedVIP::Dialog_PurchasedVIP(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_purchased_vip") {
  textField("wg_title_bar.lbl_title").setText(gui.language.tr("АКТИВАЦИЯ VIP", "VIP ACTIVATION"));
}

void Dialog_PurchasedVIP::fillup(ItemIcons& icons, const InventoryVIPSKU& vip_sku, bool first_time) {
  const ItemIcons::Icon icon = createSquareIcon(icons, vip_sku, /*size=*/280);
  replaceChild(icon, "wg_icon", /*x=*/40, /*y=*/117);
  core::Text note("Поздравляем! Вы успешно продлили свой VIP-аккаунт!",
                  "Congratulations! You've successfully extended your VIP account!");
  if (first_time) {
    note = {"Поздравляем! Теперь вы — VIP-игрок!", "Congratulations! You are now a VIP player!"};
  }
  textField("lbl_note").setText(gui.language.tr(note));
}

Dialog_PurchasedRank::Dialog_PurchasedRank(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_purchased_vip") {
  textField("wg_title_bar.lbl_title").setText(gui.language.tr("НОВОЕ ЗВАНИЕ", "NEW RANK"));
}

void Dialog_PurchasedRank::fillup(ItemIcons& icons, const InventoryMilitaryRankSKU& sku, std::uint32_t rank,
                                  std::string_view player_name) {
  const ItemIcons::Icon icon = createSquareIcon(icons, sku, /*size=*/280);
  replaceChild(icon, "wg_icon", /*x=*/40, /*y=*/117);
  const std::string rank_name = runtime::capitalized(gui.language.tr(MilitaryRankType::names.at(rank)));
  constexpr std::size_t longest_name = 14;
  const std::string short_name = core::TruncateCompositeName(player_name, longest_name);
  const std::string note =
      gui.language.tr("%1 %2, поздравляем вас с получением нового звания!",
                      "%1 %2, congratulations on your new rank!", {rank_name, short_name});
  textField("lbl_note").setText(note);
}

}  // namespace lobby
