// Every picture and sound that the code names exists.

#include <gmock/gmock.h>

#include <algorithm>
#include <numeric>
#include <pugixml.hpp>
#include <regex>
#include <set>
#include <utility>

#include "bridge/card_database.h"
#include "font.h"
#include "manifest.h"
#include "recipes.h"
#include "string_literals.h"
#include "tests/folders.h"

namespace {

const std::filesystem::path project = projectFolder();

// The edit distance: how many letters must be changed, added or removed to turn one text into the other.
size_t difference(const std::string& a, const std::string& b) {
  std::vector<size_t> row(b.size() + 1);
  std::iota(row.begin(), row.end(), 0);
  for (size_t i = 0; i < a.size(); ++i) {
    size_t corner = std::exchange(row[0], i + 1);
    for (size_t k = 0; k < b.size(); ++k)
      corner = std::exchange(row[k + 1], std::min({row[k] + 1, row[k + 1] + 1, corner + (a[i] != b[k])}));
  }
  return row.back();
}

// The names of all pictures and sounds of the battle
struct Names {
  std::set<std::string> all;

  Names() {
    for (const Picture& picture : readManifest(project / "art/manifest")) {
      if (isOfTheBattle(picture.folder)) all.insert(picture.name);
    }
    for (const SoundRecipe& recipe : readRecipes(project / "art/sounds/recipes")) {
      if (isOfTheBattle(recipe.folder)) all.insert(recipe.name);
    }
  }

  static bool isOfTheBattle(const std::string& folder) {
    return !folder.starts_with("gui") && !folder.starts_with("..");
  }
  bool anyBeginsWith(const std::string& beginning) const {
    const auto next = all.lower_bound(beginning);
    return next != all.end() && next->starts_with(beginning);
  }
  bool anyEndsWith(const std::string& end) const {
    return std::ranges::any_of(all, [&](const std::string& name) { return name.ends_with(end); });
  }
  // Whether a name differs from the text in at most two letters. Short texts resemble too many names.
  bool anyIsLike(const std::string& text) const {
    if (text.size() <= 8) return false;
    return std::ranges::any_of(all, [&](const std::string& name) { return difference(name, text) <= 2; });
  }
};

// Words that the battle's code appends to a prefix, in tables. If most words of a table form existing names
// with a prefix, all of them must.
const std::vector<std::vector<std::string>> TABLES = {
    {"fire", "water", "earth", "air"},
    {"fire", "ice", "earth", "air"},
    {"0", "1", "2", "3", "4", "5", "6", "7", "8", "9"},
    {"antimagic", "berserk", "cloack", "horizon", "mirror", "suicide", "toxin", "voodoo", "banish", "frozen"},
};

// Whether a string of the source code is passed to a call that looks up pictures or sounds.
bool isLookedUp(const StringLiteral& literal) {
  static const std::regex lookup("GetAssetClass|\\w*([Tt]exture|[Pp]icture|Image|Clip|Plaque|Sound)s?");
  return std::ranges::any_of(literal.calls,
                             [](const std::string& call) { return std::regex_match(call, lookup); });
}

// Whether a string of the source code should be a name: it is looked up, or resembles a name.
bool isMeantAsName(const StringLiteral& literal, const Names& names) {
  static const std::regex word("\\w+");
  if (!std::regex_match(literal.text, word)) return false;
  if (isLookedUp(literal)) return true;
  // Only names with an underscore are compared, because ordinary words resemble short names.
  const bool hasUnderscore = literal.text.find('_') != std::string::npos;
  return hasUnderscore && names.anyIsLike(literal.text);
}

// Returns the names that are missing if the code appends the words of a table to this prefix, such as
// "missing: element_water". Returns "" if no table fits the prefix, or if all names of a table exist.
std::string missingNames(const std::string& prefix, const Names& names) {
  std::string missing;
  for (const std::vector<std::string>& table : TABLES) {
    std::string absent;
    size_t numPresent = 0;
    for (const std::string& word : table) {
      if (names.anyBeginsWith(prefix + word)) {
        ++numPresent;
      } else {
        absent += " " + prefix + word;
      }
    }
    if (numPresent == table.size()) return "";
    const bool fits = numPresent * 2 > table.size();
    if (fits && missing.empty()) missing = "missing:" + absent;
  }
  return missing;
}

// Checks a string of the source code that is looked up as a picture or sound, or that resembles such a name.
// Returns the fault, or "" if there is none.
std::string faultOf(const StringLiteral& literal, const Names& names) {
  const auto& [text, place, calls, isPrefix, isSuffix] = literal;
  if (!isMeantAsName(literal, names)) return "";
  if (names.all.contains(text)) return "";
  if (isSuffix) return names.anyEndsWith(text) ? "" : "no name ends with it";
  if (!names.anyBeginsWith(text)) return "there is no such name";
  return isPrefix ? missingNames(text, names) : "";
}

// Returns the fault of the only string literal in a piece of code; "" if it has none.
std::string faultIn(const std::string& code, const Names& names = {}) {
  return faultOf(literalsInCode(code).at(0), names);
}

}  // namespace

// Checks each string literal that the code passes to a function such as `texture`, and those that resemble
// the name of a picture or sound.
TEST(Names, everyNameInTheBattlesCodeHasAPictureOrSound) {
  const Names names;

  for (const StringLiteral& literal : literalsInFolder(project / "src/battle")) {
    EXPECT_EQ(faultOf(literal, names), "") << literal.place << ": \"" << literal.text << '"';
  }
}

// The code names pictures such as "cloud_shadow.png". An atlas shows its first picture for an unknown name,
// so a wrong one would go unnoticed.
TEST(Names, everyPictureThatTheWorldMapsCodeNamesExists) {
  const Names names;
  const std::string extension = ".png";
  int numNames = 0;

  for (const char* folder : {"src/lobby/worldmap", "src/core"}) {
    for (const StringLiteral& literal : literalsInFolder(project / folder)) {
      const bool isPicture = literal.text.ends_with(extension) && literal.text != extension;
      if (!isPicture) continue;
      const std::string name = literal.text.substr(0, literal.text.size() - extension.size());
      EXPECT_TRUE(names.all.contains(name)) << literal.place << ": " << literal.text;
      ++numNames;
    }
  }
  EXPECT_GT(numNames, 90) << "the code names about 110 pictures, so some weren't found and checked";
}

// The code joins the names of these arrows, such as "blue_vector_top".
TEST(Names, arrowsOfTheWorldMapExistForEachTeamAndDirection) {
  const Names names;

  for (const std::string team : {"blue", "red"}) {
    for (const char* direction : {"top", "lefttop", "leftbottom", "bottom", "rightbottom", "righttop"}) {
      const std::string arrow = team + "_vector_" + direction;
      EXPECT_TRUE(names.all.contains(arrow)) << arrow;
    }
  }
}

// A string is meant as a name if it is passed to a call such as `texture`, or if it resembles a name.
TEST(Names, wrongNamesInCodeAreDetected) {
  EXPECT_EQ(faultIn(R"(show("card_corner_powrup"))"), "there is no such name")
      << "it resembles the name card_corner_powerup";
  EXPECT_EQ(faultIn(R"(make(texture("flash")))"), "there is no such name") << "it is passed to `texture`";
  EXPECT_EQ(faultIn(R"(texture("card_markers_" + skill))"), "there is no such name")
      << "no name begins with card_markers_";
  EXPECT_EQ(faultIn(R"(texture(id + "_skil"))"), "no name ends with it");
}

// The code appends an element: fire, water, earth or air. So there has to be a picture for each of them.
TEST(Names, missingPictureOfAnElementIsDetected) {
  Names names;
  names.all.erase("element_water");

  EXPECT_EQ(faultIn(R"(texture("element_" + element))", names), "missing: element_water");
}

TEST(Names, validNamesAndOtherWordsInCodeAreNoFaults) {
  EXPECT_EQ(faultIn(R"(texture("card_marker_" + skill))"), "") << "several names begin with card_marker_";
  EXPECT_EQ(faultIn(R"(textures("setup_fire"))"), "") << "the clip setup_fire0000, setup_fire0001 and so on";
  EXPECT_EQ(faultIn(R"(switchElement("fire"))"), "") << "this isn't a call that needs a picture";
}

TEST(Names, cardsHavePortraitsAndSkillsHaveIcons) {
  const Names names;
  const auto database = bridge::loadCardDatabase(project / "assets/data/cards.json");

  std::vector<std::string> neededPictures{"c_red_mekka_hulk"};  // a beaten mecha's wreck, which isn't a card
  for (const bridge::UnitEntry& unit : database->units) {
    const bool hasSkill = !unit.skillName[0].empty();
    if (unit.id != "empty") neededPictures.push_back(unit.id);
    if (hasSkill) neededPictures.push_back(unit.id + "_skill");
  }
  for (const bridge::SupportEntry& spell : database->spells) neededPictures.push_back(spell.id);
  for (const bridge::SupportEntry& weapon : database->weapons) neededPictures.push_back(weapon.id);
  for (const bridge::SpecialEntry& special : database->specials) neededPictures.push_back(special.id);

  EXPECT_THAT(names.all, testing::IsSupersetOf(neededPictures));
}

TEST(Font, theFontHasEveryCharacterOfTheBattlesTexts) {
  pugi::xml_document font;
  ASSERT_TRUE(font.load_file((applicationFolder() / "assets/fonts/font_main.fnt").c_str()));
  std::set<char32_t> charactersOfFont;
  for (const pugi::xml_node character : font.child("font").child("chars")) {
    charactersOfFont.insert(character.attribute("id").as_uint());
  }

  for (const StringLiteral& literal : literalsInFolder(project / "src/battle")) {
    // Texts for players contain both languages, separated by ";". Only they need the font.
    const bool isForPlayers = literal.text.find(';') != std::string::npos;
    if (!isForPlayers) continue;
    for (const char32_t code : fontCharacters(literal.text)) {
      EXPECT_TRUE(charactersOfFont.contains(code))
          << literal.place << ": U+" << std::hex << static_cast<unsigned>(code);
    }
  }
}
