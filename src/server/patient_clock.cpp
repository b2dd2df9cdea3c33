#include "server/patient_clock.h"

#include <cmath>
#include <string>

namespace server {

PatientClock::PatientClock(const runtime::Clock& system, runtime::Log& log)
    : system_(system), log_(log), unixTimeAtStart_(system.unixTime() - uptime()) {}

// Milliseconds that have passed since a fixed time, even if the machine was on standby meanwhile
double PatientClock::uptime() const { return system_.milliseconds() + system_.timeOnStandby(); }

void PatientClock::followSystemClock() {
  static constexpr double slightJump = 1000;  // milliseconds
  static constexpr double confirmationTime = 10 * 60e3;
  const double now = uptime();
  const double jump = system_.unixTime() - (unixTimeAtStart_ + now);
  if (std::abs(jump) <= slightJump) return adoptJump(jump);

  const bool isNew = std::abs(jump - unconfirmedJump_) > slightJump;
  if (isNew) {
    unconfirmedJump_ = jump;
    jumpedAt_ = now;
    logJump(jump, "; the game's will follow if that lasts ten minutes");
  }
  const bool hasLasted = now >= jumpedAt_ + confirmationTime;
  if (hasLasted) {
    logJump(jump, " for good, and the game's follows");
    adoptJump(jump);
  }
}

void PatientClock::adoptJump(double jump) {
  unixTimeAtStart_ += jump;
  unconfirmedJump_ = 0;
}

void PatientClock::logJump(double jump, const char* consequence) {
  const std::string seconds = std::to_string(std::lround(jump / 1000));
  log_.write("The system's clock has jumped by " + seconds + " s" + consequence);
}

}  // namespace server
