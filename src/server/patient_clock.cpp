#include "server/patient_clock.h"

#include <cmath>
#include <ctime>
#include <string>

namespace server {

PatientClock::PatientClock(const runtime::Clock& system, runtime::Log& log)
    : system_(system), log_(log), ahead_(system.unixTime() - passed()) {}

// Milliseconds that have passed since a fixed time, even if the machine was on standby meanwhile
double PatientClock::passed() const {
  const auto read = [](clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
  };
  return system_.milliseconds() + read(CLOCK_BOOTTIME) - read(CLOCK_MONOTONIC);
}

double PatientClock::unixTime() const {
  static constexpr double slight = 1000, lasting = 10 * 60e3;
  const double now = passed(), leap = system_.unixTime() - (now + ahead_);
  const bool isSlight = std::abs(leap) <= slight;
  const auto tell = [&](const char* consequence) {
    log_.write("The system's clock has jumped by " + std::to_string(std::lround(leap / 1000)) + " s" +
               consequence);
  };
  if (!isSlight && std::abs(leap - leap_) > slight) {
    leap_ = leap;
    since_ = now;
    tell("; the game's will follow if that lasts ten minutes");
  }
  if (isSlight || now >= since_ + lasting) {
    if (!isSlight) tell(" for good, and the game's follows");
    ahead_ += leap;
    leap_ = 0;
  }
  return now + ahead_;
}

}  // namespace server
