#include "core/formats.h"
#include "core/packed_records.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <limits>
#include <nlohmann/json.hpp>

#include "core/dates.h"
#include "core/durations.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"
#include "runtime/log.h"

namespace core {
namespace {

const Language ru(Language::russian), en(Language::english);
constexpr double second = 1000;

TEST(Formats, digitsAreGroupedOrPaddedWithZeros) {
  EXPECT_EQ(FormatPrice(1234567), "1 234 567");
  EXPECT_EQ(FormatPrice(123), "123");
  EXPECT_EQ(FormatIntegerWithTriplets(1000005), "1 000 005");
  EXPECT_EQ(FormatIntegerWithTriplets(-12345), "-12 345");

  EXPECT_EQ(Zeropad(7, /*min_chars=*/3), "007");
  EXPECT_EQ(Zeropad(1234, /*min_chars=*/3), "1234");
}

// Numbers that are too long are shown in thousands (K), millions (M) or billions (B): with a decimal if there
// is room for it, otherwise rounded down.
TEST(Formats, numbersAreShortenedToFit) {
  const struct {
    std::uint32_t value;
    std::size_t maxCharacters;
    const char* text;
  } cases[] = {{1234567, 7, "1234567"},  // fits
               {1234567, 5, "1234K"},    // "1234.6K" is too long
               {1234567, 4, "1.2M"},     // "1234K" is too long
               {12345, 5, "12345"},      // fits
               {12345, 4, "12K"},        // "12.3K" is too long
               {4294967295, 3, "4B"},    // "4.3B" is too long
               {999, 2, "0K"},           // "1.0K" is too long
               {999, 1, "999"}};         // nothing fits
  for (const auto& [value, maxCharacters, text] : cases) {
    EXPECT_EQ(FormatAndFitValue(value, maxCharacters), text);
  }
  EXPECT_EQ(FormatAndFitValue(12345, /*max_chars=*/5, is_price), "12.3K")
      << "12 345 has six characters, since the blank in a price counts";
}

// Russian nouns have one form after 1, 21, 31 and so on, another one after 2 to 4, and a third one after most
// other numbers.
TEST(Formats, currencyAgreesWithTheAmountAndTheGrammaticalCase) {
  constexpr std::uint32_t coins = 0, emeralds = 1;
  EXPECT_EQ(FormatVerbalPrice(ru, coins, 21, GrammaticalCase::accusative), "21 монету");
  EXPECT_EQ(FormatVerbalPrice(ru, coins, 21, GrammaticalCase::genitive), "21 монеты");
  EXPECT_EQ(FormatVerbalPrice(ru, coins, 2, GrammaticalCase::genitive), "2 монет");
  EXPECT_EQ(FormatVerbalPrice(ru, emeralds, 1, GrammaticalCase::dative), "1 изумруда")
      << "the dative uses the form of the genitive";
  EXPECT_EQ(FormatVerbalPrice(ru, emeralds, 5, GrammaticalCase::nominative), "5 изумрудов");
  EXPECT_EQ(FormatVerbalPrice(en, emeralds, 2, GrammaticalCase::genitive), "2 emeralds");
}

TEST(Formats, shortDurationOnlyShowsTheLargestUnit) {
  const double oneHourAndMore = MS_IN_HOUR + MS_IN_MINUTE + second;
  EXPECT_EQ(FormatRemainingTimeInShortForm(en, MS_IN_DAY + oneHourAndMore), "1D");
  EXPECT_EQ(FormatRemainingTimeInShortForm(ru, oneHourAndMore, /*longUnits=*/true), "1 ч.");
  EXPECT_EQ(FormatRemainingTimeInShortForm(en, 999), "0S") << "999 ms should be rounded down";

  EXPECT_EQ(FormatRemainingTimeInShortFormCeil(en, 1), "1D") << "a millisecond should be rounded up to a day";
  EXPECT_EQ(FormatRemainingTimeInShortFormCeil(en, 2 * MS_IN_DAY), "2D");
  EXPECT_EQ(FormatRemainingTimeInShortFormCeil(en, -5), "0S") << "the time is over";
}

TEST(Formats, durationsAreFormattedInWords) {
  // Texts without days begin with a blank, which callers remove.
  EXPECT_EQ(FormatTimeInterval(en, 0), " 1SEC") << "countdowns end without showing 0";
  EXPECT_EQ(FormatTimeInterval(ru, MS_IN_HOUR), " 1Ч 0М");
  EXPECT_EQ(FormatTimeInterval(en, MS_IN_DAY + MS_IN_MINUTE), "1D 0H 1M");

  EXPECT_EQ(FormatTimeIntervalInLongForm(en, (365 + 1) * MS_IN_DAY), "1y. 1d.");
  EXPECT_EQ(FormatTimeIntervalInLongForm(ru, 400 * MS_IN_DAY), "1 г. 1 мес.") << "only the two largest units";
  EXPECT_EQ(FormatTimeIntervalInLongForm(en, 500), "-") << "less than a second";
}

TEST(Formats, durationsAreFormattedAsAClock) {
  constexpr double twoMinutesFive = (2 * 60 + 5) * second;
  EXPECT_EQ(FormatClockTimeInterval(MS_IN_HOUR + twoMinutesFive), "01:02:05");
  EXPECT_EQ(FormatClockTimeInterval(MS_IN_HOUR + twoMinutesFive, /*no_seconds=*/true), "01:02");
  EXPECT_EQ(FormatClockTimeInterval(twoMinutesFive, /*no_seconds=*/true), "02:05")
      << "only times of an hour or more omit the seconds";
  EXPECT_EQ(FormatClockTimeInterval(100 * MS_IN_HOUR), "100:00:00");
  EXPECT_EQ(FormatClockTimeInterval(std::numeric_limits<double>::infinity()), "--:--");

  EXPECT_EQ(FormatClockTimerShort(/*seconds=*/3600 + 2 * 60 + 5), "02:05") << "this format never shows hours";
}

TEST(Formats, datesAndTimesUseThePlayersTimeZone) {
  setenv("TZ", "East-10", 1);  // ten hours ahead of UTC
  tzset();
  constexpr double newYearInUtc = 1798761600 * second;  // the beginning of 2027
  const double newYear = newYearInUtc - 10 * MS_IN_HOUR;
  EXPECT_EQ(FormatShortDate(en, newYear), "1/1/27");
  EXPECT_EQ(FormatShortDate(ru, newYear - second), "31.12.26");

  const double midnight = newYear, noon = midnight + 12 * MS_IN_HOUR;
  EXPECT_EQ(FormatShortTime(en, midnight), "12:00 AM");
  EXPECT_EQ(FormatShortTime(en, noon), "12:00 PM");

  unsetenv("TZ");
  tzset();
}

TEST(Formats, longNamesAreShortenedByCharactersNotBytes) {
  EXPECT_EQ(TruncateNamePart("Святослав", /*max_len=*/9), "Святослав");
  EXPECT_EQ(TruncateNamePart("Святослав", /*max_len=*/8), "Свято...");
  EXPECT_THROW(TruncateNamePart("Ann", /*max_len=*/2), runtime::AssertionError) << "too short for three dots";

  EXPECT_EQ(TruncateName("Анна", "Орлова", /*max_len=*/12), "Анна Орлова");
  EXPECT_EQ(TruncateName("Александра", "Орлова", /*max_len=*/12), "Орлова А.");
}

TEST(Formats, firstNameIsShortenedBeforeTheLastName) {
  EXPECT_EQ(TruncateName("Ann", "Lee", /*max_len=*/10), "Ann Lee");
  EXPECT_EQ(TruncateName("Alexandra", "Lee", /*max_len=*/10), "Lee A.");
  EXPECT_EQ(TruncateName("Alexandra", "Montgomery", /*max_len=*/10), "Montgom...");
  EXPECT_EQ(TruncateName("Alexandra", "M", /*max_len=*/6), "Ale...")
      << "a single letter doesn't count as a last name";
  EXPECT_EQ(TruncateCompositeName("Ann Lee Fox", /*max_len=*/20), "Ann Lee") << "only two names are shown";
}

// Compressed JSON is a zlib stream in base64. Plain JSON begins with a brace.
TEST(Formats, compressedAndPlainJsonIsRead) {
  const std::string packed = runtime::toBase64(runtime::deflate(R"(["a"])"));
  EXPECT_EQ(DecompressString(packed), R"(["a"])");
  EXPECT_EQ(DecompressJSON(packed)[0], "a");
  EXPECT_EQ(DecompressJSON(R"({"a": 1})")["a"], 1);

  EXPECT_THROW(DecompressJSON("[1]"), std::exception) << "plain JSON has to begin with a brace";
  EXPECT_THROW(DecompressJSON("{"), std::exception);
  EXPECT_THROW(DecompressJSON(""), std::exception);
  const std::string truncated = packed.substr(0, 8);
  EXPECT_THROW(DecompressJSON(truncated), std::exception);
}

}  // namespace
}  // namespace core
