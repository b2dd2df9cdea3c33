#include "host/session_file.h"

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

[[noreturn]] void wrong(const char* needed) {
  throw std::invalid_argument(std::string(needed) + " is needed");
}

void read(const Record& value, std::string& into) {
  if (!value.is_string()) wrong("a text");
  into = value.get<std::string>();
}

void read(const Record& value, bool& into) {
  if (!value.is_boolean()) wrong("true or false");
  into = value.get<bool>();
}

void read(const Record& value, double& into) {
  if (!value.is_number()) wrong("a number");
  into = value.get<double>();
}

void read(const Record& value, unsigned& into) {
  if (!value.is_number_unsigned() || value.get<std::uint64_t>() > std::numeric_limits<unsigned>::max()) {
    wrong("a whole number from 0");
  }
  into = value.get<unsigned>();
}

void read(const Record& value, int& into) {
  unsigned number = 0;
  read(value, number);
  if (number > 100) wrong("a whole number up to 100");
  into = static_cast<int>(number);
}

void read(const Record& value, runtime::RecordPtr& into) {
  if (!value.is_object()) wrong("a record");
  into = runtime::share(value);
}

template <class Item>
void read(const Record& value, std::vector<Item>& into) {
  if (!value.is_array()) wrong("a list");
  into.clear();
  for (const Record& item : value) read(item, into.emplace_back());
}

template <class Item>
void read(const Record& value, std::array<Item, 4>& into) {
  if (!value.is_array() || value.size() != into.size()) wrong("a list of four values");
  for (std::size_t i = 0; i < into.size(); ++i) read(value[i], into[i]);
}

// Calls `take` for each card in a record that lists the cards of each kind separately.
void readKinds(const Record& value,
               const std::function<void(int kind, const std::string& id, const Record&)>& take) {
  if (!value.is_object()) wrong("a record");
  for (const auto& [section, cards] : value.items()) {
    const int kind = section == "units"     ? 0
                     : section == "spells"  ? 1
                     : section == "special" ? 2
                     : section == "weapons" ? 3
                                            : -1;
    if (kind < 0 || !cards.is_object())
      wrong("a record of \"units\", \"spells\", \"special\" and \"weapons\"");
    for (const auto& [id, card] : cards.items()) take(kind, id, card);
  }
}

void read(const Record& value, bridge::CardCounts& into) {
  into = {};
  readKinds(value, [&](int kind, const std::string& id, const Record& card) {
    into[kind].push_back({id, 0});
    read(card, into[kind].back().count);
  });
}

void read(const Record& value, bridge::Grinds& into) {
  into = {};
  readKinds(value, [&](int kind, const std::string& id, const Record& card) {
    bridge::Corners& corners = into[kind][id];
    if (card.is_array()) {
      read(card, corners);
    } else {
      read(card, corners[0]);
    }
  });
}

using Reader = std::function<void(const Record&, Session&)>;

template <class Value>
Reader into(Value Session::*member) {
  return [member](const Record& value, Session& session) { read(value, session.*member); };
}

// Sets the member to true if the file contains the key, whatever its value is.
Reader present(bool Session::*member) {
  return [member](const Record&, Session& session) { session.*member = true; };
}

const std::map<std::string, Reader> readers = {
    {"game_mode", into(&Session::gameMode)},
    {"duel_bot_mode", into(&Session::duelBotMode)},
    {"map", into(&Session::map_filename)},
    {"setting", into(&Session::map_setting)},
    {"seed", into(&Session::initial_seed)},
    {"turn_timeout", into(&Session::turn_timeout)},
    {"first_turn_is_mine", into(&Session::first_turn_is_mine)},
    {"stupid_move_chance", into(&Session::stupidMoveChance)},
    {"replay_content", into(&Session::replayContent)},
    {"dungeon_config", into(&Session::dungeonConfig)},
    {"my_name", into(&Session::my_name)},
    {"enemy_name", into(&Session::enemy_name)},
    {"my_hp", into(&Session::my_hp)},
    {"enemy_hp", into(&Session::enemy_hp)},
    {"my_rating", into(&Session::my_rating)},
    {"enemy_rating", into(&Session::enemy_rating)},
    {"my_cards", into(&Session::my_cards)},
    {"enemy_cards", into(&Session::enemy_cards)},
    {"my_grinds", into(&Session::my_grinds)},
    {"enemy_grinds", into(&Session::enemy_grinds)},
    {"my_skilled_units", into(&Session::my_skilled_units)},
    {"enemy_skilled_units", into(&Session::enemy_skilled_units)},
    {"my_hand", into(&Session::my_hand)},
    {"enemy_hand", into(&Session::enemy_hand)},
    {"language", into(&Session::language)},
    {"safearea_insets", into(&Session::safeAreaInsets)},
    {"mipmapping", into(&Session::useMipmapping)},
    {"touch_screen", present(&Session::touchScreenMode)},
    {"low_end", present(&Session::lowEndDevice)},
};

}  // namespace

void readSessionFile(const std::filesystem::path& file, Session& session) {
  std::ifstream stream(file);
  if (!stream) throw std::runtime_error(file.string() + ": can't be read");
  constexpr int deepest = 64;  // limits the recursion when records are copied
  const auto checkDepth = [&](int depth, Record::parse_event_t, const Record&) {
    if (depth > deepest) throw std::runtime_error(file.string() + ": nested too deeply");
    return true;
  };
  readSession(Record::parse(stream, checkDepth, false), file.string(), session);
}

void readSession(const Record& record, const std::string& source, Session& session) {
  if (!record.is_object()) throw std::runtime_error(source + ": not a JSON object");
  for (const auto& [key, value] : record.items()) {
    const auto reader = readers.find(key);
    if (reader == readers.end()) throw std::runtime_error(source + ": unknown key \"" + key + "\"");
    try {
      reader->second(value, session);
    } catch (const std::invalid_argument& error) {
      throw std::runtime_error(source + ": \"" + key + "\": " + error.what());
    }
  }
}

}  // namespace host
