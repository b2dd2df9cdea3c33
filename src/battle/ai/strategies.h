// The ways in which the computer finds a move. What a strategy doesn't find stays empty.
#pragma once

#include "battle/ai/situation.h"

namespace battle {

using Strategy = Placement (*)(const Situation& now);

// Units
Placement TryToDefend(const Situation& now);    // where it is least exposed
Placement TryToAssist(const Situation& now);    // beside an own unit under threat
Placement TryToAttack(const Situation& now);    // where it beats every unit around, if need be after a spell
Placement TryToExchange(const Situation& now);  // where it beats one, whatever comes back
Placement DiscardWeakest(const Situation& now);
Placement PlaceAnyUnit(const Situation& now);  // on any cell that takes it

// Supports
Placement TryToUseDebuff(const Situation& now);
Placement TryToUseWeapon(const Situation& now);
// A spell that lets a corner of a new unit in the cell beat the neighbour
Placement GetDebuffForAttack(const Situation& now, const CardCell& cellForMyCard,
                             const std::string& myElement, int myCorner, const Neighbour& target);

// Golden cards
Placement TryToUseGold(const Situation& now);
std::vector<CardCell*> targetsForGold(const Situation& now, const std::string& cardID);  // worth the card

}  // namespace battle
