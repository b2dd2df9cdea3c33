#include "runtime/text.h"

namespace runtime {

static constexpr char32_t unreadable = 0xFFFD;  // takes the place of invalid bytes

static bool isValid(char32_t character) {
  const bool isSurrogate = character >= 0xD800 && character <= 0xDFFF;
  return character <= 0x10FFFF && !isSurrogate;
}

// Returns the character that begins at `position`, and advances `position` to the next one. An invalid byte
// counts as one character.
static char32_t nextCharacter(std::string_view utf8, std::size_t& position) {
  const auto byteAt = [&](std::size_t index) { return static_cast<unsigned char>(utf8[index]); };
  const char32_t firstByte = byteAt(position);
  ++position;
  if (firstByte < 0x80) return firstByte;  // ASCII characters have a single byte

  // The first byte tells how many others belong to the character.
  int numFollowing = 1;
  if (firstByte >= 0xE0) numFollowing = 2;
  if (firstByte >= 0xF0) numFollowing = 3;
  const bool isFirstByteValid = firstByte >= 0xC2 && firstByte <= 0xF4;
  const bool isTruncated = position + numFollowing > utf8.size();
  if (!isFirstByteValid || isTruncated) return unreadable;

  char32_t character = firstByte & (0x3F >> numFollowing);  // the first byte's share of the character's bits
  for (int i = 0; i < numFollowing; ++i) {
    const char32_t byte = byteAt(position + i);
    const bool isFollowingByte = (byte & 0xC0) == 0x80;
    if (!isFollowingByte) return unreadable;
    character = character << 6 | (byte & 0x3F);
  }
  constexpr char32_t smallestCharacters[] = {0x80, 0x800, 0x10000};         // by number of following bytes
  const bool isTooLong = character < smallestCharacters[numFollowing - 1];  // fewer bytes would be enough
  if (isTooLong || !isValid(character)) return unreadable;
  position += numFollowing;
  return character;
}

std::u32string decode(std::string_view utf8) {
  std::u32string characters;
  characters.reserve(utf8.size());
  std::size_t position = 0;
  while (position < utf8.size()) characters += nextCharacter(utf8, position);
  return characters;
}

std::string encode(std::u32string_view characters) {
  std::string utf8;
  utf8.reserve(characters.size());
  for (char32_t character : characters) {
    if (!isValid(character)) character = unreadable;
    if (character < 0x80) {
      utf8 += static_cast<char>(character);
      continue;
    }

    int numFollowing = 1;  // bytes after the first one, each with six bits of the character
    if (character >= 0x800) numFollowing = 2;
    if (character >= 0x10000) numFollowing = 3;
    constexpr char32_t firstByteMarks[] = {/*unused*/ 0, 0xC0, 0xE0, 0xF0};  // by number of following bytes
    const char32_t highestBits = character >> (6 * numFollowing);
    utf8 += static_cast<char>(firstByteMarks[numFollowing] | highestBits);
    for (int i = numFollowing - 1; i >= 0; --i) {
      const char32_t sixBits = (character >> (6 * i)) & 0x3F;
      utf8 += static_cast<char>(0x80 | sixBits);
    }
  }
  return utf8;
}

std::u16string toUtf16(std::string_view utf8) {
  std::u16string units;
  for (const char32_t character : decode(utf8)) {
    if (character < 0x10000) {
      units += static_cast<char16_t>(character);
    } else {  // needs two units, called surrogates, with ten bits in each
      const char32_t offset = character - 0x10000;
      const char32_t highBits = offset >> 10;
      const char32_t lowBits = offset & 0x3FF;
      units += static_cast<char16_t>(0xD800 + highBits);
      units += static_cast<char16_t>(0xDC00 + lowBits);
    }
  }
  return units;
}

std::uint32_t fnv1a(std::u16string_view text) {
  std::uint32_t hash = 2166136261u;  // this number and the factor belong to the algorithm
  for (const char16_t unit : text) {
    hash ^= unit;
    hash *= 16777619u;
  }
  return hash;
}

std::size_t length(std::string_view text) {
  std::size_t numCharacters = 0;
  std::size_t position = 0;
  while (position < text.size()) {
    nextCharacter(text, position);
    ++numCharacters;
  }
  return numCharacters;
}

// Returns the position that is `numCharacters` after the given one, or the end of the text.
static std::size_t skipCharacters(std::string_view text, std::size_t position, std::size_t numCharacters) {
  while (numCharacters > 0 && position < text.size()) {
    nextCharacter(text, position);
    --numCharacters;
  }
  return position;
}

std::string substring(std::string_view text, std::size_t start, std::size_t count) {
  const std::size_t startPosition = skipCharacters(text, /*position=*/0, start);
  const std::size_t endPosition = skipCharacters(text, startPosition, count);
  const std::size_t numBytes = endPosition - startPosition;
  return std::string(text.substr(startPosition, numBytes));
}

// A range of lowercase letters
struct SmallLetters {
  char32_t first, last;
  unsigned distance;  // a lowercase letter's code minus that of its uppercase letter
  unsigned step = 1;  // 2: uppercase and lowercase letters alternate
  bool contain(char32_t character) const {
    return character >= first && character <= last && (character - first) % step == 0;
  }
};
// In the order Latin, Greek, Cyrillic, Armenian
static constexpr SmallLetters smallLetters[] = {
    {'a', 'z', 32},       {0xE0, 0xF6, 32},     {0xF8, 0xFE, 32},     {0x101, 0x12F, 1, 2},
    {0x133, 0x137, 1, 2}, {0x13A, 0x148, 1, 2}, {0x14B, 0x177, 1, 2}, {0x17A, 0x17E, 1, 2},
    {0x3AC, 0x3AC, 38},   {0x3AD, 0x3AF, 37},   {0x3B1, 0x3C1, 32},   {0x3C3, 0x3CB, 32},
    {0x3CC, 0x3CC, 64},   {0x3CD, 0x3CE, 63},   {U'а', U'я', 32},     {U'ѐ', U'џ', 80},
    {0x461, 0x481, 1, 2}, {0x48B, 0x4BF, 1, 2}, {0x4C2, 0x4CE, 1, 2}, {0x4D1, 0x52F, 1, 2},
    {0x561, 0x586, 48}};

char32_t toUpper(char32_t character) {
  for (const SmallLetters& letters : smallLetters) {
    if (letters.contain(character)) return character - letters.distance;
  }
  return character;  // isn't a lowercase letter
}

char32_t toLower(char32_t character) {
  for (const SmallLetters& letters : smallLetters) {
    const char32_t smallLetter = character + letters.distance;  // if `character` is one of their capitals
    if (letters.contain(smallLetter)) return smallLetter;
  }
  return character;  // isn't an uppercase letter
}

// Applies `toUpper` or `toLower` to each character.
static std::string changeCase(std::string_view text, char32_t (*change)(char32_t)) {
  std::u32string characters = decode(text);
  for (char32_t& character : characters) character = change(character);
  return encode(characters);
}

std::string toUpper(std::string_view text) { return changeCase(text, toUpper); }
std::string toLower(std::string_view text) { return changeCase(text, toLower); }

std::string truncated(std::string_view text, std::size_t count, std::string_view ending) {
  if (length(text) <= count) return std::string(text);
  const std::size_t endingLength = length(ending);
  if (endingLength > count) return substring(text, /*start=*/0, count);
  const std::string beginning = substring(text, /*start=*/0, count - endingLength);
  return beginning + std::string(ending);
}

// Whether the character is white space according to Unicode. The byte order mark U+FEFF counts, too.
static bool isSpace(char32_t c) {
  return c == ' ' || (c >= 0x09 && c <= 0x0D) || c == 0x85 || c == 0xA0 || c == 0x1680 ||
         (c >= 0x2000 && c <= 0x200A) || c == 0x2028 || c == 0x2029 || c == 0x202F || c == 0x205F ||
         c == 0x3000 || c == 0xFEFF;
}

std::string_view trimmed(std::string_view text) {
  // The part without outer white space. `start` is `npos` until another character is found.
  std::size_t start = text.npos;
  std::size_t end = 0;
  std::size_t position = 0;
  while (position < text.size()) {
    const std::size_t characterStart = position;
    const char32_t character = nextCharacter(text, position);
    if (isSpace(character)) continue;
    if (start == text.npos) start = characterStart;
    end = position;
  }
  if (start == text.npos) return {};
  return text.substr(start, end - start);
}

std::string capitalized(std::string_view text) {
  const std::string firstLetter = substring(text, /*start=*/0, /*count=*/1);
  const std::string rest = substring(text, /*start=*/1);
  return toUpper(firstLetter) + rest;
}

std::vector<std::string> split(std::string_view text, std::string_view separator) {
  if (separator.empty()) return {std::string(text)};
  std::vector<std::string> pieces;
  std::size_t start = 0;
  std::size_t end = text.find(separator);
  while (end != text.npos) {
    pieces.emplace_back(text.substr(start, end - start));
    start = end + separator.size();
    end = text.find(separator, start);
  }
  pieces.emplace_back(text.substr(start));  // what follows the last separator
  return pieces;
}

std::string join(const std::vector<std::string>& pieces, std::string_view separator) {
  std::string text;
  for (const std::string& piece : pieces) {
    const bool isFirst = &piece == &pieces.front();
    if (!isFirst) text += separator;
    text += piece;
  }
  return text;
}

}  // namespace runtime
