#include "host/card_dealer.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "bridge/battle_kinds.h"
#include "bridge/tiered_cards.h"
#include "runtime/lists.h"
#include "runtime/log.h"

namespace host {

namespace {

using Cards = CardDealer::Cards;

constexpr int handSize = 6;

// A complete deck with cards of every kind and element
const Cards deckUnits = {"c_red_duelist",   "c_blue_archer",   "c_green_woodelf",  "c_yellow_posessed",
                         "c_red_pirate",    "c_blue_valkyrie", "c_green_harpy",    "c_yellow_mummy",
                         "c_red_goblin",    "c_blue_wizard",   "c_green_druid",    "c_yellow_lich",
                         "c_red_alchemist", "c_blue_naga",     "c_green_minotaur", "c_yellow_revenant",
                         "c_red_knight",    "c_blue_titan",    "c_green_golem",    "c_yellow_viking"};
const Cards deckSupports = {"d_red_flame",      "d_blue_icespear", "d_green_spikes", "d_yellow_lightning",
                            "d_red_fireball",   "d_green_vines",   "w_red_cleaver",  "w_blue_staff",
                            "w_green_arbalest", "w_yellow_claws",  "w_red_hatchet",  "w_blue_unicorn"};
const Cards deckSpecials = {"sp_red_smash", "sp_green_toxin", "sp_blue_clone"};

void addAll(bridge::CardCounts& deck, const Cards& cards, int copies = 1) {
  for (const std::string& id : cards) bridge::add(deck, id, copies);
}

constexpr int numTiers = std::tuple_size_v<bridge::TierWords>;

// Returns the units of a tier from 0 to 4, in every colour, that are made by one of these numbers of fusions.
Cards unitsOf(int tier, std::initializer_list<int> fusionCounts) {
  Cards units;
  for (const int fusions : fusionCounts) {
    for (const bridge::TieredCards& cards : bridge::tieredCards) {
      const bridge::TierWords namesByFusions[] = {cards.units, cards.fusedOnce, cards.fusedTwice};
      const char* name = namesByFusions[fusions][tier];
      units.push_back(std::string("c_") + cards.colour + "_" + name);  // such as "c_red_knight"
    }
  }
  return units;
}

// Returns the units that aren't made by fusing.
Cards baseUnits() {
  Cards units;
  for (int tier = 0; tier < numTiers; ++tier) {
    const Cards unitsOfTier = unitsOf(tier, /*fusionCounts=*/{0});
    units.insert(units.end(), unitsOfTier.begin(), unitsOfTier.end());
  }
  return units;
}

}  // namespace

void CardDealer::deal(bridge::Session& session) {
  switch (bridge::battleWithMode(session.gameMode)->kind) {
    using enum bridge::BattleKind;
    case TUTORIAL:
      return;
    case MULTIPLAYERPVP:
      return prepareDuel(session);
    case RAID:
      return prepareRaid(session);
    case TITAN:
      return prepareTitan(session);
    case MORTAL:
      return prepareMortal(session);
    case POWER:
      return preparePower(session);
    case REPLAY:
      return prepareReplay(session);
    case DUNGEON:
      return prepareDungeon(session);
    default:
      return preparePractice(session);
  }
}

// Both sides have the usual deck.
void CardDealer::preparePractice(bridge::Session& session) {
  addAll(session.my_cards, deckUnits);
  addAll(session.my_cards, deckSupports);
  addAll(session.my_cards, deckSpecials);
  session.enemy_cards = session.my_cards;
  session.my_hand = openingHand(deckUnits, deckSupports);
  session.enemy_hand = openingHand(deckUnits, deckSupports);
  session.stupidMoveChance = 0.25;  // one in four moves of the computer opponent is random
}

// Returns random cards for a deck. Chooses different cards and a number of copies for each, until there are
// at least `minCopies` in total.
template <class Entry>
CardDealer::Cards CardDealer::randomCards(
    const std::vector<Entry>& entries, int minCopies,
    const std::function<int(const bridge::CardEntry&)>& chooseNumCopies) {
  std::vector<const bridge::CardEntry*> remaining;
  for (const Entry& entry : entries) remaining.push_back(&entry);

  Cards copies;
  while (static_cast<int>(copies.size()) < minCopies && !remaining.empty()) {
    const bridge::CardEntry& card = *takeRandom(remaining);
    const int numCopies = chooseNumCopies(card);
    copies.insert(copies.end(), numCopies, card.id);
  }
  return copies;
}

// Returns all units except the dungeon's heroes, such as "c_red_knight_hero", whose corners are all 0.
static std::vector<bridge::UnitEntry> unitsForDuels(const bridge::CardDatabase& all) {
  std::vector<bridge::UnitEntry> units = all.units;
  std::erase_if(units, [](const bridge::UnitEntry& unit) { return unit.id.ends_with("_hero"); });
  return units;
}

// Gives both sides the same deck, which is random and new for each duel.
void CardDealer::prepareDuel(bridge::Session& session) {
  const auto upToLimit = [this](const bridge::CardEntry& card) { return randomBetween(0, card.limit); };
  const auto oneToThree = [this](const bridge::CardEntry&) { return randomBetween(1, 3); };
  const bridge::CardDatabase& all = *session.cardDatabase;
  const int minSpells = 12 - randomBetween(0, 6);  // 6 to 12
  const Cards units = randomCards(unitsForDuels(all), /*minCopies=*/20, upToLimit);
  const Cards spells = randomCards(all.spells, minSpells, upToLimit);
  // Weapons and special cards are usually rarer than spells.
  const int minWeapons = minSpells - randomBetween(0, minSpells - 1);  // 1 to `minSpells`
  const Cards weapons = randomCards(all.weapons, minWeapons, upToLimit);
  const int minSpecials = minWeapons;
  const Cards specials = randomCards(all.specials, minSpecials, oneToThree);

  for (const Cards& cards : {units, spells, weapons, specials}) addAll(session.my_cards, cards);
  session.enemy_cards = session.my_cards;

  Cards supports = spells;
  supports.insert(supports.end(), weapons.begin(), weapons.end());
  session.my_hand = openingHand(units, supports);
  session.enemy_hand = openingHand(units, supports);
}

// In this mode, the decks only contain the cards of the hands.
void CardDealer::prepareRaid(bridge::Session& session) {
  session.my_hand = raidHand(*session.cardDatabase);
  session.enemy_hand = raidHand(*session.cardDatabase);
  addAll(session.my_cards, session.my_hand);
  addAll(session.enemy_cards, session.enemy_hand);
}

// The player only has titans, and the opponent only basic units.
void CardDealer::prepareTitan(bridge::Session& session) {
  bridge::add(session.my_cards, "c_blue_titan", /*copies=*/20);
  session.my_hand.assign(handSize, "c_blue_titan");
  session.my_skilled_units = {"c_blue_titan"};  // activates their skill

  const Cards units = baseUnits();
  addAll(session.enemy_cards, units, /*copies=*/2);
  const int last = static_cast<int>(units.size()) - 1;
  for (int i = 0; i < handSize; ++i) {
    const int unitIndex = randomBetween(0, last);
    session.enemy_hand.push_back(units[unitIndex]);
  }
}

// In this mode the board is full of ties, which the player can only break with spells.
void CardDealer::prepareMortal(bridge::Session& session) {
  Cards spells;
  for (const bridge::SupportEntry& spell : session.cardDatabase->spells) {
    spells.insert(spells.end(), /*copies=*/2, spell.id);
  }
  addAll(session.my_cards, spells);
  addAll(session.my_cards, baseUnits());
  for (int i = 0; i < handSize; ++i) session.my_hand.push_back(takeRandom(spells));

  addAll(session.enemy_cards, baseUnits());
  session.enemy_hand.assign(handSize, "c_red_musketer");
}

// Adds the unit to the opponent's hand and deck, and `extraValue` to each of its values that isn't 0.
static void addEnemyUnit(bridge::Session& session, const std::string& id, int extraValue) {
  session.enemy_hand.push_back(id);
  bridge::add(session.enemy_cards, id);
  for (const bridge::UnitEntry& unit : session.cardDatabase->units) {
    if (unit.id != id) continue;
    bridge::Corners& extraValues = session.enemy_grinds[bridge::UNITS][id];  // added by the battle
    for (int corner = 0; corner < 4; ++corner) {
      const bool hasValue = unit.corners[corner] != 0;
      extraValues[corner] = hasValue ? extraValue : 0;
    }
  }
}

// The player has the units and special cards of the usual deck. The opponent has five upgraded units of each
// tier, except for the first.
void CardDealer::preparePower(bridge::Session& session) {
  addAll(session.my_cards, deckUnits);
  addAll(session.my_cards, deckSpecials);
  Cards remainingUnits = deckUnits;
  while (session.my_hand.size() < handSize) session.my_hand.push_back(takeRandom(remainingUnits));

  struct Upgrade {
    int tier;         // from 0
    int least, most;  // added to each value of a unit
  };
  constexpr Upgrade upgrades[] = {{1, 0, 2}, {2, 2, 4}, {3, 4, 7}, {4, 8, 8}};
  for (const auto& [tier, least, most] : upgrades) {
    Cards units = unitsOf(tier, /*fusionCounts=*/{0, 1, 2});  // all units of the tier
    for (int i = 0; i < 5; ++i) {
      const std::string id = takeRandom(units);
      const int extraValue = randomBetween(least, most);
      addEnemyUnit(session, id, extraValue);
    }
  }
}

// The replay has three moves. Their fields are: turn, player, event, card, its place in the hand, cell.
void CardDealer::prepareReplay(bridge::Session& session) {
  session.replayContent = runtime::share(
      {{"gamestart", {{"nm", {"Ann", "Bob"}}, {"hp", {3, 3}}, {"r", {100, 100}}}},
       {"p1_init_hand", "c_red_knight,c_blue_titan"},
       {"p2_init_hand", "c_green_harpy"},
       {"p1_init_skills", ""},
       {"p2_init_skills", ""},
       {"creation", 0},
       {"initial_seed", 7},
       {"map", "l1_morv_5x5"},
       {"first_turn", 0},
       {"result", "P1_VICTORY"},
       {"log", "1,0,turn,c_red_knight,0,3;2,1,turn,c_green_harpy,0,4;3,0,turn,c_blue_titan,0,5"}});
}

// The boss is any unit that is made by two fusions.
void CardDealer::prepareDungeon(bridge::Session& session) {
  constexpr int noRoom = -1;  // for the chest, which this dungeon doesn't have
  const int tierOfBoss = randomBetween(0, numTiers - 1);
  Cards bosses = unitsOf(tierOfBoss, /*fusionCounts=*/{2});
  session.dungeonConfig = runtime::share({{"boss", takeRandom(bosses)},
                                          {"boss_encounter_room", 4},
                                          {"chest_encounter_room", noRoom},
                                          {"boss_reward", "recipe"},
                                          {"difficulty", 1},
                                          {"fire_power", 100},
                                          {"water_power", 100},
                                          {"earth_power", 100},
                                          {"air_power", 100},
                                          {"hp", 400},
                                          {"heroes", {"fire", "water", "earth", "air"}}});
}

// Returns a random hand. It contains three or four units; the rest are spells and weapons. A card only occurs
// twice if its list contains it twice.
CardDealer::Cards CardDealer::openingHand(Cards units, Cards supports) {
  Cards hand;
  const std::size_t numUnits = randomBetween(3, 4);
  while (hand.size() < numUnits) hand.push_back(takeRandom(units));
  while (hand.size() < handSize) hand.push_back(takeRandom(supports));
  return hand;
}

// Returns three units with the best left or right corners, and three with the best top or bottom corners.
CardDealer::Cards CardDealer::raidHand(const bridge::CardDatabase& cards) {
  std::vector<bridge::UnitEntry> remainingUnits;
  for (const bridge::UnitEntry& unit : cards.units) {
    const bool isAllowed = runtime::holds(deckUnits, unit.id);
    if (isAllowed) remainingUnits.push_back(unit);
  }

  enum Corner { top, right, bottom, left };
  const Cards vertical = takeThreeBest(remainingUnits, top, bottom);
  Cards hand = takeThreeBest(remainingUnits, left, right);
  hand.insert(hand.end(), vertical.begin(), vertical.end());
  return hand;
}

// Removes the unit with the highest value at this corner from the list, and returns its id.
static std::string takeBest(std::vector<bridge::UnitEntry>& units, int corner) {
  ASSERT(!units.empty());
  const auto isWorse = [corner](const bridge::UnitEntry& one, const bridge::UnitEntry& other) {
    return one.corners[corner] < other.corners[corner];
  };
  const auto best = std::max_element(units.begin(), units.end(), isWorse);
  const std::string id = best->id;
  units.erase(best);
  return id;
}

// Takes the best unit for each of the two corners, and another one for either of them.
CardDealer::Cards CardDealer::takeThreeBest(std::vector<bridge::UnitEntry>& units, int corner,
                                            int oppositeCorner) {
  const std::string first = takeBest(units, corner);
  const bool isCornerAgain = randomBetween(0, 1) == 0;
  const std::string second = takeBest(units, isCornerAgain ? corner : oppositeCorner);
  const std::string third = takeBest(units, oppositeCorner);
  return {first, second, third};
}

template <class Card>
Card CardDealer::takeRandom(std::vector<Card>& from) {
  ASSERT(!from.empty());
  const int last = static_cast<int>(from.size()) - 1;
  const auto position = from.begin() + randomBetween(0, last);
  Card card = *position;
  from.erase(position);
  return card;
}

int CardDealer::randomBetween(int least, int most) {
  const int numPossibilities = most - least + 1;
  const double share = random_.next();  // from 0 to 1, but never 1
  return least + static_cast<int>(share * numPossibilities);
}

}  // namespace host
