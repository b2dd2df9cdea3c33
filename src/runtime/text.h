// Functions for UTF-8 strings. They count and cut by character, not by byte, and change the case of Latin,
// Greek, Cyrillic and Armenian letters.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace runtime {

std::u32string decode(std::string_view utf8);  // invalid bytes become U+FFFD
std::string encode(std::u32string_view characters);
std::u16string toUtf16(std::string_view utf8);
std::uint32_t fnv1a(std::u16string_view text);  // hashes UTF-16 units, not bytes

// Lengths and positions are counted in characters, not in bytes.
std::size_t length(std::string_view text);
std::string substring(std::string_view text, std::size_t start, std::size_t count = std::string::npos);
char32_t toUpper(char32_t character);
char32_t toLower(char32_t character);
std::string toUpper(std::string_view text);
std::string toLower(std::string_view text);
// Shortens strings of more than `count` characters, and ends them with `ending`. If `ending` itself is too
// long, the string is only cut.
std::string truncated(std::string_view text, std::size_t count, std::string_view ending = "...");
std::string_view trimmed(std::string_view text);  // without white space at its ends
std::string capitalized(std::string_view text);   // with a capital first letter

std::vector<std::string> split(std::string_view text, std::string_view separator);  // keeps empty pieces
std::string join(const std::vector<std::string>& pieces, std::string_view separator);

}  // namespace runtime
