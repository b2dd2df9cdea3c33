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

// A timer with two ticks is started a second time by its last tick, which cancels the first completion. The
// notes contain the time at which each call was due.
TEST_F(TimerTest, LastTickMayRestartItsTimer) {
  int rounds = 0;
  Timer timer(timers, /*delay=*/200, /*repeatCount=*/2);
  const auto noteTick = note("tick");
  timer.tick = [&] {
    noteTick();
    const bool isLastTick = timer.currentCount() == 2;
    if (!isLastTick) return;
    EXPECT_FALSE(timer.running()) << "it should stop before its last tick";
    ++rounds;
    if (rounds == 2) return;
    timer.reset();
    timer.start();
  };
  timer.completion = note("end");
  timer.start();

  for (int turn = 0; turn < 10; ++turn) runTimersAfter(130ms);  // a third round would tick at 1000 ms
  EXPECT_THAT(notes, ElementsAre("tick 200", "tick 400", "tick 600", "tick 800", "end 800"));
}

// Each call starts the next one, 20 ms later, and a turn makes only one of them. The notes contain the time
// at which each call was due, although the turns are later: at 33, 66, 99 and 132 ms.
TEST_F(TimerTest, ChainedDelayedCallsDontDrift) {
  DelayedCalls calls(timers);
  const auto noteCall = note("call");
  std::function<void()> callAgain = [&] {
    noteCall();
    if (notes.size() < 4) calls.after(20, callAgain);
  };
  calls.after(20, callAgain);

  for (const std::size_t turn : {1, 2, 3, 4}) {
    runTimersAfter(33ms);
    EXPECT_EQ(notes.size(), turn) << "each turn should make one call";
  }
  EXPECT_THAT(notes, ElementsAre("call 20", "call 40", "call 60", "call 80"));
}

TEST_F(TimerTest, TickMayRunTheLoopItself) {
  const DelayedCall outer(timers, /*delay=*/10, [this] {
    runTimersAfter(100ms);
    note("outer")();
  });
  const DelayedCall inner(timers, /*delay=*/60, note("inner"));
  runTimersAfter(50ms);
  EXPECT_THAT(notes, ElementsAre("inner 60", "outer 10"));
  EXPECT_EQ(timers.now(), 150);
}

// In each turn, the loop calls `beginTurn`, handles input, and then calls the due timers with `turn`. The
// notes contain the time of each call, which is 0 because the clock stands still.
TEST_F(TimerTest, TimersDontFireInTheTurnThatStartedThem) {
  timers.beginTurn();
  const DelayedCall startedByInput(timers, /*delay=*/0, note("started by input"));
  timers.turn();
  const DelayedCall startedAfterTimers(timers, /*delay=*/0, note("started after timers"));
  EXPECT_THAT(notes, ElementsAre());

  timers.beginTurn();
  timers.turn();
  EXPECT_THAT(notes, ElementsAre("started by input 0", "started after timers 0"));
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
  const DelayedCall next(timers, /*delay=*/10, note("next"));

  runTimersAfter(10ms);
  EXPECT_THAT(notes, ElementsAre(captured, "next 10")) << "the next timer should still be called";
}

TEST_F(TimerTest, ErrorIsLoggedEvenIfItsCallHasCancelledItself) {
  log.sink = [&](const std::string& line) { notes.push_back(line); };
  DelayedCall call(timers, /*delay=*/10, [&] {
    call.cancel();  // destroys the timer that is running this function
    throw std::runtime_error("no card");
  });

  runTimersAfter(10ms);
  EXPECT_THAT(notes, ElementsAre("Error: no card"));
}

TEST_F(TimerTest, CancelledCallIsntCalled) {
  DelayedCall call(timers, /*delay=*/10, note("must not be called"));
  const DelayedCall other(timers, /*delay=*/10, note("other"));
  call.cancel();
  runTimersAfter(10ms);
  EXPECT_THAT(notes, ElementsAre("other 10"));
}

// The timers only run after 10 ms. But the notes contain the time at which each tick was due.
TEST_F(TimerTest, TimerWithoutDelayTicksOnceAMillisecond) {
  Timer timer(timers, /*delay=*/0, /*repeatCount=*/3, note("tick"));
  timer.start();
  runTimersAfter(10ms);
  EXPECT_THAT(notes, ElementsAre("tick 0", "tick 1", "tick 2"));
}

}  // namespace runtime
