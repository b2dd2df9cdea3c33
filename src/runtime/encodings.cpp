#include "runtime/encodings.h"

#include <algorithm>
#include <cctype>
#include <cstdint>
#include <optional>

#include "runtime/lists.h"

namespace runtime {

static constexpr std::string_view alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Encodes each three bytes as four characters of 6 bits.
std::string toBase64(std::string_view bytes) {
  std::string text;
  for (std::size_t i = 0; i < bytes.size(); i += 3) {
    const std::string_view group = bytes.substr(i, 3);  // shorter at the end
    std::uint32_t bits = 0;                             // 24 bits; missing bytes count as 0
    for (std::size_t k = 0; k < 3; ++k) {
      const char byte = k < group.size() ? group[k] : '\0';
      bits = bits << 8 | static_cast<unsigned char>(byte);
    }

    const std::size_t numCharacters = group.size() + 1;  // enough for these bytes
    for (std::size_t k = 0; k < numCharacters; ++k) {
      const std::size_t shift = 18 - 6 * k;  // the highest 6 bits come first
      text += alphabet[(bits >> shift) & 63];
    }
    const std::size_t numMissing = 4 - numCharacters;
    text.append(numMissing, '=');
  }
  return text;
}

std::string toBase64Url(std::string_view bytes) {
  std::string text = toBase64(bytes);
  std::erase(text, '=');
  std::replace(text.begin(), text.end(), '+', '-');
  std::replace(text.begin(), text.end(), '/', '_');
  return text;
}

// Decodes each four characters of 6 bits as three bytes. With padding, three characters are two bytes, and
// two characters are one.
std::string fromBase64(std::string_view text) {
  std::string bytes;
  while (text.size() >= 4) {
    std::uint32_t bits = 0;         // 24 bits
    std::size_t numCharacters = 0;  // before the padding
    while (numCharacters < 4 && text[numCharacters] != '=') {
      const std::size_t value = alphabet.find(text[numCharacters]);
      const bool isValid = value != alphabet.npos;
      if (!isValid) return bytes;
      const std::size_t shift = 18 - 6 * numCharacters;  // the highest 6 bits come first
      bits |= static_cast<std::uint32_t>(value) << shift;
      ++numCharacters;
    }

    for (std::size_t k = 0; k + 1 < numCharacters; ++k) {
      const std::size_t shift = 16 - 8 * k;  // the first byte is in the highest 8 bits
      bytes += static_cast<char>(bits >> shift);
    }
    text.remove_prefix(4);
  }
  return bytes;
}

static constexpr std::string_view alphabet91 =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789!#$%&()*+,./:;<=>?@[]^_`{|}~\"";

// Returns how many of these bits a pair of characters encodes: 13 or 14. A pair has 91 * 91 = 8192 + 89
// values. This is enough for 13 bits, and for a 14th one if the lower 13 bits are at most 88.
static int numBitsInPair(std::uint32_t bits) {
  const std::uint32_t lower13 = bits & 8191;
  return lower13 > 88 ? 13 : 14;
}

// Encodes 13 or 14 bits at a time as a pair of characters.
std::string toBase91(std::string_view bytes) {
  std::string text;
  std::uint32_t bits = 0;  // not encoded yet; the lowest bit comes first
  int numBits = 0;
  for (const char byte : bytes) {
    bits |= std::uint32_t{static_cast<unsigned char>(byte)} << numBits;
    numBits += 8;
    if (numBits < 14) continue;  // a pair may need 14 bits

    const int numTaken = numBitsInPair(bits);
    const std::uint32_t mask = (1u << numTaken) - 1;
    const std::uint32_t pair = bits & mask;
    text += alphabet91[pair % 91];
    text += alphabet91[pair / 91];
    bits >>= numTaken;
    numBits -= numTaken;
  }
  if (numBits == 0) return text;

  // Up to 13 bits are left. One character is enough for the rest of a single byte if its value is below 91.
  text += alphabet91[bits % 91];
  const bool isOneEnough = numBits <= 7 && bits < 91;
  if (!isOneEnough) text += alphabet91[bits / 91];
  return text;
}

std::string fromBase91(std::string_view text) {
  std::string bytes;
  std::uint32_t bits = 0;  // decoded, but not in `bytes` yet; the lowest bit comes first
  int numBits = 0;
  std::optional<std::uint32_t> firstOfPair;  // not set: the next character begins a pair
  for (const char character : text) {
    const std::size_t value = alphabet91.find(character);
    if (value == alphabet91.npos) continue;  // such as a line break
    if (!firstOfPair) {
      firstOfPair = value;
      continue;
    }

    const std::uint32_t pair = *firstOfPair + static_cast<std::uint32_t>(value) * 91;
    firstOfPair.reset();
    bits |= pair << numBits;
    numBits += numBitsInPair(pair);
    while (numBits >= 8) {
      bytes += static_cast<char>(bits);  // the lowest 8 bits
      bits >>= 8;
      numBits -= 8;
    }
  }
  // A single character at the end contains the rest of the last byte.
  if (firstOfPair) bytes += static_cast<char>(bits | *firstOfPair << numBits);
  return bytes;
}

std::string encodeUriComponent(std::string_view text) {
  constexpr char digits[] = "0123456789ABCDEF";
  constexpr std::string_view plainSigns = "-_.~";
  std::string encoded;
  for (const char character : text) {
    const auto code = static_cast<unsigned char>(character);
    const bool isPlain = std::isalnum(code) || holds(plainSigns, character);
    if (isPlain) {
      encoded += character;
    } else {  // such as "%20" for a blank
      encoded += '%';
      encoded += digits[code / 16];
      encoded += digits[code % 16];
    }
  }
  return encoded;
}

}  // namespace runtime
