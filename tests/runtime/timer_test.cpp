#include "runtime/timer.h"

#include <gmock/gmock.h>

#include <chrono>

namespace runtime {

using namespace std::chrono_literals;
using testing::ElementsAre;

struct TimerTest : testing::Test {
  // Advances the clock, and then calls the timers that are due.
  void runTimersAfter(std::chrono::milliseconds time) {
    clock.advance(static_cast<double>(time.count()));
    timers.turn();
  }
  Timer::Function note(const std::string& word) {
    return [this, word] { notes.push_back(word + " " + std::to_string(static_cast<int>(timers.now()))); };
  }

  ManualClock clock;
  Log log;
  Errors errors{log};
  Timers timers{clock, errors};
  std::vector<std::string> notes;
};

TEST_F(TimerTest, DueTimersAreCalledInOrderOfDueTimeThenStart) {
  Timer slow(timers, 20, 2, note("slow"), note("slow ends"));
  Timer fast(timers, 10, 0, note("fast"));
  slow.start();
  fast.start();
  runTimersAfter(45ms);
  EXPECT_THAT(notes,
              ElementsAre("fast 10", "slow 20", "fast 20", "fast 30", "slow 40", "slow ends 40", "fast 40"));
  EXPECT_FALSE(slow.running());
  EXPECT_EQ(fast.currentCount(), 4);
}

TEST_F(TimerTest, LastTickMayRestartItsTimer) {
  int rounds = 0;
  Timer timer(timers, 500, 2);
  timer.tick = [&] {
    note("tick")();
    if (timer.currentCount() < 2) return;
    EXPECT_FALSE(timer.running());
    if (++rounds > 1) return;
    timer.reset();
    timer.start();
  };
  timer.completion = note("end");
  timer.start();
  for (int i = 0; i < 20; ++i) runTimersAfter(130ms);
  EXPECT_THAT(notes, ElementsAre("tick 500", "tick 1000", "tick 1500", "tick 2000", "end 2000"));
}

TEST_F(TimerTest, ChainedDelayedCallsDontDrift) {
  DelayedCalls calls(timers);
  std::function<void()> again = [&] {
    note("call")();
    if (notes.size() < 4) calls.after(20, again);
  };
  calls.after(20, again);
  runTimersAfter(33ms);
  EXPECT_THAT(notes, ElementsAre("call 20"));  // the next call is due at 40 ms
  runTimersAfter(33ms);
  runTimersAfter(33ms);
  runTimersAfter(0ms);
  EXPECT_THAT(notes, ElementsAre("call 20", "call 40", "call 60", "call 80"));
}

TEST_F(TimerTest, TimersDontFireInTheTurnThatStartedThem) {
  DelayedCall early, late;
  timers.beginTurn();
  early = DelayedCall(timers, 0, note("early"));
  timers.turn();
  late = DelayedCall(timers, 0, note("late"));
  EXPECT_THAT(notes, ElementsAre());
  timers.beginTurn();
  timers.turn();
  EXPECT_THAT(notes, ElementsAre("early 0", "late 0"));
}

TEST_F(TimerTest, LongStallDoesntCauseAFloodOfTicks) {
  Timer timer(timers, 100, 0, note("tick"));
  timer.start();
  runTimersAfter(60s);
  EXPECT_EQ(timer.currentCount(), 2);
  runTimersAfter(50ms);
  EXPECT_EQ(timer.currentCount(), 3);
}

TEST_F(TimerTest, TimersMayBeDestroyedInTheirOwnCallbacks) {
  auto timer = std::make_unique<Timer>(timers, 10, 1);
  const std::string word = "a text that is too long to lie inside a function object";
  timer->tick = [&, word] {
    timer.reset();
    notes.push_back(word);
  };
  timer->completion = note("must not come");
  timer->start();
  DelayedCall call(timers, 10, [&] {
    call.cancel();
    throw std::runtime_error("goes to the log");
  });
  log.sink = [&](const std::string& line) { notes.push_back(line); };
  DelayedCall stopped(timers, 10, note("must not come"));
  stopped.cancel();
  Timer restless(timers, 0, 3, note("restless"));
  restless.start();
  runTimersAfter(10ms);
  EXPECT_THAT(notes, ElementsAre("restless 0", "restless 1", "restless 2", word, "Error: goes to the log"));
}

}  // namespace runtime
