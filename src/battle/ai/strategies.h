// The strategies by which the computer finds a move. Parts of the move that a strategy doesn't find are null.
#pragma once

#include "battle/ai/situation.h"

namespace battle {

using Strategy = Placement (*)(const Situation& now);

// Units
Placement TryToDefend(const Situation& now);  // places a unit where it is least exposed
Placement TryToAssist(const Situation& now);  // places a unit next to a threatened unit of its side
Placement TryToAttack(const Situation& now);  // places a unit that beats all neighbours, maybe after a spell
Placement TryToExchange(const Situation& now);  // places a unit where it beats others, at any risk
Placement DiscardWeakest(const Situation& now);
Placement PlaceAnyUnit(const Situation& now);  // on any cell that accepts it

// Support cards
Placement TryToUseDebuff(const Situation& now);
Placement TryToUseWeapon(const Situation& now);
// A spell that weakens `target` so far that a new unit in the cell beats it with `myCorner`
Placement GetDebuffForAttack(const Situation& now, const CardCell& cellForMyCard,
                             const std::string& myElement, int myCorner, const Neighbour& target);

// Golden cards
Placement TryToUseGold(const Situation& now);
// The cells where playing this card is worthwhile
std::vector<CardCell*> targetsForGold(const Situation& now, const std::string& cardID);

}  // namespace battle
