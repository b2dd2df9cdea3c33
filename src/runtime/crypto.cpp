/*
 * Turns bytes into hexadecimal text with the help of OpenSSL and the kernel's random source.
 * Digests, keyed codes and random ids each go into a fixed buffer on the stack, and one shared
 * helper writes the filled part as digits. No state is kept between calls.
 */
#include "runtime/crypto.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <sys/random.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <span>
#include <stdexcept>

namespace runtime {

// Returns two digits for each byte.
static std::string hexadecimal(std::span<const unsigned char> bytes) {
  constexpr char digits[] = "0123456789abcdef";
  std::string text;
  for (const unsigned char byte : bytes) {
    // The high half comes first: byte 0xA7 gives 10 and 7, so "a7".
    text += digits[byte / 16];
    text += digits[byte % 16];
  }
  return text;
}

// Returns the digest as hexadecimal digits. `kind` is the algorithm, such as `EVP_md5()`.
static std::string digest(std::string_view bytes, const EVP_MD* kind) {
  // Has room for the library's longest digest. `size` then tells how much was filled, such as 32
  // bytes for SHA-256, which become 64 digits.
  std::array<unsigned char, EVP_MAX_MD_SIZE> result;
  unsigned size = 0;
  const int isComputed = EVP_Digest(bytes.data(), bytes.size(), result.data(), &size, kind, /*impl=*/nullptr);
  if (!isComputed) throw std::runtime_error("the system's crypto library can't compute this digest");
  return hexadecimal({result.data(), size});
}

std::string md5(std::string_view bytes) { return digest(bytes, EVP_md5()); }
std::string sha256(std::string_view bytes) { return digest(bytes, EVP_sha256()); }

std::string signature(std::string_view text, std::string_view secret) {
  const auto* const textBytes = reinterpret_cast<const unsigned char*>(text.data());
  const int secretSize = static_cast<int>(secret.size());
  std::array<unsigned char, EVP_MAX_MD_SIZE> code;
  unsigned size = 0;
  HMAC(EVP_sha256(), secret.data(), secretSize, textBytes, text.size(), code.data(), &size);
  return hexadecimal({code.data(), size});
}

std::string randomHexDigits() {
  std::array<unsigned char, 16> bytes;
  const ssize_t numRandomBytes = getrandom(bytes.data(), bytes.size(), /*flags=*/0);
  // The call returns -1 on failure. A smaller count is refused, too, because the rest of the array
  // would be uninitialized.
  const bool isFilled = numRandomBytes == static_cast<ssize_t>(bytes.size());
  if (!isFilled) throw std::runtime_error(std::string("no random bits: ") + std::strerror(errno));
  return hexadecimal(bytes);
}

}  // namespace runtime
