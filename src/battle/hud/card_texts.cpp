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
  for (const int shift : {0, 8, 16}) light |= (0xFF - (0xFF - (color >> shift & 0xFF)) * 3 / 10) << shift;
  return light;
}

}  // namespace

CardTexts textsOf(const Game& game, const CardInfo& info, bool isSkilled) {
  const std::string description = runtime::toUpper(info.description);
  if (info.id != CardInfo::ID_FIGHTER) return {.rule = description};
  if (info.skillText.empty()) return {game.Text(TextBank::CARD_NO_SKILL), description, lockedGrey};
  if (!isSkilled) return {game.Text(TextBank::CARD_SKILL_LOCKED), description, lockedGrey};
  return {runtime::toUpper(info.skillText), description, lightTint(game.colorOfElement(info.element))};
}

}  // namespace battle
