// What players call a kind of card, and how they can get one.
#pragma once

#include <optional>

#include "core/language.h"

namespace lobby {

struct InventoryCardSKU;

struct CardKindTexts {
  core::Text title;  // such as "BOSS CARD"
  core::Text how_to_obtain;

  static std::optional<CardKindTexts> of(const InventoryCardSKU& card);  // not set if the card has none
};

}  // namespace lobby
