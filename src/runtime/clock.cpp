#include "runtime/clock.h"

#include <ctime>

namespace runtime {

// Returns the time that one of the system's clocks shows, in milliseconds.
static double timeOf(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
}

SystemClock::SystemClock() : start_(timeOf(CLOCK_MONOTONIC)) {}

double SystemClock::milliseconds() const { return timeOf(CLOCK_MONOTONIC) - start_; }

double SystemClock::unixTime() const { return timeOf(CLOCK_REALTIME); }

double SystemClock::utcOffset(double unixTime) const {
  const auto seconds = static_cast<std::time_t>(unixTime / 1000);
  std::tm local{};
  localtime_r(&seconds, &local);
  const auto offsetInSeconds = static_cast<double>(local.tm_gmtoff);
  return offsetInSeconds / 60;
}

// Of these two clocks, only the first one advances during standby.
double SystemClock::timeOnStandby() const { return timeOf(CLOCK_BOOTTIME) - timeOf(CLOCK_MONOTONIC); }

}  // namespace runtime
