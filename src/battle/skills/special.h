// The rules of the special cards, found by the word in the card's id.
#pragma once

#include <string>

#include "battle/done.h"

namespace battle {

class CardObject;

// Returns at once; when the effect is over it calls done. The user is the special card, or a unit whose skill
// does the same.
using ISpecial = void(CardObject& user, CardObject& target, Done done);

// They leave a marker on a unit
ISpecial Special_berserk, Special_toxin;   // all corners as high, as low as one of them
ISpecial Special_mirror, Special_horizon;  // opposite corners change places
ISpecial Special_voodoo, Special_banish;   // changes side
ISpecial Special_cloack;                   // hides the corners from the other side
ISpecial Special_frozen, Special_antimagic;
ISpecial Special_suicide;  // takes along who beats it

// They move or end a card
ISpecial Special_smash, Special_evaporate;      // back to its side's hand
ISpecial Special_deathcall, Special_sacrifice;  // costs a health, heals one
ISpecial Special_clone;
ISpecial Special_offering;  // a health for a phase

ISpecial* specialOf(const std::string& word);  // none for a word without a rule

}  // namespace battle
