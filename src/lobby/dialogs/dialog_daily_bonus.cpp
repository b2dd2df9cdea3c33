#include "lobby/dialogs/dialog_daily_bonus.h"

#include "gui/gui.h"

namespace lobby {

void Dialog_DailyBonus::fillup(const std::vector<DailyBonus>& dailybonus_tab, std::uint32_t curr_stage) {
  ASSERT(dailybonus_tab.size() == slots_.size(), "the table of bonuses has another length");
  static constexpr std::pair<std::string_view, const char*> kinds[] = {
      {"SOFTCURRENCY", "wg_coins"}, {"HARDCURRENCY", "wg_emeralds"}, {"LOYALTY_CARD_SHARDS", "wg_shards"}};
  for (std::size_t i = 0; i < slots_.size(); ++i) {
    const DailyBonus& bonus = dailybonus_tab[i];
    Symbol& slot = *slots_[i];
    for (const auto& [kind, icon] : kinds) slot.displayObject(icon).visible = kind == bonus.kind;
    slot.textField("lbl_day").setText(gui.language.tr("ДЕНЬ %1", "DAY %1", {i + 1}));
    slot.textField("lbl_bonus")
        .setText(bonus.kind == "LOYALTY_CARD_SHARDS"
                     ? gui.language.tr("%1\nосколков", "%1\nshards", {bonus.amount})
                     : "+" + std::to_string(bonus.amount));
    slot.filters.clear();
    if (i != curr_stage) slot.filters.push_back(gui.looks.filter_desat100);
  }
}

void Dialog_ShardsReceived::fillup(ItemIcons& icons, const InventoryUnitCardSKU& card,
                                   const InventoryItem* shards, std::uint32_t required,
                                   std::function<void()> on_card_click_fn) {
  ASSERT(card.tierless(), card.id.c_str());
  lbl_shards_.visible = btn_info.visible = shards != nullptr;
  const double size = wg_frame_.bounds().width;
  std::shared_ptr<DisplayObject> picture;
  if (shards) {
    lbl_note_.setText(gui.language.tr("Осколки одной из Карт Завоеваний:", "Conquest Card shards:"));
    lbl_shards_.setText(std::to_string(shards->amount) + "/" + std::to_string(required));
    picture = std::make_shared<runtime::Image>(gui.picture(card.card_shard_id));
    picture->setWidth(size);
    picture->setHeight(size);
    wg_frame_.replaceChild(picture, "card_icon", 0, 0);
    wg_frame_.onClick({});
  } else {
    lbl_note_.setText(gui.language.tr("Великолепная Карта Завоевания!", "Outstanding Conquest Card!"));
    picture = icons.getIcon(card, size, size, nullptr, true);
    wg_frame_.replaceChild(picture, "card_icon", size / 2, size / 2);
    wg_frame_.onClick(std::move(on_card_click_fn));
  }
  wg_frame_.setButtonMode(!shards);
}

}  // namespace lobby
