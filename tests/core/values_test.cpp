#include <gmock/gmock.h>

#include <algorithm>

#include "core/cell.h"
#include "core/colors.h"
#include "core/hex.h"
#include "core/ids.h"
#include "core/language.h"
#include "core/numbers.h"
#include "core/predictive_randomness_selector.h"
#include "core/vector3.h"
#include "runtime/log.h"

namespace core {
namespace {

TEST(Language, textIsTranslatedAndItsPlaceholdersAreFilled) {
  const Language ru(Language::russian), en = Language::of("en");
  EXPECT_EQ(ru.tr("ДЕНЬ %1", "DAY %1", {3}), "ДЕНЬ 3");
  EXPECT_EQ(en.tr("ДЕНЬ %1", "DAY %1", {3}), "DAY 3");
  EXPECT_EQ(en.tr("", "DAY %1"), "DAY %1") << "placeholders stay if there are no values";
  const struct {
    const char *pattern, *filled;
  } cases[] = {{"%2 of %1", "b of 0.5"}, {"%1%", "0.5%"}, {"%%1, %0, %a, %", "%0.5, %0, %a, %"},
               {"%12", "0.52"},          {"%9", "$(%9)"}, {"", ""}};
  for (const auto& [pattern, filled] : cases) EXPECT_EQ(en.tr("", pattern, {0.5, "b"}), filled);
  EXPECT_EQ(en.tr("", "%1 %2 %3", {1e5, 4294967295., -2e9}), "100000 4294967295 -2000000000");
  EXPECT_EQ(Language::of("ru-RU").index(), Language::russian);
}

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
  for (const auto& [quantity, text] : cases) EXPECT_EQ(ru.trCount(quantity, cards, cards), text);
  const Language en(Language::english);
  const Plural items{"item", "items", "items"};
  EXPECT_EQ(en.trCount(1, cards, items), "1 item");
  EXPECT_EQ(en.trCount(21, cards, items), "21 items");
}

TEST(Numbers, numbersAreMappedRoundedAndChecked) {
  EXPECT_EQ(remap(5, 10, 0, 0, 100), 50);
  EXPECT_EQ(remap(20, 0, 10, 0, 100), 100);
  EXPECT_EQ(remap(20, 0, 10, 0, 100, false), 200);
  EXPECT_EQ(remap(0.3, 0, 1, 7, 7), 7);
  EXPECT_THROW(remap(1, 2, 2, 0, 1), runtime::AssertionError);
  EXPECT_EQ(discretize(-3.5, 1), -3);
  EXPECT_EQ(discretize(7.25, 0.5), 7);
  EXPECT_EQ(fractionalPart(-0.25), 0.75);
  EXPECT_NEAR(scurve_inverse(0.15625), 0.25, 1e-12);
  EXPECT_EQ(bell_curve(0.4, 0.4), 1);
  EXPECT_EQ(bell_curve(0.2, 0.4), 0.5);
  EXPECT_EQ(falloff_curve(0.9, 0.1, 0.8), 0.5);
  EXPECT_EQ(snap_up(101, 5), 105);
  EXPECT_EQ(snap_up(100, 5), 100);
  EXPECT_EQ(next_pow2(0), 1u);
  EXPECT_EQ(next_pow2(64), 64u);
  EXPECT_EQ(next_pow2(65), 128u);
  EXPECT_TRUE(is_power_of_2(0));
  EXPECT_FALSE(is_power_of_2(6));
  for (const char* text : {"0", "12", "-5"}) EXPECT_TRUE(is_int(text)) << text;
  for (const char* text : {"", "012", "+5", "1.0", "1e3", " 1", "1 ", "4294967296"})
    EXPECT_FALSE(is_int(text)) << text;
  EXPECT_EQ(EvalGlobalScaleFactor(720, 96), 1) << "a screen 19 cm high";
  EXPECT_EQ(EvalGlobalScaleFactor(1440, 30), 1) << "a screen as large as a wall has half of the usual scale";
}

TEST(Colors, colorAdjustmentsApplyInTheOrderOfTheirCalls) {
  const auto red = [](const ColorMatrix& matrix, double r, double g, double b) {
    const auto& m = matrix.values();
    return m[0] * r + m[1] * g + m[2] * b + m[4];
  };
  EXPECT_DOUBLE_EQ(red(ColorMatrix().adjustSaturation(0), 100, 10, 1), 21.2671 + 7.1516 + 0.072169);
  EXPECT_NEAR(red(ColorMatrix().adjustContrast(-0.3), 100, 0, 0), 108.4, 1e-9);
  EXPECT_DOUBLE_EQ(red(ColorMatrix().adjustBrightness(10).invert(), 100, 0, 0), 145);
  EXPECT_DOUBLE_EQ(red(ColorMatrix().invert().adjustBrightness(10), 100, 0, 0), 165);
  EXPECT_NEAR(red(ColorMatrix().adjustHue(180).adjustHue(180), 100, 50, 10), 100, 0.1);
  EXPECT_NEAR(red(ColorMatrix().colorize(0x800000), 255, 255, 255), 128, 0.01);
}

TEST(Colors, colorsArePackedForVertices) {
  EXPECT_EQ(HexColor::ToARGB8888(0xFF0000), 0xFF0000FFu);
  EXPECT_EQ(HexColor::ToARGB8888(0x123456, 0.3), 0x4C563412u);
  EXPECT_EQ(HexColor::Pack(1, 0, 0.5, 0.5), 0x7FFF007Fu);
  runtime::PRNG rng(1);
  EXPECT_EQ(HexColor::RandomColor(rng, 300, 400), HexColor::WHITE);
  EXPECT_EQ(HexColor::AlphaNormalized(HexColor::RandomColor(rng, 0, 255, true)), 1);
  runtime::PRNG same = rng;
  const std::uint32_t color = HexColor::RandomColor(rng, 0, 99, true, true);
  EXPECT_EQ(color & 0xFFFFFF, HexColor::RandomColor(same, 0, 99)) << "its opacity is drawn last";
  EXPECT_EQ(color >> 24, same.Inclusive(255));
}

TEST(PredictiveRandomnessSelector, optionNotChosenForALongTimeBecomesCertain) {
  PredictiveRandomnessSelector selector({60, 0, 40});
  std::vector<std::uint32_t> extra{0, 500, 0, 7};
  runtime::PRNG rng(1);
  EXPECT_EQ(selector.roll(rng, extra, 15), 2u);  // draws 97, which is in the third option's range of 60 to 99
  EXPECT_EQ(extra, (std::vector<std::uint32_t>{15, 515, 0, 7}));
  extra = {40, 0, 60};  // two options are certain; the odd random number chooses the second
  EXPECT_EQ(selector.roll(rng, extra, 15), 2u);
  EXPECT_EQ(extra, (std::vector<std::uint32_t>{55, 15, 0}));
  extra = {0, 0};
  EXPECT_THROW(selector.roll(rng, extra, 1), runtime::AssertionError);
  EXPECT_THROW(PredictiveRandomnessSelector({0, 0}).roll(), runtime::AssertionError);

  std::vector<std::uint32_t> overload{0, 0};
  PredictiveRandomnessSelector pity({1, 99}, 1, overload, 50);
  int rare = 0;
  for (int i = 0; i < 100; ++i) rare += pity.roll() == 0;
  EXPECT_GT(rare, 25) << "the overload often makes the rare option certain";
  EXPECT_EQ(std::ranges::count(overload, 0u), 1) << "the selector changes the caller's own table";
  EXPECT_THROW(PredictiveRandomnessSelector({1, 2, 3}, 1, overload), runtime::AssertionError);
}

TEST(Vector3, vectorRotatesAroundAnAxis) {
  const Vector3 x{1, 0, 0}, z{0, 0, 1};
  EXPECT_LT(Distance(RotateVectorAroundAxis(x, z, 1.5707963267948966), {0, 1, 0}), 1e-12);
  EXPECT_EQ(RotateVectorAroundAxis(z * 2, z, 1), z * 2);
  EXPECT_EQ(ProjectToPlane({1, 2, 3}, z), (Vector3{1, 2, 0}));
  EXPECT_EQ(CrossProduct(z, x), (Vector3{0, 1, 0}));
  EXPECT_EQ((Vector3{1, 0.5, -2}).toString(), "Vector3(1, 0.5, -2)");
}

TEST(Ids, objectIdsAreNeverReused) {
  ObjectIds ids;
  auto one = std::make_shared<int>(), other = std::make_shared<int>();
  EXPECT_EQ(ids.GetUniqueObjectId(one), 1u);
  EXPECT_EQ(ids.GetUniqueObjectId(other), 2u);
  EXPECT_EQ(ids.GetUniqueObjectId(one), 1u);
  one.reset();
  EXPECT_EQ(ids.GetUniqueObjectId(std::make_shared<int>()), 3u)
      << "ids aren't reused after an object was destroyed";

  runtime::Random random(1);
  runtime::ManualClock clock;
  clock.startedAt = 1.7e12 + 0x40FF;
  Guids guids(random, clock);
  const std::string guid = guids.generateGUID();
  EXPECT_THAT(guid, testing::MatchesRegex("ff00[0-9a-f]{4}-027f-[0-9a-f]{4}-[0-9a-f]{12}"));
  EXPECT_EQ(guids.generateGUID().substr(0, 4), "0102");
}

TEST(Hex, hexNeighboursAreOneStepAway) {
  for (const OffsetCoord cell : {OffsetCoord{32, 32}, {-1, 0}, {-2, -3}, {7, 5}}) {
    const Hex hex = qoffsetToCube(OffsetCoord::ODD, cell);
    EXPECT_EQ(qoffsetFromCube(OffsetCoord::ODD, hex), cell);
    EXPECT_EQ(roffsetFromCube(OffsetCoord::EVEN, roffsetToCube(OffsetCoord::EVEN, cell)), cell);
    for (int direction = 0; direction < 6; ++direction) {
      EXPECT_EQ(distance(hex, hex.neighbor(direction)), 1);
      EXPECT_EQ(distance(hex, hex.diagonalNeighbor(direction)), 2);
    }
  }
  EXPECT_EQ(qoffsetToCube(OffsetCoord::ODD, {32, 32}), (Hex{32, 16, -48}));
  EXPECT_EQ(qoffsetToCube(OffsetCoord::ODD, {-1, 0}), (Hex{-1, 1, 0}));
  // Odd columns are half a cell lower, so their neighbour to the lower right is one row down.
  EXPECT_EQ(qoffsetFromCube(OffsetCoord::ODD, qoffsetToCube(OffsetCoord::ODD, {3, 3}).neighbor(0)),
            (OffsetCoord{4, 4}));

  EXPECT_EQ(hexRound({0.5, -0.25, -0.25}), Hex());
  EXPECT_EQ(hexRound({-0.5, 0.5, 0}), Hex()) << "halves are rounded up";
  EXPECT_EQ(hexFloor({1.2, 0.5, -1.7}), (Hex{1, 1, -2}));
}

TEST(Cell, mapCellIsPackedIntoBitsAndUnpackedAgain) {
  const Cell boss{2, 5, Cell::STATE_DISCOVERED, Cell::CONTENT_ENCOUNTER, Cell::ENCOUNTER_BOSS, 3 | 7 << 2};
  const std::uint32_t word = boss.storageValue();
  EXPECT_EQ(word, 2u | 5 << 2 | 4 << 6 | 1 << 9 | 1 << 11 | 31 << 13);
  EXPECT_EQ(Cell::Decode(word), boss);
  EXPECT_EQ(boss.bossIndex(), 7u);
  EXPECT_EQ(boss.bossReward(), Cell::ENCOUNTERVALUE_BOSS_CARD_SHARD);
  EXPECT_FALSE(boss.isDeadBoss());
  EXPECT_TRUE(Cell::Decode(Cell::EncodeContent(word, Cell::CONTENT_CONSUMED_ENCOUNTER)).isDeadBoss());
  EXPECT_EQ(Cell::EncodeState(Cell::BITS_MASK, 0), Cell::BITS_MASK & ~(7u << 6));

  const std::uint32_t placed = CellWord::PackCellWithCoords(word, 63, 1);
  EXPECT_EQ(placed, word << 12 | 1 << 6 | 63);
  EXPECT_EQ(CellWord::cell(placed), word);
  EXPECT_EQ(CellWord::x(placed), 63u);
  EXPECT_EQ(CellWord::y(placed), 1u);
}

}  // namespace
}  // namespace core
