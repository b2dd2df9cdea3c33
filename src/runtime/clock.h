// The time that a program sees. Tests turn it by hand.
#pragma once

#include <ctime>

namespace runtime {

class Clock {
 public:
  virtual ~Clock() = default;
  virtual double milliseconds() const = 0;  // since the start; never runs back
  virtual std::tm calendar() const = 0;     // local date and time
};

class SystemClock : public Clock {
 public:
  SystemClock();
  double milliseconds() const override;
  std::tm calendar() const override;

 private:
  double start_;
};

class ManualClock : public Clock {
 public:
  void advance(double milliseconds) { now_ += milliseconds; }
  double milliseconds() const override { return now_; }
  std::tm calendar() const override { return date; }

  std::tm date{};

 private:
  double now_ = 0;
};

}  // namespace runtime
