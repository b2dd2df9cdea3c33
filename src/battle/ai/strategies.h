// The strategies that choose the computer's moves. If the card or the cell of the returned move is null, the
// strategy has found no move.
#pragma once

#include "battle/ai/situation.h"

namespace battle {

using Strategy = Placement (*)(const Situation& situation);

// Units

Placement TryToDefend(const Situation& situation);  // places a unit where it is least exposed
Placement TryToAssist(const Situation& situation);  // places a unit next to a threatened unit of its side
// Places a unit that beats all neighbours, or first plays a spell that it needs for this
Placement TryToAttack(const Situation& situation);
Placement TryToExchange(const Situation& situation);  // places the unit that beats the most, at any risk
Placement DiscardWeakest(const Situation& situation);
Placement PlaceAnyUnit(const Situation& situation);  // places any unit on any cell that accepts it

// Support cards

Placement TryToUseDebuff(const Situation& situation);  // plays a spell
Placement TryToUseWeapon(const Situation& situation);  // arms a unit beside opponents, or else an exposed one
// Finds a spell that weakens `target` enough for a unit placed in the cell to beat it with `myCorner`
Placement GetDebuffForAttack(const Situation& situation, const CardCell& cellForMyCard,
                             const std::string& myElement, int myCorner, const Neighbour& target);

// Golden cards

Placement TryToUseGold(const Situation& situation);
// The cells where playing this card is worthwhile
std::vector<CardCell*> targetsForGold(const Situation& situation, const std::string& cardID);

}  // namespace battle
