#include "lobby/screens/screen_skill_unlock.h"

#include "core/colors.h"
#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/dialogs/card_placeholder.h"
#include "runtime/text.h"

namespace lobby {

using core::HexColor;

// Lets a text change from its usual colour to another one and back.
static void pulseLabel(Gui& gui, TextField& label, runtime::Rgb usual, runtime::Rgb highlight) {
  constexpr double seconds = 0.6;
  PulseTextColor(gui, label, usual, highlight, seconds, /*id=*/label.name);  // ends its previous pulse
}

std::optional<std::string_view> Screen_SkillUnlock::title() const {
  return gui.language.tr("СПЕЦУМЕНИЕ", "SPECIAL SKILL");
}

void Screen_SkillUnlock::fillup(ItemIcons& icons, const InventoryUnitCard& card, std::uint32_t upgrade_price,
                                std::uint32_t tomes, std::uint32_t max_tomes) {
  const InventoryUnitCardSKU& sku = card.sku();
  owned_tomes_ = tomes;
  fillupCardPlaceholder(wg_card_, icons, card);
  lbl_tomes_value_.setText(std::to_string(tomes));
  wg_tome_icon_.visible = false;  // the slot is empty until setTomesPutDown is called
  lbl_tomes_put_down_.visible = false;
  lbl_note_.setText(gui.language.tr("нажмите, чтобы добавить книгу (максимум %1 шт.)",
                                    "press to add a tome (%1 max.)", {max_tomes}));

  const runtime::Rectangle place = wg_skill_icon_frame_.getBounds(this);
  const auto picture = std::make_shared<runtime::Image>(gui.picture(sku.fused_skill_icon()));
  picture->setWidth(place.width);
  picture->setHeight(place.height);
  replaceChild(picture, "skill_icon", place.x, place.y);
  const std::string skill_name = runtime::toUpper(sku.fused_skill_name);
  lbl_skill_.setText(skill_name + ": " + sku.fused_skill_desc);
  setEmeraldsPrice(upgrade_price);
}

void Screen_SkillUnlock::setEmeraldsPrice(std::uint32_t price) {
  lbl_price_value_.setText(core::FormatPrice(price));
}

void Screen_SkillUnlock::setTomesPutDown(std::uint32_t tomes) {
  const std::uint32_t tomes_left = owned_tomes_ - tomes;
  lbl_tomes_value_.setText(std::to_string(tomes_left));
  lbl_tomes_put_down_.setText("x" + std::to_string(tomes));
  wg_tome_icon_.visible = true;
  lbl_tomes_put_down_.visible = true;
  pulseLabel(gui, lbl_tomes_value_, HexColor::WHITE, HexColor::YELLOW);
  pulseLabel(gui, lbl_tomes_put_down_, lbl_tomes_put_down_color_, HexColor::WHITE);
}

void Screen_SkillUnlock::dontHaveTomesEnough() {
  pulseLabel(gui, lbl_tomes_value_, HexColor::WHITE, HexColor::RED);
}

}  // namespace lobby
