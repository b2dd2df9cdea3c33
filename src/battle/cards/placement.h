// Which cards may go where.
#pragma once

namespace battle {

class CardCell;
class CardObject;
class Entity;

// By the player's rules: the cell that the card would go to, or none.
CardCell* CheckCellAccessibility(const CardObject& card, Entity* entity);
bool Fits(const CardObject& card, const CardCell* cell);  // by kind and room alone
// Antimagic keeps golden cards and weapons of both sides off its unit, but not smash.
bool Repels(const CardObject& target, const CardObject& card);

}  // namespace battle
