#include "bridge/card_database.h"

#include <fstream>
#include <nlohmann/json.hpp>
#include <regex>
#include <set>
#include <sstream>
#include <stdexcept>

namespace bridge {
namespace {

using Json = nlohmann::ordered_json;

// Converts the file's arrays to entries, and collects all faults on the way.
class CardReader {
 public:
  explicit CardReader(const std::string& source) : source_(source) {}

  CardDatabase read(std::string_view text) {
    const Json file = parse(text);
    if (!file.is_object()) throw std::runtime_error(source_ + ": not an object");
    CardDatabase cards;
    for (const auto& [section, entries] : file.items()) {
      section_ = section;
      if (section == "units") {
        readSection(entries, "c", {4, 7}, cards.units);
      } else if (section == "spells") {
        readSection(entries, "d", {4}, cards.spells);
      } else if (section == "weapons") {
        readSection(entries, "w", {4}, cards.weapons);
      } else if (section == "special") {
        readSection(entries, "sp", {5}, cards.specials);
      } else if (!section.starts_with("_")) {
        fault("unknown section");
      }
    }
    if (!faults_.empty()) throw std::runtime_error(faults_);
    return cards;
  }

 private:
  // The JSON library drops duplicate keys, so they are detected during parsing.
  Json parse(std::string_view text) {
    std::set<std::string> keys;
    const auto noticeDoubles = [&](int depth, Json::parse_event_t event, const Json& key) {
      if (event != Json::parse_event_t::key || depth > 2) return true;
      (depth == 1 ? section_ : card_) = key.get<std::string>();
      if (!keys.insert(key).second) fault("there twice");
      card_.clear();
      return true;
    };
    try {
      return Json::parse(text, noticeDoubles);
    } catch (const Json::exception& error) {
      // The library's messages begin with an error code in brackets, which is left out.
      const std::string_view what = error.what();
      throw std::runtime_error(source_ + ": " + std::string(what.substr(what.find(']') + 2)));
    }
  }

  template <class Entry>
  void readSection(const Json& entries, const std::string& kind, const std::set<std::size_t>& lengths,
                   std::vector<Entry>& cards) {
    if (!entries.is_object()) return fault("not an object");
    const std::regex grammar(kind + "_(red|blue|green|yellow)_[a-z]+" +
                             (kind == "c" ? "(_hero)?|empty" : ""));
    for (const auto& [id, entry] : entries.items()) {
      card_ = id;
      if (!std::regex_match(id, grammar)) fault("not an id of this section");
      if (!entry.is_array() || !lengths.contains(entry.size())) {
        fault("wrong number of values");
      } else {
        cards.emplace_back().id = id;
        readEntry(entry, cards.back());
      }
    }
    card_.clear();
  }

  void readEntry(const Json& entry, UnitEntry& unit) {
    const bool skilled = entry.size() > 4;
    if (entry[0].is_array() && entry[0].size() == 4) {
      for (std::size_t i = 0; i < 4; ++i) {
        unit.corners[i] = number(entry[0][i], "corner " + std::to_string(i + 1), 0, 10);
      }
    } else {
      fault("not four values", "corners");
    }
    unit.limit = number(entry[1], "limit", 0, 5);
    unit.name = text(entry[2], "name", unit.id == "empty");
    unit.description = text(entry[3], "description", !skilled);
    if (!skilled) return;
    if (entry[6].is_array() && entry[6].size() == 2) {
      unit.skillName = text(entry[6][0], "skill name");
      unit.skillText = text(entry[6][1], "skill text");
    } else {
      fault("not a name and a text", "skill");
    }
  }

  void readEntry(const Json& entry, SupportEntry& card) {
    card.power = number(entry[0], "power", 1, 6);
    card.limit = number(entry[1], "limit", 0, 5);
    card.name = text(entry[2], "name");
    card.description = text(entry[3], "description");
  }

  void readEntry(const Json& entry, SpecialEntry& card) {
    card.limit = number(entry[0], "limit", 0, 5);
    card.name = text(entry[1], "name");
    card.description = text(entry[2], "description");
    card.targetKind = number(entry[3], "target kind", 0, 1);
    card.allowedSide = number(entry[4], "allowed side", -1, 1);
  }

  int number(const Json& value, const std::string& field, int least, int most) {
    if (value.is_number_integer() && value >= least && value <= most) return value.get<int>();
    fault("not a whole number from " + std::to_string(least) + " to " + std::to_string(most), field);
    return 0;
  }

  // Reads a text in both languages. With `mayBeEmpty`, it may be missing in both languages, but not in just
  // one.
  TextPair text(const Json& value, const std::string& field, bool mayBeEmpty = false) {
    TextPair pair;
    if (!value.is_array() || value.size() > 2) {
      fault("not a Russian and an English text", field);
      return pair;
    }
    const bool none = mayBeEmpty && value == Json::array({"", ""});
    for (std::size_t i = 0; i < 2; ++i) {
      const std::string half = field + (i == 0 ? ", Russian" : ", English");
      if (i >= value.size() || value[i] == "") {
        if (!none) fault("missing", half);
      } else if (value[i].is_string()) {
        pair[i] = value[i];
      } else {
        fault("not a text", half);
      }
    }
    return pair;
  }

  void fault(const std::string& what, const std::string& field = "") {
    if (!faults_.empty()) faults_ += '\n';
    faults_ += source_;
    const char* separator = ": ";
    for (const std::string& place : {section_, card_, field}) {
      if (place.empty()) continue;
      faults_ += separator + place;
      separator = ", ";
    }
    faults_ += ": " + what;
  }

  std::string source_;
  std::string section_;
  std::string card_;
  std::string faults_;
};

}  // namespace

std::shared_ptr<const CardDatabase> loadCardDatabase(const std::filesystem::path& file) {
  std::ifstream stream(file, std::ios::binary);
  std::ostringstream text;
  if (!(text << stream.rdbuf())) throw std::runtime_error(file.string() + ": cannot be read");
  return parseCardDatabase(text.str(), file.filename().string());
}

std::shared_ptr<const CardDatabase> parseCardDatabase(std::string_view text, const std::string& source) {
  return std::make_shared<const CardDatabase>(CardReader(source).read(text));
}

}  // namespace bridge
