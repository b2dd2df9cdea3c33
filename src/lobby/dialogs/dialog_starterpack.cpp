#include "lobby/dialogs/dialog_starterpack.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "runtime/text.h"

namespace lobby {

void Dialog_StarterPack::fillup(std::uint32_t num_coins, std::uint32_t num_catalysts,
                                std::string_view booster_name, const platform::InappSKU& sku) {
  textField("lbl_coins").setText(gui.language.tr("%1\nМОНЕТ", "%1\nCOINS", {core::FormatPrice(num_coins)}));
  textField("lbl_catalysts")
      .setText(gui.language.tr("%1\nКАТАЛИЗАТОРОВ", "%1\nCATALYSTS", {core::FormatPrice(num_catalysts)}));
  textField("lbl_booster").setText(runtime::toUpper(booster_name));
  btn_purchase.setText(sku.display_price);
}

}  // namespace lobby
