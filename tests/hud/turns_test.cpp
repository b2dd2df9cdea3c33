#include <algorithm>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object.h"
#include "battle/hud/side_status.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_next_turn_message.h"
#include "battle/hud/ui_turn_time.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_turn_selection.h"
#include "hud_fixture.h"

namespace battle {
namespace {

TEST_F(HudTest, theCoinTossStartsTheBattleOnceForTheRightSide) {
  for (const bool mine : {true, false}) {
    session.first_turn_is_mine = mine;
    openBattle();
    ASSERT_TRUE(gui().HasWindow<WindowTurnSelection>());
    EXPECT_EQ(game().mode->isPlayerTurn, mine);
    wait(1);
    EXPECT_FALSE(game().mode->isStarted);
    ASSERT_TRUE(waitUntil([&] { return game().mode->isStarted; }, 6));
    EXPECT_FALSE(gui().HasWindow<WindowTurnSelection>());
    ASSERT_TRUE(waitUntil([&] { return game().mode->turnsTotal > 0; }, 3));
    wait(1);
    EXPECT_EQ(game().mode->turnsTotal, 1);
    main.reset();
  }
}

TEST_F(HudTest, theCoinTossEndsOnASlowDevice) {
  openBattle();
  for (int frame = 0; frame < 50 && !game().mode->isStarted; ++frame) {
    clock->advance(200);
    application.turn();
  }
  EXPECT_TRUE(game().mode->isStarted);
}

TEST_F(HudTest, aBattleDestroyedDuringTheTossNeverStarts) {
  openBattle();
  wait(1);
  game().ClearAll();
  wait(5);
  EXPECT_FALSE(game().mode->isStarted);
}

TEST_F(HudTest, bannerShownAgainBeforeItEndsCallsBackOnlyOnce) {
  startBattle();
  int calls = 0;
  auto* banner = gui().Add(game().make<UINextTurnMessage>());
  const auto show = [&](const char* text) {
    banner->Show(text, "", 0xFFFFFF, 1000, game().callback([&] { ++calls; }));
  };
  show("one");
  wait(0.9);
  show("two");
  EXPECT_TRUE(banner->isShowing());
  wait(0.9);
  EXPECT_EQ(calls, 0);
  wait(3);
  EXPECT_EQ(calls, 1);
  EXPECT_FALSE(banner->visible);
}

// The second board is centred even if the player has dragged the first one away.
TEST_F(HudTest, theSecondBoardOfARaidIsCentred) {
  session.map_filename.clear();
  session.my_hand = session.enemy_hand = std::vector<std::string>(6, "c_red_knight");
  openBattle("raid");
  ASSERT_TRUE(waitUntil([this] { return !hand().isBlocked; }));
  const auto boardIsCentred = [this] {
    return (game().scene.toStage({0, 0}) - game().scene.freeScreen.center()).length() < 2;
  };
  game().scene.SceneMoved(200, 100);
  wait(2);
  EXPECT_FALSE(boardIsCentred());
  for (const double lane : {-360, 0, 360}) {
    for (CardCell* cell : game().scene.unitCells) {
      if (cell->x < 0 && cell->y == lane) game().mode->UseCard(cell);
    }
    wait(2);
  }
  ASSERT_TRUE(waitUntil([this] { return !hand().isBlocked; }, 60));
  EXPECT_TRUE(boardIsCentred());
}

TEST_F(HudTest, aDuelCanBePlayedByTapsFromTheTossToTheResult) {
  startBattle();
  const auto playUnit = [this] {
    const auto& cards = hand().list;
    const auto unit = std::find_if(cards.begin(), cards.end(), [](const CardObject* card) {
      return card->canBePlaced && card->cardInfo->id == CardInfo::ID_FIGHTER;
    });
    const auto& cells = game().scene.unitCells;
    const auto cell =
        std::find_if(cells.begin(), cells.end(), [](const CardCell* cell) { return !cell->childCard; });
    if (unit == cards.end() || cell == cells.end()) return;
    tap(**unit);
    tap(**cell);
  };
  ASSERT_TRUE(waitUntil(
      [&] {
        if (!game().mode->isEnded && game().mode->isPlayerTurn && !hand().isBlocked) playUnit();
        return game().mode->isEnded;
      },
      600));
  EXPECT_TRUE(waitUntil([&] { return gui().HasWindow<WindowPlask>(); }, 1))
      << "the last hit should be shown first";
  sentCommands.clear();
  wait(8);
  EXPECT_THAT(sentCommands, testing::ElementsAre("localsession.finish"));
}

// The turn clock

TEST_F(HudTest, aTimeoutSkipsOnlyThePlayersTurn) {
  session.turn_timeout = 12;
  for (const bool mine : {true, false}) {
    session.first_turn_is_mine = mine;
    startBattle("pvp");
    sentCommands.clear();
    wait(11);
    EXPECT_EQ(game().mode->isPlayerTurn, mine);
    wait(20);
    EXPECT_FALSE(game().mode->isPlayerTurn) << "the opponent's turn should last until he moves";
    EXPECT_EQ(std::count(sentCommands.begin(), sentCommands.end(), "multiplayerpvp.skip_turn"), mine ? 1 : 0);
    main.reset();
  }
}

TEST_F(HudTest, aTurnWithoutATimeLimitNeverTimesOut) {
  session.turn_timeout = 0;
  startBattle();
  wait(30);
  EXPECT_TRUE(game().mode->isPlayerTurn);
}

TEST_F(HudTest, aPausedTurnClockContinuesWhereItStopped) {
  session.turn_timeout = 10;
  startBattle();
  wait(4);
  gui().turnTime->Pause();
  wait(20);
  gui().turnTime->Resume();
  wait(5);
  EXPECT_TRUE(game().mode->isPlayerTurn);
  wait(2);
  EXPECT_FALSE(game().mode->isPlayerTurn);
}

// Health

TEST_F(HudTest, healthNeverFallsBelowZeroAndMayExceedItsInitialValue) {
  session.my_hp = 2;
  startBattle();
  User& user = game().user;
  for (int i = 0; i < 3; ++i) user.ChangeHealth(-1);
  EXPECT_EQ(user.health, 0);
  for (int i = 0; i < 4; ++i) user.ChangeHealth(1);
  EXPECT_EQ(user.health, 4);
  const auto isNumber = [](const auto& child) { return dynamic_cast<runtime::TextField*>(child.get()); };
  const auto number = std::ranges::find_if(gui().myHealth->children(), isNumber);
  ASSERT_NE(number, gui().myHealth->children().end());
  EXPECT_EQ(static_cast<const runtime::TextField&>(**number).text(), "4");
  gui().Remove(gui().myHealth);
  user.ChangeHealth(-1);
  EXPECT_EQ(user.health, 3) << "health should change even if it isn't displayed";
}

}  // namespace
}  // namespace battle
