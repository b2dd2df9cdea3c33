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
  for (const bool playerBegins : {true, false}) {
    session.first_turn_is_mine = playerBegins;
    openBattle();
    ASSERT_TRUE(gui().HasWindow<WindowTurnSelection>()) << "the coin should be tossed";
    EXPECT_EQ(game().mode->isPlayerTurn, playerBegins);
    wait(1);
    EXPECT_FALSE(game().mode->isStarted) << "the coin should still be spinning";
    ASSERT_TRUE(waitUntil([&] { return game().mode->isStarted; }, 6));
    EXPECT_FALSE(gui().HasWindow<WindowTurnSelection>());
    ASSERT_TRUE(waitUntil([&] { return game().mode->turnsTotal > 0; }, 3));
    wait(1);
    EXPECT_EQ(game().mode->turnsTotal, 1) << "the toss should start only one turn";
    main.reset();
  }
}

// With 5 frames per second, the coin can skip the picture on which it should land.
TEST_F(HudTest, theCoinTossEndsOnASlowDevice) {
  openBattle();
  for (int frame = 0; frame < 50 && !game().mode->isStarted; ++frame) runFrame(200);
  EXPECT_TRUE(game().mode->isStarted);
}

TEST_F(HudTest, aBattleDestroyedDuringTheTossNeverStarts) {
  openBattle();
  wait(1);
  game().ClearAll();  // destroys the battle
  wait(5);
  EXPECT_FALSE(game().mode->isStarted);
}

// A banner announces each turn. Here, a second text replaces the first one before its time is up.
TEST_F(HudTest, bannerShownAgainBeforeItEndsCallsBackOnlyOnce) {
  startBattle();
  int calls = 0;
  auto* banner = gui().Add(game().make<UINextTurnMessage>());
  const auto showForASecond = [&](const char* text) {
    banner->Show(text, "", 0xFFFFFF, 1000, game().callback([&] { ++calls; }));
  };
  showForASecond("one");
  wait(0.9);
  showForASecond("two");
  EXPECT_TRUE(banner->isShowing());
  wait(0.9);
  EXPECT_EQ(calls, 0) << "the second text should also be shown for a second";
  wait(3);
  EXPECT_EQ(calls, 1);
  EXPECT_FALSE(banner->visible);
}

// Each of the two rounds of a raid has a board of its own. The player drags the first one away.
TEST_F(HudTest, theSecondBoardOfARaidIsCentred) {
  session.map_filename.clear();
  session.my_hand = session.enemy_hand = std::vector<std::string>(6, "c_red_knight");
  openBattle("raid");
  const auto canPlay = [this] { return !hand().isBlocked; };
  ASSERT_TRUE(waitUntil(canPlay));
  const auto boardIsCentred = [this] {
    return (game().scene.toStage({0, 0}) - game().scene.freeScreen.center()).length() < 2;
  };
  game().scene.SceneMoved(200, 100);
  wait(2);
  EXPECT_FALSE(boardIsCentred());

  // The player's cells are in the left half. Each of their three rows gets a card.
  for (const double row : {-360, 0, 360}) {
    for (CardCell* cell : game().scene.unitCells) {
      if (cell->x < 0 && cell->y == row) game().mode->UseCard(cell);
    }
    wait(2);
  }
  ASSERT_TRUE(waitUntil(canPlay, 60)) << "the second board should appear";
  EXPECT_TRUE(boardIsCentred());
}

// The player plays the first unit into the first free cell whenever possible.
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
  const auto playUntilTheEnd = [&] {  // called in each frame
    const bool canPlay = !game().mode->isEnded && game().mode->isPlayerTurn && !hand().isBlocked;
    if (canPlay) playUnit();
    return game().mode->isEnded;
  };
  ASSERT_TRUE(waitUntil(playUntilTheEnd, 600));
  EXPECT_TRUE(waitUntil([&] { return gui().HasWindow<WindowPlask>(); }, 1))
      << "the box with the result should open within a second";
  sentCommands.clear();
  wait(8);  // the box with the result closes by itself
  EXPECT_THAT(sentCommands, testing::ElementsAre("localsession.finish"));
}

// The turn clock

TEST_F(HudTest, aTimeoutSkipsOnlyThePlayersTurn) {
  session.turn_timeout = 12;  // seconds
  for (const bool playerBegins : {true, false}) {
    session.first_turn_is_mine = playerBegins;
    startBattle("pvp");
    sentCommands.clear();
    wait(11);
    EXPECT_EQ(game().mode->isPlayerTurn, playerBegins);
    wait(20);
    EXPECT_FALSE(game().mode->isPlayerTurn) << "the opponent's turn should last until the opponent moves";
    const int skippedTurns = playerBegins ? 1 : 0;
    EXPECT_EQ(std::count(sentCommands.begin(), sentCommands.end(), "multiplayerpvp.skip_turn"), skippedTurns);
    main.reset();
  }
}

TEST_F(HudTest, aTurnWithoutATimeLimitNeverTimesOut) {
  session.turn_timeout = 0;  // no limit
  startBattle();
  wait(30);
  EXPECT_TRUE(game().mode->isPlayerTurn);
}

TEST_F(HudTest, aPausedTurnClockContinuesWhereItStopped) {
  session.turn_timeout = 10;  // seconds
  startBattle();
  wait(4);
  gui().turnTime->Pause();
  wait(20);
  gui().turnTime->Resume();
  wait(5);
  EXPECT_TRUE(game().mode->isPlayerTurn) << "only 9 seconds should have counted";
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

  const auto isText = [](const auto& child) { return dynamic_cast<runtime::TextField*>(child.get()); };
  const auto displayed = std::ranges::find_if(gui().myHealth->children(), isText);
  ASSERT_NE(displayed, gui().myHealth->children().end());
  EXPECT_EQ(static_cast<const runtime::TextField&>(**displayed).text(), "4");

  gui().Remove(gui().myHealth);
  user.ChangeHealth(-1);
  EXPECT_EQ(user.health, 3) << "health should change even if it isn't displayed";
}

}  // namespace
}  // namespace battle
