// Which cards may go where.
#pragma once

namespace battle {

class CardCell;
class CardObject;
class Entity;

// By the player's rules: the cell in which a tap on `entity` would play the card; null if it isn't allowed
// there.
CardCell* CheckCellAccessibility(const CardObject& card, Entity* entity);
// Checks only the card's kind, and whether the cell is free or occupied as needed.
bool Fits(const CardObject& card, const CardCell* cell);
// Whether antimagic protects the target. It blocks golden cards and weapons of both sides, except smash.
bool Repels(const CardObject& target, const CardObject& card);

}  // namespace battle
