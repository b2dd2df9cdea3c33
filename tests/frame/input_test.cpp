#include "battle/board/input.h"

#include "battle_fixture.h"
#include "runtime/shape.h"

namespace battle {
namespace {

struct InputTest : BattleTest {
  InputTest() {
    openBattle();
    game->playerInput.isBlocked = false;  // lets the player drag the board
  }
  Input& input() { return game->input; }
  const PlayerInput& player() { return game->playerInput; }

  // What the input reported during the last frame, whose end resets it
  bool wasPressed = false, wasReleased = false;
  runtime::Listener watcher = application.stage.frame.add(
      [this](double) {
        wasPressed = game->input.mousePressed;
        wasReleased = game->input.mouseReleased;
      },
      /*priority=*/1);
};

TEST_F(InputTest, pressAndReleaseAreReportedForOneFrame) {
  application.stage.press({10.7, 20});
  runFrame();
  EXPECT_TRUE(wasPressed);
  EXPECT_FALSE(wasReleased);
  EXPECT_EQ(input().mouseX, 10) << "the position of 10.7 should be truncated";

  application.stage.release({30, 20});
  runFrame();
  EXPECT_FALSE(wasPressed);
  EXPECT_TRUE(wasReleased);

  runFrame();
  EXPECT_FALSE(wasPressed);
  EXPECT_FALSE(wasReleased) << "only the frame of the release reports it";
  EXPECT_TRUE(input().mouseUp);
}

// A press becomes a drag when the pointer has moved by more than 14.4 pixels, which is 1/50 of the screen's
// height. Without such a movement, it is a tap if it is shorter than 0.5 s.
TEST_F(InputTest, boardIsDraggedOnceThePointerMoves) {
  constexpr int finger = 1;
  application.stage.move({900, 600});  // the mouse rests somewhere else
  runFrame();

  application.stage.press({500, 300}, finger);
  application.stage.move({505, 300}, finger);
  wait(/*seconds=*/0.4);
  EXPECT_TRUE(player().isTap) << "a short press that hardly moves can still become a tap";
  EXPECT_FALSE(player().isDrag);

  application.stage.move({515, 300}, finger);
  runFrame();
  EXPECT_FALSE(player().isTap);
  EXPECT_TRUE(player().isDrag);
  EXPECT_EQ(player().MOUSE_DELTA, (runtime::Point{505 - 515, 0}))
      << "this is the previous position minus the new one";

  application.stage.release({500, 300}, finger);
  runFrame();
  EXPECT_FALSE(player().isDrag);
}

// A press that lasts longer than 0.5 s isn't a tap, and without a movement it isn't a drag either.
TEST_F(InputTest, restingThumbNeitherTapsNorDrags) {
  application.stage.press({500, 300});
  wait(/*seconds=*/0.6);
  EXPECT_FALSE(player().isTap);
  EXPECT_FALSE(player().isDrag);

  game->playerInput.isTouched = true;  // the player touches the interface
  application.stage.move({600, 300});
  runFrame();
  EXPECT_FALSE(player().isDrag) << "a touch of the interface shouldn't drag the board";
}

TEST(TwoFingers, twoFingerGesturesStartWhereTheFingersTouch) {
  constexpr int thumb = 1, forefinger = 2;
  TwoFingerTracker fingers;
  for (const double x : {100., 500.}) {  // the second gesture starts far from where the first one ended
    fingers.Update({{thumb, {x, 0}}, {forefinger, {x + 50, 0}}});
    EXPECT_EQ(fingers.previous, fingers.current) << "a new gesture should begin without a movement";

    fingers.Update({{thumb, {x, 0}}, {forefinger, {x + 80, 0}}});
    EXPECT_EQ(fingers.vector() - fingers.previousVector(), (runtime::Point{50 - 80, 0}))
        << "the vector from the forefinger to the thumb should have changed by the forefinger's movement";

    fingers.Update({{thumb, {x, 0}}});  // lifting a finger ends the gesture
  }
}

// `pressed` is only true in the frame in which a key was pressed, `check` as long as it is held.
TEST_F(InputTest, groupOfKeysReportsAnyOfItsKeys) {
  game->inConnectEmulationMode = true;  // as in the developers' harness; otherwise, keys are ignored
  input().disable();
  input().enable();  // now listens to keys, too
  input().define("digits", {'1', '2'});
  bool wasDigitPressed = false;  // during the last frame
  const auto digitWatcher = application.stage.frame.add(
      [&](double) { wasDigitPressed = input().pressed("digits"); }, /*priority=*/1);

  application.stage.pressKey('2');
  constexpr int unknownKey = 300;  // the input only knows codes up to 255
  application.stage.pressKey(unknownKey);
  runFrame();
  EXPECT_TRUE(wasDigitPressed);
  EXPECT_TRUE(input().check("digits"));
  EXPECT_FALSE(input().check('1'));
  EXPECT_FALSE(input().check("letters")) << "there is no such group";

  runFrame();
  EXPECT_FALSE(wasDigitPressed) << "a key that is held should only be reported as pressed for one frame";

  input().clear();  // forgets all keys that are held
  constexpr int anyKey = -1;
  EXPECT_FALSE(input().check(anyKey));
}

// Objects above the battle are, for example, buttons and notices of the lobby.
TEST_F(InputTest, touchesOnObjectsAboveTheBattleAreIgnored) {
  auto& button = application.stage.make<runtime::Shape>().rectangle({400, 300, 100, 50});
  constexpr runtime::Point onButton{450, 320}, besideButton{600, 320};
  int presses = 0;  // of the button
  const auto countPress = [&](const runtime::PointerEvent& event) {
    if (event.kind == runtime::PointerEvent::press) ++presses;
  };
  const auto pressCounter = button.pointer().add(countPress);

  application.stage.press(onButton);
  runFrame();
  application.stage.move(besideButton);  // while it is still pressed
  runFrame();
  EXPECT_FALSE(wasPressed) << "the press belongs to the button";
  EXPECT_FALSE(input().mouseDown);
  application.stage.release(besideButton);
  runFrame();
  EXPECT_EQ(presses, 1);

  // A press that begins in the battle is interrupted while the pointer is above the button.
  application.stage.press(besideButton);
  runFrame();
  application.stage.move(onButton);
  runFrame();
  const char* reason = "above the button, the pointer should count as outside the window";
  EXPECT_FALSE(input().mouseDown) << reason;
  EXPECT_FALSE(input().mouseUp) << reason;
  application.stage.move(besideButton);
  runFrame();
  EXPECT_TRUE(wasPressed);
  EXPECT_TRUE(input().mouseDown);
}

}  // namespace
}  // namespace battle
