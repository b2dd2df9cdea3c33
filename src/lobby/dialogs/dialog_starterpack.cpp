#include "lobby/dialogs/dialog_starterpack.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "runtime/text.h"

namespace lobby {

void Dialog_StarterPack::fillup(std::uint32_t num_coins, std::uint32_t num_catalysts,
                                std::string_view booster_name, const platform::InappSKU& sku) {
  const auto showAmount = [&](const char* label, std::uint32_t amount, const core::Plural& ru,
                              const core::Plural& en) {
    textField(label).setText(
        core::OnTwoLines(gui.language.trCount(static_cast<std::int32_t>(amount), ru, en)));
  };
  showAmount("lbl_coins", num_coins, {"МОНЕТА", "МОНЕТЫ", "МОНЕТ"}, {"COIN", "COINS", "COINS"});
  showAmount("lbl_catalysts", num_catalysts, {"КАТАЛИЗАТОР", "КАТАЛИЗАТОРА", "КАТАЛИЗАТОРОВ"},
             {"CATALYST", "CATALYSTS", "CATALYSTS"});
  textField("lbl_booster").setText(runtime::toUpper(booster_name));
  btn_purchase.setText(sku.display_price);
}

}  // namespace lobby
