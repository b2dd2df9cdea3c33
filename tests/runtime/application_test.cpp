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

TEST_F(ApplicationTest, TurnAlwaysRunsItsStepsInTheSameOrder) {
  std::vector<std::string> steps;  // in the order in which the turn runs them
  const Listener loading = application.poll.add([&] { steps.push_back("loading"); });  // assets load here
  const Listener input =
      application.stage.pointer().add([&](const PointerEvent&) { steps.push_back("input"); });
  const DelayedCall call(application.timers, /*delay=*/20, [&] { steps.push_back("timer"); });
  Clip clip(/*frames=*/{});  // without frames, it ends in its first turn
  clip.loop = false;
  clip.completion = [&] { steps.push_back("clip"); };
  clip.play(application.clips);

  struct ClosedWindow {
    ~ClosedWindow() { steps.push_back("destruction"); }
    std::vector<std::string>& steps;
  };
  const Listener frame = application.stage.frame.add([&](double secondsSinceLastTurn) {
    EXPECT_DOUBLE_EQ(secondsSinceLastTurn, 0.02);
    steps.push_back("frame");
    application.afterDestruction([&] { steps.push_back("after destruction"); });
    application.destroyLater(std::make_shared<ClosedWindow>(steps));
  });

  application.stage.press({1, 2});
  clock->advance(20);
  application.turn();
  EXPECT_THAT(steps,
              ElementsAre("loading", "input", "timer", "clip", "frame", "destruction", "after destruction"));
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
  constexpr int withoutEnd = 0;
  Timer timer(application.timers, /*delay=*/10, /*repeatCount=*/withoutEnd, [&] { clip.x += 1; });
  timer.start();
  double width = 0;
  const Listener frame = application.stage.frame.add([&](double) {
    clip.rotation += 0.1;
    width = clip.width();  // measures the rotated clip, which shouldn't allocate memory either
  });
  application.turn();  // the first turn may allocate memory

  const int allocationsBefore = allocations;
  for (int turn = 0; turn < 100; ++turn) {
    clock->advance(16);
    application.turn();
  }
  EXPECT_EQ(allocations, allocationsBefore);
  EXPECT_EQ(timer.currentCount(), 100 * 16 / 10) << "in 100 turns of 16 ms, it should tick every 10 ms";
}

TEST_F(ApplicationTest, MainLoopRunsAtItsFrameRateUntilTheProgramQuits) {
  Application running{Application::Options{}};  // `run` needs the real clock, which the fixture replaces
  running.frameRate = 100;                      // one turn every 10 ms
  int turns = 0;
  const Listener frame = running.stage.frame.add([&](double) {
    ++turns;
    if (turns == 10) running.quit(/*exitCode=*/3);
  });

  const int exitCode = running.run();
  EXPECT_EQ(exitCode, 3);
  EXPECT_EQ(turns, 10);
  const double millisecondsSinceStart = running.clock->milliseconds();
  EXPECT_GE(millisecondsSinceStart, 9 * 10) << "there are 9 pauses between 10 turns";
}

// The game usually runs at 60 turns a second. This scene wants 30 while nothing happens.
TEST_F(ApplicationTest, FrameRateIsReducedAfterTwoCalmSeconds) {
  application.frameRate = 60;
  IdleFrameRate idleFrameRate(application, /*frameRate=*/30);
  const auto runFor = [&](double seconds, bool isCalm) {
    const double end = clock->milliseconds() + 1000 * seconds;
    while (clock->milliseconds() < end) {
      clock->advance(1000 / application.frameRate);
      application.turn();
      idleFrameRate.lowerWhileCalm(isCalm);
    }
  };
  const auto runCalmSceneFor = [&](double seconds) { runFor(seconds, /*isCalm=*/true); };

  runCalmSceneFor(/*seconds=*/1.5);
  EXPECT_EQ(application.frameRate, 60) << "1.5 calm seconds aren't enough";
  runCalmSceneFor(/*seconds=*/1);
  EXPECT_EQ(application.frameRate, 30);

  application.stage.press({1, 2});
  runCalmSceneFor(/*seconds=*/0.01);
  EXPECT_EQ(application.frameRate, 60) << "a touch restores the frame rate";
  runCalmSceneFor(/*seconds=*/3);
  EXPECT_EQ(application.frameRate, 30);

  runFor(/*seconds=*/0.01, /*isCalm=*/false);
  EXPECT_EQ(application.frameRate, 60) << "a scene that isn't calm restores the frame rate";
  runCalmSceneFor(/*seconds=*/3);
  EXPECT_EQ(application.frameRate, 30);

  idleFrameRate.restoreUsualRate();
  EXPECT_EQ(application.frameRate, 60);
}

TEST_F(ApplicationTest, ArrivingDataIsHandledBetweenTwoTurns) {
  Application running{Application::Options{}};  // `run` needs the real clock, which the fixture replaces
  running.frameRate = 1;                        // the second turn would begin after a second
  int turns = 0, timesHandled = 0;
  const Listener frame = running.stage.frame.add([&](double) { ++turns; });
  const Listener dataHandler = running.poll.add([&] {  // called when data arrives
    running.network.wake();                            // as if more data had arrived
    ++timesHandled;
    if (timesHandled == 50) running.quit();
  });

  running.run();
  EXPECT_EQ(turns, 1) << "data should be handled 50 times before the second turn";
  const double millisecondsSinceStart = running.clock->milliseconds();
  EXPECT_LT(millisecondsSinceStart, 900) << "the data shouldn't wait until the second turn is due";
}

TEST_F(ApplicationTest, StatisticsShowTurnsAndDrawnFrames) {
  auto& statistics = application.stage.make<Statistics>(application, /*font=*/nullptr);
  constexpr int turnsPerSecond = 20;
  for (int turn = 0; turn < 25; ++turn) {  // more than a second, after which the text is updated
    clock->advance(1000 / turnsPerSecond);
    application.turn();
  }
  EXPECT_EQ(statistics.text(), "20 turns a second, 0 drawn") << "nothing is drawn without a display";
}

TEST_F(ApplicationTest, ErrorNamesAMissingApplicationFile) {
  const std::string existingFile =
      "runtime_tests";  // this test program, which is in the application's folder
  EXPECT_FALSE(application.files.readText(existingFile).empty());

  const auto readMissingFile = [&] { application.files.readText("absent.txt"); };
  EXPECT_THAT(readMissingFile, testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr("absent.txt")));
}

TEST(DeviceTest, DeviceHasTheLanguageOfTheSystem) {
  const struct {
    const char *locale, *languages, *expected;
  } cases[] = {{"ru_RU.UTF-8", "", "ru-RU"},
               {"C", "", "en"},
               {"en_US.UTF-8", "ru:en", "ru"},  // the desktop's language differs from its region
               {"ru_RU.UTF-8", "en_GB:en", "en-GB"},
               {"C", "ru", "en"},
               {"C.UTF-8", "ru", "en"}};
  for (const auto& [locale, languages, expected] : cases) {
    setenv("LC_ALL", locale, 1);
    setenv("LANGUAGE", languages, 1);
    EXPECT_EQ(Device::here().language, expected) << locale << " " << languages;
  }
  unsetenv("LC_ALL");
  unsetenv("LANGUAGE");
}

}  // namespace runtime
