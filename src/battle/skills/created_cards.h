// Cards that skills and golden cards create on the board.
#pragma once

#include "battle/done.h"
#include "runtime/geometry.h"

namespace battle {

class CardCell;
class CardObjectSpell;
class CardObjectUnit;
class Game;

// Creates a copy of a unit without its skill. The copy appears at the point `from` and glides to its cell.
CardObjectUnit& SendCopy(const CardObjectUnit& original, runtime::Point from, CardCell& cell, Done arrived);

// Creates a spell, face up on its cell. It takes effect the next time that
// spells are resolved.
CardObjectSpell& MakeSpell(Game& game, const char* card, CardCell& cell, int team, int power);

// Replaces `unit` by a copy of `other` on the same cell, which fights for the side of `unit`. The copy has
// the upgrades of `other` in addition to those of its own side. It has a skill if `other` still has one.
// `unit` is left without a cell.
CardObjectUnit& ReplaceByCopy(CardObjectUnit& unit, const CardObjectUnit& other);

// Moves a unit to a cell with an animation. The unit occupies the cell at once, and `arrived` is called when
// it gets there.
void Glide(CardObjectUnit& unit, CardCell& cell, Done arrived);

}  // namespace battle
