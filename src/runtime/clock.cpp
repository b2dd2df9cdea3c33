#include "runtime/clock.h"

#include <chrono>
#include <ctime>

namespace runtime {

// Returns the current time of a standard clock in milliseconds.
template <class StandardClock>
static double timeOf() {
  const std::chrono::duration<double, std::milli> time = StandardClock::now().time_since_epoch();
  return time.count();
}

SystemClock::SystemClock() : start_(timeOf<std::chrono::steady_clock>()) {}

double SystemClock::milliseconds() const { return timeOf<std::chrono::steady_clock>() - start_; }

double SystemClock::unixTime() const { return timeOf<std::chrono::system_clock>(); }

double SystemClock::utcOffset(double unixTime) const {
  const auto seconds = static_cast<std::time_t>(unixTime / 1000);
  std::tm local{};
  localtime_r(&seconds, &local);
  const auto offsetInSeconds = static_cast<double>(local.tm_gmtoff);
  return offsetInSeconds / 60;
}

}  // namespace runtime
