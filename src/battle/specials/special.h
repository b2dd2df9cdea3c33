// The rules of the special cards, found by the word in the card's id.
#pragma once

#include <string>

#include "battle/done.h"

namespace battle {

class CardObject;

namespace Action {  // marker words
inline constexpr const char* BERSERK = "berserk";
inline constexpr const char* TOXIN = "toxin";
inline constexpr const char* MIRROR = "mirror";
inline constexpr const char* HORIZON = "horizon";
inline constexpr const char* VOODOO = "voodoo";
inline constexpr const char* BANISH = "banish";
inline constexpr const char* CLOACK = "cloack";
inline constexpr const char* FROZEN = "frozen";
inline constexpr const char* ANTIMAGIC = "antimagic";
inline constexpr const char* SUICIDE = "suicide";
inline constexpr const char* GHOST = "ghost";
bool Equal(const std::string& cardID, const std::string& word);  // the id's third part is the word
}  // namespace Action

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
