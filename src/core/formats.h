// Formats numbers, prices and names for players.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "core/language.h"

namespace core {

// Numbers
std::string FormatDigitGroups(std::uint32_t number, std::string_view separator);  // "12 345"
inline std::string FormatPrice(std::uint32_t amount) { return FormatDigitGroups(amount, " "); }
std::string FormatIntegerWithTriplets(std::int32_t number);      // "-12 345"
std::string Zeropad(std::uint32_t value, std::size_t minChars);  // "07"
bool is_int(std::string_view text);  // true for "12" and "-5", false for "012" and "1.0"

// Shortens numbers that are too long, such as "12.3K". The blanks in a price count as characters.
enum ValueKind { is_number, is_price };
std::string FormatAndFitValue(std::uint32_t value, std::size_t maxChars, ValueKind kind = is_number);

// Prices
std::string OnTwoLines(std::string count);  // "20 000 coins" with a line break before the word
// The grammatical case of a price in words: nominative in offers, accusative in totals, genitive for missing
// amounts. The other cases use the forms of the genitive.
enum class GrammaticalCase { nominative, genitive, dative, accusative, instrumental, prepositional };
std::string FormatVerbalPrice(const Language& language, std::uint32_t currency, std::int32_t amount,
                              GrammaticalCase grammaticalCase);

// Names. These shorten a name to `maxLen` characters, which has to be at least 3.
std::string TruncateNamePart(std::string_view name, std::size_t maxLen);
std::string TruncateName(std::string_view firstName, std::string_view lastName, std::size_t maxLen);
// For a full name, of which only the first two words are used
std::string TruncateCompositeName(std::string_view name, std::size_t maxLen);

}  // namespace core
