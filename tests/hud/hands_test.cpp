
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
  CardCell* middleCell() { return game().scene.unitCells[4]; }  // of 3 x 3 cells

  // Checks that the hand, its owner's list of card ids and the cards' places in the hand agree, and that no
  // card is lost or duplicated.
  void expectConsistentHand(std::size_t cardsInHandAndDeck) {
    const auto& ids = *hand().owner->hand;
    ASSERT_EQ(ids.size(), hand().list.size());
    for (std::size_t i = 0; i < ids.size(); ++i) {
      EXPECT_EQ(ids[i], hand().list[i]->name);
      EXPECT_EQ(hand().list[i]->inHubID, static_cast<int>(i));
      EXPECT_EQ(hand().list[i]->parentHub, &hand());
    }
    std::size_t total = ids.size();
    for (const auto& kind : hand().owner->DECK) total += kind.size();
    EXPECT_EQ(total, cardsInHandAndDeck);
  }
};

TEST_F(HandTest, handAndDeckStayConsistentWhileCardsComeAndGo) {
  startBattle();
  constexpr std::size_t handSize = 6, cardsLeftInDeck = 7;
  std::size_t cardsInHandAndDeck = handSize + cardsLeftInDeck;
  expectConsistentHand(cardsInHandAndDeck);

  // A played card is replaced by one from the deck.
  CardObject* played = hand().list[2];
  hand().RemoveCard(played);
  --cardsInHandAndDeck;
  expectConsistentHand(cardsInHandAndDeck);
  EXPECT_EQ(hand().list.size(), handSize);
  EXPECT_EQ(hand().lastAddedCard, hand().list.back());
  EXPECT_EQ(hand().lastAdded, hand().list.back()->name);
  EXPECT_EQ(played->inHubID, -1) << "the played card should have no place in the hand";

  // The caller can choose the new card.
  hand().RemoveCard(hand().list[0], /*addNew=*/true, "c_green_druid");
  --cardsInHandAndDeck;
  EXPECT_EQ(hand().lastAdded, "c_green_druid");
  expectConsistentHand(cardsInHandAndDeck);

  // A card that returns to the deck isn't replaced.
  hand().ReturnCardToDeck(hand().lastAddedCard);
  EXPECT_EQ(hand().list.size(), handSize - 1);
  expectConsistentHand(cardsInHandAndDeck);

  // A unit that returns from the board to the hand keeps its corners.
  const Corners corners{1, 2, 3, 4};
  auto* returned = hand().AddCard(game().cards.find("c_red_musketer"),
                                  {.instantlyPosition = true, .customParams = &corners});
  ++cardsInHandAndDeck;
  expectConsistentHand(cardsInHandAndDeck);
  EXPECT_EQ(returned->params, corners);
  const int lastSlot = handSize - 1;
  EXPECT_EQ(returned->position(), hand().slot(lastSlot));

  // The played card is no longer in the hand, so this changes nothing.
  hand().RemoveCard(played);
  bool called = false;
  hand().ReturnCardToDeck(played, [&] { called = true; });
  EXPECT_TRUE(called);
  expectConsistentHand(cardsInHandAndDeck);
}

TEST_F(HandTest, noDrawnCardIsReportedIfTheDeckIsEmpty) {
  startBattle();
  for (auto& kind : hand().owner->DECK) kind.clear();
  hand().RemoveCard(hand().list[0]);
  EXPECT_EQ(hand().lastAdded, "");

  // Even the last card can be removed. Then there is nothing to select until a new one is added.
  while (!hand().list.empty()) hand().RemoveCard(hand().list[0]);
  EXPECT_EQ(hand().currentSelected, nullptr);
  hand().SelectCard();
  expectConsistentHand(0);
  ASSERT_TRUE(hand().AddCard(game().cards.find("c_red_knight")));
  expectConsistentHand(1);
}

// The session deals eight cards. In the mode "mortal", played cards aren't replaced.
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
  hand().RemoveCard(hand().list[0]);  // draws another one
  const CardObject& drawn = *hand().lastAddedCard;
  EXPECT_LT(drawn.y, 50);
  wait(2);
  const int lastSlot = 5;
  EXPECT_EQ(drawn.position(), hand().slot(lastSlot));
}

TEST_F(HandTest, longPressOnACardWorksEvenIfTheOpponentsTurnBegins) {
  startBattle();
  application.stage.press(placeOf(*hand().list[1]));
  wait(0.3);
  enemyHand().Unlock();  // called when the opponent's turn begins
  wait(0.3);             // a long press takes half a second
  EXPECT_TRUE(gui().HasWindow<WindowCardDescription>());
}

// An offering costs a point of health, so it can't be played with the last one.
TEST_F(HandTest, unlockingTheHandEnablesOnlyPlayableCards) {
  startBattle();
  const auto playableCards = [&] {
    std::string marks;
    for (const CardObject* card : hand().list) marks += card->canBePlaced ? '+' : '-';
    return marks;
  };
  struct Case {
    int health = 3;
    bool unitsOnly = false;
    int onlyIndex = -1;    // of a single card to unlock; -1: all cards
    const char* playable;  // "+" or "-" for three units, a spell, a weapon and the offering
  };
  for (const Case& c : {Case{.playable = "++++++"},
                        {.unitsOnly = true, .playable = "+++---"},
                        {.health = 1, .playable = "+++++-"},
                        {.onlyIndex = 3, .playable = "---+--"},
                        {.health = 1, .onlyIndex = 5, .playable = "------"},
                        {.onlyIndex = 9, .playable = "------"}}) {
    hand().Block();
    EXPECT_EQ(playableCards(), "------");
    game().user.health = c.health;
    hand().Unlock(c.unitsOnly, c.onlyIndex);
    EXPECT_EQ(playableCards(), c.playable);
  }
}

TEST_F(HandTest, aTappedCardGoesToTheTappedCell) {
  startBattle();
  CardObject* card = hand().list[1];
  CardCell* cell = middleCell();
  tap(*card);
  EXPECT_EQ(hand().currentSelected, card);
  EXPECT_TRUE(cell->isGlowed()) << "free cells should light up";
  enemyHand().SelectCard(enemyHand().list[3]);
  EXPECT_EQ(enemyHand().currentSelected, nullptr) << "the opponent's cards can't be selected";
  tap(*cell);
  wait(1);
  EXPECT_EQ(cell->childCard, card);
  const std::size_t cardsInHandAndDeck = 6 + 7, playedCards = 1;
  expectConsistentHand(cardsInHandAndDeck - playedCards);
}

// The first card of the hand is selected, so a tap on a cell would play it there.
TEST_F(HandTest, onlyATapOnTheCellItselfPlaysTheCard) {
  startBattle();
  CardCell* cell = middleCell();
  hold(placeOf(*cell), 0.6);  // too long for a tap, like a resting thumb

  const runtime::Point start = placeOf(*cell);
  drag(start, start + runtime::Point{30, 0});
  wait(1);
  EXPECT_GT(placeOf(*cell).x, start.x) << "the board should follow the finger";

  // A button that the lobby lays over the battle takes the tap.
  const runtime::Point place = placeOf(*cell);
  auto& button = application.stage.make<runtime::Shape>().rectangle({place.x - 20, place.y - 20, 40, 40});
  tap(*cell);
  wait(1);
  EXPECT_EQ(cell->childCard, nullptr);

  button.removeFromParent();
  hold(placeOf(*cell), 0.4);  // still short enough for a tap
  wait(1);
  EXPECT_NE(cell->childCard, nullptr);
}

TEST_F(HandTest, aFingerThatSlipsOffTheCellStillPlaysTheCardThere) {
  startBattle();
  CardCell* cell = middleCell();
  runtime::Point edge = placeOf(*cell);
  while (cell->HitTest(int(edge.x), int(edge.y))) ++edge.x;
  const runtime::Point inside = edge - runtime::Point{5, 0}, outside = edge + runtime::Point{5, 0};
  drag(inside, outside);
  wait(1);
  EXPECT_NE(cell->childCard, nullptr);
}

// The player's right thumb rests on the edge of the screen while the left one plays.
TEST_F(HandTest, cardsCanBePlayedWhileAThumbRestsOnTheScreen) {
  startBattle();
  CardObject* card = hand().list[2];
  CardCell* cell = middleCell();
  const int restingThumb = 1;
  application.stage.press({1270, 360}, restingThumb);
  wait(0.3);
  tap(*card);
  EXPECT_EQ(hand().currentSelected, card);
  tap(placeOf(*cell) + runtime::Point{3, 0});
  wait(1);
  EXPECT_EQ(cell->childCard, card);
}

// Two fingers zoom the board by moving apart. The first one begins on a free cell.
TEST_F(HandTest, twoFingersOnTheBoardPlayNoCard) {
  startBattle();
  const int first = 1, second = 2;
  const runtime::Point firstStart = placeOf(*middleCell()), firstEnd = firstStart - runtime::Point{50, 50};
  const runtime::Point secondStart = firstStart + runtime::Point{60, 60};
  const runtime::Point secondEnd = secondStart + runtime::Point{50, 50};
  application.stage.press(firstStart, first);
  wait(0.05);
  application.stage.press(secondStart, second);
  wait(0.05);
  application.stage.move(firstEnd, first);
  application.stage.move(secondEnd, second);
  wait(0.05);
  application.stage.release(firstEnd, first);
  application.stage.release(secondEnd, second);
  wait(1);
  for (const CardCell* cell : game().scene.unitCells) EXPECT_EQ(cell->childCard, nullptr);
}

// Tries 400 random swipes at 60 and at 5 frames per second. Some of them lead from a card onto the board, or
// onto the button that passes the turn.
TEST_F(HandTest, swipesPlayNoCard) {
  session.turn_timeout = 100000;
  startBattle();
  game().mode->turnsForPass = 2;  // allows the player to pass
  gui().GetWindow<WindowTools>()->UnblockPass();
  runtime::Random chance;
  chance.seed(3);
  const auto anywhere = [&] { return runtime::Point{1280 * chance.next(), 720 * chance.next()}; };
  for (int swipe = 0; swipe < 400; ++swipe) {
    const bool isFastDevice = swipe % 2 == 0, beginsOnCard = swipe % 4 < 2, endsOnPassButton = swipe % 8 < 2;
    const bool restsAtStart = swipe % 3 > 0;
    const double frame = isFastDevice ? 1000. / 60 : 200;  // milliseconds
    const runtime::Point from = beginsOnCard ? middleOf(*hand().list[swipe % 3]) : anywhere();
    const runtime::Point to = endsOnPassButton ? passButton : anywhere();
    const bool isTooShort = (to - from).length() < 40;  // it could count as a tap
    if (isTooShort) continue;

    const int finger = 1;
    application.stage.press(from, finger);
    if (restsAtStart) runFrame(frame);
    application.stage.move(from + (to - from) * 0.5, finger);
    runFrame(frame);
    application.stage.move(to, finger);
    application.stage.release(to, finger);
    for (int i = 0; i < 4; ++i) runFrame(frame);
    for (const CardCell* cell : game().scene.cells) ASSERT_EQ(cell->childCard, nullptr) << swipe;
    ASSERT_TRUE(game().mode->isPlayerTurn) << swipe;
    ASSERT_FALSE(gui().HasWindow<WindowPlask>()) << swipe;
  }
  tap(passButton);
  EXPECT_FALSE(game().mode->isPlayerTurn) << "a tap should still pass the turn";
}

// When two fingers pinch the board, one of them often rests. Here it rests on a free cell, and is either the
// first or the second finger.
TEST_F(HandTest, aStillFingerInAPinchPlaysNoCard) {
  startBattle();
  CardCell* cell = middleCell();
  const runtime::Point restingPlace = placeOf(*cell);
  const runtime::Point start = restingPlace + runtime::Point{200, 0};  // of the moving finger
  const runtime::Point end = restingPlace + runtime::Point{300, 0};
  for (const int resting : {1, 2}) {
    const int moving = resting == 1 ? 2 : 1;
    for (const int finger : {1, 2}) {
      application.stage.press(finger == resting ? restingPlace : start, finger);
      wait(0.05);
    }
    application.stage.move(end, moving);
    wait(0.05);
    application.stage.release(end, moving);
    wait(0.05);
    application.stage.release(restingPlace, resting);
    wait(1);
    EXPECT_EQ(cell->childCard, nullptr) << "finger " << resting << " rests";
  }
}

}  // namespace
}  // namespace battle
