#include "lobby/dialogs/dialog_rewards.h"

#include <algorithm>
#include <cmath>

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/dialogs/resource_icon.h"
#include "lobby/rules/enums.h"

namespace lobby {

void Dialog_CollectedResources::fillup(std::optional<std::string_view> title, std::string_view text,
                                       std::string_view type, std::uint32_t gain) {
  const bool isOfCards = type == ResourceType::SPECIALCARDS;
  showResource(*this, type);
  ASSERT(wg_icon_.visible, "no icon shows this resource");
  wg_icon_.visible = lbl_amount_.visible = displayObject("wg_icon_frame").visible = !isOfCards;
  lbl_specialcards_.visible = displayObject("wg_specialcard_image").visible = isOfCards;

  lbl_title_.setText(title ? *title : gui.language.tr("ПРИБЫЛЬ", "INCOME"));
  lbl_note_.setText(text);
  lbl_amount_.setText(core::FormatPrice(gain));
  textField("wg_specialcard_image.lbl_amount").setText(std::to_string(gain));
  btn_close.setText(isOfCards ? gui.language.tr("ДАЛЕЕ", "NEXT") : "OK");
}

void Dialog_NewTrophy::fillup(std::string_view chest_size, double total_time,
                              const std::optional<std::string>& error_code, bool worldmap_chest,
                              std::string_view warehouse) {
  struct Size {
    const char* type;
    const char* icon;
    core::Text word;
  };
  static constexpr Size sizes[] = {{TrophyChestType::BIG, "wg_bigtrophy_icon", {"большой", "huge"}},
                                   {TrophyChestType::MEDIUM, "wg_midtrophy_icon", {"средний", "medium"}},
                                   {TrophyChestType::SMALL, "wg_smtrophy_icon", {"малый", "small"}}};
  const auto size = std::ranges::find(sizes, chest_size, &Size::type);
  ASSERT(size != std::end(sizes), "chests have no such size");
  for (const Size& other : sizes) displayObject(other.icon).visible = &other == size;

  const core::Language& language = gui.language;
  lbl_title_.setText(worldmap_chest ? language.tr("ЛАРЕЦ", "CHEST") : language.tr("ПОДАРОК", "GIFT"));
  lbl_timer_.visible = displayObject("wg_clock_icon").visible = !error_code;
  lbl_error_.visible = error_code.has_value();
  const std::string_view word = language.tr(size->word);
  if (!error_code) {
    lbl_note_.setText(
        worldmap_chest
            ? language.tr("Вы подобрали запертый %1 ларец, который откроется через указанное время:",
                          "You've picked up a locked %1 chest. It will be unlocked in:", {word})
            : language.tr(
                  "Поздравляем! Вам выпал запертый %1 ларец, который откроется через указанное время:",
                  "Congratulations! You've won a locked %1 chest, which will open in:", {word}));
    // Shows whole minutes, rounded up. A second is subtracted first: if the game clock is slightly behind the
    // server's, the result would otherwise be a minute too high.
    const double minutes = std::ceil((total_time - 1) / 60);
    lbl_timer_.setText(core::FormatTimeIntervalInLongForm(language, minutes * core::MS_IN_MINUTE));
    return;
  }
  lbl_note_.setText(worldmap_chest ? language.tr("Вы попытались поднять %1 ларец, однако:",
                                                 "You've tried to pick up a %1 chest, however:", {word})
                                   : language.tr("Поздравляем! Вам выпал %1 ларец, однако:",
                                                 "Congratulations! You've won a %1 chest, however:", {word}));
  lbl_error_.setText(*error_code == "missing_building"
                         ? language.tr("Необходимо построить здание «%1» для его размещения.",
                                       "You need the building '%1' to store it.", {warehouse})
                         : language.tr("На складе трофеев нет места: откройте там ларец или добавьте слот.",
                                       "The Trophy Room is full: open a chest there, or add a slot."));
}

}  // namespace lobby
