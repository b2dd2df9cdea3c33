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
  double passed() const;

  const runtime::Clock& system_;
  runtime::Log& log_;
  // Unix time minus `passed()`, in milliseconds
  mutable double ahead_;
  mutable double leap_ = 0, since_ = 0;  // a jump that isn't followed yet, and since when
};

}  // namespace server
