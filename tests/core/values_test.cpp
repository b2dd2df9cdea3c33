#include <gmock/gmock.h>

#include <algorithm>

#include "core/cell.h"
#include "core/color_matrix.h"
#include "core/colors.h"
#include "core/formats.h"
#include "core/hex.h"
#include "core/ids.h"
#include "core/language.h"
#include "core/numbers.h"
#include "core/predictive_randomness_selector.h"
#include "core/screen_lengths.h"
#include "core/vector3.h"
#include "runtime/log.h"

namespace core {
namespace {

using testing::ElementsAre;

TEST(Language, textIsTranslated) {
  const Language ru(Language::russian), en = Language::of("en");
  EXPECT_EQ(ru.tr("ДЕНЬ %1", "DAY %1", {3}), "ДЕНЬ 3");
  EXPECT_EQ(en.tr("ДЕНЬ %1", "DAY %1", {3}), "DAY 3");
  EXPECT_EQ(Language::of("ru-RU").index(), Language::russian);
}

TEST(Language, placeholdersInATextAreFilled) {
  const Language en(Language::english);
  // %1 is filled with 0.5, and %2 with "b".
  const struct {
    const char *pattern, *filled;
  } cases[] = {{"%2 of %1", "b of 0.5"},
               {"%1%", "0.5%"},
               {"%%1, %0, %a, %", "%0.5, %0, %a, %"},  // only %1 is a placeholder
               {"%12", "0.52"},                        // %1, and the digit 2
               {"%9", "$(%9)"},                        // there is no ninth value
               {"", ""}};
  for (const auto& [pattern, filled] : cases) {
    EXPECT_EQ(en.tr(/*ru=*/"", pattern, {0.5, "b"}), filled);
  }

  EXPECT_EQ(en.tr(/*ru=*/"", "DAY %1"), "DAY %1") << "placeholders stay if there are no values";
  EXPECT_EQ(en.tr(/*ru=*/"", "%1 %2 %3", {1e5, 4294967295., -2e9}), "100000 4294967295 -2000000000")
      << "whole numbers are written with all their digits";
}

// Negative numbers take the form for 2, unless they end with 0.
TEST(Language, nounAfterANumberHasTheRightPluralForm) {
  const Language ru(Language::russian);
  const Plural cards{"карта", "карты", "карт"};
  const struct {
    int quantity;
    const char* text;
  } cases[] = {{0, "0 карт"},         {1, "1 карта"},     {2, "2 карты"},    {4, "4 карты"},
               {5, "5 карт"},         {11, "11 карт"},    {14, "14 карт"},   {20, "20 карт"},
               {21, "21 карта"},      {25, "25 карт"},    {100, "100 карт"}, {101, "101 карта"},
               {112, "112 карт"},     {122, "122 карты"}, {-1, "-1 карты"},  {-10, "-10 карт"},
               {20000, "20 000 карт"}};
  for (const auto& [quantity, text] : cases) EXPECT_EQ(ru.trCount(quantity, cards, /*en=*/{}), text);

  const Language en(Language::english);
  const Plural items{"item", "items", "items"};
  EXPECT_EQ(en.trCount(1, /*ru=*/{}, items), "1 item");
  EXPECT_EQ(en.trCount(21, /*ru=*/{}, items), "21 items");
}

// `remap(value, a, b, c, d)` maps the range from a to b to the range from c to d.
TEST(Numbers, valueOfOneRangeIsMappedToAnother) {
  EXPECT_EQ(remap(5, 10, 0, 0, 100), 50);
  EXPECT_EQ(remap(20, 0, 10, 0, 100), 100) << "values outside the range are clamped to it";
  EXPECT_EQ(remap(20, 0, 10, 0, 100, /*clamp_source_value=*/false), 200);
  EXPECT_EQ(remap(0.3, 0, 1, 7, 7), 7);
  EXPECT_THROW(remap(1, 2, 2, 0, 1), runtime::AssertionError) << "the first range is empty";
}

TEST(Numbers, numbersAreRoundedToMultiplesAndPowersOfTwo) {
  EXPECT_EQ(discretize(-3.5, /*fraction=*/1), -3) << "rounded towards zero";
  EXPECT_EQ(discretize(7.25, /*fraction=*/0.5), 7);
  EXPECT_EQ(fractionalPart(-0.25), 0.75) << "-0.25 is -1 + 0.75";
  EXPECT_EQ(snap_up(101, /*threshold=*/5), 105) << "rounded up to a multiple of 5";
  EXPECT_EQ(snap_up(100, /*threshold=*/5), 100);

  EXPECT_EQ(next_pow2(0), 1u);
  EXPECT_EQ(next_pow2(64), 64u);
  EXPECT_EQ(next_pow2(65), 128u);
  EXPECT_TRUE(is_power_of_2(0)) << "0 is accepted, too";
  EXPECT_FALSE(is_power_of_2(6));
}

TEST(Numbers, sCurveCanBeInverted) {
  const double x = 0.25;
  const double sCurve = x * x * (3 - 2 * x);
  EXPECT_NEAR(scurve_inverse(sCurve), x, 1e-12);
}

// `falloff_curve` rises from 0 to `top1`, stays at 1 until `top2`, and falls until 1.
TEST(Numbers, curvesRiseToTheirTopAndFallAfterIt) {
  EXPECT_EQ(bell_curve(0.4, /*top=*/0.4), 1);
  EXPECT_EQ(bell_curve(0.2, /*top=*/0.4), 0.5) << "halfway up to the top";
  EXPECT_EQ(falloff_curve(0.9, /*top1=*/0.1, /*top2=*/0.8), 0.5) << "halfway down from 0.8 to 1";
}

TEST(Numbers, onlyPlainWholeNumbersOf32BitsCountAsIntegers) {
  for (const char* integer : {"0", "12", "-5"}) EXPECT_TRUE(is_int(integer)) << integer;
  for (const char* other : {"", "012", "+5", "1.0", "1e3", " 1", "1 ", "4294967296"}) {
    EXPECT_FALSE(is_int(other)) << other;
  }
}

// Dialogs are designed for a stage 720 pixels high, and are usually scaled with its height.
TEST(Numbers, dialogsAreScaledLessOnVeryTallScreens) {
  EXPECT_EQ(EvalGlobalScaleFactor(/*stage_height=*/720, /*dpi=*/96), 1) << "a screen 19 cm high";
  EXPECT_EQ(EvalGlobalScaleFactor(/*stage_height=*/1440, /*dpi=*/30), 1440 / 720 / 2)
      << "a screen as large as a wall has half of the usual scale";
}

// The red channel after an adjustment of a colour with these channels
double redAfter(const ColorMatrix& adjustment, double red, double green, double blue) {
  const auto& m = adjustment.values();
  return m[0] * red + m[1] * green + m[2] * blue + m[4];
}

TEST(Colors, saturationContrastHueAndTintChangeAColor) {
  EXPECT_DOUBLE_EQ(redAfter(ColorMatrix().adjustSaturation(0), 100, 10, 1),
                   0.212671 * 100 + 0.71516 * 10 + 0.072169 * 1)
      << "without saturation, all channels are the perceived brightness";
  EXPECT_NEAR(redAfter(ColorMatrix().adjustContrast(-0.3), 100, 0, 0), 128 + 0.7 * (100 - 128), 1e-9)
      << "30% less contrast moves a channel by that much towards the middle, 128";
  EXPECT_NEAR(redAfter(ColorMatrix().adjustHue(180).adjustHue(180), 100, 50, 10), 100, 0.1)
      << "two half turns of the hue should restore the colour";
  EXPECT_NEAR(redAfter(ColorMatrix().colorize(0x800000), 255, 255, 255), 0x80, 0.01)
      << "white should get the colour itself";
}

TEST(Colors, colorAdjustmentsApplyInTheOrderOfTheirCalls) {
  EXPECT_DOUBLE_EQ(redAfter(ColorMatrix().adjustBrightness(10).invert(), 100, 0, 0), 255 - (100 + 10));
  EXPECT_DOUBLE_EQ(redAfter(ColorMatrix().invert().adjustBrightness(10), 100, 0, 0), (255 - 100) + 10);
}

// `ToARGB8888` returns colours for vertices, whose bytes in memory are red, green, blue and alpha. Read as a
// number, their order is reversed.
TEST(Colors, colorsArePackedForVertices) {
  EXPECT_EQ(HexColor::ToARGB8888(0xFF0000), 0xFF0000FFu) << "alpha, blue, green, red";
  EXPECT_EQ(HexColor::ToARGB8888(0x123456, /*alpha=*/0.3), 0x4C563412u) << "0x4C is 0.3 * 255";
  EXPECT_EQ(HexColor::Pack(/*r=*/1, /*g=*/0, /*b=*/0.5, /*a=*/0.5), 0x7FFF007Fu) << "alpha, red, green, blue";
}

TEST(Colors, randomColorsHaveTheRequestedBrightness) {
  runtime::PRNG rng(1);
  EXPECT_EQ(HexColor::RandomColor(rng, /*minLum=*/0x60, /*maxLum=*/0x60), 0x606060u);
  EXPECT_EQ(HexColor::RandomColor(rng, /*minLum=*/300, /*maxLum=*/400), HexColor::WHITE)
      << "channels are limited to 255";
}

// `b32` adds an opacity to the colour. It is opaque, or random with `randAlpha`.
TEST(Colors, randomColorsCanHaveARandomOpacity) {
  runtime::PRNG rng(1);
  const std::uint32_t opaqueColor = HexColor::RandomColor(rng, /*minLum=*/0, /*maxLum=*/255, /*b32=*/true);
  EXPECT_EQ(HexColor::AlphaNormalized(opaqueColor), 1);

  runtime::PRNG sameNumbers = rng;  // a copy, which draws the same random numbers
  const std::uint32_t color =
      HexColor::RandomColor(rng, /*minLum=*/0, /*maxLum=*/99, /*b32=*/true, /*randAlpha=*/true);
  const std::uint32_t colorWithoutOpacity = HexColor::RandomColor(sameNumbers, /*minLum=*/0, /*maxLum=*/99);
  const std::uint32_t nextNumber = sameNumbers.Inclusive(255);
  EXPECT_EQ(color & 0xFFFFFF, colorWithoutOpacity) << "the opacity shouldn't change the colour itself";
  EXPECT_EQ(color >> 24, nextNumber) << "the highest byte is the opacity, for which one more number is drawn";
}

// The selector draws one of three options by weight: their own weights are 60, 0 and 40, and extra weights
// are added to these. An option without a weight of its own is never drawn.
TEST(PredictiveRandomnessSelector, rollIncreasesTheExtraWeightsOfTheOtherOptions) {
  PredictiveRandomnessSelector selector({60, 0, 40});
  constexpr std::uint32_t increment = 15, surplus = 7;  // the surplus weight belongs to no option
  std::vector<std::uint32_t> extra{0, 500, 0, surplus};
  runtime::PRNG rng(1);
  EXPECT_EQ(selector.roll(rng, {extra, increment}), 2u)
      << "with this seed, the random number is 97, and the third option has the numbers 60 to 99";
  EXPECT_THAT(extra, ElementsAre(0 + increment, 500 + increment, /*drawn*/ 0, surplus));
}

// The three options have weights of their own, 60, 0 and 40, and extra weights. If the sum of an option's
// weights reaches 100, options with a smaller sum are ignored.
TEST(PredictiveRandomnessSelector, optionWhoseWeightReaches100IsCertain) {
  PredictiveRandomnessSelector selector({60, 0, 40});
  runtime::PRNG rng(1);
  for (int i = 0; i < 20; ++i) {
    std::vector<std::uint32_t> extra{0, 0, 100 - 40};  // `roll` resets the drawn option's weight
    EXPECT_EQ(selector.roll(rng, {extra, /*increment=*/0}), 2u);
  }
}

TEST(PredictiveRandomnessSelector, oneOfSeveralCertainOptionsIsDrawn) {
  PredictiveRandomnessSelector selector({60, 0, 40});
  constexpr std::uint32_t increment = 15;
  std::vector<std::uint32_t> extra{100 - 60, 0, 100 - 40};  // the first and the third option reach 100
  runtime::PRNG rng(1);
  EXPECT_EQ(selector.roll(rng, {extra, increment}), 2u) << "with this seed, the last one of both is drawn";
  EXPECT_THAT(extra, ElementsAre(100 - 60 + increment, 0 + increment, /*drawn*/ 0));
}

TEST(PredictiveRandomnessSelector, rollFailsWithoutPossibleOptionsOrWithTooFewWeights) {
  PredictiveRandomnessSelector threeOptions({60, 0, 40});
  std::vector<std::uint32_t> twoWeights{0, 0};
  runtime::PRNG rng(1);
  EXPECT_THROW(threeOptions.roll(rng, {twoWeights, /*increment=*/1}), runtime::AssertionError);

  PredictiveRandomnessSelector withoutPossibleOptions({0, 0});
  EXPECT_THROW(withoutPossibleOptions.roll(), runtime::AssertionError);
}

// The overload is a table of extra weights for all rolls of a selector. Here, each roll adds 50 to both of
// them, and resets that of the chosen option to 0. If the sum of an option's weights reaches 100, options
// with a smaller sum are ignored.
TEST(PredictiveRandomnessSelector, overloadMakesRareOptionsFrequent) {
  std::vector<std::uint32_t> overload{0, 0};
  PredictiveRandomnessSelector selector({1, 99}, /*seed=*/1, {overload, /*increment=*/50});
  constexpr std::uint32_t rareOption = 0;
  int timesRare = 0;
  for (int i = 0; i < 99; ++i) {
    if (selector.roll() == rareOption) ++timesRare;
  }
  EXPECT_GE(timesRare, 99 / 3)
      << "after two rolls without the rare option, its weight is 1 + 50 + 50. That of the other option is only "
         "99, since it was just chosen. So at least every third roll should choose the rare option";
  EXPECT_EQ(std::ranges::count(overload, 0u), 1)
      << "the last roll should have reset one weight in the caller's table";

  EXPECT_THROW(PredictiveRandomnessSelector({1, 2, 3}, /*seed=*/1, {overload, /*increment=*/0}),
               runtime::AssertionError)
      << "two overloads for three options";
}

TEST(Vector3, vectorRotatesAroundAnAxis) {
  const Vector3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
  constexpr double quarterTurn = 1.5707963267948966;
  const Vector3 rotated = RotateVectorAroundAxis(x, /*axis=*/z, quarterTurn);
  EXPECT_LT(Distance(rotated, y), 1e-12) << "a quarter turn around z should lead from x to y";
  EXPECT_EQ(RotateVectorAroundAxis(z * 2, /*axis=*/z, 1), z * 2) << "the axis itself doesn't move";
}

TEST(Vector3, vectorIsProjectedMultipliedAndWrittenAsText) {
  const Vector3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
  EXPECT_EQ(ProjectToPlane({1, 2, 3}, z), (Vector3{1, 2, 0}));
  EXPECT_EQ(CrossProduct(z, x), y);
  EXPECT_EQ((Vector3{1, 0.5, -2}).toString(), "Vector3(1, 0.5, -2)");
}

TEST(Ids, objectIdsAreNeverReused) {
  ObjectIds ids;
  auto first = std::make_shared<int>();
  const auto second = std::make_shared<int>();
  EXPECT_EQ(ids.GetUniqueObjectId(first), 1u);
  EXPECT_EQ(ids.GetUniqueObjectId(second), 2u);
  EXPECT_EQ(ids.GetUniqueObjectId(first), 1u) << "an object keeps its id";

  first.reset();  // destroys the object
  const auto third = std::make_shared<int>();
  EXPECT_EQ(ids.GetUniqueObjectId(third), 3u);
}

// A GUID begins with the lowest bytes of two successive counts. The second part is the millisecond of the
// current second, and the rest is random.
TEST(Ids, guidsContainACountAndTheTime) {
  runtime::Random random(1);
  runtime::ManualClock clock;
  clock.startedAt = 1'700'000'016'639;  // the first count is made of the last six digits: 16639 or 0x40FF
  Guids guids(random, clock);
  const std::string guid = guids.generateGUID();
  EXPECT_THAT(guid, testing::MatchesRegex("ff00[0-9a-f]{4}-027f-[0-9a-f]{4}-[0-9a-f]{12}"))
      << "the counts are 0x40FF and 0x4100, and the millisecond is 639 or 0x27F";
  EXPECT_EQ(guids.generateGUID().substr(0, 4), "0102") << "the next two counts are 0x4101 and 0x4102";
}

// Cells are converted from columns and rows to cube coordinates, in which neighbours are easily found.
TEST(Hex, hexNeighboursAreOneStepAway) {
  for (const OffsetCoord cell : {OffsetCoord{32, 32}, {-1, 0}, {-2, -3}, {7, 5}}) {
    const Hex hex = qoffsetToCube(OffsetCoord::ODD, cell);
    for (int direction = 0; direction < 6; ++direction) {
      EXPECT_EQ(distance(hex, hex.neighbor(direction)), 1);
      EXPECT_EQ(distance(hex, hex.diagonalNeighbor(direction)), 2);
    }
  }

  // Odd columns are half a cell lower, so their neighbour to the lower right is one row down.
  constexpr int lowerRight = 0;
  const Hex cellInOddColumn = qoffsetToCube(OffsetCoord::ODD, {.col = 3, .row = 3});
  EXPECT_EQ(qoffsetFromCube(OffsetCoord::ODD, cellInOddColumn.neighbor(lowerRight)),
            (OffsetCoord{.col = 4, .row = 4}));
}

// On some maps, every other column is half a cell lower, on others every other row is half a cell further
// right. ODD and EVEN say whether these are the odd or the even ones. Cube coordinates q, r and s have the
// sum 0.
TEST(Hex, columnsAndRowsAreConvertedToCubeCoordinatesAndBack) {
  for (const OffsetCoord cell : {OffsetCoord{32, 32}, {-1, 0}, {-2, -3}, {7, 5}}) {
    const Hex withShiftedColumns = qoffsetToCube(OffsetCoord::ODD, cell);
    EXPECT_EQ(qoffsetFromCube(OffsetCoord::ODD, withShiftedColumns), cell);
    const Hex withShiftedRows = roffsetToCube(OffsetCoord::EVEN, cell);
    EXPECT_EQ(roffsetFromCube(OffsetCoord::EVEN, withShiftedRows), cell);
  }

  EXPECT_EQ(qoffsetToCube(OffsetCoord::ODD, {.col = 32, .row = 32}), (Hex{.q = 32, .r = 32 - 16, .s = -48}))
      << "q is the column, and r the row minus half of the column";
  EXPECT_EQ(qoffsetToCube(OffsetCoord::ODD, {.col = -1, .row = 0}), (Hex{.q = -1, .r = 0 - -1, .s = 0}))
      << "half of the column -1 is rounded down to -1";
}

// Each coordinate is rounded. If their sum isn't 0 then, the one with the largest rounding error is computed
// from the two others.
TEST(Hex, coordinatesAreRoundedToACellWhoseSumIsZero) {
  EXPECT_EQ(hexRound({0.5, -0.25, -0.25}), Hex()) << "rounded to {1, 0, 0}, in which the first one is wrong";
  EXPECT_EQ(hexRound({-0.5, 0.5, 0}), Hex())
      << "rounded up to {0, 1, 0}; if two errors are equal, the later coordinate is computed";

  EXPECT_EQ(hexFloor({1.2, 0.5, -1.7}), (Hex{1, 1, -2}))
      << "rounded down to {1, 0, -2}, in which the second one has the largest error";
}

// Maps are stored and sent in this form, so its bits mustn't change. The land begins at bit 0, the tile at 2,
// the state at 6, the content at 9, the kind of encounter at 11, and its value, here the boss, at 13.
TEST(Cell, mapCellIsPackedIntoBitsAndUnpackedAgain) {
  constexpr std::uint32_t lava = 2, tile = 5, cardShard = 3, bossIndex = 7;
  const Cell boss{.setting_id = lava,
                  .tile_id = tile,
                  .state = Cell::STATE_DISCOVERED,
                  .content = Cell::CONTENT_ENCOUNTER,
                  .encounter = Cell::ENCOUNTER_BOSS,
                  .encounter_value = cardShard | bossIndex << 2};
  const std::uint32_t word = boss.storageValue();
  constexpr std::uint32_t discovered = 4, encounter = 1, ofABoss = 1;
  EXPECT_EQ(word, lava | tile << 2 | discovered << 6 | encounter << 9 | ofABoss << 11 |
                      (cardShard | bossIndex << 2) << 13);
  EXPECT_EQ(Cell::Decode(word), boss);
  EXPECT_EQ(boss.bossIndex(), bossIndex);
  EXPECT_EQ(boss.bossReward(), cardShard);

  EXPECT_FALSE(boss.isDeadBoss());
  const std::uint32_t wordOfDeadBoss = Cell::EncodeContent(word, Cell::CONTENT_CONSUMED_ENCOUNTER);
  EXPECT_TRUE(Cell::Decode(wordOfDeadBoss).isDeadBoss());

  constexpr std::uint32_t allBits = Cell::BITS_MASK, bitsOfTheState = 7u << 6;
  EXPECT_EQ(Cell::EncodeState(allBits, /*state=*/0), allBits & ~bitsOfTheState)
      << "only the three bits of the state should change";
}

TEST(Cell, packedCellIsStoredWithItsCoordinates) {
  constexpr std::uint32_t cell = 256790;  // any packed cell
  const std::uint32_t placed = CellWord::PackCellWithCoords(cell, /*x=*/63, /*y=*/1);
  EXPECT_EQ(placed, cell << 12 | 1 << 6 | 63);
  EXPECT_EQ(CellWord::cell(placed), cell);
  EXPECT_EQ(CellWord::x(placed), 63u);
  EXPECT_EQ(CellWord::y(placed), 1u);
}

}  // namespace
}  // namespace core
