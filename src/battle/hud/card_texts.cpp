#include "battle/hud/card_texts.h"

#include "battle/game.h"
#include "battle/hud/text_bank.h"
#include "runtime/text.h"

namespace battle {

namespace {

constexpr runtime::Rgb lockedGrey = 0xC0C0C0;

// Returns a light tint of an element's colour, because the full colour can't be read on the brown background.
runtime::Rgb lightTint(runtime::Rgb color) {
  // Each part of a colour is a number from 0 to 0xFF, and white has 0xFF in all three.
  const auto lighten = [](runtime::Rgb part) {
    const runtime::Rgb distanceFromWhite = 0xFF - part;
    return 0xFF - distanceFromWhite * 3 / 10;
  };
  const runtime::Rgb redPart = lighten(color >> 16 & 0xFF);
  const runtime::Rgb greenPart = lighten(color >> 8 & 0xFF);
  const runtime::Rgb bluePart = lighten(color & 0xFF);
  return redPart << 16 | greenPart << 8 | bluePart;
}

}  // namespace

CardTexts textsOf(const Game& game, const CardInfo& info, bool isSkilled) {
  const std::string description = runtime::toUpper(info.description);
  if (!info.isUnit()) return {.rule = description};

  // A unit's skill is its rule, and its description is only a joke.
  CardTexts texts;
  texts.joke = description;
  const bool hasSkill = !info.skillText.empty();
  if (!hasSkill) {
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
