// The texts of a card, the most important first.
#pragma once

#include <string>

#include "battle/card_info.h"
#include "runtime/color.h"

namespace battle {

class Game;

struct CardTexts {
  std::string rule;       // what the card does
  std::string joke = {};  // only units have one
  runtime::Rgb ruleColor = 0xFFFFFF;
};
// Returns the texts in capitals. `isSkilled`: the unit's skill is active.
CardTexts textsOf(const Game& game, const CardInfo& info, bool isSkilled);

}  // namespace battle
