// The unseeded random generator. Tests give it a seed.
#pragma once

#include <cstdint>
#include <random>

namespace runtime {

class Random {
 public:
  Random() : engine_(std::random_device{}()) {}
  explicit Random(std::uint64_t seed) : engine_(seed) {}

  // Returns a number from 0 (included) to 1 (excluded).
  double next() {
    const std::uint64_t bits = engine_() >> 11;  // 53 bits, as many as a double can store
    return static_cast<double>(bits) * 0x1p-53;
  }
  void seed(std::uint64_t seed) { engine_.seed(seed); }

 private:
  std::mt19937_64 engine_;
};

}  // namespace runtime
