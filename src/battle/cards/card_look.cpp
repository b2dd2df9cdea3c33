#include "battle/cards/card_look.h"

#include "battle/game.h"
#include "battle/mode_traits.h"

namespace battle {

bridge::CardLook lookOf(const Game& game, const CardInfo& info, int team) {
  bridge::CardLook look;
  look.kind = static_cast<bridge::CardKind>(info.kind);  // both enumerations have the same order
  look.picture = info.name;
  look.element = info.element;

  const bool isPlayers = team == 0;
  const runtime::Rgb elementColor = game.colorOfElement(info.element);
  // Blue for the player's side, and red for the opponent's
  const runtime::Rgb sideColor = game.colorOfElement(isPlayers ? Element::WATER : Element::FIRE);
  if (info.isUnit()) {
    // In some modes, units have the colour of their element instead of their side's.
    look.frameColor = game.traits().has(FRAMES_BY_ELEMENT) ? elementColor : sideColor;
    look.spikeColor = game.traits().has(SPIKES_BY_ELEMENT) ? elementColor : sideColor;
    look.numberColor = isPlayers ? 0xFFFFFF : 0xFF0000;
  } else if (info.kind != CardInfo::ID_SPECIAL) {  // special cards keep their golden frame
    look.frameColor = elementColor;
  }
  return look;
}

CardFace::FindPicture picturesOf(const Game& game, int kind) {
  return [&game, kind](const std::string& name) { return game.cardTexture(kind, name); };
}

CardFace& addBareFace(const Game& game, runtime::Container& parent, const CardInfo& info, int team) {
  return parent.make<CardFace>(lookOf(game, info, team), picturesOf(game, info.kind));
}

CardFace& addFace(const Game& game, runtime::Container& parent, const CardInfo& info, int team,
                  bool isSkilled, const Corners& values) {
  auto& face = addBareFace(game, parent, info, team);
  if (isSkilled) face.showSkilled();
  face.showValues(values);
  return face;
}

}  // namespace battle
