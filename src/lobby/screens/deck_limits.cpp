/*
 * Shows how full the deck is, in two layers. `updateDeckInfo` writes the numbers and stores each
 * label's resting color, and `updateFlashes` then mixes red into that color every frame.
 * `reachedLimit` returns a mutable `Limit`, so that its caller can start a flash by setting
 * `flash` to 1.
 */
#include "lobby/screens/deck_limits.h"

#include <algorithm>
#include <cmath>

#include "core/colors.h"
#include "gui/gui.h"
#include "lobby/rules/deck_preset.h"
#include "lobby/rules/inventory_sku.h"

namespace lobby {

DeckLimits::DeckLimits(const Symbol& wg_title)
    : loop_(wg_title.gui.loop),
      total_{wg_title.child("lbl_deck_total")},
      units_{wg_title.child("lbl_deck_units")},
      specials_{wg_title.child("lbl_deck_specials")} {}

void DeckLimits::updateDeckInfo(const DeckPreset& deck) {
  showCount(total_, deck.total_base_cards_num(), DeckPreset::MAX_BASE_CARDS);
  showCount(units_, deck.unit_cards_num(), DeckPreset::MAX_UNIT_CARDS);
  showCount(specials_, deck.special_cards_num(), DeckPreset::MAX_EXTRA_SPECIAL_CARDS);
}

// Complete parts of the deck are green.
void DeckLimits::showCount(Limit& limit, std::uint32_t count, std::uint32_t highest) {
  constexpr runtime::Rgb green = 0x9BE64F;
  // Stored as well as shown, since `updateFlashes` recolors the label each frame and needs the
  // color to return to.
  limit.color = count == highest ? green : core::HexColor::WHITE;
  limit.label.setText(std::to_string(count) + "/" + std::to_string(highest));
  limit.label.setColor(limit.color);
}

void DeckLimits::updateFlashes() {
  constexpr runtime::Rgb red = 0xFF3B30;
  constexpr double loss_per_second = 1.5;
  // From 0 to 3. Above 1, the limit is fully red for a moment.
  const double pulse = 1.5 * (1 + std::sin(10 * loop_.clock.now()));
  for (Limit* limit : {&total_, &units_, &specials_}) {
    // At 60 frames per second the factor is 0.975, which leaves about 22% after a second. `max`
    // keeps a frame longer than 2/3 s from making the flash negative.
    limit->flash *= std::max(0.0, 1 - loss_per_second * loop_.lastFrameTime());
    // With a flash of 0.5, a pulse of 1 gives half red, and a pulse of 3 gives 1.5, capped to 1.
    // Without a flash, the label keeps its resting color.
    const double redness = std::min(1.0, limit->flash * pulse);
    limit->label.setColor(runtime::mix(limit->color, red, redness));
  }
}

DeckLimits::Limit* DeckLimits::reachedLimit(const DeckPreset& deck, const InventoryCardSKU& card) {
  const bool is_special = dynamic_cast<const InventorySpecialCardSKU*>(&card);
  // Special cards are tested against their own limit only, so a full base deck doesn't block them.
  if (is_special) {
    const bool is_full = deck.special_cards_num() >= DeckPreset::MAX_EXTRA_SPECIAL_CARDS;
    return is_full ? &specials_ : nullptr;
  }

  const bool is_unit = dynamic_cast<const InventoryUnitCardSKU*>(&card);
  // Units must pass both limits. If both are reached, the unit limit is the one returned.
  if (is_unit && deck.unit_cards_num() >= DeckPreset::MAX_UNIT_CARDS) return &units_;
  if (deck.total_base_cards_num() >= DeckPreset::MAX_BASE_CARDS) return &total_;
  return nullptr;
}

}  // namespace lobby
