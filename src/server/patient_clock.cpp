#include "server/patient_clock.h"

#include <cmath>
#include <ctime>
#include <string>

namespace server {

PatientClock::PatientClock(const runtime::Clock& system, runtime::Log& log)
    : system_(system), log_(log), unixTimeAtStart_(system.unixTime() - uptime()) {}

// Milliseconds that have passed since a fixed time, even if the machine was on standby meanwhile
double PatientClock::uptime() const {
  const auto read = [](clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
  };
  // Only CLOCK_BOOTTIME goes on during standby, so the difference is the time on standby.
  return system_.milliseconds() + read(CLOCK_BOOTTIME) - read(CLOCK_MONOTONIC);
}

double PatientClock::unixTime() const {
  const double now = uptime();
  followSystemClock(now);
  return unixTimeAtStart_ + now;
}

// Compares the game's time with the system clock. Adopts slight differences at once, and jumps once they have
// lasted for ten minutes. This is const, since each reading of the time does it. `now` is the uptime.
void PatientClock::followSystemClock(double now) const {
  static constexpr double slight = 1000, lasting = 10 * 60e3;  // milliseconds
  const double gameTime = unixTimeAtStart_ + now, jump = system_.unixTime() - gameTime;
  const auto adoptJump = [&] {
    unixTimeAtStart_ += jump;
    unconfirmedJump_ = 0;
  };
  if (std::abs(jump) <= slight) return adoptJump();

  const auto logJump = [&](const char* consequence) {
    log_.write("The system's clock has jumped by " + std::to_string(std::lround(jump / 1000)) + " s" +
               consequence);
  };
  const bool isNew = std::abs(jump - unconfirmedJump_) > slight;
  if (isNew) {
    unconfirmedJump_ = jump;
    jumpedAt_ = now;
    logJump("; the game's will follow if that lasts ten minutes");
  }
  if (now >= jumpedAt_ + lasting) {
    logJump(" for good, and the game's follows");
    adoptJump();
  }
}

}  // namespace server
