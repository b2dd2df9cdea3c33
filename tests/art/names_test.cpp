// The names that the battle asks for and the art that there is.

#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <pugixml.hpp>
#include <regex>
#include <set>

#include "bridge/card_database.h"
#include "font.h"
#include "manifest.h"
#include "recipes.h"
#include "source_texts.h"

namespace {

const std::filesystem::path project = PROJECT_FOLDER;

struct Names {
  std::set<std::string> all;
  std::map<std::string, int> families;  // first words ("card_") and how many names begin with them

  Names() {
    for (const Picture& picture : readManifest(project / "art/manifest")) all.insert(picture.name);
    for (const SoundRecipe& recipe : readRecipes(project / "art/sounds/recipes")) all.insert(recipe.name);
    for (const std::string& name : all) ++families[family(name)];
  }

  static std::string family(const std::string& name) { return name.substr(0, name.find('_') + 1); }

  bool anyBeginsWith(const std::string& beginning) const {
    const auto next = all.lower_bound(beginning);
    return next != all.end() && next->starts_with(beginning);
  }
  bool anyEndsWith(const std::string& end) const {
    return std::ranges::any_of(all, [&](const std::string& name) { return name.ends_with(end); });
  }
};

/// Words that the battle puts behind a name's beginning. Where most of a table fit, all must be there.
const std::vector<std::vector<std::string>> TABLES = {
    {"fire", "water", "earth", "air"},
    {"fire", "ice", "earth", "air"},
    {"0", "1", "2", "3", "4", "5", "6", "7", "8", "9"},
    {"antimagic", "berserk", "cloack", "horizon", "mirror", "suicide", "toxin", "voodoo", "banish", "frozen"},
};

/// What is wrong with a text that names a picture or sound, or begins or ends such a name; else nothing.
std::string faultOf(const SourceText& text, const Names& names) {
  static const std::regex word("\\w+");
  static const std::set<std::string> LOOKUPS = {"texture", "textures", "textureNames", "GetAssetClass",
                                                "PlaySound"};
  if (!std::regex_match(text.text, word)) return {};
  const bool isLookedUp =
      std::ranges::any_of(text.in, [](const std::string& call) { return LOOKUPS.contains(call); });
  const auto family = names.families.find(Names::family(text.text));
  const bool looksLikeOne =
      text.text.find('_', 1) != std::string::npos && family != names.families.end() && family->second > 1;
  if (!isLookedUp && !looksLikeOne) return {};

  if (names.all.contains(text.text)) return {};
  if (text.joined) return names.anyEndsWith(text.text) ? "" : "no name ends so";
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
  return text.continues ? missing : "";
}

}  // namespace

TEST(Names, thatTheBattleAsksForHavePicturesOrSounds) {
  const Names names;
  for (const SourceText& text : readSourceTexts(project / "src/battle"))
    EXPECT_EQ(faultOf(text, names), "") << text.place << ": \"" << text.text << '"';
}

TEST(Names, thatDoNotExistAreNoticed) {
  const Names names;
  const auto fault = [&](SourceText text) { return faultOf(text, names); };
  EXPECT_NE(fault({"card_corner_powrup", "", {}}), "");            // in a table
  EXPECT_NE(fault({"flash", "", {"make", "texture"}}), "");        // in a look-up
  EXPECT_NE(fault({"card_markers_", "", {"texture"}, true}), "");  // a beginning
  EXPECT_NE(fault({"_skil", "", {"texture"}, false, true}), "");   // an end
  Names gapped;
  gapped.all.erase("element_water");
  EXPECT_EQ(faultOf({"element_", "", {"texture"}, true}, gapped), "missing: element_water");
  EXPECT_EQ(fault({"card_marker_", "", {"texture"}, true}), "");
  EXPECT_EQ(fault({"setup_fire", "", {"textures"}}), "");  // a clip
  EXPECT_EQ(fault({"fire", "", {"switchElement"}}), "");   // an ordinary word
}

TEST(Names, ofCardsHavePortraitsAndSkillIcons) {
  const Names names;
  const auto database = bridge::loadCardDatabase(project / "assets/data/cards.json");
  std::vector<std::string> wanted{"c_red_mekka_hulk"};
  for (const bridge::UnitEntry& unit : database->units) {
    if (unit.id != "empty") wanted.push_back(unit.id);
    if (!unit.skillName[0].empty()) wanted.push_back(unit.id + "_skill");
  }
  for (const auto* supports : {&database->spells, &database->weapons})
    for (const bridge::SupportEntry& support : *supports) wanted.push_back(support.id);
  for (const bridge::SpecialEntry& special : database->specials) wanted.push_back(special.id);
  EXPECT_THAT(names.all, testing::IsSupersetOf(wanted));
}

TEST(Font, hasEveryCharacterOfTheBattlesTexts) {
  pugi::xml_document font;
  ASSERT_TRUE(font.load_file(APPLICATION_FOLDER "/assets/fonts/font_main.fnt"));
  std::set<char32_t> known;
  for (const pugi::xml_node character : font.child("font").child("chars"))
    known.insert(character.attribute("id").as_uint());
  for (const SourceText& text : readSourceTexts(project / "src/battle")) {
    if (text.text.find(';') == std::string::npos) continue;  // no text in both languages
    for (const char32_t code : fontCharacters(text.text))
      EXPECT_TRUE(known.contains(code)) << text.place << ": U+" << std::hex << static_cast<unsigned>(code);
  }
}
