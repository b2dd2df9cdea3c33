// Card faces with the colours and pictures of the running battle.
#pragma once

#include "battle/card_info.h"
#include "bridge/card_face.h"

namespace battle {

class Game;
using bridge::addFourQuadrants;
using bridge::CardFace;

bridge::CardLook lookOf(const Game& game, const CardInfo& info, int team);
// Finds pictures in the atlas for this kind of card.
CardFace::FindPicture picturesOf(const Game& game, int kind);
CardFace& addBareFace(const Game& game, runtime::Container& parent, const CardInfo& info, int team);

}  // namespace battle
