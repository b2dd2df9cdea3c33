#include "battle/cards/card_look.h"

#include "battle/game.h"
#include "battle/mode_traits.h"

namespace battle {

bridge::CardLook lookOf(const Game& game, const CardInfo& info, int team) {
  const runtime::Rgb ofElement = game.colorOfElement(info.element);
  const runtime::Rgb ofSide = game.colorOfElement(team == 0 ? Element::WATER : Element::FIRE);
  bridge::CardLook look{
      .kind = static_cast<bridge::CardLook::Kind>(info.id), .picture = info.name, .element = info.element};
  if (info.id == CardInfo::ID_FIGHTER) {
    look.frame = game.traits().has(FRAMES_BY_ELEMENT) ? ofElement : ofSide;
    look.spikes = game.traits().has(SPIKES_BY_ELEMENT) ? ofElement : ofSide;
    look.numbers = team == 0 ? 0xFFFFFF : 0xFF0000;
  } else if (info.id != CardInfo::ID_SPECIAL) {
    look.frame = ofElement;
  }
  return look;
}

CardFace::FindPicture picturesOf(const Game& game, int kind) {
  return [&game, kind](const std::string& name) { return game.cardTexture(kind, name); };
}

CardFace& addBareFace(const Game& game, runtime::Container& parent, const CardInfo& info, int team) {
  return parent.make<CardFace>(lookOf(game, info, team), picturesOf(game, info.id));
}

}  // namespace battle
