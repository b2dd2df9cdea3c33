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

// The notes contain the time of each call in milliseconds, even if several calls are late.
TEST_F(TimerTest, DueTimersAreCalledInOrderOfDueTimeThenStart) {
  constexpr int endless = 0;
  Timer slow(timers, /*delay=*/20, /*repeatCount=*/2, note("slow"), /*completion=*/note("slow ends"));
  Timer fast(timers, /*delay=*/10, endless, note("fast"));
  slow.start();
  fast.start();

  runTimersAfter(45ms);
  EXPECT_THAT(notes,
              ElementsAre("fast 10", "slow 20", "fast 20", "fast 30", "slow 40", "slow ends 40", "fast 40"));
  EXPECT_FALSE(slow.running());
  EXPECT_EQ(fast.currentCount(), 4);
}

// A timer with two ticks is started a second time by its last tick. The notes contain the time of each call.
TEST_F(TimerTest, LastTickMayRestartItsTimer) {
  bool wasRestarted = false;
  Timer timer(timers, /*delay=*/500, /*repeatCount=*/2);
  const auto noteTick = note("tick");
  timer.tick = [&] {
    noteTick();
    const bool isLastTick = timer.currentCount() == 2;
    if (!isLastTick) return;
    EXPECT_FALSE(timer.running()) << "it should stop before its last tick";
    if (wasRestarted) return;
    wasRestarted = true;
    timer.reset();
    timer.start();
  };
  timer.completion = note("end");
  timer.start();

  for (int i = 0; i < 20; ++i) runTimersAfter(130ms);
  EXPECT_THAT(notes, ElementsAre("tick 500", "tick 1000", "tick 1500", "tick 2000", "end 2000"));
}

// Each call starts the next one, 20 ms later. The notes contain the time of each call.
TEST_F(TimerTest, ChainedDelayedCallsDontDrift) {
  DelayedCalls calls(timers);
  const auto noteCall = note("call");
  std::function<void()> callAgain = [&] {
    noteCall();
    if (notes.size() < 4) calls.after(20, callAgain);
  };
  calls.after(20, callAgain);

  runTimersAfter(33ms);
  EXPECT_THAT(notes, ElementsAre("call 20")) << "the next call is due at 40 ms";
  runTimersAfter(33ms);
  runTimersAfter(33ms);
  runTimersAfter(0ms);  // the call at 80 ms was only started in the previous turn, so it needs another one
  EXPECT_THAT(notes, ElementsAre("call 20", "call 40", "call 60", "call 80"));
}

// The first call is started during a turn, between `beginTurn` and `turn`, and the other one after it. The
// notes contain the time of each call, which is 0 because the clock stands still.
TEST_F(TimerTest, TimersDontFireInTheTurnThatStartedThem) {
  timers.beginTurn();
  const DelayedCall early(timers, /*delay=*/0, note("early"));
  timers.turn();
  const DelayedCall late(timers, /*delay=*/0, note("late"));
  EXPECT_THAT(notes, ElementsAre());

  timers.beginTurn();
  timers.turn();
  EXPECT_THAT(notes, ElementsAre("early 0", "late 0"));
}

TEST_F(TimerTest, LongStallDoesntCauseAFloodOfTicks) {
  constexpr int endless = 0;
  Timer timer(timers, /*delay=*/100, endless, note("tick"));
  timer.start();
  runTimersAfter(60s);
  EXPECT_EQ(timer.currentCount(), 2) << "a stall counts as 250 ms";
  runTimersAfter(50ms);
  EXPECT_EQ(timer.currentCount(), 3) << "after 250 + 50 ms";
}

TEST_F(TimerTest, TimersMayBeDestroyedInTheirOwnCallbacks) {
  auto timer = std::make_unique<Timer>(timers, /*delay=*/10, /*repeatCount=*/1);
  // Long enough to have memory of its own, which must not be freed while the callback is running
  const std::string captured = "a text that is too long to lie inside a function object";
  timer->tick = [&, captured] {
    timer.reset();
    notes.push_back(captured);
  };
  timer->completion = note("must not be called");
  timer->start();

  log.sink = [&](const std::string& line) { notes.push_back(line); };
  DelayedCall call(timers, /*delay=*/10, [&] {
    call.cancel();
    throw std::runtime_error("goes to the log");
  });

  runTimersAfter(10ms);
  EXPECT_THAT(notes, ElementsAre(captured, "Error: goes to the log"));
}

TEST_F(TimerTest, CancelledCallIsntCalled) {
  DelayedCall call(timers, /*delay=*/10, note("must not be called"));
  call.cancel();
  runTimersAfter(10ms);
  EXPECT_THAT(notes, ElementsAre());
}

// The notes contain the time of each call in milliseconds.
TEST_F(TimerTest, TimerWithoutDelayTicksOnceAMillisecond) {
  Timer timer(timers, /*delay=*/0, /*repeatCount=*/3, note("tick"));
  timer.start();
  runTimersAfter(10ms);
  EXPECT_THAT(notes, ElementsAre("tick 0", "tick 1", "tick 2"));
}

}  // namespace runtime
