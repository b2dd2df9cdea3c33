#include "lobby/dialogs/dialog_starterpack.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "runtime/text.h"

namespace lobby {

void Dialog_StarterPack::fillup(std::uint32_t num_coins, std::uint32_t num_catalysts,
                                std::string_view booster_name, const platform::InappSKU& sku) {
  const std::string coins = gui.language.trCount(static_cast<std::int32_t>(num_coins),
                                                 {"МОНЕТА", "МОНЕТЫ", "МОНЕТ"}, {"COIN", "COINS", "COINS"});
  const std::string catalysts = gui.language.trCount(static_cast<std::int32_t>(num_catalysts),
                                                     {"КАТАЛИЗАТОР", "КАТАЛИЗАТОРА", "КАТАЛИЗАТОРОВ"},
                                                     {"CATALYST", "CATALYSTS", "CATALYSTS"});
  textField("lbl_coins").setText(core::OnTwoLines(coins));  // the number above the word
  textField("lbl_catalysts").setText(core::OnTwoLines(catalysts));
  textField("lbl_booster").setText(runtime::toUpper(booster_name));
  btn_purchase.setText(sku.display_price);
}

}  // namespace lobby
