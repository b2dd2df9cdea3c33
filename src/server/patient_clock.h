// The time by which players live. A system's clock may leap by weeks for a moment, and whoever played
// meanwhile would have no daily quests until then: this one goes on, and follows a leap once it has lasted.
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
  mutable double ahead_;                 // of what has passed, in milliseconds
  mutable double leap_ = 0, since_ = 0;  // that isn't followed yet
};

}  // namespace server
