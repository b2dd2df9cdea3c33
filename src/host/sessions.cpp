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

// A replay of three moves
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

using Family = bridge::TierWords bridge::TieredCards::*;
constexpr int numTiers = std::tuple_size_v<bridge::TierWords>;

Cards unitsOf(int tier, std::initializer_list<Family> families) {
  Cards units;
  for (const Family family : families) {
    for (const bridge::TieredCards& cards : bridge::tieredCards) {
      units.push_back(std::string("c_") + cards.colour + "_" + (cards.*family)[tier]);
    }
  }
  return units;
}

Cards baseUnits() {
  Cards units;
  for (int tier = 0; tier < numTiers; ++tier) {
    std::ranges::copy(unitsOf(tier, {&bridge::TieredCards::units}), std::back_inserter(units));
  }
  return units;
}

}  // namespace

bridge::Session loadFiles(runtime::Application& application,
                          std::shared_ptr<const bridge::CardDatabase> cards) {
  bridge::Session session;
  session.cardDatabase =
      cards ? std::move(cards) : bridge::loadCardDatabase(application.file("assets/data/cards.json"));
  const auto files = [&](const char* folder) {
    return std::filesystem::directory_iterator(application.file(folder));
  };
  for (const auto& entry : files("assets/cards")) {
    const std::string name = entry.path().stem();
    try {
      (bridge::kindOf(name) >= 0 ? session.cardImages : session.gameplayImages)[name] =
          runtime::Picture::load(entry.path());
    } catch (const std::runtime_error& error) {
      application.log.write(error.what());
    }
  }
  const auto placeholder = std::make_shared<runtime::Picture>(224, 224, 0xFF606060);
  const auto complete = [&](const auto& cards) {
    for (const bridge::CardEntry& card : cards) {
      const bool hasPicture = bridge::kindOf(card.id) >= 0;
      if (hasPicture && session.cardImages.try_emplace(card.id, placeholder).second)
        application.log.write("there is no picture assets/cards/" + card.id + ".png");
    }
  };
  complete(session.cardDatabase->units);
  complete(session.cardDatabase->spells);
  complete(session.cardDatabase->weapons);
  complete(session.cardDatabase->specials);
  session.gameplayImages["c_red_mekka_hulk"] = session.cardImages["c_red_mekka_hulk"];
  for (const auto& entry : files("assets/sounds")) {
    session.sounds[entry.path().stem()] = runtime::Sound::load(entry.path());
  }
  return session;
}

Sessions::Sessions(runtime::Application& application)
    : application_(application),
      base_(loadFiles(application)),
      typeface_(application.file("assets/gui/typeface.ttf")) {
  base_.language = application.device.language.substr(0, 2);
  base_.safeAreaInsets = application.device.safeAreaInsets;
}

bridge::Session Sessions::make(const std::string& name) {
  const bridge::BattleRow* kind = bridge::battleNamed(name);
  if (!kind) throw std::runtime_error("unknown kind of battle: \"" + name + "\"");
  constexpr const char* elements[] = {"air", "earth", "fire", "water"};

  bridge::Session session = base_;
  const bool russian = session.language == "ru";
  session.gameMode = kind->mode;
  session.duelBotMode = kind->duelBotMode;
  session.map_filename = *kind->map ? kind->map : anyMap;
  session.map_setting = *kind->setting ? kind->setting : elements[between(0, 3)];
  session.my_hp = session.enemy_hp = kind->health ? kind->health : 4;
  session.turn_timeout = kind->turnTimeout ? kind->turnTimeout : 120;
  session.initial_seed = between(0, 9999999);
  session.first_turn_is_mine = true;
  session.my_name = russian ? "Я" : "Me";
  session.enemy_name = russian ? "Противник" : "Rival";
  session.my_rating = session.enemy_rating = 100;
  if (*kind->computer.en) {
    session.enemy_name = russian ? kind->computer.ru : kind->computer.en;
    session.enemy_rating = kind->computer.rating;
  }

  switch (bridge::battleWithMode(kind->mode)->kind) {  // chooses cards that suit the mode's rules
    using enum bridge::BattleKind;
    case MULTIPLAYERPVP:
      duel(session);
      break;
    case TUTORIAL:
      break;  // the tutorial has its own cards
    case RAID:
      raid(session);
      break;
    case TITAN:
      titan(session);
      break;
    case MORTAL:
      mortal(session);
      break;
    case POWER:
      power(session);
      break;
    case REPLAY:
      session.replayContent = shortReplay();
      break;
    case DUNGEON:
      dungeon(session);
      break;
    default:
      practice(session);
  }
  return session;
}

void Sessions::drawPlayers(bridge::Session& session) {
  if (session.replayContent) {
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

void Sessions::practice(bridge::Session& session) {
  addAll(session.my_cards, deckUnits);
  addAll(session.my_cards, deckSupports);
  addAll(session.my_cards, deckSpecials);
  session.enemy_cards = session.my_cards;
  session.my_hand = openingHand(deckUnits, deckSupports);
  session.enemy_hand = openingHand(deckUnits, deckSupports);
  session.stupidMoveChance = 0.25;
}

// Gives both sides the same deck, which is random and new for each duel.
void Sessions::duel(bridge::Session& session) {
  const auto deal = [&](const auto& kinds, int least, int fewest, int most) {
    Cards cards, left;
    for (const auto& kind : kinds) left.push_back(kind.id);
    while (static_cast<int>(cards.size()) < least && !left.empty()) {
      const std::string id = draw(left);
      const int limit = std::ranges::find(kinds, id, [](const auto& kind) { return kind.id; })->limit;
      cards.insert(cards.end(), between(fewest, most > 0 ? most : limit), id);
    }
    addAll(session.my_cards, cards);
    return cards;
  };
  const bridge::CardDatabase& all = *session.cardDatabase;
  const int spells = 12 - between(0, 6);
  const Cards units = deal(all.units, 20, 0, 0);
  Cards supports = deal(all.spells, spells, 0, 0);
  const int weapons = spells - between(0, spells - 1);
  std::ranges::copy(deal(all.weapons, weapons, 0, 0), std::back_inserter(supports));
  deal(all.specials, weapons, 1, 3);
  session.enemy_cards = session.my_cards;
  session.my_hand = openingHand(units, supports);
  session.enemy_hand = openingHand(units, supports);
}

void Sessions::raid(bridge::Session& session) {
  session.my_hand = raidHand();
  session.enemy_hand = raidHand();
  addAll(session.my_cards, session.my_hand);
  addAll(session.enemy_cards, session.enemy_hand);
}

void Sessions::titan(bridge::Session& session) {
  bridge::add(session.my_cards, "c_blue_titan", 20);
  session.my_hand.assign(6, "c_blue_titan");
  session.my_skilled_units = {"c_blue_titan"};
  const Cards units = baseUnits();
  addAll(session.enemy_cards, units, 2);
  for (int i = 0; i < 6; ++i) session.enemy_hand.push_back(units[between(0, 19)]);
}

void Sessions::mortal(bridge::Session& session) {
  Cards spells;
  for (const auto& spell : session.cardDatabase->spells) spells.insert(spells.end(), 2, spell.id);
  addAll(session.my_cards, spells);
  addAll(session.my_cards, baseUnits());
  for (int i = 0; i < 6; ++i) session.my_hand.push_back(draw(spells));
  addAll(session.enemy_cards, baseUnits());
  session.enemy_hand.assign(6, "c_red_musketer");
}

void Sessions::power(bridge::Session& session) {
  addAll(session.my_cards, deckUnits);
  addAll(session.my_cards, deckSpecials);
  for (Cards left = deckUnits; session.my_hand.size() < 6;) session.my_hand.push_back(draw(left));

  constexpr std::array levels{std::array{0, 2}, std::array{2, 4}, std::array{4, 7}, std::array{8, 8}};
  for (int i = 0; i < static_cast<int>(levels.size()); ++i) {
    using All = bridge::TieredCards;
    Cards left = unitsOf(i + 1, {&All::units, &All::fused1, &All::fused2});
    for (int n = 0; n < 5; ++n) {
      const std::string id = draw(left);
      const int level = between(levels[i][0], levels[i][1]);
      session.enemy_hand.push_back(id);
      bridge::add(session.enemy_cards, id);
      for (const auto& unit : session.cardDatabase->units) {
        if (unit.id != id) continue;
        bridge::Corners& grind = session.enemy_grinds[0][id];
        for (int corner = 0; corner < 4; ++corner) grind[corner] = unit.corners[corner] != 0 ? level : 0;
      }
    }
  }
}

void Sessions::dungeon(bridge::Session& session) {
  Cards bosses = unitsOf(between(0, numTiers - 1), {&bridge::TieredCards::fused2});
  session.dungeonConfig = runtime::share({{"boss", draw(bosses)},
                                          {"boss_encounter_room", 4},
                                          {"chest_encounter_room", -1},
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
  const std::size_t numUnits = between(3, 4);
  while (hand.size() < numUnits) hand.push_back(draw(units));
  while (hand.size() < 6) hand.push_back(draw(supports));
  return hand;
}

// Three units with the best left or right corners, and three with the best top or bottom corners.
Sessions::Cards Sessions::raidHand() {
  std::vector<bridge::UnitEntry> left;
  for (const auto& unit : base_.cardDatabase->units) {
    if (runtime::holds(deckUnits, unit.id)) left.push_back(unit);
  }
  const auto best = [&](int corner) {
    const auto unit = std::max_element(left.begin(), left.end(), [&](const auto& one, const auto& other) {
      return one.corners[corner] < other.corners[corner];
    });
    std::string id = unit->id;
    left.erase(unit);
    return id;
  };
  const auto trio = [&](int first, int last) {
    Cards cards{best(first)};
    cards.push_back(best(between(0, 1) == 0 ? first : last));
    cards.push_back(best(last));
    return cards;
  };
  const Cards vertical = trio(0, 2);
  Cards hand = trio(3, 1);
  hand.insert(hand.end(), vertical.begin(), vertical.end());
  return hand;
}

std::string Sessions::draw(Cards& from) {
  const auto card = from.begin() + between(0, static_cast<int>(from.size()) - 1);
  std::string id = *card;
  from.erase(card);
  return id;
}

int Sessions::between(int least, int most) {
  return least + static_cast<int>(application_.random.next() * (most - least + 1));
}

}  // namespace host
