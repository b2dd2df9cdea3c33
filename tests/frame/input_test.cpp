#include "battle/board/input.h"

#include "battle_fixture.h"
#include "runtime/shape.h"

namespace battle {
namespace {

struct InputTest : BattleTest {
  InputTest() {
    openBattle();
    game->playerInput.isBlocked = false;
  }
  Input& input() { return game->input; }
  const PlayerInput& player() { return game->playerInput; }

  // Copies of the input's states, because the end of the frame resets them
  bool pressed = false, released = false;
  runtime::Listener watcher = application.stage.frame.add(
      [this](double) { pressed = game->input.mousePressed, released = game->input.mouseReleased; }, 1);
};

TEST_F(InputTest, pressAndReleaseAreReportedForOneFrame) {
  application.stage.press({10.7, 20});
  runFrame();
  EXPECT_TRUE(pressed && !released);
  EXPECT_EQ(input().mouseX, 10);
  application.stage.release({30, 20});
  runFrame();
  EXPECT_TRUE(!pressed && released);
  runFrame();
  EXPECT_TRUE(!pressed && !released && input().mouseUp);
}

TEST_F(InputTest, boardIsDraggedOnceThePointerMoves) {
  application.stage.move({900, 600});  // where the mouse rests
  runFrame();
  application.stage.press({500, 300}, 1);
  application.stage.move({505, 300}, 1);
  wait(0.4);
  EXPECT_TRUE(player().isTap && !player().isDrag)
      << "a pointer that hardly moves for 0.4 s shouldn't drag the board";
  application.stage.move({515, 300}, 1);
  runFrame();
  EXPECT_TRUE(!player().isTap && player().isDrag);
  EXPECT_EQ(player().MOUSE_DELTA, (runtime::Point{-10, 0}));
  application.stage.release({500, 300}, 1);
  runFrame();
  EXPECT_FALSE(player().isDrag);

  application.stage.press({500, 300});
  wait(0.6);
  EXPECT_TRUE(!player().isTap && !player().isDrag) << "a resting thumb should neither tap nor drag";

  game->playerInput.isTouched = true;
  application.stage.move({600, 300});
  runFrame();
  EXPECT_FALSE(player().isDrag) << "a touch of the interface shouldn't drag the board";
}

TEST(TwoFingers, twoFingerGesturesStartWhereTheFingersTouch) {
  TwoFingerTracker fingers;
  for (const double x : {100., 500.}) {  // the second gesture starts far from where the first one ended
    fingers.Update({{1, {x, 0}}, {2, {x + 50, 0}}});
    EXPECT_EQ(fingers.previous, fingers.current);
    fingers.Update({{1, {x, 0}}, {2, {x + 80, 0}}});
    EXPECT_EQ(fingers.vector() - fingers.previousVector(), (runtime::Point{-30, 0}));
    fingers.Update({{1, {x, 0}}});
  }
}

TEST_F(InputTest, groupOfKeysReportsAnyOfItsKeys) {
  game->inConnectEmulationMode = true;
  input().disable();
  input().enable();
  input().define("digits", {'1', '2'});
  bool wasPressed = false;
  const auto watcher =
      application.stage.frame.add([&](double) { wasPressed = input().pressed("digits"); }, 1);
  application.stage.pressKey('2');
  application.stage.pressKey(300);
  runFrame();
  EXPECT_TRUE(wasPressed && input().check("digits") && !input().check('1') && !input().check("letters"));
  runFrame();
  EXPECT_FALSE(wasPressed);
  input().clear();
  EXPECT_FALSE(input().check(-1));
}

// Objects above the battle are, for example, buttons and notices of the lobby.
TEST_F(InputTest, touchesOnObjectsAboveTheBattleAreIgnored) {
  auto& button = application.stage.make<runtime::Shape>().rectangle({400, 300, 100, 50});
  int taps = 0;
  const auto count = button.pointer().add(
      [&](const runtime::PointerEvent& event) { taps += event.kind == runtime::PointerEvent::press; });
  application.stage.press({450, 320});
  runFrame();
  application.stage.move({600, 320});  // the pointer leaves the button while it is still pressed
  runFrame();
  EXPECT_TRUE(!pressed && !input().mouseDown);
  application.stage.release({600, 320});
  runFrame();
  EXPECT_EQ(taps, 1);

  application.stage.press({600, 320});
  runFrame();
  application.stage.move({450, 320});
  runFrame();
  EXPECT_TRUE(!input().mouseDown && !input().mouseUp)
      << "above the button, the pointer should count as outside the window";
  application.stage.move({600, 320});
  runFrame();
  EXPECT_TRUE(pressed && input().mouseDown);
}

}  // namespace
}  // namespace battle
