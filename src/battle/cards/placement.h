// Checks where a card can be played.
#pragma once

namespace battle {

class CardCell;
class CardObject;
class Entity;

// Returns the cell in which a tap on `entity` would play the card, or null if the rules don't allow it.
CardCell* CheckCellAccessibility(const CardObject& card, Entity* entity);
// The same for the moves of a replay, with less strict rules: ignores the elements of cells and the markers
// "frozen" and "ghost".
CardCell* ReplayCheckCellAccessibility(const CardObject& card, CardCell* cell);
// Checks only the card's kind, and whether the cell is free or occupied as needed.
bool Fits(const CardObject& card, const CardCell* cell);
// Whether antimagic protects the target. It blocks golden cards and weapons of both sides, except for the
// golden card "smash".
bool Repels(const CardObject& target, const CardObject& card);

}  // namespace battle
