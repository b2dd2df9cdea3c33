#include "battle/hud/side_status.h"
#include "battle/hud/turn_banner.h"
#include "hud_fixture.h"

namespace battle {
namespace {

TEST_F(HudTest, theCoinStartsTheBattleOnceOnTheSideThatBegins) {
  for (const bool mine : {true, false}) {
    session.first_turn_is_mine = mine;
    start();
    ASSERT_TRUE(gui().HasWindow<WindowTurnSelection>());
    EXPECT_EQ(game().mode->isPlayerTurn, mine);
    run(1);
    EXPECT_FALSE(game().mode->isStarted);
    ASSERT_TRUE(until([&] { return game().mode->isStarted; }, 6));
    EXPECT_FALSE(gui().HasWindow<WindowTurnSelection>());
    ASSERT_TRUE(until([&] { return game().mode->turnsTotal > 0; }, 3));
    run(1);
    EXPECT_EQ(game().mode->turnsTotal, 1);
    main.reset();
  }
}

TEST_F(HudTest, aTossThatIsTornDownStartsNothing) {
  start();
  run(1);
  game().ClearAll();
  run(5);
  EXPECT_FALSE(game().mode->isStarted);
}

TEST_F(HudTest, theBannerHandsOverOnceForEachShow) {
  startTurn();
  int calls = 0;
  auto* banner = gui().Add(game().make<UINextTurnMessage>());
  banner->showingEndCallback = [&] { ++calls; };
  banner->Show("one", "", 0xFFFFFF);
  run(0.9);
  banner->Show("two", "", 0xFFFFFF);
  EXPECT_TRUE(banner->isShowing());
  run(0.9);
  EXPECT_EQ(calls, 0);
  run(3);
  EXPECT_EQ(calls, 1);
  EXPECT_FALSE(banner->visible);
}

// The turn clock

TEST_F(HudTest, timeThatRunsOutSkipsOnlyThePlayersTurn) {
  session.turn_timeout = 12;
  startTurn();
  run(11);
  EXPECT_TRUE(game().mode->isPlayerTurn);
  run(1.1);
  EXPECT_FALSE(game().mode->isPlayerTurn);

  game().mode->isPlayerTurn = false;
  gui().StartTurnTime();
  const int turn = game().mode->turn;
  for (double left = 13; left > 0 && game().mode->turn == turn; left -= 0.5) run(0.5);
  EXPECT_FALSE(gui().turnTime->turnTimer.running());
}

TEST_F(HudTest, withoutALimitTheTurnLasts) {
  session.turn_timeout = 0;
  startTurn();
  run(30);
  EXPECT_TRUE(game().mode->isPlayerTurn);
}

TEST_F(HudTest, aPausedClockGoesOnFromWhereItStood) {
  session.turn_timeout = 10;
  startTurn();
  run(4);
  gui().turnTime->Pause();
  run(20);
  gui().turnTime->Resume();
  run(5);
  EXPECT_TRUE(game().mode->isPlayerTurn);
  run(2);
  EXPECT_FALSE(game().mode->isPlayerTurn);
}

// Health

TEST_F(HudTest, healthNeverFallsBelowNothingAndMayGrowBeyondTheStart) {
  session.my_hp = 2;
  startTurn();
  UIHealthBar& bar = *gui().myHealth;
  for (int i = 0; i < 3; ++i) bar.Decrease();
  EXPECT_EQ(game().user.health, 0);
  for (int i = 0; i < 4; ++i) bar.Increase();
  EXPECT_EQ(bar.health(), 4);
  gui().Remove(&bar);
  bar.Decrease();
  EXPECT_EQ(game().user.health, 4);
}

}  // namespace
}  // namespace battle
