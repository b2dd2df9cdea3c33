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

  // Returns the file's cards, or throws an error that lists all faults.
  CardDatabase read(std::string_view text) {
    const Json file = parse(text);
    if (!file.is_object()) throw std::runtime_error(source_ + ": not an object");
    CardDatabase cards;
    for (const auto& [section, entries] : file.items()) {
      currentSection_ = section;
      if (section == "units") {
        readSection(entries, {.idPrefix = "c", .entrySizes = {4, 7}}, cards.units);  // 7 with a skill
      } else if (section == "spells") {
        readSection(entries, {.idPrefix = "d", .entrySizes = {4}}, cards.spells);
      } else if (section == "weapons") {
        readSection(entries, {.idPrefix = "w", .entrySizes = {4}}, cards.weapons);
      } else if (section == "special") {
        readSection(entries, {.idPrefix = "sp", .entrySizes = {5}}, cards.specials);
      } else if (!section.starts_with("_")) {  // such as "_comment", which isn't read
        addFault("unknown section");
      }
    }
    if (!faults_.empty()) throw std::runtime_error(faults_);
    return cards;
  }

 private:
  struct Format {
    std::string idPrefix;              // the first part of card ids, such as "c" in "c_blue_sprite"
    std::set<std::size_t> entrySizes;  // allowed numbers of values in a card's entry
  };

  Json parse(std::string_view text) {
    // The JSON library drops duplicate keys, so they are detected during parsing. The names of sections and
    // cards must be unique in the whole file.
    std::set<std::string> knownNames;
    std::string section;
    const auto onParsed = [&](int depth, Json::parse_event_t event, const Json& value) {
      constexpr int sectionDepth = 1, cardDepth = 2;
      const bool isName = event == Json::parse_event_t::key && depth <= cardDepth;
      if (!isName) return true;  // keeps what was parsed
      const auto name = value.get<std::string>();
      if (depth == sectionDepth) section = name;
      const bool isDuplicate = !knownNames.insert(name).second;
      if (isDuplicate) addFaultAt({section, depth == cardDepth ? name : ""}, "there twice");
      return true;
    };
    try {
      return Json::parse(text, onParsed);
    } catch (const Json::exception& error) {
      // The library's messages begin with an error code, such as "[json.exception.parse_error.101] ".
      const std::string message = error.what();
      const std::size_t endOfCode = message.find(']') + 2;
      throw std::runtime_error(source_ + ": " + message.substr(endOfCode));
    }
  }

  // Adds the section's cards to `cards`.
  template <class Entry>
  void readSection(const Json& entries, const Format& format, std::vector<Entry>& cards) {
    if (!entries.is_object()) return addFault("not an object");
    constexpr bool areUnits = std::is_same_v<Entry, UnitEntry>;
    const std::string optionalEnd = areUnits ? "(_hero)?" : "";  // as in "c_red_knight_hero"
    const std::regex cardId(format.idPrefix + "_(red|blue|green|yellow)_[a-z]+" + optionalEnd);
    for (const auto& [id, entry] : entries.items()) {
      currentCard_ = id;
      const bool isPlaceholder = areUnits && id == "empty";  // a unit without values and name
      const bool hasValidId = isPlaceholder || std::regex_match(id, cardId);
      if (!hasValidId) addFault("not an id of this section");
      const bool hasRightSize = entry.is_array() && format.entrySizes.contains(entry.size());
      if (!hasRightSize) {
        addFault("wrong number of values");
        continue;
      }

      Entry& card = cards.emplace_back();
      card.id = id;
      readEntry(entry, card);
    }
    currentCard_.clear();
  }

  // Units are stored as [corners, limit, name, description], or with a skill as [corners, limit, name,
  // description, 0, 0, [skill name, skill text]].
  void readEntry(const Json& entry, UnitEntry& unit) {
    const bool hasSkill = entry.size() > 4;
    readCorners(entry[0], unit.corners);
    unit.limit = numberBetween(0, 5, entry[1], "limit");
    unit.name = text(entry[2], "name", /*mayBeEmpty=*/unit.id == "empty");
    unit.description = text(entry[3], "description", /*mayBeEmpty=*/!hasSkill);
    if (!hasSkill) return;

    const Json& skill = entry[6];
    const bool isPair = skill.is_array() && skill.size() == 2;
    if (!isPair) return addFault("not a name and a text", "skill");
    unit.skillName = text(skill[0], "skill name");
    unit.skillText = text(skill[1], "skill text");
  }

  void readCorners(const Json& values, std::array<int, 4>& corners) {
    const bool areFour = values.is_array() && values.size() == 4;
    if (!areFour) return addFault("not four values", "corners");
    for (std::size_t i = 0; i < 4; ++i) {
      const std::string field = "corner " + std::to_string(i + 1);
      corners[i] = numberBetween(0, 10, values[i], field);
    }
  }

  // Spells and weapons are stored as [power, limit, name, description].
  void readEntry(const Json& entry, SupportEntry& card) {
    card.power = numberBetween(1, 6, entry[0], "power");
    card.limit = numberBetween(0, 5, entry[1], "limit");
    card.name = text(entry[2], "name");
    card.description = text(entry[3], "description");
  }

  // Special cards are stored as [limit, name, description, target kind, allowed side].
  void readEntry(const Json& entry, SpecialEntry& card) {
    card.limit = numberBetween(0, 5, entry[0], "limit");
    card.name = text(entry[1], "name");
    card.description = text(entry[2], "description");
    card.targetKind = numberBetween(SpecialEntry::unit, SpecialEntry::spell, entry[3], "target kind");
    card.allowedSide =
        numberBetween(SpecialEntry::eitherSide, SpecialEntry::opponentSide, entry[4], "allowed side");
  }

  // `field` names the value in the message about a fault.
  int numberBetween(int least, int most, const Json& value, const std::string& field) {
    const bool isValid = value.is_number_integer() && value >= least && value <= most;
    if (isValid) return value.get<int>();
    addFault("not a whole number from " + std::to_string(least) + " to " + std::to_string(most), field);
    return 0;
  }

  // Reads a text in both languages. With `mayBeEmpty`, it may be missing in both languages, but not in just
  // one.
  TextPair text(const Json& value, const std::string& field, bool mayBeEmpty = false) {
    TextPair pair;
    if (!value.is_array() || value.size() > 2) {
      addFault("not a Russian and an English text", field);
      return pair;
    }
    const bool isLeftOut = value == Json::array({"", ""});
    if (isLeftOut && mayBeEmpty) return pair;

    for (std::size_t i = 0; i < 2; ++i) {
      const std::string language = i == 0 ? "Russian" : "English";
      const std::string fieldAndLanguage = field + ", " + language;
      const bool isMissing = i >= value.size() || value[i] == "";
      if (isMissing) {
        addFault("missing", fieldAndLanguage);
      } else if (value[i].is_string()) {
        pair[i] = value[i];
      } else {
        addFault("not a text", fieldAndLanguage);
      }
    }
    return pair;
  }

  // Adds a fault of the card that is being read, or of its section.
  void addFault(const std::string& what, const std::string& field = "") {
    addFaultAt({currentSection_, currentCard_, field}, what);
  }

  // Adds a line such as "cards.json: units, c_blue_sprite, limit: not a whole number from 0 to 5".
  void addFaultAt(std::initializer_list<std::string> partsOfPlace, const std::string& what) {
    std::string place;  // such as "units, c_blue_sprite, limit"
    for (const std::string& part : partsOfPlace) {
      if (part.empty()) continue;
      if (!place.empty()) place += ", ";
      place += part;
    }

    if (!faults_.empty()) faults_ += '\n';
    faults_ += source_;
    if (!place.empty()) faults_ += ": " + place;
    faults_ += ": " + what;
  }

  std::string source_;
  std::string currentSection_;
  std::string currentCard_;  // empty between the cards
  std::string faults_;       // a line for each
};

}  // namespace

std::shared_ptr<const CardDatabase> loadCardDatabase(const std::filesystem::path& file) {
  std::ifstream stream(file, std::ios::binary);
  std::ostringstream text;
  text << stream.rdbuf();  // fails if the file is missing or empty
  if (!text) throw std::runtime_error(file.string() + ": cannot be read");
  return parseCardDatabase(text.str(), /*source=*/file.filename().string());
}

std::shared_ptr<const CardDatabase> parseCardDatabase(std::string_view text, const std::string& source) {
  CardReader reader(source);
  return std::make_shared<const CardDatabase>(reader.read(text));
}

}  // namespace bridge
