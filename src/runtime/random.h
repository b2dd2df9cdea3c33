// The unseeded random generator. Tests give it a seed.
#pragma once

#include <cstdint>
#include <random>

namespace runtime {

class Random {
 public:
  Random() : engine_(std::random_device{}()) {}
  explicit Random(std::uint64_t seed) : engine_(seed) {}

  double next() { return static_cast<double>(engine_() >> 11) * 0x1p-53; }  // in [0, 1)
  void seed(std::uint64_t seed) { engine_.seed(seed); }

 private:
  std::mt19937_64 engine_;
};

}  // namespace runtime
