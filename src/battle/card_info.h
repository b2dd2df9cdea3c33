// The cards of the game in the battle's language.
#pragma once

#include <array>
#include <string>
#include <unordered_map>
#include <vector>

#include "bridge/session.h"

namespace battle {

using bridge::Corners;
inline void AddCorners(Corners& corners, const Corners& values) {
  for (std::size_t i = 0; i < corners.size(); ++i) corners[i] += values[i];
}
inline void SubtractCorners(Corners& corners, const Corners& values) {
  for (std::size_t i = 0; i < corners.size(); ++i) corners[i] -= values[i];
}

namespace Element {
inline constexpr const char* WATER = "water";
inline constexpr const char* AIR = "air";
inline constexpr const char* FIRE = "fire";
inline constexpr const char* EARTH = "earth";
inline constexpr const char* CURSE = "curse";  // shown as the element of special cards
}  // namespace Element

struct CardInfo {
  enum Kind { ID_FIGHTER, ID_DEBUFF, ID_SPECIAL, ID_WEAPON, NUM_KINDS };
  static constexpr const char* TYPE_FIGHTER = "fighter";
  static constexpr const char* TYPE_DEBUFF = "debuff";
  static constexpr const char* TYPE_SPECIAL = "special";
  static constexpr const char* TYPE_WEAPON = "weapon";

  std::string name;     // the card's id, such as "c_red_pirate"; players read the title
  Corners params{};     // a unit's four corner values; for spells and weapons, the first value is their power
  std::string element;  // empty for specials
  int limit = 0;
  std::string title, description, skillName, skillText;
  std::string type;
  int id = ID_WEAPON;    // the card's Kind
  int targetID = -1;     // for specials: the Kind of card that they target
  int allowedTeam = -1;  // for specials: 0 targets own cards, 1 the opponent's, -1 both

  Kind kind() const { return static_cast<Kind>(id); }
  bool isUnit() const { return id == ID_FIGHTER; }
  std::string word() const;  // the third part of the id, such as "mirror" in "sp_blue_mirror"
};

// All cards by id, read once when the battle starts.
class Cards {
 public:
  void FillCardsList(const bridge::CardDatabase& database, unsigned language);
  const CardInfo* find(const std::string& id) const;  // null if the id is unknown

  std::unordered_map<std::string, const CardInfo*> CARDS_LIST;
  std::vector<const CardInfo*> CARDS_UNITS, CARDS_DEBUFFS, CARDS_SPECIALS, CARDS_WEAPONS;

 private:
  std::vector<CardInfo> records_;
};

// Changes the corners of all units of one element, or of all other elements. No card uses this yet.
struct GlobalEffect {
  std::string element;
  int value = 0;
  bool idSelfElementAffected = false;
  class CardObject* instigator = nullptr;
};

}  // namespace battle
