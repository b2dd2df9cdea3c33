// The clock for the players' time. It follows a jump of the system clock only if that lasts. Otherwise a jump
// ahead by weeks, even for a moment, would leave players who are online without daily quests until that date.
#pragma once

#include "runtime/clock.h"
#include "runtime/log.h"

namespace server {

class PatientClock : public runtime::Clock {
 public:
  PatientClock(const runtime::Clock& system, runtime::Log& log);

  double milliseconds() const override { return system_.milliseconds(); }
  double unixTime() const override;
  double utcOffset(double unixTime) const override { return system_.utcOffset(unixTime); }

 private:
  double uptime() const;
  // These change the clock, but are const, since `unixTime` calls them.
  void followSystemClock(double now) const;
  void adoptJump(double jump) const;
  void logJump(double jump, const char* consequence) const;

  const runtime::Clock& system_;
  runtime::Log& log_;
  // All in milliseconds
  mutable double unixTimeAtStart_;      // the game's Unix time when `uptime()` was 0
  mutable double unconfirmedJump_ = 0;  // a jump of the system clock that isn't adopted yet; 0: there is none
  mutable double jumpedAt_ = 0;         // the `uptime()` at which it was noticed
};

}  // namespace server
