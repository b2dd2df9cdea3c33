#include "runtime/application.h"

#include <gmock/gmock.h>

#include "allocations.h"
#include "runtime/idle_frame_rate.h"
#include "runtime/statistics.h"

namespace runtime {

using testing::ElementsAre;

struct ApplicationTest : testing::Test {
  static Application::Options options(std::shared_ptr<ManualClock> clock) {
    Application::Options options;
    options.clock = std::move(clock);
    return options;
  }

  std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  Application application{options(clock)};  // has no display
};

TEST_F(ApplicationTest, TurnHandlesLoadingAndInputBeforeTimersAndTheFrameEvent) {
  std::vector<std::string> steps;  // in the order in which the turn runs them
  const auto recordStep = [&](const std::string& step) { return [&steps, step] { steps.push_back(step); }; };
  const Listener loading = application.poll.add(recordStep("loading"));
  const Listener input =
      application.stage.pointer().add([&](const PointerEvent&) { steps.push_back("input"); });
  const Listener frame = application.stage.frame.add([&](double secondsSinceLastTurn) {
    EXPECT_DOUBLE_EQ(secondsSinceLastTurn, 0.02);
    steps.push_back("frame");
    application.afterDestruction(recordStep("after release"));
    const auto recordDestruction = [&](void*) { steps.push_back("released"); };
    application.destroyLater(std::shared_ptr<void>(nullptr, recordDestruction));
  });
  DelayedCall call(application.timers, 20, recordStep("timer"));
  Clip clip(/*frames=*/{});  // without frames, it ends in its first turn
  clip.loop = false;
  clip.completion = recordStep("clip");
  clip.play(application.clips);
  application.stage.press({1, 2});

  clock->advance(20);
  application.turn();
  EXPECT_THAT(steps, ElementsAre("loading", "input", "timer", "clip", "frame", "released", "after release"));
}

TEST_F(ApplicationTest, MainLoopRunsInTheBackgroundUnlessDisabled) {
  int frames = 0;
  const Listener frame = application.stage.frame.add([&](double) { ++frames; });
  application.stage.setActive(false);  // the program is now in the background
  application.turn();
  application.canExecuteInBackground = false;
  application.turn();
  EXPECT_EQ(frames, 1) << "only the first of the two turns should run";
  application.stage.setActive(true);
  application.turn();
  EXPECT_EQ(frames, 2) << "the loop should continue in the foreground";
}

TEST_F(ApplicationTest, PlayingAnimationsAndTimersAllocatesNoMemory) {
  const auto texture = std::make_shared<Texture>(std::make_shared<Picture>(8, 8));
  auto& clip = application.stage.make<Clip>(std::vector<TexturePtr>{texture, texture});
  clip.play(application.clips);
  constexpr int timerInterval = 10, turnLength = 16;  // milliseconds
  constexpr int withoutEnd = 0;
  Timer timer(application.timers, timerInterval, /*repeatCount=*/withoutEnd, [&] { clip.x += 1; });
  timer.start();
  const Listener frame = application.stage.frame.add([&](double) { clip.rotation += clip.width() / 100; });
  application.turn();  // the first turn may allocate memory

  const int allocationsBefore = allocations;
  for (int turn = 0; turn < 100; ++turn) {
    clock->advance(turnLength);
    application.turn();
  }
  EXPECT_EQ(allocations, allocationsBefore);
  EXPECT_EQ(timer.currentCount(), 100 * turnLength / timerInterval) << "the timer should have run";
}

TEST_F(ApplicationTest, MainLoopRunsAtItsFrameRateUntilTheProgramQuits) {
  Application running{{}};
  running.frameRate = 100;  // one turn every 10 ms
  int turns = 0;
  const Listener frame = running.stage.frame.add([&](double) {
    ++turns;
    if (turns == 10) running.quit(/*exitCode=*/3);
  });
  const int exitCode = running.run();
  EXPECT_EQ(exitCode, 3);
  EXPECT_EQ(turns, 10);
  EXPECT_GE(running.clock->milliseconds(), 9 * 10) << "there are 9 pauses between 10 turns";
}

TEST_F(ApplicationTest, FrameRateIsReducedAfterTwoCalmSeconds) {
  constexpr double usualRate = 60, idleRate = 30;
  application.frameRate = usualRate;
  IdleFrameRate idleFrameRate(application, idleRate);
  const auto runFor = [&](double seconds, bool isCalm) {
    const double end = clock->milliseconds() + 1000 * seconds;
    while (clock->milliseconds() < end) {
      clock->advance(1000 / application.frameRate);
      application.turn();
      idleFrameRate.lowerWhileCalm(isCalm);
    }
  };
  const auto runCalmSceneFor = [&](double seconds) { runFor(seconds, /*isCalm=*/true); };

  runCalmSceneFor(1.5);
  EXPECT_EQ(application.frameRate, usualRate) << "1.5 calm seconds aren't enough";
  runCalmSceneFor(1);
  EXPECT_EQ(application.frameRate, idleRate);

  application.stage.press({1, 2});
  runCalmSceneFor(0.01);
  EXPECT_EQ(application.frameRate, usualRate) << "a touch restores the frame rate";
  runCalmSceneFor(3);
  EXPECT_EQ(application.frameRate, idleRate);

  runFor(0.01, /*isCalm=*/false);
  EXPECT_EQ(application.frameRate, usualRate) << "a scene that isn't calm restores the frame rate";
  runCalmSceneFor(3);
  EXPECT_EQ(application.frameRate, idleRate);

  idleFrameRate.restoreUsualRate();
  EXPECT_EQ(application.frameRate, usualRate);
}

TEST_F(ApplicationTest, ArrivingDataIsHandledBetweenTwoTurns) {
  Application running{{}};
  running.frameRate = 1;  // the second turn would begin after a second
  int turns = 0, timesHandled = 0;
  const Listener frame = running.stage.frame.add([&](double) { ++turns; });
  const Listener dataHandler = running.poll.add([&] {
    running.network.wake();  // as if more data had arrived
    ++timesHandled;
    if (timesHandled == 50) running.quit();
  });
  running.run();
  EXPECT_EQ(turns, 1) << "data should be handled 50 times before the second turn";
  EXPECT_LT(running.clock->milliseconds(), 900);
}

TEST_F(ApplicationTest, StatisticsShowTurnsAndDrawnFrames) {
  auto& statistics = application.stage.make<Statistics>(application, nullptr);
  for (int turn = 0; turn < 25; ++turn) {
    clock->advance(1000 / 20);
    application.turn();
  }
  EXPECT_EQ(statistics.text(), "20 turns a second, 0 drawn") << "nothing is drawn without a display";
}

TEST_F(ApplicationTest, ErrorNamesAMissingApplicationFile) {
  EXPECT_FALSE(application.readText("runtime_tests").empty());  // the program file of this test
  EXPECT_THAT([&] { application.readText("absent.txt"); },
              testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr("absent.txt")));
}

}  // namespace runtime
