// Card faces with the colours and pictures of the running battle.
#pragma once

#include "battle/card_info.h"
#include "bridge/card_face.h"

namespace battle {

class Game;
using bridge::CardFace;
using bridge::FourQuadrants;

// Returns how a card of this side looks in the running battle.
bridge::CardLook lookOf(const Game& game, const CardInfo& info, int team);
// Returns a function that finds pictures by name in the atlas for this kind of card.
CardFace::FindPicture picturesOf(const Game& game, int kind);
// Adds the card's face to `parent`, without its values and the marks of a skilled card.
CardFace& addBareFace(const Game& game, runtime::Container& parent, const CardInfo& info, int team);
// Adds the complete face of a card.
CardFace& addFace(const Game& game, runtime::Container& parent, const CardInfo& info, int team,
                  bool isSkilled, const Corners& values);

}  // namespace battle
