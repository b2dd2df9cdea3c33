/*
 * Checks how the card file is parsed, using a small JSON text in memory. One test reads this text
 * unchanged and compares the entries. The error tests pass faulty texts to errorOfReading(), which
 * turns the exception into its message, and someCardsWith() makes faulty copies that differ from
 * the valid text in one place.
 */
#include "bridge/card_database.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// A unit lists its corners, limit, name and description; the rest, with the skill at the end, may
// be left out, as for the knight. The "_comment" is accepted although it is no section, and the
// section for weapons is absent.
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

// Returns `someCards` with one part replaced.
std::string someCardsWith(const std::string& oldPart, const std::string& newPart) {
  // The old part must occur in the text: otherwise find() returns npos and replace() throws
  // std::out_of_range. If it occurs more than once, just the first place changes.
  std::string text = someCards;
  return text.replace(text.find(oldPart), oldPart.size(), newPart);
}

// Returns "none" if the text is read without an error, so that a failed comparison shows this.
// Exceptions of other types than std::runtime_error aren't caught and fail the test.
std::string errorOfReading(const std::string& text) {
  try {
    bridge::parseCardDatabase(text, "cards.json");
  } catch (const std::runtime_error& error) {
    return error.what();
  }
  return "none";
}

// The card file has three units (a monk, a knight and an empty card), a spell, no weapon and a special card.
// Names and texts are in Russian and English.
TEST(CardDatabase, CardsAreReadWithAllFieldsInTheOrderOfTheFile) {
  const auto cards = bridge::parseCardDatabase(someCards, "cards.json");

  // The test must stop here if the size is wrong, since the next lines access the units by index.
  ASSERT_EQ(cards->units.size(), 3);
  const bridge::UnitEntry& monk = cards->units[0];
  const bridge::UnitEntry& knight = cards->units[1];
  const bridge::UnitEntry& emptyCard = cards->units[2];
  EXPECT_EQ(monk.id, "c_red_monk");
  EXPECT_THAT(monk.corners, ElementsAre(5, 0, 1, 10));
  EXPECT_EQ(monk.limit, 3) << "copies allowed in a deck";
  EXPECT_THAT(monk.name, ElementsAre("монах", "monk"));
  EXPECT_THAT(monk.description, ElementsAre("Молчит.", "Says nothing."));
  EXPECT_THAT(monk.skillName, ElementsAre("ОБМЕН", "TRADE"));
  EXPECT_THAT(monk.skillText, ElementsAre("Меняется.", "Trades."));

  EXPECT_EQ(knight.limit, 2);
  EXPECT_THAT(knight.skillText, ElementsAre("", "")) << "the knight has no skill";
  // The empty card has no name or description, and yet the file is accepted.
  EXPECT_EQ(emptyCard.id, "empty");

  ASSERT_EQ(cards->spells.size(), 1);
  const auto& comet = cards->spells[0];
  // A spell starts with its power, followed by its limit, so 5 and 1 must not be swapped.
  EXPECT_EQ(comet.power, 5);
  EXPECT_EQ(comet.limit, 1);
  EXPECT_TRUE(cards->weapons.empty());

  ASSERT_EQ(cards->specials.size(), 1);
  const auto& steam = cards->specials[0];
  EXPECT_THAT(steam.description, ElementsAre("Сушит.", "Dries."));
  // These are the last two values of the special card in the text.
  constexpr int spell = 1, eitherSide = -1;
  EXPECT_EQ(steam.targetKind, spell) << "what the card is played on";
  EXPECT_EQ(steam.allowedSide, eitherSide) << "whose cards it is played on";
}

// Each case replaces a part of a correct card file by a faulty one.
TEST(CardDatabase, ErrorsInTheCardFileNameCardAndField) {
  // Corners are counted from 1 in the messages, so "zero" at index 1 is corner 2. The limits are
  // inclusive: the unchanged text has corners of 0 and 10, while 11 is refused.
  const struct {
    const char* correctPart;
    const char* faultyPart;
    const char* error;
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
      {R"("Dries."], 1, -1])", R"("Dries."], 1])", "special, sp_yellow_evaporate: wrong number of values"},
      {R"("empty")", R"("c_red_monk")", "units, c_red_monk: there twice"},
      {"d_blue_comet", "w_blue_comet", "spells, w_blue_comet: not an id of this section"},
      {R"("spells")", R"("spels")", "spels: unknown section"},
      {R"("spells")", R"("units")", "units: there twice"},
  };
  for (const auto& [correctPart, faultyPart, error] : cases) {
    const std::string faultyFile = someCardsWith(correctPart, faultyPart);
    // The first operand must be a std::string, since two C strings can't be joined with a plus.
    const std::string expectedBeginning = std::string("cards.json: ") + error;
    // Just the beginning is compared, so a message may go on with details or further errors.
    EXPECT_THAT(errorOfReading(faultyFile), testing::StartsWith(expectedBeginning));
  }
}

TEST(CardDatabase, AllErrorsInTheCardFileAreReportedAtOnce) {
  // The power of 0 is below the minimum of 1, and the English name is empty. The absent sections
  // for units, spells and special cards are no errors.
  const std::string axeWithoutPowerAndEnglishName =
      R"({"weapons": {"w_red_axe": [0, 1, ["топор", ""], ["Рубит.", "Cuts."]]}})";

  // The whole message is compared: one line for each error, in the order of the fields, without a
  // line break at the end.
  EXPECT_EQ(errorOfReading(axeWithoutPowerAndEnglishName),
            "cards.json: weapons, w_red_axe, power: not a whole number from 1 to 6\n"
            "cards.json: weapons, w_red_axe, name, English: missing");
}

TEST(CardDatabase, SyntaxErrorInTheCardFileIsReportedWithItsPlace) {
  // In the second line, the brace stands where a value should be: after two spaces, seven
  // characters of "units" with its quotes, a colon and a space, it is in column 12.
  const std::string withoutUnits = "{\n  \"units\": }";
  EXPECT_THAT(errorOfReading(withoutUnits),
              testing::StartsWith("cards.json: parse error at line 2, column 12"));
  // This is correct JSON, but the outermost value has to be an object with sections.
  EXPECT_EQ(errorOfReading("[]"), "cards.json: not an object");
  EXPECT_THROW(bridge::loadCardDatabase("no/such/cards.json"), std::runtime_error) << "there is no such file";
}

}  // namespace
