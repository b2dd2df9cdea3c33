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
  Application application{options(clock)};
  std::vector<std::string> notes;
};

TEST_F(ApplicationTest, TurnHandlesLoadingAndInputBeforeTimersAndTheFrameEvent) {
  const auto note = [this](const std::string& word) { return [this, word] { notes.push_back(word); }; };
  const Listener loading = application.poll.add(note("loading"));
  const Listener touched =
      application.stage.pointer().add([&](const PointerEvent&) { notes.push_back("input"); });
  const Listener frame = application.stage.frame.add([&](double seconds) {
    EXPECT_DOUBLE_EQ(seconds, 0.02);
    notes.push_back("frame");
    application.afterDestruction(note("after release"));
    application.destroyLater(std::shared_ptr<void>(nullptr, [&](void*) { notes.push_back("released"); }));
  });
  DelayedCall call(application.timers, 20, note("timer"));
  Clip clip({}, 30);
  clip.loop = false;
  clip.completion = note("clip");
  clip.play(application.clips);
  application.stage.press({1, 2});
  clock->advance(20);
  application.turn();
  EXPECT_THAT(notes, ElementsAre("loading", "input", "timer", "clip", "frame", "released", "after release"));
}

TEST_F(ApplicationTest, MainLoopRunsInTheBackgroundUnlessDisabled) {
  int frames = 0;
  const Listener frame = application.stage.frame.add([&](double) { ++frames; });
  application.stage.setActive(false);
  application.turn();
  application.canExecuteInBackground = false;
  application.turn();
  EXPECT_EQ(frames, 1);
  application.stage.setActive(true);
  application.turn();
  EXPECT_EQ(frames, 2);
}

TEST_F(ApplicationTest, PlayingAnimationsAndTimersAllocatesNoMemory) {
  const auto texture = std::make_shared<Texture>(std::make_shared<Picture>(8, 8));
  auto& clip = application.stage.make<Clip>(std::vector<TexturePtr>{texture, texture});
  clip.play(application.clips);
  Timer timer(application.timers, 10, 0, [&] { clip.x += 1; });
  timer.start();
  const Listener frame = application.stage.frame.add([&](double) { clip.rotation += clip.width() / 100; });
  application.turn();
  const int before = allocations;
  for (int i = 0; i < 100; ++i) {
    clock->advance(16);
    application.turn();
  }
  EXPECT_EQ(allocations, before);
  EXPECT_EQ(timer.currentCount(), 160);
}

TEST_F(ApplicationTest, MainLoopRunsAtItsFrameRateUntilTheProgramQuits) {
  Application running{{}};
  running.frameRate = 100;
  int turns = 0;
  const Listener frame = running.stage.frame.add([&](double) {
    if (++turns == 10) running.quit(3);
  });
  EXPECT_EQ(running.run(), 3);
  EXPECT_EQ(turns, 10);
  EXPECT_GE(running.clock->milliseconds(), 90);
}

TEST_F(ApplicationTest, FrameRateIsReducedWhileNothingHappens) {
  application.frameRate = 60;
  IdleFrameRate rest(application, 30);
  const auto play = [&](double seconds, bool isCalm = true) {
    for (double end = clock->milliseconds() + 1000 * seconds; clock->milliseconds() < end;) {
      clock->advance(1000 / application.frameRate);
      application.turn();
      rest.lowerWhileCalm(isCalm);
    }
    return application.frameRate;
  };
  EXPECT_EQ(play(1.5), 60);
  EXPECT_EQ(play(1), 30);
  application.stage.press({1, 2});
  EXPECT_EQ(play(0.01), 60) << "a touch restores the frame rate";
  EXPECT_EQ(play(3), 30);
  EXPECT_EQ(play(0.01, false), 60) << "a scene that isn't calm restores the frame rate";
  EXPECT_EQ(play(3), 30);
  rest.restoreUsualRate();
  EXPECT_EQ(application.frameRate, 60);
}

TEST_F(ApplicationTest, ArrivingDataIsHandledBetweenTwoTurns) {
  Application running{{}};
  running.frameRate = 1;
  int turns = 0, served = 0;
  const Listener frame = running.stage.frame.add([&](double) { ++turns; });
  const Listener loading = running.poll.add([&] {
    running.network.wake();
    if (++served == 50) running.quit();
  });
  running.run();
  EXPECT_EQ(turns, 1);
  EXPECT_LT(running.clock->milliseconds(), 900);
}

TEST_F(ApplicationTest, StatisticsShowTurnsAndDrawnFrames) {
  auto& statistics = application.stage.make<Statistics>(application, nullptr);
  for (int i = 0; i < 25; ++i) {
    clock->advance(50);
    application.turn();
  }
  EXPECT_EQ(statistics.text(), "20 turns a second, 0 drawn");
}

TEST_F(ApplicationTest, ErrorNamesAMissingApplicationFile) {
  EXPECT_FALSE(application.readText("runtime_tests").empty());  // the program file of this test
  EXPECT_THAT([&] { application.readText("absent.txt"); },
              testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr("absent.txt")));
}

}  // namespace runtime
