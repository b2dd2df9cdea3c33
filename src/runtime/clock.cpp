#include "runtime/clock.h"

#include <chrono>
#include <ctime>

namespace runtime {

template <class Clock>
static double reading() {
  return std::chrono::duration<double, std::milli>(Clock::now().time_since_epoch()).count();
}

SystemClock::SystemClock() : start_(reading<std::chrono::steady_clock>()) {}

double SystemClock::milliseconds() const { return reading<std::chrono::steady_clock>() - start_; }

double SystemClock::unixTime() const { return reading<std::chrono::system_clock>(); }

double SystemClock::utcOffset(double unixTime) const {
  const auto seconds = static_cast<std::time_t>(unixTime / 1000);
  std::tm local{};
  localtime_r(&seconds, &local);
  return static_cast<double>(local.tm_gmtoff) / 60;  // in minutes
}

}  // namespace runtime
