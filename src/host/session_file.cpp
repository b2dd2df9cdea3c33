#include "host/session_file.h"

#include <algorithm>
#include <fstream>
#include <functional>
#include <limits>
#include <map>
#include <nlohmann/json.hpp>
#include <stdexcept>

namespace host {

namespace {

using bridge::Session;
using runtime::Record;

[[noreturn]] void throwExpected(const char* needed) {
  throw std::invalid_argument(std::string(needed) + " is needed");
}

void read(const Record& value, std::string& into) {
  if (!value.is_string()) throwExpected("a text");
  into = value.get<std::string>();
}

void read(const Record& value, bool& into) {
  if (!value.is_boolean()) throwExpected("true or false");
  into = value.get<bool>();
}

void read(const Record& value, double& into) {
  if (!value.is_number()) throwExpected("a number");
  into = value.get<double>();
}

// Reads a number that isn't negative.
void read(const Record& value, unsigned& into) {
  constexpr std::uint64_t largest = std::numeric_limits<unsigned>::max();
  const bool isValid = value.is_number_unsigned() && value.get<std::uint64_t>() <= largest;
  if (!isValid) throwExpected("a whole number from 0");
  into = value.get<unsigned>();
}

// For the copies of a card, and for upgrades of its values
int readSmallNumber(const Record& value) {
  unsigned number = 0;
  read(value, number);
  if (number > 100) throwExpected("a whole number up to 100");
  return static_cast<int>(number);
}

void read(const Record& value, runtime::RecordPtr& into) {
  if (!value.is_object()) throwExpected("a record");
  into = runtime::share(value);
}

// Reads a list. Each type of item has its own `read`.
template <class Item>
void read(const Record& value, std::vector<Item>& into) {
  if (!value.is_array()) throwExpected("a list");
  into.clear();
  for (const Record& item : value) {
    Item& newItem = into.emplace_back();
    read(item, newItem);
  }
}

void expectFour(const Record& value) {
  if (!value.is_array() || value.size() != 4) throwExpected("a list of four values");
}

void read(const Record& value, std::array<unsigned, 4>& into) {
  expectFour(value);
  for (std::size_t i = 0; i < into.size(); ++i) read(value[i], into[i]);
}

// Calls `readCard` for each card of a record such as {"units": {"c_blue_sprite": 5}, "weapons": {}}. `kind`
// is a bridge::CardKind.
void readEachCard(const Record& value,
                  const std::function<void(int kind, const std::string& id, const Record&)>& readCard) {
  if (!value.is_object()) throwExpected("a record");
  constexpr std::string_view sections[] = {"units", "spells", "special", "weapons"};  // by kind
  for (const auto& [section, cards] : value.items()) {
    const auto found = std::ranges::find(sections, section);
    const bool isSection = found != std::end(sections);
    if (!isSection || !cards.is_object()) {
      throwExpected("a record of \"units\", \"spells\", \"special\" and \"weapons\"");
    }
    const auto kind = static_cast<int>(found - std::begin(sections));
    for (const auto& [id, card] : cards.items()) readCard(kind, id, card);
  }
}

// Reads a deck, such as {"units": {"c_blue_sprite": 5}}, which contains five copies of this card.
void read(const Record& value, bridge::CardCounts& into) {
  into = {};
  const auto readCard = [&into](int kind, const std::string& id, const Record& copies) {
    const int count = readSmallNumber(copies);
    into[kind].push_back({.id = id, .count = count});
  };
  readEachCard(value, readCard);
}

// Reads upgrades, which are added to the values of cards: four for a unit, such as [3, 0, 0, 4], or one for
// another card.
void read(const Record& value, bridge::Grinds& into) {
  into = {};
  const auto readCard = [&into](int kind, const std::string& id, const Record& upgrades) {
    bridge::Corners& values = into[kind][id];
    const bool hasFourValues = upgrades.is_array();
    if (hasFourValues) {
      expectFour(upgrades);
      for (std::size_t i = 0; i < values.size(); ++i) values[i] = readSmallNumber(upgrades[i]);
    } else {
      values[0] = readSmallNumber(upgrades);
    }
  };
  readEachCard(value, readCard);
}

// Reads a value of the file into the session.
using Reader = std::function<void(const Record&, Session&)>;

// Returns a reader for this member. `read` is the function above for the member's type.
template <class Value>
Reader readsInto(Value Session::*member) {
  return [member](const Record& value, Session& session) { read(value, session.*member); };
}

// Sets the member to true if the file contains the key, whatever its value is.
Reader setsIfPresent(bool Session::*member) {
  return [member](const Record&, Session& session) { session.*member = true; };
}

const std::map<std::string, Reader> readers = {
    {"game_mode", readsInto(&Session::gameMode)},
    {"duel_bot_mode", readsInto(&Session::duelBotMode)},
    {"map", readsInto(&Session::map_filename)},
    {"setting", readsInto(&Session::map_setting)},
    {"seed", readsInto(&Session::initial_seed)},
    {"turn_timeout", readsInto(&Session::turn_timeout)},
    {"first_turn_is_mine", readsInto(&Session::first_turn_is_mine)},
    {"stupid_move_chance", readsInto(&Session::stupidMoveChance)},
    {"replay_content", readsInto(&Session::replayContent)},
    {"dungeon_config", readsInto(&Session::dungeonConfig)},
    {"my_name", readsInto(&Session::my_name)},
    {"enemy_name", readsInto(&Session::enemy_name)},
    {"my_hp", readsInto(&Session::my_hp)},
    {"enemy_hp", readsInto(&Session::enemy_hp)},
    {"my_rating", readsInto(&Session::my_rating)},
    {"enemy_rating", readsInto(&Session::enemy_rating)},
    {"my_cards", readsInto(&Session::my_cards)},
    {"enemy_cards", readsInto(&Session::enemy_cards)},
    {"my_grinds", readsInto(&Session::my_grinds)},
    {"enemy_grinds", readsInto(&Session::enemy_grinds)},
    {"my_skilled_units", readsInto(&Session::my_skilled_units)},
    {"enemy_skilled_units", readsInto(&Session::enemy_skilled_units)},
    {"my_hand", readsInto(&Session::my_hand)},
    {"enemy_hand", readsInto(&Session::enemy_hand)},
    {"language", readsInto(&Session::language)},
    {"safearea_insets", readsInto(&Session::safeAreaInsets)},
    {"mipmapping", readsInto(&Session::useMipmapping)},
    {"touch_screen", setsIfPresent(&Session::touchScreenMode)},
    {"low_end", setsIfPresent(&Session::lowEndDevice)},
};

}  // namespace

void readSessionFile(const std::filesystem::path& file, Session& session) {
  std::ifstream stream(file);
  if (!stream) throw std::runtime_error(file.string() + ": can't be read");

  constexpr int deepest = 64;  // limits the recursion when records are copied
  const auto checkDepth = [&](int depth, Record::parse_event_t, const Record&) {
    if (depth > deepest) throw std::runtime_error(file.string() + ": nested too deeply");
    return true;  // keeps the value
  };
  // A syntax error doesn't throw here. The record isn't an object then, so `readSession` throws an error that
  // names the file.
  const Record record = Record::parse(stream, checkDepth, /*allow_exceptions=*/false);
  readSession(record, file.string(), session);
}

// Sets the values of the session that `record` contains. Error messages call the record `source`.
void readSession(const Record& record, const std::string& source, Session& session) {
  if (!record.is_object()) throw std::runtime_error(source + ": not a JSON object");
  for (const auto& [key, value] : record.items()) {
    const auto found = readers.find(key);
    if (found == readers.end()) throw std::runtime_error(source + ": unknown key \"" + key + "\"");
    const Reader& readValue = found->second;
    try {
      readValue(value, session);
    } catch (const std::invalid_argument& error) {
      throw std::runtime_error(source + ": \"" + key + "\": " + error.what());
    }
  }
}

}  // namespace host
