#include "lobby/dialogs/dialog_daily_bonus.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/dialogs/card_prize.h"

namespace lobby {

// Returns a text such as "+20 000" for coins and emeralds, or "5 shards" on two lines.
static std::string amountCaption(const core::Language& language, const DailyBonus& bonus) {
  const bool is_currency = bonus.kind != "LOYALTY_CARD_SHARDS";
  if (is_currency) return "+" + core::FormatPrice(bonus.amount);

  const auto num_shards = static_cast<std::int32_t>(bonus.amount);
  const std::string shards =
      language.trCount(num_shards, {"осколок", "осколка", "осколков"}, {"shard", "shards", "shards"});
  return core::OnTwoLines(shards);
}

// `today` is the index of the bonus that the player receives now. The other days are grey.
void Dialog_DailyBonus::fillup(const std::vector<DailyBonus>& dailybonus_tab, std::uint32_t today) {
  ASSERT(dailybonus_tab.size() == slots_.size(), "the table of bonuses has another length");
  for (std::size_t i = 0; i < slots_.size(); ++i) {
    const DailyBonus& bonus = dailybonus_tab[i];
    Symbol& slot = *slots_[i];
    slot.displayObject("wg_coins").visible = bonus.kind == "SOFTCURRENCY";
    slot.displayObject("wg_emeralds").visible = bonus.kind == "HARDCURRENCY";
    slot.displayObject("wg_shards").visible = bonus.kind == "LOYALTY_CARD_SHARDS";
    slot.textField("lbl_day").setText(gui.language.tr("ДЕНЬ %1", "DAY %1", {i + 1}));
    slot.textField("lbl_bonus").setText(amountCaption(gui.language, bonus));

    slot.displayObject("wg_taken").visible = i < today;
    slot.filters.clear();
    const bool is_today = i == today;
    if (!is_today) slot.filters.push_back(gui.looks.filter_desat100);
  }
}

void Dialog_ShardsReceived::fillup(ItemIcons& icons, const InventoryUnitCardSKU& card,
                                   const InventoryItem* shards, std::uint32_t required,
                                   std::function<void()> on_card_click_fn) {
  const bool is_complete = !shards;
  lbl_shards_.visible = !is_complete;
  btn_info.visible = !is_complete;
  if (is_complete) {
    lbl_note_.setText(gui.language.tr("Великолепная Карта Завоеваний!", "A splendid Conquest Card!"));
  } else {
    lbl_note_.setText(gui.language.tr("Осколки одной из Карт Завоеваний:", "Conquest Card shards:"));
    const std::string owned = std::to_string(shards->amount);
    lbl_shards_.setText(owned + "/" + std::to_string(required));  // such as "3/10"
  }
  showCardPrize(wg_frame_, icons, card, shards, std::move(on_card_click_fn));
}

}  // namespace lobby
