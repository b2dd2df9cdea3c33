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
  int limit = 0;  // copies allowed in a deck; for a dungeon hero, the class
  TextPair name;
  TextPair description;
};

struct UnitEntry : CardEntry {
  std::array<int, 4> corners{};  // top, right, bottom, left
  TextPair skillName;            // both are empty if the unit has no skill
  TextPair skillText;
};

// A spell or a weapon.
struct SupportEntry : CardEntry {
  int power = 0;
};

struct SpecialEntry : CardEntry {
  enum TargetKind { unit, spell };
  enum AllowedSide { eitherSide = -1, ownSide, opponentSide };
  int targetKind = unit;      // what it is played on
  int allowedSide = ownSide;  // whose card it is played on
};

// All cards, in the order of the file. Lobby and battle module share one constant database, and build their
// own look-up tables from it.
struct CardDatabase {
  std::vector<UnitEntry> units;
  std::vector<SupportEntry> spells;
  std::vector<SupportEntry> weapons;
  std::vector<SpecialEntry> specials;
};

// Reads assets/data/cards.json. Throws one std::runtime_error that lists all faults of the file.
std::shared_ptr<const CardDatabase> loadCardDatabase(const std::filesystem::path& file);

// As `loadCardDatabase`, but reads the file's content from a string. Each fault begins with `source`.
std::shared_ptr<const CardDatabase> parseCardDatabase(std::string_view text, const std::string& source);

}  // namespace bridge
