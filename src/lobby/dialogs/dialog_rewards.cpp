/*
 * Fills two boxes: one for collected resources, one for a chest. For resources, the type selects
 * which of two sets of elements is visible. For a chest, the note, timer and error depend mainly
 * on whether error_code is set and how many minutes are left. The note and the timer both use
 * minutesToWait, so they agree on whether the chest is locked. The static helpers only choose
 * texts and numbers; the fillup methods change the dialog.
 */
#include "lobby/dialogs/dialog_rewards.h"

#include <algorithm>
#include <cmath>

#include "core/durations.h"
#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/dialogs/resource_icon.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/resources.h"

namespace lobby {

void Dialog_CollectedResources::fillup(std::optional<std::string_view> title, std::string_view text,
                                       std::string_view type, std::uint32_t gain) {
  // Checked first, so that a type without an icon is rejected before the dialog changes.
  ASSERT(resourceIcon(type), "no icon shows this resource");
  showResource(*this, type);

  // Cards have a larger picture of their own.
  const bool is_of_cards = type == ResourceType::SPECIALCARDS;
  // Both sets are switched on each call, so a dialog that last showed cards can show coins next.
  wg_icon_.visible = !is_of_cards;
  lbl_amount_.visible = !is_of_cards;
  displayObject("wg_icon_frame").visible = !is_of_cards;
  lbl_specialcards_.visible = is_of_cards;
  displayObject("wg_specialcard_image").visible = is_of_cards;

  const std::string_view default_title = gui.language.tr("ПРИБЫЛЬ", "INCOME");
  // Only a missing title gets the default; one that is set but empty stays empty.
  lbl_title_.setText(title.value_or(default_title));
  lbl_note_.setText(text);
  lbl_amount_.setText(core::FormatPrice(gain));
  // Both amount labels are filled whatever the type. This one lies inside the cards' picture and
  // is hidden along with it.
  textField("wg_specialcard_image.lbl_amount").setText(std::to_string(gain));
  btn_close.setText(is_of_cards ? gui.language.tr("ДАЛЕЕ", "NEXT") : "OK");
}

// Throws if the size is unknown.
static std::string_view chestSizeInWords(const core::Language& language, std::string_view chest_size) {
  if (chest_size == TrophyChestType::BIG) return language.tr("большой", "huge");
  if (chest_size == TrophyChestType::MEDIUM) return language.tr("средний", "medium");
  // Small is the last case left, so any other value is rejected here instead of being called
  // small.
  ASSERT(chest_size == TrophyChestType::SMALL, "chests have no such size");
  return language.tr("малый", "small");
}

// Returns how many minutes the player has to wait before the chest can be opened, rounded up.
static double minutesToWait(const Dialog_NewTrophy::Chest& chest) {
  // A second is subtracted first: if the game clock is slightly behind the server's, the result would
  // otherwise be a minute too high.
  const double minutes = std::ceil((chest.total_time - 1) / 60);
  // 61 seconds give ceil(60 / 60) = 1 and 62 give ceil(61 / 60) = 2. Up to 1 second gives 0, which
  // callers read as "can be opened". A time long past would be negative, such as ceil(-101 / 60) =
  // -1 for -100 seconds, so it is raised to 0.
  return std::max(0.0, minutes);
}

// Returns how the player got the chest. %1 is its size.
static core::Text noteAbout(const Dialog_NewTrophy::Chest& chest) {
  // The error takes precedence: a chest that wasn't stored is never described as ready to open,
  // even if its waiting time is 0.
  const bool is_stored = !chest.error_code;
  const bool can_be_opened = is_stored && minutesToWait(chest) == 0;
  if (chest.worldmap_chest && can_be_opened) {
    return {"Вы подобрали %1 ларец. Его уже можно открыть на складе трофеев.",
            "You've picked up a %1 chest. You can open it in the Trophy Room now."};
  }
  // The cases rely on the returns before them: here the chest is stored but still locked. Notes
  // that end in a colon are completed by the timer or the error label.
  if (chest.worldmap_chest && is_stored) {
    return {"Вы подобрали запертый %1 ларец, который откроется через указанное время:",
            "You've picked up a locked %1 chest. It will be unlocked in:"};
  }
  if (chest.worldmap_chest) {
    return {"Вы попытались поднять %1 ларец, однако:", "You've tried to pick up a %1 chest, however:"};
  }
  if (can_be_opened) {
    return {"Поздравляем! Вам выпал %1 ларец. Его уже можно открыть на складе трофеев.",
            "Congratulations! You've won a %1 chest. You can open it in the Trophy Room now."};
  }
  if (is_stored) {
    return {"Поздравляем! Вам выпал запертый %1 ларец, который откроется через указанное время:",
            "Congratulations! You've won a locked %1 chest, which will open in:"};
  }
  return {"Поздравляем! Вам выпал %1 ларец, однако:", "Congratulations! You've won a %1 chest, however:"};
}

// Returns why the chest couldn't be stored in the warehouse.
static std::string storageError(const core::Language& language, const Dialog_NewTrophy::Chest& chest) {
  const bool is_warehouse_missing = chest.error_code == "missing_building";
  if (is_warehouse_missing) {
    return language.tr("Необходимо построить здание «%1» для его размещения.",
                       "You need the building '%1' to store it.", {chest.warehouse});
  }
  // Any code other than "missing_building" is treated as a full Trophy Room; this flag only
  // selects the advice.
  if (chest.is_warehouse_closed) {
    return std::string(language.tr("Склад трофеев полон и закрыт до конца апгрейда.",
                                   "The Trophy Room is full, and closed until its upgrade ends."));
  }
  return std::string(language.tr("На складе трофеев нет места: откройте там ларец или добавьте слот.",
                                 "The Trophy Room is full: open a chest there, or add a slot."));
}

void Dialog_NewTrophy::fillup(const Chest& chest) {
  const core::Language& language = gui.language;
  // Also checks the size before the dialog is changed, so one of the three icons below is sure to
  // match.
  const std::string_view size = chestSizeInWords(language, chest.chest_size);
  displayObject("wg_bigtrophy_icon").visible = chest.chest_size == TrophyChestType::BIG;
  displayObject("wg_midtrophy_icon").visible = chest.chest_size == TrophyChestType::MEDIUM;
  displayObject("wg_smtrophy_icon").visible = chest.chest_size == TrophyChestType::SMALL;
  lbl_title_.setText(chest.worldmap_chest ? language.tr("ЛАРЕЦ", "CHEST") : language.tr("ПОДАРОК", "GIFT"));
  lbl_note_.setText(language.tr(noteAbout(chest), {size}));

  const bool is_stored = !chest.error_code;
  const double minutes = minutesToWait(chest);
  const bool is_locked = is_stored && minutes > 0;
  lbl_timer_.visible = is_locked;
  displayObject("wg_clock_icon").visible = is_locked;
  // Whole minutes are shown: 125 seconds give ceil(124 / 60) = 3 minutes. The text is set once per
  // fillup and isn't counted down here.
  lbl_timer_.setText(core::FormatTimeIntervalInLongForm(language, minutes * core::MS_IN_MINUTE));
  lbl_error_.visible = !is_stored;
  // storageError expects a chest with an error code; without one it would report a full room.
  if (!is_stored) lbl_error_.setText(storageError(language, chest));
}

}  // namespace lobby
