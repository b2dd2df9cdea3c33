// The program's time. Tests set it by hand.
#pragma once

namespace runtime {

class Clock {
 public:
  virtual ~Clock() = default;
  virtual double milliseconds() const = 0;  // since the start; never decreases
  virtual double unixTime() const = 0;      // in milliseconds; jumps if the device's clock is changed
  virtual double utcOffset(double unixTime) const = 0;  // minutes; local time minus UTC at that moment
};

class SystemClock : public Clock {
 public:
  SystemClock();
  double milliseconds() const override;
  double unixTime() const override;
  double utcOffset(double unixTime) const override;

 private:
  double start_;
};

class ManualClock : public Clock {
 public:
  void advance(double milliseconds) { now_ += milliseconds; }
  double milliseconds() const override { return now_; }
  double unixTime() const override { return startedAt + now_; }
  double utcOffset(double) const override { return offset; }

  double startedAt = 0, offset = 0;

 private:
  double now_ = 0;
};

}  // namespace runtime
