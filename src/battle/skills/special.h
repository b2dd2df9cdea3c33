// The rules of the special cards, found by the word in the card's id.
#pragma once

#include <string>

#include "battle/done.h"

namespace battle {

class CardObject;

// Returns at once, and calls `done` when the effect is over. `user` is the special card, or a unit whose
// skill does the same.
using ISpecial = void(CardObject& user, CardObject& target, Done done);

// Cards that leave a marker on a unit
ISpecial Special_berserk, Special_toxin;   // sets all corners to the highest, to the lowest of them
ISpecial Special_mirror, Special_horizon;  // swaps the left and right, the upper and lower corner
ISpecial Special_voodoo, Special_banish;   // makes the unit change sides
ISpecial Special_cloack;                   // hides the corners from the other side
ISpecial Special_frozen, Special_antimagic;
ISpecial Special_suicide;  // destroys the unit that beats this one

// Cards that move or destroy a card
ISpecial Special_smash, Special_evaporate;      // returns the card to its side's hand
ISpecial Special_deathcall, Special_sacrifice;  // remove a unit; its side loses 1 health, or gains 1
ISpecial Special_clone;
ISpecial Special_offering;  // costs 1 health and gives an extra phase

ISpecial* specialOf(const std::string& word);  // null for a word without a rule

}  // namespace battle
