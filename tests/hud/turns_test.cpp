#include <algorithm>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/hud/side_status.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_next_turn_message.h"
#include "battle/hud/ui_turn_time.h"
#include "battle/hud/window_turn_selection.h"
#include "battle/modes/mode_tutorial.h"
#include "hud_fixture.h"
#include "tests/shown.h"

namespace battle {
namespace {

// Returns the first text in the container, or null.
const runtime::TextField* findText(const runtime::Container& container) {
  for (const auto& child : container.children()) {
    if (const auto* text = dynamic_cast<const runtime::TextField*>(child.get())) return text;
    const auto* group = dynamic_cast<const runtime::Container*>(child.get());
    const runtime::TextField* innerText = group ? findText(*group) : nullptr;
    if (innerText) return innerText;
  }
  return nullptr;
}

TEST_F(HudTest, theCoinTossStartsTheBattleOnceForTheRightSide) {
  for (const bool playerBegins : {true, false}) {
    session.first_turn_is_mine = playerBegins;
    openBattle();
    ASSERT_TRUE(gui().HasWindow<WindowTurnSelection>()) << "the coin should be tossed";
    EXPECT_EQ(game().mode->isPlayerTurn, playerBegins);
    wait(1);
    EXPECT_FALSE(game().mode->isStarted) << "the coin should still be spinning";

    const auto battleHasStarted = [&] { return game().mode->isStarted; };
    ASSERT_TRUE(waitUntil(battleHasStarted, /*seconds=*/6));
    EXPECT_FALSE(gui().HasWindow<WindowTurnSelection>()) << "the coin should have disappeared";

    const auto firstTurnHasBegun = [&] { return game().mode->turnsTotal > 0; };
    ASSERT_TRUE(waitUntil(firstTurnHasBegun, /*seconds=*/3));
    wait(1);
    EXPECT_EQ(game().mode->turnsTotal, 1) << "the toss should start only one turn";
    closeBattle();
  }
}

// With 5 frames per second, the coin can skip the picture on which it should land.
TEST_F(HudTest, theCoinTossEndsOnASlowDevice) {
  openBattle();
  for (int frame = 0; frame < 50 && !game().mode->isStarted; ++frame) runFrame(/*milliseconds=*/200);
  EXPECT_TRUE(game().mode->isStarted);
}

TEST_F(HudTest, aBattleDestroyedDuringTheTossNeverStarts) {
  openBattle();
  wait(1);
  ASSERT_TRUE(gui().HasWindow<WindowTurnSelection>()) << "the coin should still be spinning";
  const Mode& mode = *game().mode;  // exists until the next battle
  game().ClearAll();                // destroys the battle
  wait(7);                          // longer than a toss
  EXPECT_FALSE(mode.isStarted);
}

// A banner announces each turn. Here, a second text replaces the first one before its time is up.
TEST_F(HudTest, bannerShownAgainBeforeItEndsCallsBackOnlyOnce) {
  startBattle();
  int calls = 0;
  auto* banner = gui().Add(game().make<UINextTurnMessage>());
  const auto showForASecond = [&](const char* text) {
    const Done onEnd = game().callback([&] { ++calls; });
    banner->Show(text, /*phaseText=*/"", /*color=*/0xFFFFFF, /*milliseconds=*/1000, onEnd);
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

// Both players have six knights.
struct RaidTest : HudTest {
  RaidTest() {
    session.map_filename.clear();  // the raid has its own maps
    const std::vector<std::string> sixKnights(6, "c_red_knight");
    session.my_hand = session.enemy_hand = sixKnights;
  }
  bool canPlay() { return !hand().isBlocked(); }
  bool waitUntilPlayerCanPlay() {
    return waitUntil([this] { return canPlay(); }, /*seconds=*/60);
  }
  CardCell* playersCellInRow(double y) {
    for (CardCell* cell : game().scene.unitCells) {
      const bool isInPlayersHalf = cell->x < 0;
      if (isInPlayersHalf && cell->y == y) return cell;
    }
    return nullptr;
  }
  // Places a card in each of the three rows, after which the units fight.
  void playFirstRound() {
    for (const double y : {-360, 0, 360}) {
      game().mode->UseCard(*playersCellInRow(y));  // places the selected card, and selects the next one
      wait(1);
    }
    ASSERT_FALSE(canPlay()) << "the first round should be over";
  }
  bool isBoardCentred() {
    const runtime::Point middleOfBoard = game().scene.toStage({0, 0});
    const runtime::Point middleOfFreeScreen = game().scene.freeScreen.center();
    return (middleOfBoard - middleOfFreeScreen).length() < 2;
  }
};

// Each of the two rounds of a raid has a board of its own. The player drags the first one away.
TEST_F(RaidTest, theSecondBoardOfARaidIsCentred) {
  openBattle("raid");
  ASSERT_TRUE(waitUntilPlayerCanPlay());
  game().scene.SceneMoved(200, 100);  // as if the player had dragged the board by this distance
  wait(2);
  EXPECT_FALSE(isBoardCentred());

  playFirstRound();
  ASSERT_TRUE(waitUntilPlayerCanPlay()) << "the second round should begin";
  EXPECT_TRUE(isBoardCentred());
}

TEST_F(RaidTest, eachRoundOfARaidIsAnnouncedWithItsRule) {
  openBattle("raid");
  const auto waitForText = [this](const std::string& text) {
    return waitUntil([&] { return textsIn(gui()).find(text) != std::string::npos; });
  };
  ASSERT_TRUE(waitForText("ROUND 1"));
  EXPECT_THAT(textsIn(gui()), testing::HasSubstr("ATTACK FROM THE LEFT OR RIGHT"));

  ASSERT_TRUE(waitUntilPlayerCanPlay());
  playFirstRound();
  ASSERT_TRUE(waitForText("ROUND 2"));
  EXPECT_THAT(textsIn(gui()), testing::HasSubstr("NOW FROM ABOVE OR BELOW"));
}

TEST_F(RaidTest, enemysCardsLieFaceDownUntilThePlayerHasPlacedAll) {
  openBattle("raid");
  ASSERT_TRUE(waitUntilPlayerCanPlay());
  const std::vector<CardObjectUnit*> enemysCards = game().scene.enemyUnits;
  ASSERT_EQ(enemysCards.size(), 3u);
  for (const CardObjectUnit* card : enemysCards) EXPECT_TRUE(card->isCovered());

  playFirstRound();
  for (const CardObjectUnit* card : enemysCards) {
    ASSERT_TRUE(card->parentCell) << "the units shouldn't have fought yet";
    EXPECT_FALSE(card->isCovered());
  }
}

TEST_F(HudTest, powerTrialShowsTheNextEnemyAndCountsTheDefeatedOnes) {
  session.map_filename.clear();  // the trial has its own map
  session.my_hand = {"c_red_knight", "c_red_knight"};
  session.enemy_hand = {"c_yellow_imp", "c_yellow_imp"};  // weaker than a knight
  openBattle("power");
  const auto canPlay = [this] { return game().mode->isPlayerTurn && !hand().isBlocked(); };
  ASSERT_TRUE(waitUntil(canPlay));
  const CardObjectUnit& secondEnemy = *game().scene.enemyUnits.at(1);
  EXPECT_FALSE(secondEnemy.visible);
  EXPECT_THAT(textsIn(gui()), testing::HasSubstr("ENEMIES DEFEATED 0/20"));

  tap(*game().scene.unitCells[0]);  // places the selected knight beside the first enemy
  ASSERT_TRUE(waitUntil(canPlay));
  EXPECT_TRUE(secondEnemy.visible);
  EXPECT_THAT(textsIn(gui()), testing::HasSubstr("ENEMIES DEFEATED 1/20"));
}

TEST_F(HudTest, titansTargetsDontRevealWhichOfThemAreMines) {
  session.map_filename.clear();  // the trial has its own map
  openBattle("titan");
  const runtime::TexturePtr signOfMine = game().cardTexture(CardInfo::ID_FIGHTER, "card_marker_suicide");
  for (const CardObjectUnit* target : game().scene.enemyUnits) EXPECT_FALSE(findImage(signOfMine, *target));
}

// The lobby leads the player through the first duel, step by step.
TEST_F(HudTest, firstDuelLightsUpTheCellForTheFirstCard) {
  // The duel has its own map and cards.
  session.map_filename.clear();
  session.my_hand.clear();
  openBattle("tutorial");
  dynamic_cast<ModeTutorial&>(*game().mode).NextStep(bridge::FirstDuelStep::placeImp);
  EXPECT_TRUE(game().scene.unitCells[0]->isGlowed());
}

// The player plays the first unit into the first free cell whenever possible.
TEST_F(HudTest, aDuelCanBePlayedByTapsFromTheTossToTheResult) {
  startBattle();
  const auto findPlayableUnit = [this]() -> CardObject* {
    for (CardObject* card : hand().list()) {
      if (card->canBePlaced && card->cardInfo->isUnit()) return card;
    }
    return nullptr;
  };
  const auto findFreeCell = [this]() -> CardCell* {
    for (CardCell* cell : game().scene.unitCells) {
      if (!cell->childCard) return cell;
    }
    return nullptr;
  };
  const auto playUntilTheEnd = [&] {  // called in each frame, until it returns true
    const bool canPlay = !game().mode->isEnded && game().mode->isPlayerTurn && !hand().isBlocked();
    if (canPlay) {
      CardObject* unit = findPlayableUnit();
      CardCell* cell = findFreeCell();
      if (unit && cell) {
        tap(*unit);
        tap(*cell);
      }
    }
    return game().mode->isEnded;
  };
  ASSERT_TRUE(waitUntil(playUntilTheEnd, /*seconds=*/600));

  const auto isResultShown = [&] { return gui().HasWindow<WindowPlask>(); };
  EXPECT_TRUE(waitUntil(isResultShown, /*seconds=*/1));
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
    EXPECT_EQ(game().mode->isPlayerTurn, playerBegins) << "the first turn should still last";

    wait(20);
    EXPECT_FALSE(game().mode->isPlayerTurn) << "the opponent's turn should last until the opponent moves";
    const int skippedTurns = playerBegins ? 1 : 0;
    EXPECT_EQ(std::count(sentCommands.begin(), sentCommands.end(), "multiplayerpvp.skip_turn"), skippedTurns);
    closeBattle();
  }
}

// The server has to count them, because a player who skips too many turns loses.
TEST_F(HudTest, skippedTurnsAreReportedEvenIfTheOpponentIsABot) {
  session.duelBotMode = true;
  session.turn_timeout = 5;  // seconds
  startBattle("bossduel");
  wait(6);
  EXPECT_THAT(sentCommands, testing::Contains("multiplayerpvp.skip_turn"));
}

TEST_F(HudTest, aTurnWithoutATimeLimitNeverTimesOut) {
  session.turn_timeout = 0;  // no limit
  startBattle();
  wait(30);
  EXPECT_TRUE(game().mode->isPlayerTurn);
}

TEST_F(HudTest, turnClockShowsMinutesAndSeconds) {
  session.turn_timeout = 65;  // seconds
  startBattle();
  EXPECT_EQ(findText(*gui().turnTime())->text(), "01:05");
}

// The clock has a half for each side, with a bar for the remaining time and a lamp for each phase.
TEST_F(HudTest, turnClockShowsWhoseTurnItIsAndHowMuchTimeIsLeft) {
  session.turn_timeout = 10;  // seconds
  startBattle("pvp");
  const auto& playersHalf = dynamic_cast<const runtime::Container&>(gui().turnTime()->childAt(0));
  const runtime::TexturePtr litLamp = game().texture("phase_buble");
  const runtime::Image& bar = *findImage(game().texture("turnBar"), playersHalf);
  const double fullWidth = bar.width();
  wait(8);
  EXPECT_LT(bar.width(), fullWidth / 2) << "most of the time is over";
  EXPECT_TRUE(findImage(litLamp, playersHalf));

  wait(5);
  ASSERT_FALSE(game().mode->isPlayerTurn);
  EXPECT_FALSE(findImage(litLamp, playersHalf));
}

TEST_F(HudTest, aPausedTurnClockContinuesWhereItStopped) {
  session.turn_timeout = 10;  // seconds
  startBattle();
  wait(4);
  gui().turnTime()->Pause();
  wait(20);
  gui().turnTime()->Resume();
  wait(5);
  EXPECT_TRUE(game().mode->isPlayerTurn) << "only 4 + 5 seconds should have counted";
  wait(2);
  EXPECT_FALSE(game().mode->isPlayerTurn);
}

// Health and rating

TEST_F(HudTest, healthNeverFallsBelowZeroAndMayExceedItsInitialValue) {
  session.my_hp = 2;
  startBattle();
  User& user = game().user;
  for (int i = 0; i < 3; ++i) user.ChangeHealth(-1);
  EXPECT_EQ(user.health(), 0);
  const runtime::TexturePtr pointOfHealth = game().texture("hud_elements_health_0");
  EXPECT_FALSE(findImage(pointOfHealth, *gui().myHealth()));
  for (int i = 0; i < 4; ++i) user.ChangeHealth(1);
  EXPECT_EQ(user.health(), 4);

  const runtime::TextField* displayedNumber = findText(*gui().myHealth());
  ASSERT_NE(displayedNumber, nullptr);
  EXPECT_EQ(displayedNumber->text(), "4");
}

TEST_F(HudTest, healthChangesEvenIfItIsNotDisplayed) {
  session.my_hp = 4;
  startBattle();
  gui().Remove(gui().myHealth());
  game().user.ChangeHealth(-1);
  EXPECT_EQ(game().user.health(), 3);
}

TEST_F(HudTest, eachSideShowsItsOwnRatingAndHealth) {
  session.my_rating = 12;
  session.enemy_rating = 34;
  session.my_hp = 5;
  session.enemy_hp = 6;
  startBattle();
  EXPECT_EQ(findText(*gui().myAvatar())->text(), "R12");
  EXPECT_EQ(findText(*gui().enemyAvatar())->text(), "R34");
  EXPECT_EQ(findText(*gui().myHealth())->text(), "5");
  EXPECT_EQ(findText(*gui().enemyHealth())->text(), "6");
}

}  // namespace
}  // namespace battle
