#include "runtime/application.h"

#include <gmock/gmock.h>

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

TEST_F(ApplicationTest, ATurnKeepsItsOrder) {
  const auto note = [this](const std::string& word) { return [this, word] { notes.push_back(word); }; };
  const Listener loading = application.loading.add(note("loading"));
  const Listener touched =
      application.stage.touched.add([&](const TouchEvent&) { notes.push_back("input"); });
  const Listener frame = application.stage.frame.add([&](double seconds) {
    EXPECT_DOUBLE_EQ(seconds, 0.02);
    notes.push_back("frame");
    application.afterRelease(note("after release"));
    application.release(std::shared_ptr<void>(nullptr, [&](void*) { notes.push_back("released"); }));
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

}  // namespace runtime
