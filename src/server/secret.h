// Texts that nobody guesses: ids of sessions and duels, salts.
#pragma once

#include <random>
#include <string>

namespace server {

inline std::string secretText() {
  std::random_device random;
  std::string text;
  for (int i = 0; i < 32; ++i) text += "0123456789abcdef"[random() & 15];
  return text;
}

}  // namespace server
