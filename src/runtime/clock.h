// The program's time. Tests set it by hand.
#pragma once

namespace runtime {

class Clock {
 public:
  virtual ~Clock() = default;
  virtual double milliseconds() const = 0;  // since the start; never decreases
  virtual double unixTime() const = 0;      // in milliseconds; jumps if the device's clock is changed
  virtual double utcOffset(double unixTime) const = 0;  // minutes; local time minus UTC at that moment
  // How many milliseconds the machine has been on standby since it was switched on. `milliseconds` doesn't
  // count this time.
  virtual double timeOnStandby() const = 0;
};

class SystemClock : public Clock {
 public:
  SystemClock();
  double milliseconds() const override;
  double unixTime() const override;
  double utcOffset(double unixTime) const override;
  double timeOnStandby() const override;

 private:
  double start_;
};

class ManualClock : public Clock {
 public:
  void advance(double milliseconds) { now_ += milliseconds; }
  double milliseconds() const override { return now_; }
  double unixTime() const override { return startedAt + now_; }
  double utcOffset(double) const override { return offset; }
  double timeOnStandby() const override { return standby; }

  double startedAt = 0, offset = 0, standby = 0;

 private:
  double now_ = 0;
};

}  // namespace runtime
