/*
 * Sorts card ids into the four kinds by their prefix, counts copies in a deck, and builds the
 * session used when no lobby supplies one. The kind found for an id is also the index of its list
 * in the deck, so adding a card depends on the prefix check.
 */
#include "bridge/session.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace bridge {

// Only the prefix counts: "c_" followed by an unknown name is still a unit. No id can match two
// prefixes, so the order of the tests doesn't matter.
std::optional<CardKind> kindOf(const std::string& id) {
  if (id.starts_with("c_")) return UNITS;
  if (id.starts_with("d_")) return SPELLS;
  if (id.starts_with("sp_")) return SPECIALS;
  if (id.starts_with("w_")) return WEAPONS;
  return {};
}

void add(CardCounts& deck, const std::string& cardID, int copies) {
  const std::optional<CardKind> kind = kindOf(cardID);
  // An id without a known prefix leaves the deck unchanged, and the caller isn't told.
  if (!kind) return;
  std::vector<CardCount>& cardsOfKind = deck[*kind];
  // Each id has one entry per deck built this way: adding "w_blue_wand" twice with one copy each
  // gives a single entry with count 2.
  const auto entry = std::ranges::find(cardsOfKind, cardID, &CardCount::id);
  if (entry == cardsOfKind.end()) {
    cardsOfKind.push_back({cardID, copies});
  } else {
    entry->count += copies;
  }
}

Session Session::standAlone() {
  Session session;
  session.gameMode = "practice";
  session.map_filename = "tutorial";
  session.map_setting = "air";
  session.initial_seed = 123456789;
  session.turn_timeout = 20;
  session.first_turn_is_mine = true;
  constexpr int noRoom = -1;  // this dungeon has neither a boss nor a chest
  session.dungeonConfig = runtime::share({{"boss_encounter_room", noRoom},
                                          {"boss_reward", "recipe"},
                                          {"chest_encounter_room", noRoom},
                                          {"boss", "c_blue_unicorn"},
                                          {"fire_power", 100},
                                          {"earth_power", 100},
                                          {"air_power", 100},
                                          {"water_power", 100}});

  session.my_name = "It's me";
  session.enemy_name = "Local Enemy";
  session.my_hp = session.enemy_hp = 6;
  session.my_rating = session.enemy_rating = 100;
  session.my_avatar = std::make_shared<runtime::Picture>(200, 200);
  session.enemy_avatar = std::make_shared<runtime::Picture>(200, 200);
  session.my_cards[UNITS] = {
      {"c_blue_sprite", 5}, {"c_green_driad", 5}, {"c_red_musketer", 5}, {"c_yellow_imp", 5}};
  session.my_cards[WEAPONS] = {{"w_green_needler", 2}, {"w_blue_wand", 5}, {"w_red_hatchet", 5}};
  // Copies the lists, so both decks have to be filled above this line, and later changes to one
  // don't reach the other.
  session.enemy_cards = session.my_cards;
  // With the order top, right, bottom, left, the driad gains 3 at the top and 4 on the left.
  session.my_grinds[UNITS] = {{"c_green_driad", {3, 0, 0, 4}}, {"c_red_musketer", {5, 5, 5, 5}}};
  session.my_skilled_units = session.enemy_skilled_units = {"c_red_pirate"};

  session.language = "ru";
  return session;
}

}  // namespace bridge
