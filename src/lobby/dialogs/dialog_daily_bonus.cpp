#include "lobby/dialogs/dialog_daily_bonus.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/dialogs/card_prize.h"

namespace lobby {

// Such as "+20 000" for coins, and "5 shards" on two lines
static std::string amountCaption(const core::Language& language, const DailyBonus& bonus) {
  if (bonus.kind != "LOYALTY_CARD_SHARDS") return "+" + core::FormatPrice(bonus.amount);
  return core::OnTwoLines(language.trCount(static_cast<std::int32_t>(bonus.amount),
                                           {"осколок", "осколка", "осколков"},
                                           {"shard", "shards", "shards"}));
}

void Dialog_DailyBonus::fillup(const std::vector<DailyBonus>& dailybonus_tab, std::uint32_t today) {
  ASSERT(dailybonus_tab.size() == slots_.size(), "the table of bonuses has another length");
  static constexpr std::pair<std::string_view, const char*> kinds[] = {
      {"SOFTCURRENCY", "wg_coins"}, {"HARDCURRENCY", "wg_emeralds"}, {"LOYALTY_CARD_SHARDS", "wg_shards"}};
  for (std::size_t i = 0; i < slots_.size(); ++i) {
    const DailyBonus& bonus = dailybonus_tab[i];
    Symbol& slot = *slots_[i];
    for (const auto& [kind, icon] : kinds) slot.displayObject(icon).visible = kind == bonus.kind;
    slot.textField("lbl_day").setText(gui.language.tr("ДЕНЬ %1", "DAY %1", {i + 1}));
    slot.textField("lbl_bonus").setText(amountCaption(gui.language, bonus));

    slot.displayObject("wg_taken").visible = i < today;
    slot.filters.clear();
    if (i != today) slot.filters.push_back(gui.looks.filter_desat100);
  }
}

void Dialog_ShardsReceived::fillup(ItemIcons& icons, const InventoryUnitCardSKU& card,
                                   const InventoryItem* shards, std::uint32_t required,
                                   std::function<void()> on_card_click_fn) {
  const bool isComplete = !shards;
  lbl_shards_.visible = !isComplete;
  btn_info.visible = !isComplete;
  lbl_note_.setText(isComplete
                        ? gui.language.tr("Великолепная Карта Завоеваний!", "A splendid Conquest Card!")
                        : gui.language.tr("Осколки одной из Карт Завоеваний:", "Conquest Card shards:"));
  if (shards) lbl_shards_.setText(std::to_string(shards->amount) + "/" + std::to_string(required));
  showCardPrize(wg_frame_, icons, card, shards, std::move(on_card_click_fn));
}

}  // namespace lobby
