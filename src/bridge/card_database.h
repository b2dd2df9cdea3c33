// Every card of the game: its numbers, and its texts in both languages.
#pragma once

#include <array>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace bridge {

// A text in both languages: Russian, English.
using TextPair = std::array<std::string, 2>;

struct CardEntry {
  std::string id;
  int limit = 0;  // copies in one deck; a dungeon hero's class
  TextPair name;
  TextPair description;
};

struct UnitEntry : CardEntry {
  std::array<int, 4> corners{};  // top, right, bottom, left
  TextPair skillName;            // both empty without a skill
  TextPair skillText;
};

// A spell or a weapon.
struct SupportEntry : CardEntry {
  int power = 0;
};

struct SpecialEntry : CardEntry {
  int targetKind = 0;   // played on: 0 a unit, 1 a spell
  int allowedSide = 0;  // the target's: -1 either, 0 the side that plays it, 1 the other
};

// In the order of the file. Both programs share one constant database and make their own records by id of it.
struct CardDatabase {
  std::vector<UnitEntry> units;
  std::vector<SupportEntry> spells;
  std::vector<SupportEntry> weapons;
  std::vector<SpecialEntry> specials;
};

// Reads assets/data/cards.json. Throws one std::runtime_error that names every fault of the file.
std::shared_ptr<const CardDatabase> loadCardDatabase(const std::filesystem::path& file);

// The same for a text; `source` is the name that the faults begin with.
std::shared_ptr<const CardDatabase> parseCardDatabase(std::string_view text, const std::string& source);

}  // namespace bridge
