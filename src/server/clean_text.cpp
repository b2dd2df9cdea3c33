#include "server/clean_text.h"

#include <nlohmann/json.hpp>

#include "runtime/text.h"

namespace server {

namespace {

struct Range {
  char32_t first, last;
};

// Zero-width joiners stay: some scripts need them.
constexpr Range unwanted[] = {{0x00, 0x1F},     {0x7F, 0x9F},      {0x61C, 0x61C},   {0x200B, 0x200B},
                              {0x200E, 0x200F}, {0x2028, 0x202E},  {0x2060, 0x206F}, {0xFEFF, 0xFEFF},
                              {0xFFF9, 0xFFFB}, {0xE0000, 0xE0FFF}};

// Spaces of all kinds, joiners, filler letters, and characters without a meaning of their own
constexpr Range invisible[] = {{0x20, 0x20},       {0xA0, 0xA0},       {0xAD, 0xAD},       {0x115F, 0x1160},
                               {0x1680, 0x1680},   {0x17B4, 0x17B5},   {0x180B, 0x180F},   {0x2000, 0x200D},
                               {0x202F, 0x202F},   {0x205F, 0x205F},   {0x2800, 0x2800},   {0x3000, 0x3000},
                               {0x3164, 0x3164},   {0xE000, 0xF8FF},   {0xFFA0, 0xFFA0},   {0xFFF0, 0xFFF8},
                               {0xFFFC, 0xFFFF},   {0x1BCA0, 0x1BCA3}, {0x1D159, 0x1D159}, {0x1D173, 0x1D17A},
                               {0xF0000, 0x10FFFF}};

// Combining marks above or below the previous letter
constexpr Range accents[] = {{0x300, 0x36F},   {0x483, 0x489},   {0x591, 0x5BD},   {0x610, 0x61A},
                             {0x64B, 0x65F},   {0x6D6, 0x6DC},   {0x6DF, 0x6E8},   {0x900, 0x903},
                             {0x93A, 0x93C},   {0x941, 0x94D},   {0xE31, 0xE31},   {0xE34, 0xE3A},
                             {0xE47, 0xE4E},   {0x1AB0, 0x1AFF}, {0x1DC0, 0x1DFF}, {0x20D0, 0x20FF},
                             {0x302A, 0x302D}, {0xFE00, 0xFE0F}, {0xFE20, 0xFE2F}};

// Whether the character is in one of these ranges of Unicode characters
bool isAmong(const auto& ranges, char32_t character) {
  for (const Range& range : ranges) {
    if (character >= range.first && character <= range.last) return true;
  }
  return false;
}

}  // namespace

std::string cleaned(std::string_view text, std::size_t longest) {
  static constexpr int mostAccents = 2;  // on each letter
  std::u32string clean;
  int accentsInARow = 0;  // since the last letter
  bool isAnythingVisible = false;
  for (const char32_t character : runtime::decode(text)) {
    if (character == '\n' || character == '\t') {
      clean += U' ';  // otherwise two words would become one
    } else if (isAmong(accents, character)) {
      ++accentsInARow;
      if (accentsInARow <= mostAccents) clean += character;
    } else if (!isAmong(unwanted, character)) {
      accentsInARow = 0;
      clean += character;
      if (!isAmong(invisible, character)) isAnythingVisible = true;
    }
  }
  if (!isAnythingVisible) return "";
  const std::string line = runtime::encode(clean);
  return runtime::substring(runtime::trimmed(line), /*start=*/0, longest);
}

std::string quote(const runtime::Record& words, std::size_t longest) {
  // Invalid UTF-8 is replaced, since `dump` would throw otherwise.
  const auto replace = runtime::Record::error_handler_t::replace;
  const std::string json = words.dump(/*indent=*/-1, /*indent_char=*/' ', /*ensure_ascii=*/false, replace);
  // Cut first, because cleaning all of a huge request would take long.
  const std::string beginning = runtime::substring(json, /*start=*/0, longest);
  return cleaned(beginning, longest);
}

std::string messageForLog(const std::exception& error) {
  static constexpr std::size_t longest = 300;
  return cleaned(error.what(), longest);
}

}  // namespace server
