// The clock for the players' time. It follows a jump of the system clock only if that lasts. Otherwise a jump
// ahead by weeks, even for a moment, would leave players who are online without daily quests until that date.
#pragma once

#include "runtime/clock.h"
#include "runtime/log.h"

namespace server {

class PatientClock : public runtime::Clock {
 public:
  PatientClock(const runtime::Clock& system, runtime::Log& log);

  // Compares this clock with the system's. Call it all the time: adopts slight differences at once, and jumps
  // once they have lasted for ten minutes.
  void followSystemClock();

  double milliseconds() const override { return system_.milliseconds(); }
  double unixTime() const override { return unixTimeAtStart_ + uptime(); }
  double utcOffset(double unixTime) const override { return system_.utcOffset(unixTime); }
  double timeOnStandby() const override { return system_.timeOnStandby(); }

 private:
  double uptime() const;
  void adoptJump(double jump);
  void logJump(double jump, const char* consequence);

  const runtime::Clock& system_;
  runtime::Log& log_;
  // All in milliseconds
  double unixTimeAtStart_;      // this clock's Unix time when `uptime()` was 0
  double unconfirmedJump_ = 0;  // a jump of the system clock that isn't adopted yet; 0: there is none
  double jumpedAt_ = 0;         // the `uptime()` at which it was noticed
};

}  // namespace server
