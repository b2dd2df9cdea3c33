// Timers and delayed calls. Each ends with the object that holds it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "runtime/clock.h"
#include "runtime/log.h"

namespace runtime {

class Timer;

// Lets timers fire and calls run, once in each turn of the loop.
// Every tick that fell due comes, ordered by due time and then by start; a turn moves on by 250 ms at most.
class Timers {
 public:
  Timers(const Clock& clock, Errors& errors);
  ~Timers();

  void beginTurn();  // where a turn of the loop begins: what is started from here on waits for the next one
  void turn();
  double now() const;  // inside a tick: the time at which it fell due

 private:
  friend class Timer;
  struct Entry;
  void fire(Entry& entry);

  const Clock& clock_;
  Errors& errors_;
  std::vector<std::shared_ptr<Entry>> running_;
  double now_ = 0, lastReading_;
  bool ticking_ = false;
  std::uint64_t starts_ = 0;
  std::uint64_t waiting_ = noneWaits;  // timers from this start on don't fire yet
  static constexpr std::uint64_t noneWaits = ~std::uint64_t{0};
};

// Ticks every `delay` milliseconds (at least 1 between two ticks), `repeatCount` times (0: without end). It
// never ticks in the turn that started it.
class Timer {
 public:
  using Function = std::function<void()>;

  explicit Timer(Timers& timers, double delay = 0, int repeatCount = 0, Function tick = {},
                 Function completion = {});
  Timer(const Timer&) = delete;
  ~Timer();

  void start();  // nothing while it runs
  void stop();   // keeps the count
  void reset();  // stops and counts from 0 again
  bool running() const;
  int currentCount() const { return count_; }

  double delay;
  int repeatCount;
  // When a tick is called, the count has grown, and on the last tick the timer has stopped.
  Function tick;
  Function completion;  // after the last tick, unless that one started the timer again

 private:
  friend class Timers;
  Timers& timers_;
  std::shared_ptr<Timers::Entry> entry_;
  int count_ = 0;
};

// A call that comes once. Its end or cancel, also from inside the call itself, forgets it.
class DelayedCall {
 public:
  DelayedCall() = default;
  DelayedCall(Timers& timers, double delay, std::function<void()> call);  // delay 0: in the next turn

  bool pending() const { return timer_ && timer_->running(); }
  void cancel() { timer_.reset(); }

 private:
  std::unique_ptr<Timer> timer_;
};

// Calls that nobody keeps by name but that must end together, as with a battle.
class DelayedCalls {
 public:
  explicit DelayedCalls(Timers& timers) : timers_(timers) {}

  void after(double delay, std::function<void()> call);
  void inNextTurn(std::function<void()> call) { after(0, std::move(call)); }
  void clear();

 private:
  Timers& timers_;
  std::vector<DelayedCall> calls_;
};

}  // namespace runtime
