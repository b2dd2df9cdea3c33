#include "lobby/dialogs/dialog_rewards.h"

#include <cmath>

#include "core/durations.h"
#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/dialogs/resource_icon.h"
#include "lobby/rules/enums.h"

namespace lobby {

void Dialog_CollectedResources::fillup(std::optional<std::string_view> title, std::string_view text,
                                       std::string_view type, std::uint32_t gain) {
  showResource(*this, type);  // hides wg_icon_ if it doesn't know the type
  ASSERT(wg_icon_.visible, "no icon shows this resource");

  // Cards have a larger picture of their own.
  const bool is_of_cards = type == ResourceType::SPECIALCARDS;
  wg_icon_.visible = !is_of_cards;
  lbl_amount_.visible = !is_of_cards;
  displayObject("wg_icon_frame").visible = !is_of_cards;
  lbl_specialcards_.visible = is_of_cards;
  displayObject("wg_specialcard_image").visible = is_of_cards;

  const std::string_view default_title = gui.language.tr("ПРИБЫЛЬ", "INCOME");
  lbl_title_.setText(title.value_or(default_title));
  lbl_note_.setText(text);
  lbl_amount_.setText(core::FormatPrice(gain));
  textField("wg_specialcard_image.lbl_amount").setText(std::to_string(gain));
  btn_close.setText(is_of_cards ? gui.language.tr("ДАЛЕЕ", "NEXT") : "OK");
}

// Throws if the size is unknown.
static std::string_view chestSizeInWords(const core::Language& language, std::string_view chest_size) {
  if (chest_size == TrophyChestType::BIG) return language.tr("большой", "huge");
  if (chest_size == TrophyChestType::MEDIUM) return language.tr("средний", "medium");
  ASSERT(chest_size == TrophyChestType::SMALL, "chests have no such size");
  return language.tr("малый", "small");
}

void Dialog_NewTrophy::fillup(std::string_view chest_size, double total_time,
                              const std::optional<std::string>& error_code, bool worldmap_chest,
                              std::string_view warehouse) {
  const core::Language& language = gui.language;
  const std::string_view size_word = chestSizeInWords(language, chest_size);
  displayObject("wg_bigtrophy_icon").visible = chest_size == TrophyChestType::BIG;
  displayObject("wg_midtrophy_icon").visible = chest_size == TrophyChestType::MEDIUM;
  displayObject("wg_smtrophy_icon").visible = chest_size == TrophyChestType::SMALL;
  lbl_title_.setText(worldmap_chest ? language.tr("ЛАРЕЦ", "CHEST") : language.tr("ПОДАРОК", "GIFT"));

  const bool is_stored = !error_code;
  lbl_timer_.visible = is_stored;
  displayObject("wg_clock_icon").visible = is_stored;
  lbl_error_.visible = !is_stored;
  if (is_stored) {
    showTime(total_time, worldmap_chest, size_word);
  } else {
    showError(*error_code, worldmap_chest, size_word, warehouse);
  }
}

// Shows when the chest can be opened. `size_word` is such as "huge".
void Dialog_NewTrophy::showTime(double total_time, bool worldmap_chest, std::string_view size_word) {
  const core::Language& language = gui.language;
  core::Text note("Поздравляем! Вам выпал запертый %1 ларец, который откроется через указанное время:",
                  "Congratulations! You've won a locked %1 chest, which will open in:");
  if (worldmap_chest) {
    note = {"Вы подобрали запертый %1 ларец, который откроется через указанное время:",
            "You've picked up a locked %1 chest. It will be unlocked in:"};
  }
  lbl_note_.setText(language.tr(note, {size_word}));

  // Shows whole minutes, rounded up. A second is subtracted first: if the game clock is slightly behind the
  // server's, the result would otherwise be a minute too high.
  const double minutes = std::ceil((total_time - 1) / 60);
  lbl_timer_.setText(core::FormatTimeIntervalInLongForm(language, minutes * core::MS_IN_MINUTE));
}

// Shows why the chest couldn't be stored in the warehouse.
void Dialog_NewTrophy::showError(const std::string& error_code, bool worldmap_chest,
                                 std::string_view size_word, std::string_view warehouse) {
  const core::Language& language = gui.language;
  core::Text note("Поздравляем! Вам выпал %1 ларец, однако:",
                  "Congratulations! You've won a %1 chest, however:");
  if (worldmap_chest) {
    note = {"Вы попытались поднять %1 ларец, однако:", "You've tried to pick up a %1 chest, however:"};
  }
  lbl_note_.setText(language.tr(note, {size_word}));

  const bool is_warehouse_missing = error_code == "missing_building";
  if (is_warehouse_missing) {
    lbl_error_.setText(language.tr("Необходимо построить здание «%1» для его размещения.",
                                   "You need the building '%1' to store it.", {warehouse}));
  } else {
    lbl_error_.setText(language.tr("На складе трофеев нет места: откройте там ларец или добавьте слот.",
                                   "The Trophy Room is full: open a chest there, or add a slot."));
  }
}

}  // namespace lobby
