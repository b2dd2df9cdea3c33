#include "bridge/card_database.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

const std::string someCards = R"({
  "_comment": "One card of each kind.",
  "units": {
    "c_red_monk": [[5, 0, 1, 10], 3, ["монах", "monk"], ["Молчит.", "Says nothing."],
      0, 0, [["ОБМЕН", "TRADE"], ["Меняется.", "Trades."]]],
    "c_red_knight_hero": [[0, 0, 0, 0], 2, ["рыцарь", "knight"], ["", ""]],
    "empty": [[0, 0, 0, 0], 0, ["", ""], ["", ""]]
  },
  "spells": {"d_blue_comet": [5, 1, ["комета", "comet"], ["Падает.", "Falls."]]},
  "special": {"sp_yellow_evaporate": [1, ["пар", "steam"], ["Сушит.", "Dries."], 1, -1]}
})";

// Returns the text of `someCards` with one part replaced.
std::string with(const std::string& place, const std::string& change) {
  std::string text = someCards;
  return text.replace(text.find(place), place.size(), change);
}

std::string faultsOf(const std::string& text) {
  try {
    bridge::parseCardDatabase(text, "cards.json");
  } catch (const std::runtime_error& error) {
    return error.what();
  }
  return "none";
}

TEST(CardDatabase, CardsAreListedInTheOrderOfTheCardFile) {
  const auto cards = bridge::parseCardDatabase(someCards, "cards.json");
  ASSERT_EQ(cards->units.size(), 3);
  const auto& monk = cards->units[0];
  EXPECT_EQ(monk.id, "c_red_monk");
  EXPECT_THAT(monk.corners, ElementsAre(5, 0, 1, 10));
  EXPECT_EQ(monk.limit, 3);
  EXPECT_THAT(monk.name, ElementsAre("монах", "monk"));
  EXPECT_THAT(monk.description, ElementsAre("Молчит.", "Says nothing."));
  EXPECT_THAT(monk.skillName, ElementsAre("ОБМЕН", "TRADE"));
  EXPECT_THAT(monk.skillText, ElementsAre("Меняется.", "Trades."));
  EXPECT_EQ(cards->units[1].limit, 2);
  EXPECT_THAT(cards->units[1].skillText, ElementsAre("", ""));
  EXPECT_EQ(cards->units[2].id, "empty");

  ASSERT_EQ(cards->spells.size(), 1);
  EXPECT_EQ(cards->spells[0].power, 5);
  EXPECT_EQ(cards->spells[0].limit, 1);
  EXPECT_TRUE(cards->weapons.empty());

  ASSERT_EQ(cards->specials.size(), 1);
  EXPECT_THAT(cards->specials[0].description, ElementsAre("Сушит.", "Dries."));
  EXPECT_EQ(cards->specials[0].targetKind, 1);
  EXPECT_EQ(cards->specials[0].allowedSide, -1);
}

TEST(CardDatabase, ErrorsInTheCardFileNameCardAndField) {
  const struct {
    const char* place;
    const char* change;
    const char* fault;
  } cases[] = {
      {R"("Trades.")", R"("")", "units, c_red_monk, skill text, English: missing"},
      {R"(, "Trades.")", "", "units, c_red_monk, skill text, English: missing"},
      {R"(["рыцарь", "knight"])", R"(["", ""])", "units, c_red_knight_hero, name, Russian: missing"},
      {R"("монах")", "7", "units, c_red_monk, name, Russian: not a text"},
      {R"(["Молчит.", "Says nothing."])", R"("Молчит.")",
       "units, c_red_monk, description: not a Russian and an English text"},
      {"[5, 0, 1, 10]", R"([5, "zero", 1, 10])",
       "units, c_red_monk, corner 2: not a whole number from 0 to 10"},
      {"[5, 0, 1, 10]", "[5, 0, 1, 11]", "units, c_red_monk, corner 4: not a whole number from 0 to 10"},
      {"[5, 0, 1, 10]", "[5, 0, 1]", "units, c_red_monk, corners: not four values"},
      {", 1, -1]", ", 1]", "special, sp_yellow_evaporate: wrong number of values"},
      {R"("empty")", R"("c_red_monk")", "units, c_red_monk: there twice"},
      {"d_blue_comet", "w_blue_comet", "spells, w_blue_comet: not an id of this section"},
      {R"("spells")", R"("spels")", "spels: unknown section"},
      {R"("spells")", R"("units")", "units: there twice"},
  };
  for (const auto& [place, change, fault] : cases) {
    EXPECT_THAT(faultsOf(with(place, change)), testing::StartsWith(std::string("cards.json: ") + fault));
  }
}

TEST(CardDatabase, AllErrorsInTheCardFileAreReportedAtOnce) {
  EXPECT_EQ(faultsOf(R"({"weapons": {"w_red_axe": [0, 1, ["топор", ""], ["Рубит.", "Cuts."]]}})"),
            "cards.json: weapons, w_red_axe, power: not a whole number from 1 to 6\n"
            "cards.json: weapons, w_red_axe, name, English: missing");
}

TEST(CardDatabase, SyntaxErrorInTheCardFileIsReportedWithItsPlace) {
  EXPECT_THAT(faultsOf("{\n  \"units\": }"),
              testing::StartsWith("cards.json: parse error at line 2, column 12"));
  EXPECT_EQ(faultsOf("[]"), "cards.json: not an object");
  EXPECT_THROW(bridge::loadCardDatabase("no/such/cards.json"), std::runtime_error);
}

}  // namespace
