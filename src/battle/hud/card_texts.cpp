#include "battle/hud/card_texts.h"

#include "battle/game.h"
#include "battle/hud/text_bank.h"
#include "runtime/text.h"

namespace battle {

namespace {

constexpr runtime::Rgb lockedGrey = 0xC0C0C0;

// Returns a light tint of an element's colour, because the full colour can't be read on the brown background.
runtime::Rgb lightTint(runtime::Rgb color) {
  runtime::Rgb light = 0;
  for (const int blueGreenOrRed : {0, 8, 16}) {
    const runtime::Rgb channel = color >> blueGreenOrRed & 0xFF;
    const runtime::Rgb distanceFromWhite = (0xFF - channel) * 3 / 10;
    light |= (0xFF - distanceFromWhite) << blueGreenOrRed;
  }
  return light;
}

}  // namespace

CardTexts textsOf(const Game& game, const CardInfo& info, bool isSkilled) {
  const std::string description = runtime::toUpper(info.description);
  const bool isUnit = info.id == CardInfo::ID_FIGHTER;
  if (!isUnit) return {.rule = description};

  // A unit's skill is its rule, and its description is only a joke.
  CardTexts texts;
  texts.joke = description;
  if (info.skillText.empty()) {
    texts.rule = game.Text(TextBank::CARD_NO_SKILL);
    texts.ruleColor = lockedGrey;
  } else if (!isSkilled) {
    texts.rule = game.Text(TextBank::CARD_SKILL_LOCKED);
    texts.ruleColor = lockedGrey;
  } else {
    texts.rule = runtime::toUpper(info.skillText);
    texts.ruleColor = lightTint(game.colorOfElement(info.element));
  }
  return texts;
}

}  // namespace battle
