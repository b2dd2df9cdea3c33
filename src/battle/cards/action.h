// Marker words for CardObject::SetAction. Most are set by the special card that has the same word in its id.
#pragma once

#include <string>

namespace battle::Action {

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
// Whether `word` is the third part of the card's id, such as "mirror" in "sp_blue_mirror"
bool Equal(const std::string& cardID, const std::string& word);

}  // namespace battle::Action
