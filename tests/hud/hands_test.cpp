
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_card_description.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "hud_fixture.h"
#include "runtime/random.h"
#include "runtime/shape.h"

namespace battle {
namespace {

using testing::IsEmpty;

struct HandTest : HudTest {
  // Checks that the hand, its owner's list of card ids and the cards' places in the hand agree, and that no
  // card is lost or duplicated.
  void expectInStep(std::size_t cards) {
    const auto& ids = *hand().owner->hand;
    ASSERT_EQ(ids.size(), hand().list.size());
    for (std::size_t i = 0; i < ids.size(); ++i) {
      EXPECT_EQ(ids[i], hand().list[i]->name);
      EXPECT_EQ(hand().list[i]->inHubID, static_cast<int>(i));
      EXPECT_EQ(hand().list[i]->parentHub, &hand());
    }
    std::size_t total = ids.size();
    for (const auto& kind : hand().owner->DECK) total += kind.size();
    EXPECT_EQ(total, cards);
  }
};

TEST_F(HandTest, handAndDeckStayConsistentWhileCardsComeAndGo) {
  startBattle();
  std::size_t cards = 13;  // number of cards in the deck and the hand
  expectInStep(cards);

  CardObject* played = hand().list[2];
  hand().RemoveCard(played);
  --cards;
  expectInStep(cards);
  EXPECT_EQ(hand().list.size(), 6u);
  EXPECT_EQ(hand().lastAddedCard, hand().list.back());
  EXPECT_EQ(hand().lastAdded, hand().list.back()->name);
  EXPECT_EQ(played->inHubID, -1);

  hand().RemoveCard(hand().list[0], true, "c_green_druid");
  --cards;
  EXPECT_EQ(hand().lastAdded, "c_green_druid");
  expectInStep(cards);

  hand().ReturnCardToDeck(hand().lastAddedCard);
  EXPECT_EQ(hand().list.size(), 5u);
  expectInStep(cards);
  const Corners corners{1, 2, 3, 4};
  auto* added = hand().AddCard(game().cards.find("c_red_musketer"),
                               {.instantlyPosition = true, .customParams = &corners});
  expectInStep(++cards);  // one more than before, since this card came from the board, not from the deck
  EXPECT_EQ(added->params, corners);
  EXPECT_EQ(added->position(), hand().slot(5));

  hand().RemoveCard(played);
  bool called = false;
  hand().ReturnCardToDeck(played, [&] { called = true; });
  EXPECT_TRUE(called);
  expectInStep(cards);
}

TEST_F(HandTest, noDrawnCardIsReportedIfTheDeckIsEmpty) {
  startBattle();
  for (auto& kind : hand().owner->DECK) kind.clear();
  hand().RemoveCard(hand().list[0]);
  EXPECT_EQ(hand().lastAdded, "");
  while (!hand().list.empty()) hand().RemoveCard(hand().list[0]);
  EXPECT_EQ(hand().currentSelected, nullptr);
  hand().SelectCard();
  expectInStep(0);
  ASSERT_TRUE(hand().AddCard(game().cards.find("c_red_knight")));
  expectInStep(1);
}

TEST_F(HandTest, handHoldsSixCardsAtMostAndShrinksIfCardsAreNotReplaced) {
  session.my_hand.push_back("c_red_knight");
  session.my_hand.push_back("c_blue_titan");
  startBattle("mortal");
  EXPECT_EQ(hand().list.size(), 6u);
  EXPECT_EQ(hand().owner->hand->size(), 6u);
  hand().RemoveCard(hand().list[0]);
  EXPECT_EQ(hand().list.size(), 5u);
}

TEST_F(HandTest, aDrawnCardFliesInFromTheTop) {
  startBattle();
  hand().RemoveCard(hand().list[0]);
  const CardObject& drawn = *hand().lastAddedCard;
  EXPECT_LT(drawn.y, 50);
  wait(2);
  EXPECT_EQ(drawn.position(), hand().slot(5));
}

TEST_F(HandTest, longPressOnACardWorksEvenIfTheOpponentsTurnBegins) {
  startBattle();
  application.stage.press(placeOf(*hand().list[1]));
  wait(0.3);
  enemyHand().Unlock();
  wait(0.3);
  EXPECT_TRUE(gui().HasWindow<WindowCardDescription>());
}

TEST_F(HandTest, unlockingTheHandEnablesOnlyPlayableCards) {
  startBattle();
  const auto playable = [&] {
    std::string marks;
    for (const CardObject* card : hand().list) marks += card->canBePlaced ? '+' : '-';
    return marks;
  };
  struct Case {
    int health;
    bool unitsOnly;
    int single;
    // Which cards are playable: "+" or "-" for three units, a spell, a weapon and the offering.
    const char* playable;
  };
  for (const Case& c : {Case{3, false, -1, "++++++"},
                        {3, true, -1, "+++---"},
                        {1, false, -1, "+++++-"},
                        {3, false, 3, "---+--"},
                        {1, false, 5, "------"},
                        {3, false, 9, "------"}}) {
    hand().Block();
    EXPECT_EQ(playable(), "------");
    game().user.health = c.health;
    hand().Unlock(c.unitsOnly, c.single);
    EXPECT_EQ(playable(), c.playable);
  }
}

TEST_F(HandTest, aTappedCardGoesToTheTappedCell) {
  startBattle();
  CardObject* card = hand().list[1];
  CardCell* cell = game().scene.unitCells[4];
  tap(*card);
  EXPECT_EQ(hand().currentSelected, card);
  EXPECT_TRUE(cell->isGlowed());
  enemyHand().SelectCard(enemyHand().list[3]);
  EXPECT_EQ(enemyHand().currentSelected, nullptr);
  tap(*cell);
  wait(1);
  EXPECT_EQ(cell->childCard, card);
  expectInStep(12);
}

TEST_F(HandTest, onlyATapOnTheCellItselfPlaysTheCard) {
  startBattle();
  CardCell* cell = game().scene.unitCells[4];
  const auto place = [&] { return placeOf(*cell); };
  hold(place(), 0.6);  // too long for a tap, like a resting thumb
  const runtime::Point start = place();
  application.stage.press(start);
  wait(0.05);
  application.stage.move(start + runtime::Point{30, 0});
  wait(0.05);
  application.stage.release(start + runtime::Point{30, 0});
  wait(1);
  EXPECT_GT(place().x, start.x) << "the board should follow the finger";

  // A button that the lobby lays over the battle
  auto& button = application.stage.make<runtime::Shape>().rectangle({place().x - 20, place().y - 20, 40, 40});
  tap(place());
  wait(1);
  EXPECT_EQ(cell->childCard, nullptr);
  button.removeFromParent();
  hold(place(), 0.4);
  wait(1);
  EXPECT_NE(cell->childCard, nullptr);
}

TEST_F(HandTest, aFingerThatSlipsOffTheCellStillPlaysTheCardThere) {
  startBattle();
  CardCell* cell = game().scene.unitCells[4];
  runtime::Point beside = placeOf(*cell);
  while (cell->HitTest(int(beside.x), int(beside.y))) ++beside.x;
  application.stage.press(beside - runtime::Point{5, 0});
  wait(0.05);
  application.stage.move(beside + runtime::Point{5, 0});
  wait(0.05);
  application.stage.release(beside + runtime::Point{5, 0});
  wait(1);
  EXPECT_NE(cell->childCard, nullptr);
}

// The player's right thumb rests on the edge of the screen while the left one plays.
TEST_F(HandTest, cardsCanBePlayedWhileAThumbRestsOnTheScreen) {
  startBattle();
  CardObject* card = hand().list[2];
  CardCell* cell = game().scene.unitCells[4];
  application.stage.press({1270, 360}, 1);
  wait(0.3);
  tap(*card);
  EXPECT_EQ(hand().currentSelected, card);
  tap(placeOf(*cell) + runtime::Point{3, 0});
  wait(1);
  EXPECT_EQ(cell->childCard, card);
}

TEST_F(HandTest, twoFingersOnTheBoardPlayNoCard) {
  startBattle();
  const runtime::Point one = placeOf(*game().scene.unitCells[4]), other = one + runtime::Point{60, 60};
  application.stage.press(one, 1);
  wait(0.05);
  application.stage.press(other, 2);
  wait(0.05);
  application.stage.move(one - runtime::Point{50, 50}, 1);
  application.stage.move(other + runtime::Point{50, 50}, 2);
  wait(0.05);
  application.stage.release(one - runtime::Point{50, 50}, 1);
  application.stage.release(other + runtime::Point{50, 50}, 2);
  wait(1);
  for (const CardCell* cell : game().scene.unitCells) EXPECT_EQ(cell->childCard, nullptr);
}

// Tries swipes at 60 and at 5 frames per second. Some of them lead from a card onto the board, or onto the
// button that passes the turn.
TEST_F(HandTest, swipesPlayNoCard) {
  session.turn_timeout = 100000;
  startBattle();
  game().mode->turnsForPass = 2;
  gui().GetWindow<WindowTools>()->UnblockPass();
  runtime::Random chance;
  chance.seed(3);
  for (int i = 0; i < 400; ++i) {
    const auto frame = [&] {
      clock->advance(i % 2 == 0 ? 1000. / 60 : 200);
      application.turn();
    };
    const auto anywhere = [&] { return runtime::Point{1280 * chance.next(), 720 * chance.next()}; };
    const runtime::Point from = i % 4 < 2 ? middleOf(*hand().list[i % 3]) : anywhere();
    const runtime::Point to = i % 8 < 2 ? passButton : anywhere();
    if ((to - from).length() < 40) continue;
    application.stage.press(from, 1);
    if (i % 3 > 0) frame();
    application.stage.move(from + (to - from) * 0.5, 1);
    frame();
    application.stage.move(to, 1);
    application.stage.release(to, 1);
    for (int more = 0; more < 4; ++more) frame();
    for (const CardCell* cell : game().scene.cells) ASSERT_EQ(cell->childCard, nullptr) << i;
    ASSERT_TRUE(game().mode->isPlayerTurn) << i;
    ASSERT_FALSE(gui().HasWindow<WindowPlask>()) << i;
  }
  tap(passButton);
  EXPECT_FALSE(game().mode->isPlayerTurn);
}

// When two fingers pinch the board, one of them often rests.
TEST_F(HandTest, aStillFingerInAPinchPlaysNoCard) {
  startBattle();
  CardCell* cell = game().scene.unitCells[4];
  const runtime::Point rest = placeOf(*cell);
  for (const int resting : {1, 2}) {
    const int moving = 3 - resting;
    for (const int finger : {1, 2}) {
      application.stage.press(finger == resting ? rest : rest + runtime::Point{200, 0}, finger);
      wait(0.05);
    }
    application.stage.move(rest + runtime::Point{300, 0}, moving);
    wait(0.05);
    application.stage.release(rest + runtime::Point{300, 0}, moving);
    wait(0.05);
    application.stage.release(rest, resting);
    wait(1);
    EXPECT_EQ(cell->childCard, nullptr) << resting;
  }
}

}  // namespace
}  // namespace battle
