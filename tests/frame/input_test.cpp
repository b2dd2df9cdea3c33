#include "battle/board/input.h"
#include "battle/board/player_input.h"

#include "battle/hud.h"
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
  PlayerInput& player() { return game->playerInput; }

  // What the input has reported during the last frame, whose end resets it
  bool wasPressed = false, wasReleased = false;  // the pointer
  bool wasDigitPressed = false;                  // a key of the group "digits", if the test defines it
  runtime::Listener watcher = application.stage.frame.add(
      [this](double) {
        wasPressed = game->input.mousePressed();
        wasReleased = game->input.mouseReleased();
        wasDigitPressed = game->input.keys.pressed("digits");
      },
      /*priority=*/1);

  static constexpr int anyKey = -1;
  // Keys are ignored, except in the developers' harness.
  void listenToKeys() {
    game->inConnectEmulationMode = true;
    input().disable();
    input().enable();
  }

  // An object above the battle, such as a button or a notice of the lobby, and two places for the pointer
  static constexpr runtime::Point onButton{450, 320}, besideButton{600, 320};
  runtime::Shape& addButton() {
    return application.stage.make<runtime::Shape>().rectangle({400, 300, 100, 50});
  }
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
  EXPECT_TRUE(input().mouseUp()) << "unlike the release, this is a state, which lasts until the next press";
}

// A press becomes a drag when the pointer has moved by more than 14.4 pixels, which is 1/50 of the screen's
// height. Without such a movement, it is a tap if it is shorter than 0.5 s.
TEST_F(InputTest, boardIsDraggedOnceThePointerMoves) {
  constexpr int finger = 1;
  application.stage.move({900, 600});  // the mouse, from which the finger's movement shouldn't be measured
  runFrame();

  application.stage.press({500, 300}, finger);
  application.stage.move({505, 300}, finger);
  wait(/*seconds=*/0.4);
  EXPECT_TRUE(player().isTap()) << "a short press that hardly moves can still become a tap";
  EXPECT_FALSE(player().isDrag());

  application.stage.move({515, 300}, finger);
  runFrame();
  EXPECT_FALSE(player().isTap());
  EXPECT_TRUE(player().isDrag());
  EXPECT_EQ(player().MOUSE_DELTA, (runtime::Point{505 - 515, 0}))
      << "this is the previous position minus the new one";

  application.stage.release({500, 300}, finger);
  runFrame();
  EXPECT_FALSE(player().isDrag());
}

// A press that lasts longer than 0.5 s isn't a tap, and without a movement it isn't a drag either.
TEST_F(InputTest, restingThumbNeitherTapsNorDrags) {
  application.stage.press({500, 300});
  wait(/*seconds=*/0.6);
  EXPECT_FALSE(player().isTap());
  EXPECT_FALSE(player().isDrag());
}

TEST_F(InputTest, touchOfTheInterfaceDoesNotDragTheBoard) {
  application.stage.press({500, 300});
  runFrame();
  game->hud.isTouched = true;  // set when a press has hit the interface
  application.stage.move({600, 300});
  runFrame();
  EXPECT_FALSE(player().isDrag());
}

TEST(TwoFingers, twoFingerGesturesStartWhereTheFingersTouch) {
  constexpr int forefinger = 1, thumb = 2;
  TwoFingerTracker fingers;
  for (const double x : {100., 500.}) {  // the second gesture starts far from where the first one ended
    fingers.Update({{thumb, {x, 0}}, {forefinger, {x + 50, 0}}});
    EXPECT_EQ(fingers.previous, fingers.current) << "a new gesture should begin without a movement";

    fingers.Update({{thumb, {x, 0}}, {forefinger, {x + 80, 0}}});
    const runtime::Point fromThumbToForefinger = fingers.vector();
    EXPECT_EQ(fromThumbToForefinger - fingers.previousVector(), (runtime::Point{80 - 50, 0}))
        << "this should have changed by the forefinger's movement";

    fingers.Update({{thumb, {x, 0}}});  // lifting a finger ends the gesture
  }
}

TEST_F(InputTest, groupOfKeysReportsAnyOfItsKeys) {
  listenToKeys();
  input().keys.define("digits", {'1', '2'});

  application.stage.pressKey('2');
  runFrame();
  EXPECT_TRUE(wasDigitPressed);
  EXPECT_TRUE(input().keys.check("digits")) << "one of these keys is held";
  EXPECT_FALSE(input().keys.check('1'));
  EXPECT_FALSE(input().keys.check("letters")) << "there is no such group";

  runFrame();
  EXPECT_FALSE(wasDigitPressed) << "a press should only be reported for one frame";
  EXPECT_TRUE(input().keys.check("digits")) << "the key is still held";
}

TEST_F(InputTest, heldKeysCanBeForgotten) {
  listenToKeys();
  application.stage.pressKey('2');
  runFrame();
  EXPECT_TRUE(input().keys.check(anyKey));
  input().keys.clear();
  EXPECT_FALSE(input().keys.check(anyKey));
}

TEST_F(InputTest, keysWithCodesAbove255AreIgnored) {
  listenToKeys();
  application.stage.pressKey(300);
  runFrame();
  EXPECT_FALSE(input().keys.check(anyKey));
}

TEST_F(InputTest, pressOnAnObjectAboveTheBattleIsIgnored) {
  runtime::Shape& button = addButton();
  int pressesOfButton = 0;
  const auto countPress = [&](const runtime::PointerEvent& event) {
    if (event.kind == runtime::PointerEvent::press) ++pressesOfButton;
  };
  const auto pressCounter = button.pointer().add(countPress);

  application.stage.press(onButton);
  runFrame();
  EXPECT_EQ(pressesOfButton, 1);

  application.stage.move(besideButton);  // the finger is still down, and now above the battle
  runFrame();
  EXPECT_FALSE(wasPressed) << "the battle shouldn't notice the press";
  EXPECT_FALSE(input().mouseDown());
}

TEST_F(InputTest, pressIsInterruptedWhileThePointerIsOnAnObjectAboveTheBattle) {
  addButton();
  application.stage.press(besideButton);
  runFrame();
  application.stage.move(onButton);
  runFrame();
  EXPECT_FALSE(input().mouseDown());
  EXPECT_FALSE(input().mouseUp()) << "the pointer should count as outside of the battle";

  application.stage.move(besideButton);
  runFrame();
  EXPECT_TRUE(wasPressed) << "the return should be reported as a new press";
  EXPECT_TRUE(input().mouseDown());
}

}  // namespace
}  // namespace battle
