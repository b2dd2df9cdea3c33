/*
 * Fills the boxes that confirm a purchase. The callers hand in a SKU or an amount. Where a box has
 * a picture, an icon made by ItemIcons takes the place of the layout's "wg_icon", and then the
 * texts are set. The VIP and rank boxes differ only in title and note, so both go through
 * Dialog_PurchasedStatus: its constructor sets the title once, and show() sets the picture and the
 * note on each fillup.
 */
#include "lobby/dialogs/dialog_purchases.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

// The place for the picture of what the player has bought. The layouts leave it empty.
struct PicturePlace {
  // The icon is requested as a square: size serves as both its width and its height.
  double x, y, size;
};

// Uses the place as it is, without the shift that a card's icon needs. Dialog_PurchasedItems,
// which also takes cards, therefore does these steps itself.
static void showPurchase(Symbol& dialog, ItemIcons& icons, const InventorySKU& sku,
                         const PicturePlace& place) {
  const ItemIcons::Icon icon = icons.createIcon(sku, place.size, place.size);
  dialog.replaceChild(icon, "wg_icon", place.x, place.y);
}

// A set alt_text replaces the whole default sentence, even if it is empty.
void Dialog_ChestCoins::fillup(ItemIcons& icons, const InventoryChestSKU& chest_sku, std::uint32_t coins,
                               const std::optional<std::string>& alt_text) {
  showPurchase(*this, icons, chest_sku, {.x = 84, .y = 205, .size = 200});
  const std::string_view default_text =
      gui.language.tr("Вы открыли сундук и нашли внушительную горсть звонких монет:",
                      "You've opened the chest and found a pile of coins:");
  textField("lbl_note").setText(alt_text ? *alt_text : default_text);

  // The length is measured on the formatted text, not on the number, so whatever FormatPrice adds
  // to the digits counts too. Exactly 6 characters are still kept; a longer text is dropped and
  // made anew from coins.
  constexpr std::size_t most_characters = 6;
  std::string amount = core::FormatPrice(coins);
  const bool is_too_long = amount.size() > most_characters;
  if (is_too_long) amount = core::FormatAndFitValue(coins, most_characters);  // such as "1234K"
  textField("lbl_coins").setText(amount);
}

void Dialog_PurchasedItems::fillup(ItemIcons& icons, std::string_view title, std::string_view desc,
                                   const InventorySKU& sku, std::uint32_t amount) {
  // Looked up before the picture is inserted, because it also marks the layer under which the
  // picture goes.
  TextField& lbl_amount = child("lbl_amount");
  PicturePlace place{.x = 275, .y = 189, .size = 250};
  const ItemIcons::Icon icon = icons.createIcon(sku, place.size, place.size);
  const bool is_card = dynamic_cast<const InventoryCardSKU*>(&sku);
  // The shift makes a card cover the same square as other icons: x becomes 275 + 125 = 400 and y
  // becomes 189 + 125 = 314.
  if (is_card) {  // the position of a card's icon is that of its centre
    place.x += place.size / 2;
    place.y += place.size / 2;
  }
  replaceChildUnder(icon, "wg_icon", lbl_amount, place.x, place.y);  // the amount is in front of the picture
  textField("wg_title_bar.lbl_title").setText(title);
  textField("lbl_note").setText(desc);
  lbl_amount.setText("x" + std::to_string(amount));
}

void Dialog_PurchasedEmeralds::fillup(std::uint32_t amount, std::string_view text) {
  textField("lbl_amount").setText(core::FormatPrice(amount));
  textField("lbl_note").setText(text);
}

// The title is translated here, in the language that gui has at the time of construction; show()
// doesn't set it again.
Dialog_PurchasedStatus::Dialog_PurchasedStatus(Gui& gui, const core::Text& title)
    : Symbol(gui, "asset_dlg_msgbox_purchased_vip") {
  textField("wg_title_bar.lbl_title").setText(gui.language.tr(title));
}

void Dialog_PurchasedStatus::show(ItemIcons& icons, const InventorySKU& sku, std::string_view note) {
  showPurchase(*this, icons, sku, {.x = 40, .y = 117, .size = 280});
  textField("lbl_note").setText(note);
}

Dialog_PurchasedVIP::Dialog_PurchasedVIP(Gui& gui)
    : Dialog_PurchasedStatus(gui, {"АКТИВАЦИЯ VIP", "VIP ACTIVATION"}) {}

void Dialog_PurchasedVIP::fillup(ItemIcons& icons, const InventoryVIPSKU& vip_sku, bool first_time) {
  core::Text note("Поздравляем! Вы успешно продлили свой VIP-аккаунт!",
                  "Congratulations! You've successfully extended your VIP account!");
  // The text for an extension is the default. Both languages are replaced together, and tr picks
  // one of them afterwards.
  if (first_time) {
    note = {"Поздравляем! Теперь вы — VIP-игрок!", "Congratulations! You are now a VIP player!"};
  }
  show(icons, vip_sku, gui.language.tr(note));
}

Dialog_PurchasedRank::Dialog_PurchasedRank(Gui& gui)
    : Dialog_PurchasedStatus(gui, {"НОВОЕ ЗВАНИЕ", "NEW RANK"}) {}

void Dialog_PurchasedRank::fillup(ItemIcons& icons, const InventoryMilitaryRankSKU& sku, std::uint32_t rank,
                                  std::string_view player_name) {
  // Capitalized because the rank's name opens the sentence.
  const std::string rank_name = runtime::capitalized(gui.language.tr(MilitaryRankType::names.at(rank)));
  constexpr std::size_t longest_name = 14;
  const std::string short_name = core::TruncateCompositeName(player_name, longest_name);
  // The order of the arguments matters: %1 is the rank and %2 the shortened name.
  const std::string note =
      gui.language.tr("%1 %2, поздравляем вас с получением нового звания!",
                      "%1 %2, congratulations on your new rank!", {rank_name, short_name});
  show(icons, sku, note);
}

}  // namespace lobby
