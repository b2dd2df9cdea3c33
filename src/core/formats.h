// Formats numbers, prices, times and names for views, and unpacks the server's compressed records.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "core/language.h"
#include "runtime/record.h"

namespace core {

constexpr double MS_IN_MINUTE = 60e3, MS_IN_HOUR = 3600e3, MS_IN_DAY = 86400e3, MS_IN_MONTH = 2627999424.,
                 MS_IN_YEAR = 31536e6;

// Numbers
std::string FormatDigitGroups(std::uint32_t number, std::string_view separator);  // "12 345"
inline std::string FormatPrice(std::uint32_t amount) { return FormatDigitGroups(amount, " "); }
std::string FormatIntegerWithTriplets(std::int32_t number);  // "-12 345"

// Shortens numbers that are too long, such as "12.3K". The blanks in a price count as characters.
enum ValueKind { is_number, is_price };
std::string FormatAndFitValue(std::uint32_t value, std::size_t maxChars, ValueKind kind = is_number);

std::string OnTwoLines(std::string count);  // "20 000 coins" with a line break before the word
std::string Zeropad(std::uint32_t value, std::size_t minChars);

// The grammatical case of a price in words: nominative in offers, accusative in totals, genitive for missing
// amounts. The other cases use the forms of the genitive.
enum class GrammaticalCase { nominative, genitive, dative, accusative, instrumental, prepositional };
std::string FormatVerbalPrice(const Language& language, std::uint32_t currency, std::int32_t amount,
                              GrammaticalCase grammaticalCase);

// Times are in milliseconds; negative ones count as 0. This function only shows the largest unit, such as
// "3D", or "3 d." with `longUnits`.
std::string FormatRemainingTimeInShortForm(const Language& language, double ms, bool longUnits = false);
std::string FormatRemainingTimeInShortFormCeil(const Language& language, double ms);  // days, rounded up
std::string FormatTimeInterval(const Language& language, double ms);            // "2D 3H 5M" or " 3H 5M"
std::string FormatTimeIntervalInLongForm(const Language& language, double ms);  // "2d. 3h."
// "01:02:05", or "01:02" with `noSeconds`; below an hour always "02:05"; infinity is "--:--"
std::string FormatClockTimeInterval(double ms, bool noSeconds = false);
std::string FormatClockTimerShort(double seconds);  // "02:05", without hours

// These shorten a name to `maxLen` characters, which has to be at least 3.
std::string TruncateNamePart(std::string_view name, std::size_t maxLen);
std::string TruncateName(std::string_view firstName, std::string_view lastName, std::size_t maxLen);
// For a full name, of which only the first two words are used
std::string TruncateCompositeName(std::string_view name, std::size_t maxLen);

// Packed texts are compressed and then encoded as Base64. DecompressJSON also accepts plain JSON.
std::string DecompressString(std::string_view packed);
runtime::Record DecompressJSON(std::string_view text);

}  // namespace core
