// Random values that nobody can guess: ids of sessions and duels, salts, draws
#pragma once

#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>

#include "runtime/crypto.h"

namespace server {

inline void fillWithRandomBytes(std::span<std::uint8_t> bytes) {
  static constexpr std::size_t mostAtOnce = 256;  // the limit of getentropy
  while (!bytes.empty()) {
    const std::size_t length = std::min(mostAtOnce, bytes.size());
    const bool isFilled = getentropy(bytes.data(), length) == 0;
    if (!isFilled) throw std::runtime_error("the system provides no random numbers");
    bytes = bytes.subspan(length);  // the rest
  }
}

inline constexpr std::size_t randomSecretLength = 32;  // hexadecimal digits
inline std::string randomSecret() { return runtime::randomHexDigits(); }

}  // namespace server
