// Texts that nobody guesses: ids of sessions and duels, salts.
#pragma once

#include <unistd.h>

#include <array>
#include <cstdint>
#include <stdexcept>
#include <string>

namespace server {

inline std::string secretText() {
  std::array<std::uint8_t, 16> bytes{};
  if (getentropy(bytes.data(), bytes.size()) != 0) throw std::runtime_error("the system keeps no secrets");
  std::string text;
  for (const std::uint8_t byte : bytes) {
    for (const int digit : {byte >> 4, byte & 15}) text += "0123456789abcdef"[digit];
  }
  return text;
}

}  // namespace server
