#include "runtime/clock.h"

#include <chrono>

namespace runtime {

static double steadyMilliseconds() {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch())
      .count();
}

SystemClock::SystemClock() : start_(steadyMilliseconds()) {}

double SystemClock::milliseconds() const { return steadyMilliseconds() - start_; }

std::tm SystemClock::calendar() const {
  const std::time_t now = std::time(nullptr);
  std::tm date{};
  localtime_r(&now, &date);
  return date;
}

}  // namespace runtime
