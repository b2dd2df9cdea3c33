#include "host/sessions.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "bridge/battle_kinds.h"
#include "bridge/tiered_cards.h"
#include "host/player_pictures.h"
#include "runtime/assets.h"
#include "runtime/lists.h"

namespace host {

namespace {

using Cards = std::vector<std::string>;

constexpr const char* anyMap = "l1_morv_5x5";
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

// A replay of three moves. Their fields are: turn, player, event, card, its place in the hand, cell.
runtime::RecordPtr shortReplay() {
  return runtime::share(
      {{"gamestart", {{"nm", {"Ann", "Bob"}}, {"hp", {3, 3}}, {"r", {100, 100}}}},
       {"p1_init_hand", "c_red_knight,c_blue_titan"},
       {"p2_init_hand", "c_green_harpy"},
       {"p1_init_skills", ""},
       {"p2_init_skills", ""},
       {"creation", 0},
       {"initial_seed", 7},
       {"map", anyMap},
       {"first_turn", 0},
       {"result", "P1_VICTORY"},
       {"log", "1,0,turn,c_red_knight,0,3;2,1,turn,c_green_harpy,0,4;3,0,turn,c_blue_titan,0,5"}});
}

void addAll(bridge::CardCounts& deck, const Cards& cards, int copies = 1) {
  for (const std::string& id : cards) bridge::add(deck, id, copies);
}

constexpr int numTiers = std::tuple_size_v<bridge::TierWords>;

// Returns the units of a tier from 0 to 4, in every colour, that are made by one of these numbers of fusions.
Cards unitsOf(int tier, std::initializer_list<int> fusionCounts) {
  Cards units;
  for (const int fusions : fusionCounts) {
    for (const bridge::TieredCards& cards : bridge::tieredCards) {
      const bridge::TierWords names[] = {cards.units, cards.fusedOnce, cards.fusedTwice};  // by fusions
      const char* const name = names[fusions][tier];
      units.push_back(std::string("c_") + cards.colour + "_" + name);  // such as "c_red_knight"
    }
  }
  return units;
}

// Returns the units that aren't made by fusing.
Cards baseUnits() {
  Cards units;
  for (int tier = 0; tier < numTiers; ++tier) {
    std::ranges::copy(unitsOf(tier, /*fusionCounts=*/{0}), std::back_inserter(units));
  }
  return units;
}

void loadPictures(runtime::Application& application, bridge::Session& session) {
  for (const auto& entry : std::filesystem::directory_iterator(application.file("assets/cards"))) {
    const std::string name = entry.path().stem();
    const bool isCard = bridge::kindOf(name) >= 0;
    auto& pictures = isCard ? session.cardImages : session.gameplayImages;
    try {
      pictures[name] = runtime::Picture::load(entry.path());
    } catch (const std::runtime_error& error) {
      application.log.write(error.what());
    }
  }
}

// Cards without a picture get a grey one.
void addMissingPictures(runtime::Application& application, bridge::Session& session) {
  const auto placeholder = std::make_shared<runtime::Picture>(224, 224, 0xFF606060);
  const auto addMissing = [&](const auto& cards) {
    for (const bridge::CardEntry& card : cards) {
      const bool needsPicture = bridge::kindOf(card.id) >= 0;  // false for the entry "empty"
      if (!needsPicture || session.cardImages.contains(card.id)) continue;
      session.cardImages[card.id] = placeholder;
      application.log.write("there is no picture assets/cards/" + card.id + ".png");
    }
  };
  addMissing(session.cardDatabase->units);
  addMissing(session.cardDatabase->spells);
  addMissing(session.cardDatabase->weapons);
  addMissing(session.cardDatabase->specials);
}

}  // namespace

bridge::Session loadFiles(runtime::Application& application,
                          std::shared_ptr<const bridge::CardDatabase> cards) {
  bridge::Session session;
  session.cardDatabase =
      cards ? std::move(cards) : bridge::loadCardDatabase(application.file("assets/data/cards.json"));
  loadPictures(application, session);
  addMissingPictures(application, session);
  // The wreck of the unit "c_red_mekka" isn't a card, although its picture is named like one.
  session.gameplayImages["c_red_mekka_hulk"] = session.cardImages["c_red_mekka_hulk"];
  for (const auto& entry : std::filesystem::directory_iterator(application.file("assets/sounds"))) {
    session.sounds[entry.path().stem()] = runtime::Sound::load(entry.path());
  }
  return session;
}

Sessions::Sessions(runtime::Application& application)
    : application_(application),
      sessionTemplate_(loadFiles(application)),
      typeface_(application.file("assets/gui/typeface.ttf")) {
  sessionTemplate_.language = application.device.language.substr(0, 2);  // "en" of "en-US"
  sessionTemplate_.safeAreaInsets = application.device.safeAreaInsets;
}

bridge::Session Sessions::make(const std::string& name) {
  const bridge::BattleRow* kind = bridge::battleNamed(name);
  if (!kind) throw std::runtime_error("unknown kind of battle: \"" + name + "\"");

  bridge::Session session = sessionTemplate_;
  session.gameMode = kind->mode;
  session.duelBotMode = kind->duelBotMode;
  // Values that the kind of battle leaves open are "" or 0.
  constexpr const char* elements[] = {"air", "earth", "fire", "water"};
  session.map_filename = *kind->map ? kind->map : anyMap;
  session.map_setting = *kind->setting ? kind->setting : elements[randomBetween(0, 3)];
  session.my_hp = session.enemy_hp = kind->health ? kind->health : 4;
  session.turn_timeout = kind->turnTimeout ? kind->turnTimeout : 120;
  session.initial_seed = randomBetween(0, 9999999);
  session.first_turn_is_mine = true;

  const bool isRussian = session.language == "ru";
  session.my_name = isRussian ? "Я" : "Me";
  session.enemy_name = isRussian ? "Противник" : "Rival";
  session.my_rating = session.enemy_rating = 100;
  const bool hasNamedOpponent = *kind->computer.en != '\0';
  if (hasNamedOpponent) {
    session.enemy_name = isRussian ? kind->computer.ru : kind->computer.en;
    session.enemy_rating = kind->computer.rating;
  }
  dealCards(session);
  return session;
}

// Chooses cards that suit the rules of the session's mode.
void Sessions::dealCards(bridge::Session& session) {
  switch (bridge::battleWithMode(session.gameMode)->kind) {
    using enum bridge::BattleKind;
    case MULTIPLAYERPVP:
      return prepareDuel(session);
    case TUTORIAL:
      break;  // the tutorial has its own cards
    case RAID:
      return prepareRaid(session);
    case TITAN:
      return prepareTitan(session);
    case MORTAL:
      return prepareMortal(session);
    case POWER:
      return preparePower(session);
    case REPLAY:
      session.replayContent = shortReplay();
      break;
    case DUNGEON:
      return prepareDungeon(session);
    default:
      preparePractice(session);
  }
}

void Sessions::drawPlayers(bridge::Session& session) {
  if (session.replayContent) {  // shows the players of the recorded battle
    const runtime::Record& names =
        runtime::member(runtime::member(*session.replayContent, "gamestart"), "nm");
    if (names.is_array() && names.size() == 2) {
      session.my_name = runtime::toText(names[0]);
      session.enemy_name = runtime::toText(names[1]);
    }
  }
  session.gameplayImages["my_name"] = drawNamePlate(typeface_, session.my_name, Side::player);
  session.gameplayImages["enemy_name"] = drawNamePlate(typeface_, session.enemy_name, Side::opponent);
  session.my_avatar = drawAvatar(*session.cardImages.at("c_red_knight"), Side::player);
  session.enemy_avatar = drawAvatar(*session.cardImages.at("c_green_driad"), Side::opponent);
}

// Decks and hands

void Sessions::preparePractice(bridge::Session& session) {
  addAll(session.my_cards, deckUnits);
  addAll(session.my_cards, deckSupports);
  addAll(session.my_cards, deckSpecials);
  session.enemy_cards = session.my_cards;
  session.my_hand = openingHand(deckUnits, deckSupports);
  session.enemy_hand = openingHand(deckUnits, deckSupports);
  session.stupidMoveChance = 0.25;
}

// Gives both sides the same deck, which is random and new for each duel.
void Sessions::prepareDuel(bridge::Session& session) {
  const auto upToLimit = [&](const bridge::CardEntry& card) { return randomBetween(0, card.limit); };
  const auto oneToThree = [&](const bridge::CardEntry&) { return randomBetween(1, 3); };
  // Chooses different cards and a number of copies for each, until there are at least `minCopies` in total.
  const auto chooseCards = [&](const auto& entries, int minCopies, const auto& chooseNumCopies) {
    std::vector<const bridge::CardEntry*> remaining;
    for (const bridge::CardEntry& entry : entries) remaining.push_back(&entry);
    Cards copies;
    while (static_cast<int>(copies.size()) < minCopies && !remaining.empty()) {
      const bridge::CardEntry& card = *takeRandom(remaining);
      const int numCopies = chooseNumCopies(card);
      copies.insert(copies.end(), numCopies, card.id);
    }
    return copies;
  };

  const bridge::CardDatabase& all = *session.cardDatabase;
  const int minSpells = 12 - randomBetween(0, 6);  // 6 to 12
  const Cards units = chooseCards(all.units, /*minCopies=*/20, upToLimit);
  const Cards spells = chooseCards(all.spells, minSpells, upToLimit);
  // Weapons and special cards are usually rarer than spells.
  const int minWeapons = minSpells - randomBetween(0, minSpells - 1);  // 1 to `minSpells`
  const Cards weapons = chooseCards(all.weapons, minWeapons, upToLimit);
  const Cards specials = chooseCards(all.specials, /*minCopies=*/minWeapons, oneToThree);

  for (const Cards& cards : {units, spells, weapons, specials}) addAll(session.my_cards, cards);
  session.enemy_cards = session.my_cards;
  Cards supports = spells;
  std::ranges::copy(weapons, std::back_inserter(supports));
  session.my_hand = openingHand(units, supports);
  session.enemy_hand = openingHand(units, supports);
}

void Sessions::prepareRaid(bridge::Session& session) {
  session.my_hand = raidHand();
  session.enemy_hand = raidHand();
  addAll(session.my_cards, session.my_hand);
  addAll(session.enemy_cards, session.enemy_hand);
}

void Sessions::prepareTitan(bridge::Session& session) {
  bridge::add(session.my_cards, "c_blue_titan", /*copies=*/20);
  session.my_hand.assign(handSize, "c_blue_titan");
  session.my_skilled_units = {"c_blue_titan"};
  const Cards units = baseUnits();
  addAll(session.enemy_cards, units, /*copies=*/2);
  const int last = static_cast<int>(units.size()) - 1;
  for (int i = 0; i < handSize; ++i) session.enemy_hand.push_back(units[randomBetween(0, last)]);
}

// In this mode the board is full of ties, which the player can only break with spells.
void Sessions::prepareMortal(bridge::Session& session) {
  Cards spells;  // two copies of each
  for (const auto& spell : session.cardDatabase->spells) spells.insert(spells.end(), 2, spell.id);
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
      extraValues[corner] = unit.corners[corner] != 0 ? extraValue : 0;
    }
  }
}

// The player has the usual deck. The opponent has five upgraded units of each tier from the second.
void Sessions::preparePower(bridge::Session& session) {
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
    Cards units = unitsOf(tier, /*fusionCounts=*/{0, 1, 2});
    for (int i = 0; i < 5; ++i) {
      const std::string id = takeRandom(units);
      const int extraValue = randomBetween(least, most);
      addEnemyUnit(session, id, extraValue);
    }
  }
}

void Sessions::prepareDungeon(bridge::Session& session) {
  constexpr int noRoom = -1;  // for the chest, which this dungeon doesn't have
  Cards bosses = unitsOf(/*tier=*/randomBetween(0, numTiers - 1), /*fusionCounts=*/{2});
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

// Three or four units; the rest are spells and weapons. A card only occurs twice if its list contains it
// twice.
Sessions::Cards Sessions::openingHand(Cards units, Cards supports) {
  Cards hand;
  const std::size_t numUnits = randomBetween(3, 4);
  while (hand.size() < numUnits) hand.push_back(takeRandom(units));
  while (hand.size() < handSize) hand.push_back(takeRandom(supports));
  return hand;
}

// Three units with the best left or right corners, and three with the best top or bottom corners.
Sessions::Cards Sessions::raidHand() {
  enum Corner { top, right, bottom, left };
  std::vector<bridge::UnitEntry> remainingUnits;
  for (const auto& unit : sessionTemplate_.cardDatabase->units) {
    if (runtime::holds(deckUnits, unit.id)) remainingUnits.push_back(unit);
  }
  const auto takeBest = [&](Corner corner) {
    const auto isWorse = [&](const auto& one, const auto& other) {
      return one.corners[corner] < other.corners[corner];
    };
    const auto best = std::max_element(remainingUnits.begin(), remainingUnits.end(), isWorse);
    const std::string id = best->id;
    remainingUnits.erase(best);
    return id;
  };
  const auto takeThree = [&](Corner corner, Corner oppositeCorner) {
    Cards cards{takeBest(corner)};
    const bool isCornerAgain = randomBetween(0, 1) == 0;
    cards.push_back(takeBest(isCornerAgain ? corner : oppositeCorner));
    cards.push_back(takeBest(oppositeCorner));
    return cards;
  };

  const Cards vertical = takeThree(top, bottom);
  Cards hand = takeThree(left, right);
  hand.insert(hand.end(), vertical.begin(), vertical.end());
  return hand;
}

template <class Card>
Card Sessions::takeRandom(std::vector<Card>& from) {
  const auto position = from.begin() + randomBetween(0, static_cast<int>(from.size()) - 1);
  Card card = *position;
  from.erase(position);
  return card;
}

int Sessions::randomBetween(int least, int most) {
  return least + static_cast<int>(application_.random.next() * (most - least + 1));
}

}  // namespace host
