// The clock for players' time. If a system clock jumps ahead by weeks for a moment, players who are online
// would have no daily quests until that date. So this clock continues, and follows a jump only if it lasts.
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
