// The cards of the game in the battle's language.
#pragma once

#include <array>
#include <deque>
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

// What is printed on a card.
struct CardInfo {
  enum Kind { ID_FIGHTER, ID_DEBUFF, ID_SPECIAL, ID_WEAPON, NUM_KINDS };  // units, spells, specials, weapons
  static constexpr const char* TYPE_FIGHTER = "fighter";
  static constexpr const char* TYPE_DEBUFF = "debuff";
  static constexpr const char* TYPE_SPECIAL = "special";
  static constexpr const char* TYPE_WEAPON = "weapon";

  std::string name;  // unique, such as "c_red_pirate"; players read the title
  Kind kind = ID_WEAPON;
  std::string element;  // empty for specials
  Corners params{};     // a unit's four corner values; for spells and weapons, the first value is their power
  int limit = 0;        // copies allowed in a deck; for a dungeon hero, the class
  std::string title, description, skillName, skillText;
  int targetID = -1;     // for specials: the Kind of card that they target
  int allowedTeam = -1;  // for specials: 0 targets own cards, 1 the opponent's, -1 both

  int id() const { return kind; }  // the kind as a number
  const char* type() const;        // the kind as a text, such as TYPE_FIGHTER
  bool isUnit() const { return kind == ID_FIGHTER; }
  std::string word() const;  // the third part of the name, such as "mirror" in "sp_blue_mirror"
};

// All cards, read once when the battle starts.
class Cards {
 public:
  // Reads the texts in the battle's language, which is one of Game::Language.
  void FillCardsList(const bridge::CardDatabase& database, unsigned language);
  const CardInfo* find(const std::string& name) const;  // null if there is no such card

  std::unordered_map<std::string, const CardInfo*> CARDS_LIST;  // by name
  std::vector<const CardInfo*> CARDS_UNITS, CARDS_DEBUFFS, CARDS_SPECIALS, CARDS_WEAPONS;

 private:
  void Add(CardInfo card, std::vector<const CardInfo*>& cardsOfKind);

  std::deque<CardInfo> records_;  // which don't move in memory, because the lists point to them
};

// Changes the corners of units on the whole board while its card is there. No card uses this yet.
struct GlobalEffect {
  std::string element;
  int value = 0;                       // added to each corner
  bool idSelfElementAffected = false;  // true: affects the units of `element`; false: all others
  class CardObject* instigator = nullptr;
};

}  // namespace battle
