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
#include "source_texts.h"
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

struct Names {
  std::set<std::string> all;

  Names() {
    for (const Picture& picture : readManifest(project / "art/manifest"))
      if (isOfTheBattle(picture.folder)) all.insert(picture.name);
    for (const SoundRecipe& recipe : readRecipes(project / "art/sounds/recipes"))
      if (isOfTheBattle(recipe.folder)) all.insert(recipe.name);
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
  bool anyIsLike(const std::string& text) const {
    return text.size() > 8 &&
           std::ranges::any_of(all, [&](const std::string& name) { return difference(name, text) <= 2; });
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

// Checks a string of the source code that is looked up as a picture or sound, or that resembles such a name.
// Returns the fault, or "" if there is none.
std::string faultOf(const SourceText& text, const Names& names) {
  static const std::regex word("\\w+");
  static const std::regex lookup("GetAssetClass|\\w*([Tt]exture|[Pp]icture|Image|Clip|Plaque|Sound)s?");
  if (!std::regex_match(text.text, word)) return {};
  const bool isLookedUp =
      std::ranges::any_of(text.calls, [](const std::string& call) { return std::regex_match(call, lookup); });
  // Only names with an underscore are compared, because ordinary words resemble short names.
  const bool isWord = text.text.find('_') == std::string::npos;
  if (!isLookedUp && (isWord || !names.anyIsLike(text.text))) return {};

  if (names.all.contains(text.text)) return {};
  if (text.isSuffix) return names.anyEndsWith(text.text) ? "" : "no name ends with it";
  if (!names.anyBeginsWith(text.text)) return "there is no such name";
  std::string missing;
  for (const std::vector<std::string>& table : TABLES) {
    std::string absent;
    size_t present = 0;
    for (const std::string& word : table)
      if (names.anyBeginsWith(text.text + word))
        ++present;
      else
        absent += " " + text.text + word;
    if (present == table.size()) return {};
    if (missing.empty() && present * 2 > table.size()) missing = "missing:" + absent;
  }
  return text.isPrefix ? missing : "";
}

}  // namespace

TEST(Names, everyNameInTheBattlesCodeHasAPictureOrSound) {
  const Names names;
  for (const SourceText& text : readSourceTexts(project / "src/battle"))
    EXPECT_EQ(faultOf(text, names), "") << text.place << ": \"" << text.text << '"';
}

// An atlas shows its first picture for an unknown name, so a wrong one would go unnoticed.
TEST(Names, everyPictureThatTheWorldMapsCodeNamesExists) {
  const Names names;
  int numNames = 0;
  for (const char* folder : {"src/lobby/worldmap", "src/core"})
    for (const SourceText& text : readSourceTexts(project / folder)) {
      if (!text.text.ends_with(".png") || text.text == ".png") continue;
      EXPECT_TRUE(names.all.contains(text.text.substr(0, text.text.size() - 4)))
          << text.place << ": " << text.text;
      ++numNames;
    }
  EXPECT_GT(numNames, 87) << "most names in the code weren't found, so they weren't checked";
  for (const std::string team : {"blue", "red"})
    // The code joins the names of these arrows.
    for (const char* direction : {"top", "lefttop", "leftbottom", "bottom", "rightbottom", "righttop"})
      EXPECT_TRUE(names.all.contains(team + "_vector_" + direction));
}

// Each text is a string in the code, with the calls that it is passed to. The code may append something to
// it.
TEST(Names, wrongNamesInCodeAreDetected) {
  const Names names;
  const auto fault = [&](const SourceText& text) { return faultOf(text, names); };
  EXPECT_NE(fault({.text = "card_corner_powrup"}), "") << "similar to the name card_corner_powerup";
  EXPECT_NE(fault({.text = "flash", .calls = {"make", "texture"}}), "") << "there is no such texture";
  EXPECT_NE(fault({.text = "card_markers_", .calls = {"texture"}, .isPrefix = true}), "")
      << "no name begins with it";
  EXPECT_NE(fault({.text = "_skil", .calls = {"texture"}, .isSuffix = true}), "") << "no name ends with it";

  Names withoutWater;
  withoutWater.all.erase("element_water");
  EXPECT_EQ(faultOf({.text = "element_", .calls = {"texture"}, .isPrefix = true}, withoutWater),
            "missing: element_water")
      << "the names for the other elements exist";
}

// A string in the code is a fault if it is passed to a call that looks up pictures or sounds, but names none.
// With `isPrefix`, the code appends the rest of the name.
TEST(Names, validNamesAndOtherWordsInCodeAreNoFaults) {
  const Names names;
  const auto fault = [&](const SourceText& text) { return faultOf(text, names); };
  EXPECT_EQ(fault({.text = "card_marker_", .calls = {"texture"}, .isPrefix = true}), "");
  EXPECT_EQ(fault({.text = "setup_fire", .calls = {"textures"}}), "") << "the prefix of a clip";
  EXPECT_EQ(fault({.text = "fire", .calls = {"switchElement"}}), "") << "an ordinary word";
}

TEST(Names, cardsHavePortraitsAndSkillsHaveIcons) {
  const Names names;
  const auto database = bridge::loadCardDatabase(project / "assets/data/cards.json");
  std::vector<std::string> neededPictures{"c_red_mekka_hulk"};  // a beaten mecha's wreck, which isn't a card
  for (const bridge::UnitEntry& unit : database->units) {
    if (unit.id != "empty") neededPictures.push_back(unit.id);
    if (!unit.skillName[0].empty()) neededPictures.push_back(unit.id + "_skill");
  }
  for (const auto* supports : {&database->spells, &database->weapons})
    for (const bridge::SupportEntry& support : *supports) neededPictures.push_back(support.id);
  for (const bridge::SpecialEntry& special : database->specials) neededPictures.push_back(special.id);
  EXPECT_THAT(names.all, testing::IsSupersetOf(neededPictures));
}

TEST(Font, theFontHasEveryCharacterOfTheBattlesTexts) {
  pugi::xml_document font;
  ASSERT_TRUE(font.load_file((applicationFolder() / "assets/fonts/font_main.fnt").c_str()));
  std::set<char32_t> charactersOfFont;
  for (const pugi::xml_node character : font.child("font").child("chars"))
    charactersOfFont.insert(character.attribute("id").as_uint());
  for (const SourceText& text : readSourceTexts(project / "src/battle")) {
    // Texts for players contain both languages, separated by ";". Only they need the font.
    if (text.text.find(';') == std::string::npos) continue;
    for (const char32_t code : fontCharacters(text.text))
      EXPECT_TRUE(charactersOfFont.contains(code))
          << text.place << ": U+" << std::hex << static_cast<unsigned>(code);
  }
}
