#include "battle/board/input.h"

#include "battle/hud/gui.h"
#include "battle_fixture.h"

namespace battle {
namespace {

struct InputTest : BattleTest {
  InputTest() { start(); }
  Input& input() { return game->input; }

  // The frame forgets them at its end.
  bool pressed = false, released = false;
  runtime::Listener watcher = application.stage.frame.add(
      [this](double) { pressed = game->input.mousePressed, released = game->input.mouseReleased; }, 1);
};

TEST_F(InputTest, showsPressAndReleaseForOneFrame) {
  application.stage.press({10.7, 20});
  turn();
  EXPECT_TRUE(pressed && !released);
  EXPECT_EQ(input().mouseX, 10);
  application.stage.release({30, 20});
  turn();
  EXPECT_TRUE(!pressed && released);
  turn();
  EXPECT_TRUE(!pressed && !released && input().mouseUp);
}

TEST_F(InputTest, dragsTheBoardOnceThePointerIsHeld) {
  game->playerInput.isBlocked = false;
  application.stage.press({500, 300});
  for (int i = 0; i < 10; ++i) turn();
  EXPECT_FALSE(game->playerInput.isDrag) << "a tap";
  for (int i = 0; i < 3; ++i) turn();
  EXPECT_TRUE(game->playerInput.isDrag);
  application.stage.move({510, 300});
  turn();
  EXPECT_EQ(game->playerInput.MOUSE_DELTA, (runtime::Point{-10, 0}));
  application.stage.release({510, 300});
  turn();
  EXPECT_FALSE(game->playerInput.isDrag);

  game->playerInput.isTouched = true;
  application.stage.press({500, 300});
  turn();
  game->playerInput.isTouched = true;
  for (int i = 0; i < 20; ++i) turn();
  EXPECT_FALSE(game->playerInput.isDrag) << "the interface holds the press";
}

}  // namespace
}  // namespace battle
