#include "runtime/text.h"

namespace runtime {

static constexpr char32_t unreadable = 0xFFFD;

// Returns the character that begins at `position`, and advances `position` to the next one.
static char32_t next(std::string_view utf8, std::size_t& position) {
  const auto byte = [&](std::size_t index) { return static_cast<unsigned char>(utf8[index]); };
  const char32_t first = byte(position++);
  if (first < 0x80) return first;
  const int followers = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
  if (first < 0xC2 || first > 0xF4 || position + followers > utf8.size()) return unreadable;
  char32_t character = first & (0x3F >> followers);
  for (int i = 0; i < followers; ++i) {
    if ((byte(position + i) & 0xC0) != 0x80) return unreadable;
    character = character << 6 | (byte(position + i) & 0x3F);
  }
  const char32_t smallest[] = {0x80, 0x800, 0x10000};
  if (character < smallest[followers - 1] || character > 0x10FFFF || (character >> 11) == 0x1B) {
    return unreadable;
  }
  position += followers;
  return character;
}

std::u32string decode(std::string_view utf8) {
  std::u32string characters;
  characters.reserve(utf8.size());
  for (std::size_t position = 0; position < utf8.size();) characters += next(utf8, position);
  return characters;
}

std::string encode(std::u32string_view characters) {
  std::string utf8;
  utf8.reserve(characters.size());
  for (char32_t character : characters) {
    if (character > 0x10FFFF || (character >> 11) == 0x1B) character = unreadable;
    if (character < 0x80) {
      utf8 += static_cast<char>(character);
      continue;
    }
    const int followers = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    utf8 += static_cast<char>((0xF00 >> (followers + 1) & 0xFF) | character >> 6 * followers);
    for (int i = followers - 1; i >= 0; --i) utf8 += static_cast<char>(0x80 | (character >> 6 * i & 0x3F));
  }
  return utf8;
}

std::u16string toUtf16(std::string_view utf8) {
  std::u16string units;
  for (char32_t character : decode(utf8)) {
    if (character >= 0x10000) {
      character -= 0x10000;
      units += static_cast<char16_t>(0xD800 + (character >> 10));
      character = 0xDC00 + (character & 0x3FF);
    }
    units += static_cast<char16_t>(character);
  }
  return units;
}

std::uint32_t fnv1a(std::u16string_view text) {
  std::uint32_t hash = 2166136261u;
  for (const char16_t unit : text) hash = (hash ^ unit) * 16777619u;
  return hash;
}

std::size_t length(std::string_view text) {
  std::size_t count = 0;
  for (std::size_t position = 0; position < text.size(); ++count) next(text, position);
  return count;
}

std::string substring(std::string_view text, std::size_t start, std::size_t count) {
  std::size_t position = 0;
  const auto skip = [&](std::size_t characters) {
    for (; characters > 0 && position < text.size(); --characters) next(text, position);
    return position;
  };
  const std::size_t from = skip(start);
  return std::string(text.substr(from, skip(count) - from));
}

// Ranges of lowercase letters in the order Latin, Greek, Cyrillic, Armenian. `distance` is a lowercase
// letter's code minus that of its uppercase letter. In ranges with step 2, uppercase and lowercase letters
// alternate.
static constexpr struct {
  char32_t first, last;
  unsigned distance, step = 1;
} smallLetters[] = {{'a', 'z', 32},       {0xE0, 0xF6, 32},     {0xF8, 0xFE, 32},     {0x101, 0x12F, 1, 2},
                    {0x133, 0x137, 1, 2}, {0x13A, 0x148, 1, 2}, {0x14B, 0x177, 1, 2}, {0x17A, 0x17E, 1, 2},
                    {0x3AC, 0x3AC, 38},   {0x3AD, 0x3AF, 37},   {0x3B1, 0x3C1, 32},   {0x3C3, 0x3CB, 32},
                    {0x3CC, 0x3CC, 64},   {0x3CD, 0x3CE, 63},   {U'а', U'я', 32},     {U'ѐ', U'џ', 80},
                    {0x461, 0x481, 1, 2}, {0x48B, 0x4BF, 1, 2}, {0x4C2, 0x4CE, 1, 2}, {0x4D1, 0x52F, 1, 2},
                    {0x561, 0x586, 48}};

static bool isSmall(char32_t c, char32_t first, char32_t last, unsigned step) {
  return c >= first && c <= last && (c - first) % step == 0;
}

char32_t toUpper(char32_t c) {
  for (const auto& [first, last, distance, step] : smallLetters) {
    if (isSmall(c, first, last, step)) return c - distance;
  }
  return c;
}

char32_t toLower(char32_t c) {
  for (const auto& [first, last, distance, step] : smallLetters) {
    if (isSmall(c + distance, first, last, step)) return c + distance;
  }
  return c;
}

static std::string changeCase(std::string_view text, char32_t (*change)(char32_t)) {
  std::u32string characters = decode(text);
  for (char32_t& character : characters) character = change(character);
  return encode(characters);
}

std::string toUpper(std::string_view text) { return changeCase(text, toUpper); }
std::string toLower(std::string_view text) { return changeCase(text, toLower); }

std::string truncated(std::string_view text, std::size_t count, std::string_view ending) {
  const std::size_t whole = length(text), end = length(ending);
  if (whole <= end || count < end) return substring(text, 0, count);
  return whole > count ? substring(text, 0, count - end).append(ending) : std::string(text);
}

static bool isSpace(char32_t c) {
  return c == ' ' || (c >= 0x09 && c <= 0x0D) || c == 0x85 || c == 0xA0 || c == 0x1680 ||
         (c >= 0x2000 && c <= 0x200A) || c == 0x2028 || c == 0x2029 || c == 0x202F || c == 0x205F ||
         c == 0x3000 || c == 0xFEFF;
}

std::string_view trimmed(std::string_view text) {
  std::size_t start = text.npos, end = 0;
  for (std::size_t position = 0; position < text.size();) {
    const std::size_t here = position;
    if (isSpace(next(text, position))) continue;
    start = std::min(start, here);
    end = position;
  }
  return start == text.npos ? std::string_view() : text.substr(start, end - start);
}

std::string capitalized(std::string_view text) { return toUpper(substring(text, 0, 1)) + substring(text, 1); }

std::vector<std::string> split(std::string_view text, std::string_view separator) {
  std::vector<std::string> pieces;
  std::size_t start = 0;
  if (!separator.empty()) {
    for (std::size_t end; (end = text.find(separator, start)) != text.npos; start = end + separator.size()) {
      pieces.emplace_back(text.substr(start, end - start));
    }
  }
  pieces.emplace_back(text.substr(start));
  return pieces;
}

std::string join(const std::vector<std::string>& pieces, std::string_view separator) {
  std::string text;
  for (const std::string& piece : pieces) {
    if (&piece != &pieces.front()) text += separator;
    text += piece;
  }
  return text;
}

}  // namespace runtime
