#include "core/formats.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <vector>

#include "runtime/log.h"
#include "runtime/text.h"

namespace core {

std::string FormatDigitGroups(std::uint32_t number, std::string_view separator) {
  std::string digits = std::to_string(number);
  std::size_t position = digits.size();
  while (position > 3) {
    position -= 3;
    digits.insert(position, separator);
  }
  return digits;
}

std::string FormatIntegerWithTriplets(std::int32_t number) {
  const std::int64_t magnitude = std::abs(std::int64_t{number});  // the lowest number needs more than 32 bits
  const std::string digits = FormatDigitGroups(static_cast<std::uint32_t>(magnitude), " ");
  return number < 0 ? "-" + digits : digits;
}

// Returns the value in units such as thousands, with one decimal: "12.3" for 12345.
static std::string withOneDecimal(std::uint32_t value, std::uint64_t unit) {
  const std::uint64_t roundedTenths = (std::uint64_t{value} * 10 + unit / 2) / unit;
  return std::to_string(roundedTenths / 10) + '.' + std::to_string(roundedTenths % 10);
}

// Returns a number of at most `maxChars` characters, such as "12.3K" for 12345. If that isn't possible,
// returns all digits.
std::string FormatAndFitValue(std::uint32_t value, std::size_t maxChars, ValueKind kind) {
  const std::string digits = std::to_string(value);
  // Prices have blanks, such as "12 345".
  const std::string inFull = kind == is_price ? FormatPrice(value) : digits;
  if (inFull.size() <= maxChars) return inFull;

  // Tries thousands, then millions and billions: first with a decimal, then without.
  std::uint64_t unit = 1000;
  for (const char letter : {'K', 'M', 'B'}) {
    const std::string withDecimal = withOneDecimal(value, unit) + letter;
    if (withDecimal.size() <= maxChars) return withDecimal;

    const std::string wholeUnits = std::to_string(value / unit) + letter;  // always rounded down
    if (wholeUnits.size() <= maxChars) return wholeUnits;
    unit *= 1000;
  }
  return digits;  // nothing fits
}

std::string OnTwoLines(std::string count) {
  const std::size_t blank = count.rfind(' ');
  if (blank != std::string::npos) count[blank] = '\n';
  return count;
}

std::string Zeropad(std::uint32_t value, std::size_t minChars) {
  const std::string digits = std::to_string(value);
  if (digits.size() >= minChars) return digits;
  const std::size_t numZeros = minChars - digits.size();
  return std::string(numZeros, '0') + digits;
}

bool is_int(std::string_view text) {
  std::int32_t value = 0;
  const auto parsed = std::from_chars(text.data(), text.data() + text.size(), value);
  const bool beginsWithNumber = parsed.ec == std::errc();
  // Other spellings, such as "012", and texts that continue after the number differ from the plain number.
  return beginsWithNumber && std::to_string(value) == text;
}

// Returns the Russian word for coins after 1, 2 and 5, which depends on the grammatical case.
static Plural coinsInRussian(GrammaticalCase grammaticalCase) {
  if (grammaticalCase == GrammaticalCase::nominative) return {"монета", "монеты", "монет"};
  if (grammaticalCase == GrammaticalCase::accusative) return {"монету", "монеты", "монет"};
  return {"монеты", "монет", "монет"};  // the genitive
}
// Returns the Russian word for emeralds after 1, 2 and 5, which depends on the grammatical case.
static Plural emeraldsInRussian(GrammaticalCase grammaticalCase) {
  if (grammaticalCase == GrammaticalCase::nominative) return {"изумруд", "изумруда", "изумрудов"};
  if (grammaticalCase == GrammaticalCase::accusative) return {"изумруд", "изумруда", "изумрудов"};
  return {"изумруда", "изумрудов", "изумрудов"};  // the genitive
}

// Returns an amount of a currency in words, such as "21 coins".
std::string FormatVerbalPrice(const Language& language, std::uint32_t currency, std::int32_t amount,
                              GrammaticalCase grammaticalCase) {
  constexpr std::uint32_t coins = 0;  // the other currency is emeralds
  if (currency == coins) {
    return language.trCount(amount, coinsInRussian(grammaticalCase), {"coin", "coins", "coins"});
  }
  return language.trCount(amount, emeraldsInRussian(grammaticalCase), {"emerald", "emeralds", "emeralds"});
}

std::string TruncateNamePart(std::string_view name, std::size_t maxLen) {
  ASSERT(maxLen >= 3);
  return runtime::truncated(name, maxLen);
}

// Returns a name such as "Ann Lee", "Lee A." or "Montgom...".
std::string TruncateName(std::string_view firstName, std::string_view lastName, std::size_t maxLen) {
  ASSERT(maxLen >= 3);
  std::string full = std::string(firstName).append(" ").append(lastName);
  if (runtime::length(full) < maxLen) return full;  // one of exactly `maxLen` letters is shortened, too

  // A single letter doesn't count as a name.
  const bool hasFirst = runtime::length(firstName) >= 2;
  const bool hasLast = runtime::length(lastName) >= 2;
  if (hasLast) {
    std::string withInitial(lastName);  // such as "Smith J."
    if (hasFirst) withInitial += " " + runtime::substring(firstName, 0, 1) + ".";
    if (runtime::length(withInitial) < maxLen) return withInitial;
  }
  const std::string_view shownName = hasLast ? lastName : firstName;
  const std::string_view dots = "...";
  return runtime::substring(shownName, 0, maxLen - dots.size()).append(dots);
}

std::string TruncateCompositeName(std::string_view name, std::size_t maxLen) {
  const std::vector<std::string> words = runtime::split(name, " ");
  if (words.size() == 1) return TruncateNamePart(name, maxLen);
  return TruncateName(words[0], words[1], maxLen);
}

}  // namespace core
