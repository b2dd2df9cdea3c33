// The strategies that choose the computer's moves. If the card or the cell of the returned move is null, the
// strategy has found no move.
#pragma once

#include "battle/ai/situation.h"

namespace battle {

using Strategy = Placement (*)(const Situation& now);

// Units
Placement TryToDefend(const Situation& now);  // places a unit where it is least exposed
Placement TryToAssist(const Situation& now);  // places a unit next to a threatened unit of its side
// Places a unit that beats all neighbours, or first plays a spell that it needs for this
Placement TryToAttack(const Situation& now);
Placement TryToExchange(const Situation& now);  // places the unit that beats the most opponents, at any risk
Placement DiscardWeakest(const Situation& now);
Placement PlaceAnyUnit(const Situation& now);  // places any unit on any cell that accepts it

// Support cards
Placement TryToUseDebuff(const Situation& now);
Placement TryToUseWeapon(const Situation& now);
// Finds a spell that weakens `target` enough for a unit placed in the cell to beat it with `myCorner`
Placement GetDebuffForAttack(const Situation& now, const CardCell& cellForMyCard,
                             const std::string& myElement, int myCorner, const Neighbour& target);

// Golden cards
Placement TryToUseGold(const Situation& now);
// The cells where playing this card is worthwhile
std::vector<CardCell*> targetsForGold(const Situation& now, const std::string& cardID);

}  // namespace battle
