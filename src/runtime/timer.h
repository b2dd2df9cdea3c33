// Timers and delayed calls. Destroying one cancels it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "runtime/clock.h"
#include "runtime/log.h"

namespace runtime {

class Timer;

// Runs all timers and delayed calls, once in each turn of the loop. Due ticks are called in the order of
// their due times, and ticks due at the same time in the order in which their timers were started. No tick is
// skipped. The time advances by at most 250 ms per turn.
class Timers {
 public:
  Timers(const Clock& clock, Errors& errors);
  ~Timers();

  // To be called at the start of a turn, before input. Timers started afterwards wait for the next turn.
  void beginTurn();
  void turn();         // calls all due ticks
  double now() const;  // in milliseconds; inside a tick, the time at which it was due

 private:
  friend class Timer;
  struct Entry;
  std::shared_ptr<Entry> nextDue(double turnTime, std::uint64_t numStartsBeforeTurn) const;
  void tick(Entry& entry);

  const Clock& clock_;
  Errors& errors_;
  std::vector<std::shared_ptr<Entry>> running_;
  double turnTime_ = 0;                               // the time of the last turn
  double lastClockTime_;                              // the clock's time at the last turn
  std::optional<double> dueTime_;                     // inside a tick, the time at which it was due
  std::uint64_t numStarts_ = 0;                       // how often a timer has been started
  std::optional<std::uint64_t> numStartsBeforeTurn_;  // only set from `beginTurn` to `turn`
};

// Ticks every `delay` milliseconds (at least 1 ms apart), `repeatCount` times (0: without end). It never
// ticks in the turn in which it was started.
class Timer {
 public:
  using Function = std::function<void()>;

  explicit Timer(Timers& timers, double delay = 0, int repeatCount = 0, Function tick = {},
                 Function completion = {});
  Timer(const Timer&) = delete;
  ~Timer();

  void start();  // does nothing if it is running
  void stop();   // stops without changing currentCount()
  void reset();  // stops, and counts from 0 again
  bool running() const;
  int currentCount() const { return count_; }

  double delay;
  int repeatCount;
  // `currentCount()` already includes the current tick. During the last tick, the timer has already stopped.
  Function tick;
  Function completion;  // called after the last tick, unless `tick` has started the timer again

 private:
  friend class Timers;
  Timers& timers_;
  std::shared_ptr<Timers::Entry> entry_;
  int count_ = 0;
};

// A single delayed call. Destroying this or `cancel` cancels it, even from inside the call itself.
class DelayedCall {
 public:
  DelayedCall() = default;
  DelayedCall(Timers& timers, double delay, std::function<void()> call);  // milliseconds; 0: in the next turn

  bool pending() const { return timer_ && timer_->running(); }
  void cancel() { timer_.reset(); }

 private:
  std::unique_ptr<Timer> timer_;
};

// Delayed calls that don't need names, but have to be cancelled together, for example at the end of a battle.
class DelayedCalls {
 public:
  explicit DelayedCalls(Timers& timers) : timers_(timers) {}

  void after(double delay, std::function<void()> call);  // in milliseconds
  void inNextTurn(std::function<void()> call) { after(0, std::move(call)); }
  void clear();  // cancels all calls

 private:
  Timers& timers_;
  std::vector<DelayedCall> calls_;
};

}  // namespace runtime
