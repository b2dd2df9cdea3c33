#include "runtime/bytes.h"

#include <libdeflate.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cctype>
#include <memory>
#include <optional>
#include <span>
#include <stdexcept>

namespace runtime {

static_assert(std::endian::native == std::endian::little, "numbers are copied as they stand");

std::string inflate(std::string_view packed, std::size_t limit) {
  z_stream stream{};
  if (inflateInit(&stream) != Z_OK) throw std::runtime_error("not enough memory to unpack data");
  // zlib's input size has 32 bits, which is more than enough for the game's data.
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
  stream.avail_in = static_cast<uInt>(packed.size());
  std::string bytes;
  int result = Z_OK;
  while (result == Z_OK && bytes.size() <= limit) {
    std::array<char, 65536> part;
    stream.next_out = reinterpret_cast<Bytef*>(part.data());
    stream.avail_out = part.size();
    result = ::inflate(&stream, Z_NO_FLUSH);
    bytes.append(part.data(), part.size() - stream.avail_out);
  }
  inflateEnd(&stream);
  if (bytes.size() > limit) throw std::runtime_error("packed data is too long");
  if (result != Z_STREAM_END) throw std::runtime_error("packed data is broken");
  return bytes;
}

std::size_t inflate(std::string_view packed, std::span<char> bytes) {
  const std::unique_ptr<libdeflate_decompressor, void (*)(libdeflate_decompressor*)> decompressor(
      libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
  std::size_t packedLength = 0;
  // Without a pointer for the unpacked length (null), the data must fill `bytes` exactly.
  const bool isUnpacked = decompressor && libdeflate_zlib_decompress_ex(
                                              decompressor.get(), packed.data(), packed.size(), bytes.data(),
                                              bytes.size(), &packedLength, nullptr) == LIBDEFLATE_SUCCESS;
  if (!isUnpacked) throw std::runtime_error("packed data is broken");
  return packedLength;
}

static std::string compress(std::string_view bytes, int level) {
  const std::unique_ptr<libdeflate_compressor, void (*)(libdeflate_compressor*)> compressor(
      libdeflate_alloc_compressor(level), libdeflate_free_compressor);
  if (!compressor) throw std::runtime_error("not enough memory to pack data");
  const std::size_t longest = libdeflate_zlib_compress_bound(compressor.get(), bytes.size());
  std::string packed(longest, '\0');
  const std::size_t length =
      libdeflate_zlib_compress(compressor.get(), bytes.data(), bytes.size(), packed.data(), packed.size());
  packed.resize(length);
  return packed;
}

std::string deflate(std::string_view bytes) { return compress(bytes, 6); }
std::string deflateQuickly(std::string_view bytes) { return compress(bytes, 1); }

static std::string hexadecimal(std::span<const unsigned char> values) {
  std::string text;
  for (const unsigned char value : values) {
    text += {"0123456789abcdef"[value >> 4], "0123456789abcdef"[value & 15]};
  }
  return text;
}

static std::string digest(std::string_view bytes, const EVP_MD* kind) {
  std::array<unsigned char, EVP_MAX_MD_SIZE> values;
  unsigned size = 0;
  if (!EVP_Digest(bytes.data(), bytes.size(), values.data(), &size, kind, nullptr)) {
    throw std::runtime_error("the system's crypto library can't compute this digest");
  }
  return hexadecimal({values.data(), size});
}

std::string md5(std::string_view bytes) { return digest(bytes, EVP_md5()); }
std::string sha256(std::string_view bytes) { return digest(bytes, EVP_sha256()); }

std::string signature(std::string_view text, std::string_view secret) {
  unsigned char code[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  HMAC(EVP_sha256(), secret.data(), static_cast<int>(secret.size()),
       reinterpret_cast<const unsigned char*>(text.data()), text.size(), code, &size);
  return hexadecimal({code, size});
}

static constexpr std::string_view alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

std::string toBase64(std::string_view bytes) {
  std::string text;
  for (std::size_t i = 0; i < bytes.size(); i += 3) {
    // Three bytes are encoded as four characters of 6 bits each. Missing bytes at the end count as 0.
    const std::size_t numBytes = std::min<std::size_t>(3, bytes.size() - i);
    std::uint32_t group = 0;
    for (std::size_t k = 0; k < 3; ++k) {
      group = group << 8 | (k < numBytes ? static_cast<unsigned char>(bytes[i + k]) : 0);
    }
    for (std::size_t k = 0; k <= numBytes; ++k) text += alphabet[group >> (18 - 6 * k) & 63];
    text.append(3 - numBytes, '=');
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

std::string fromBase64(std::string_view text) {
  std::string bytes;
  for (; text.size() >= 4; text.remove_prefix(4)) {
    // Four characters of 6 bits each are three bytes. With padding, there is one byte less than characters.
    std::uint32_t group = 0;
    std::size_t numCharacters = 0;  // before the padding
    for (; numCharacters < 4 && text[numCharacters] != '='; ++numCharacters) {
      const std::size_t value = alphabet.find(text[numCharacters]);
      if (value == alphabet.npos) return bytes;
      group |= static_cast<std::uint32_t>(value) << (18 - 6 * numCharacters);
    }
    for (std::size_t k = 1; k < numCharacters; ++k) bytes += static_cast<char>(group >> (24 - 8 * k));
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

std::string toBase91(std::string_view bytes) {
  std::string text;
  std::uint32_t bits = 0;  // not encoded yet; the lowest bit comes first
  int numBits = 0;
  for (const char byte : bytes) {
    bits |= std::uint32_t{static_cast<unsigned char>(byte)} << numBits;
    numBits += 8;
    if (numBits < 14) continue;
    const int numTaken = numBitsInPair(bits);  // 13 or 14, depending on their value
    const std::uint32_t pair = bits & ((1u << numTaken) - 1);
    bits >>= numTaken;
    numBits -= numTaken;
    text += {alphabet91[pair % 91], alphabet91[pair / 91]};
  }
  if (numBits == 0) return text;
  // One character is enough for the rest of a single byte (up to 7 bits) if its value is less than 91.
  text += alphabet91[bits % 91];
  if (numBits > 7 || bits >= 91) text += alphabet91[bits / 91];
  return text;
}

std::string fromBase91(std::string_view text) {
  std::string bytes;
  std::uint32_t bits = 0;  // decoded, but not in `bytes` yet; the lowest bit comes first
  int numBits = 0;
  std::optional<std::uint32_t> firstOfPair;  // not set: the next character begins a pair
  for (const char character : text) {
    const std::size_t value = alphabet91.find(character);
    if (value == alphabet91.npos) continue;
    if (!firstOfPair) {
      firstOfPair = value;
      continue;
    }
    const std::uint32_t pair = *firstOfPair + static_cast<std::uint32_t>(value) * 91;
    firstOfPair.reset();
    bits |= pair << numBits;
    numBits += numBitsInPair(pair);  // 13 or 14, depending on their value
    while (numBits > 7) {
      bytes += static_cast<char>(bits);
      bits >>= 8;
      numBits -= 8;
    }
  }
  // A single character at the end contains the rest of the last byte.
  if (firstOfPair) bytes += static_cast<char>(bits | *firstOfPair << numBits);
  return bytes;
}

std::string encodeUriComponent(std::string_view text) {
  std::string encoded;
  for (const char character : text) {
    const auto code = static_cast<unsigned char>(character);
    if (std::isalnum(code) || std::string_view("-_.~").find(character) != std::string_view::npos) {
      encoded += character;
    } else {
      encoded += {'%', "0123456789ABCDEF"[code >> 4], "0123456789ABCDEF"[code & 15]};
    }
  }
  return encoded;
}

std::string_view ByteReader::take(std::size_t size) {
  if (size > rest_.size()) throw std::runtime_error("binary data ends too early");
  const std::string_view taken = rest_.substr(0, size);
  rest_.remove_prefix(size);
  return taken;
}

}  // namespace runtime
