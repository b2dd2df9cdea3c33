#include "runtime/stage.h"

#include <gmock/gmock.h>

namespace runtime {

using testing::ElementsAre;

struct StageTest : testing::Test {
  StageTest() {
    listeners.push_back(stage.touched.add([this](const TouchEvent& event) {
      std::string line;
      for (const Touch& touch : event.touches) {
        const char* phases[] = {"hover", "began", "moved", "rests", "ended"};
        line += (line.empty() ? "" : ", ") + std::to_string(touch.id) + " " +
                phases[static_cast<int>(touch.phase)] + " " + std::to_string(int(touch.previous.x)) + ">" +
                std::to_string(int(touch.position.x));
      }
      notes.push_back(line);
    }));
    listeners.push_back(
        stage.keyDown.add([this](KeyEvent& event) { notes.push_back(std::to_string(event.code)); }));
  }
  std::vector<std::string> turn() {
    notes.clear();
    stage.deliverInput();
    return notes;
  }

  Log log;
  Errors errors{log};
  Stage stage{errors, 1280, 720};
  std::vector<std::string> notes;
  std::vector<Listener> listeners;
};

TEST_F(StageTest, APressAndItsReleaseComeInDifferentTurns) {
  stage.move({1, 0});
  stage.press({2, 0});
  stage.release({3, 0});
  stage.key('1', true);
  stage.press({4, 0});
  EXPECT_THAT(turn(), ElementsAre("0 hover 1>1", "0 began 1>2"));
  EXPECT_THAT(turn(), ElementsAre("0 ended 2>3", "49"));
  EXPECT_THAT(turn(), ElementsAre("0 began 4>4"));
  EXPECT_THAT(turn(), ElementsAre());
}

TEST_F(StageTest, OneEventTellsWhatAllTouchesDid) {
  stage.press({10, 0}, 1);
  stage.press({20, 0}, 2);
  EXPECT_THAT(turn(), ElementsAre("1 began 10>10, 2 began 20>20"));
  stage.move({11, 0}, 1);
  stage.move({12, 0}, 1);
  stage.move({21, 0}, 2);
  EXPECT_THAT(turn(), ElementsAre("1 moved 10>12, 2 moved 20>21"));
  stage.release({12, 0}, 1);
  EXPECT_THAT(turn(), ElementsAre("1 ended 12>12, 2 rests 21>21"));
  stage.move({22, 0}, 2);
  EXPECT_THAT(turn(), ElementsAre("2 moved 21>22"));
  stage.release({0, 0}, 7);  // pressed outside the window
  EXPECT_THAT(turn(), ElementsAre());
}

TEST_F(StageTest, AStoppedKeyGoesNoFurther) {
  listeners.push_back(stage.keyDown.add(
      [](KeyEvent& event) {
        if (event.code == keyBack) event.stop();
      },
      1));
  stage.key(keyBack, true);
  stage.key('A', true);
  EXPECT_THAT(turn(), ElementsAre("65"));
}

TEST_F(StageTest, AMinimisedWindowKeepsTheLastRealSize) {
  int resizes = 0;
  listeners.push_back(stage.resized.add([&] { ++resizes; }));
  stage.resize(1920, 1080);
  stage.resize(0, 0);
  stage.resize(1920, 1080);
  EXPECT_EQ(stage.stageWidth(), 1920);
  EXPECT_EQ(resizes, 1);
}

}  // namespace runtime
