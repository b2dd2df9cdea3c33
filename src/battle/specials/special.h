// The rules of the special cards, found by the word in the card's id.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "battle/done.h"

namespace battle {

class CardObject;
class CardObjectSpecial;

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

class ISpecial {
 public:
  virtual ~ISpecial() = default;
  // Returns at once; when the effect is over it calls done, which starts the resolution.
  virtual void Use(CardObjectSpecial& owner, CardObject& target, Done done) = 0;
};

// None for a word without a rule.
std::unique_ptr<ISpecial> makeSpecial(const std::string& word);

}  // namespace battle
