// The rules of the special cards. A card finds its rule by the last word of its id, such as "smash" in
// "sp_red_smash".
#pragma once

#include <string>

#include "battle/done.h"

namespace battle {

class CardObject;

// Returns at once, and calls `done` when the effect is over. `user` is the special card, or a unit whose
// skill does the same.
using ISpecial = void(CardObject& user, CardObject& target, Done done);

// Cards that leave a marker on a unit
ISpecial Special_berserk, Special_toxin;   // set all corners to the highest of them, or to the lowest
ISpecial Special_mirror, Special_horizon;  // swap the left and right corner, or the upper and lower one
ISpecial Special_voodoo, Special_banish;   // make the unit change sides
ISpecial Special_cloack;                   // hides the corners from the other side
ISpecial Special_frozen, Special_antimagic;
ISpecial Special_suicide;  // destroys the unit that beats this one

// Cards that move or destroy a card
ISpecial Special_smash, Special_evaporate;  // return the card to its side's hand
// Special_deathcall removes a unit and costs its side 1 health. Special_sacrifice removes one and adds 1
// health.
ISpecial Special_deathcall, Special_sacrifice;
ISpecial Special_clone;
ISpecial Special_offering;  // costs 1 health and gives the player an extra phase

ISpecial* specialOf(const std::string& word);  // null for a word without a rule

}  // namespace battle
