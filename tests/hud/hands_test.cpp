#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_card_description.h"
#include "battle/skills/return_to_hand.h"
#include "hud_fixture.h"
#include "runtime/random.h"
#include "runtime/shape.h"
#include "tests/shown.h"

namespace battle {
namespace {

// At first, the first card of the hand is selected.
struct HandTest : HudTest {
  static constexpr std::size_t handSize = 6, deckSize = 7;
  CardCell* middleCell() { return game().scene.unitCells[4]; }  // of 3 x 3 cells
  void emptyDeck() {
    const User::Deck cards = hand().owner().deck();
    for (const auto& cardsOfOneKind : cards) {
      for (const CardInfo* card : cardsOfOneKind) hand().owner().RemoveCardFromDeck(*card);
    }
  }

  // Checks that the hand, its owner's list of card ids and the cards' places in the hand agree, and that hand
  // and deck contain this number of cards in all, so that none is lost or duplicated.
  void expectConsistentHandAndDeck(std::size_t cardsInHandAndDeck) {
    const auto& ids = *hand().owner().hand();
    ASSERT_EQ(ids.size(), hand().list().size());
    for (std::size_t i = 0; i < ids.size(); ++i) {
      EXPECT_EQ(ids[i], hand().list()[i]->name);
      EXPECT_EQ(hand().list()[i]->inHubID, static_cast<int>(i));
      EXPECT_EQ(hand().list()[i]->parentHub, &hand());
    }
    std::size_t total = ids.size();
    for (const auto& kind : hand().owner().deck()) total += kind.size();
    EXPECT_EQ(total, cardsInHandAndDeck);
  }
};

TEST_F(HandTest, aPlayedCardIsReplacedByOneFromTheDeck) {
  startBattle();
  expectConsistentHandAndDeck(handSize + deckSize);

  CardObject* played = hand().list()[2];
  hand().RemoveCard(played);
  expectConsistentHandAndDeck(handSize + deckSize - 1);
  EXPECT_EQ(hand().list().size(), handSize);
  EXPECT_EQ(hand().lastAddedCard(), hand().list().back());
  EXPECT_EQ(hand().lastAdded(), hand().list().back()->name);
  EXPECT_EQ(played->inHubID, -1) << "the played card should have no place in the hand";

  hand().RemoveCard(hand().list()[0], /*addNew=*/true, /*addedCardID=*/"c_green_druid");
  expectConsistentHandAndDeck(handSize + deckSize - 2);
  EXPECT_EQ(hand().lastAdded(), "c_green_druid") << "the caller should be able to choose the new card";
}

TEST_F(HandTest, aCardThatReturnsToTheDeckIsNotReplaced) {
  startBattle();
  hand().ReturnCardToDeck(hand().list()[0]);
  EXPECT_EQ(hand().list().size(), handSize - 1);
  expectConsistentHandAndDeck(handSize + deckSize);
}

TEST_F(HandTest, aUnitThatReturnsFromTheBoardKeepsTheValuesAtItsCorners) {
  startBattle();
  hand().RemoveCard(hand().list()[0], /*addNew=*/false);  // makes room in the hand
  const Corners values{1, 2, 3, 4};
  const CardInfo* musketeer = game().cards.find("c_red_musketer");
  const CardObject* returned =
      hand().AddCard(musketeer, {.instantlyPosition = true, .customParams = &values});

  EXPECT_EQ(returned->params, values);
  const int lastSlot = handSize - 1;
  EXPECT_EQ(returned->position(), hand().slot(lastSlot));
  expectConsistentHandAndDeck(handSize + deckSize);
}

// Cards that were traded keep the upgrades of the other side.
TEST_F(HandTest, aTradedCardShowsItsOwnValuesAndLevel) {
  startBattle();
  tap(*middleCell());  // plays the selected unit
  wait(1);
  const int player = 0, level = 7;
  const Corners values{9, 9, 9, 9};
  CardObject& unit = *middleCell()->childCard;
  unit.level = level;
  MakeRoomInHand(game(), player);
  PutIntoHand(unit, player, {.corners = &values});
  wait(1);

  const CardObject& returned = *hand().lastAddedCard();
  EXPECT_EQ(returned.level, level);

  const runtime::TexturePtr nine = game().cardTexture(CardInfo::ID_FIGHTER, "params_9");
  gui().turnLog.Add(returned);
  wait(0.1);
  EXPECT_TRUE(findImage(nine, *gui().side(player).layer)) << "the log should show the card's own values";

  hold(placeOf(returned), /*seconds=*/1);
  const auto* description = gui().GetWindow<WindowCardDescription>();
  ASSERT_TRUE(description);
  EXPECT_TRUE(findImage(nine, *description));
}

TEST_F(HandTest, aPlayedCardCannotBeRemovedOrReturnedAgain) {
  startBattle();
  CardObject* played = hand().list()[0];
  hand().RemoveCard(played);

  hand().RemoveCard(played);
  bool hasCalledBack = false;
  hand().ReturnCardToDeck(played, [&] { hasCalledBack = true; });
  expectConsistentHandAndDeck(handSize + deckSize - 1);
  EXPECT_TRUE(hasCalledBack) << "the callback should be called even if nothing changes";
}

// Each move is reported together with the card that has been drawn after it, which is `lastAdded`.
TEST_F(HandTest, noDrawnCardIsReportedIfTheDeckIsEmpty) {
  startBattle();
  hand().RemoveCard(hand().list()[0]);  // draws another card
  ASSERT_NE(hand().lastAdded(), "");

  emptyDeck();
  hand().RemoveCard(hand().list()[0]);  // would draw another card, too
  EXPECT_EQ(hand().lastAdded(), "");
}

TEST_F(HandTest, anEmptyHandCanGetCardsAgain) {
  startBattle();
  emptyDeck();
  while (!hand().list().empty()) hand().RemoveCard(hand().list()[0]);
  EXPECT_EQ(hand().currentSelected(), nullptr);
  hand().SelectCard();  // has no effect, since there is nothing to select
  expectConsistentHandAndDeck(/*cardsInHandAndDeck=*/0);

  ASSERT_TRUE(hand().AddCard(game().cards.find("c_red_knight")));
  expectConsistentHandAndDeck(/*cardsInHandAndDeck=*/1);
}

// In the mode "mortal", played cards aren't replaced.
TEST_F(HandTest, handHoldsSixCardsAtMostAndShrinksIfCardsAreNotReplaced) {
  session.my_hand.push_back("c_red_knight");
  session.my_hand.push_back("c_blue_titan");
  ASSERT_EQ(session.my_hand.size(), 8u);
  startBattle("mortal");
  EXPECT_EQ(hand().list().size(), 6u);
  EXPECT_EQ(hand().owner().hand()->size(), 6u) << "the ids of the same cards";

  hand().RemoveCard(hand().list()[0]);
  EXPECT_EQ(hand().list().size(), 5u);
}

TEST_F(HandTest, aDrawnCardFliesInFromTheTop) {
  startBattle();
  hand().RemoveCard(hand().list()[0]);  // draws another one
  const CardObject& drawn = *hand().lastAddedCard();
  EXPECT_LT(drawn.y, 50) << "the card should begin at the upper edge of the screen";
  wait(2);
  const int lastSlot = 5;
  EXPECT_EQ(drawn.position(), hand().slot(lastSlot));
}

TEST_F(HandTest, longPressOnACardWorksEvenIfTheOpponentsTurnBegins) {
  startBattle();
  application.stage.press(placeOf(*hand().list()[1]));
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
    for (const CardObject* card : hand().list()) marks += card->canBePlaced ? '+' : '-';
    return marks;
  };
  struct Case {
    int health = 3;
    bool unitsOnly = false;
    int onlyIndex = -1;    // of a single card to unlock; -1: all cards
    const char* playable;  // "+" or "-" for three units, a spell, a weapon and the offering
    const char* reason;
  };
  for (const Case& c :
       {Case{.playable = "++++++", .reason = "all cards are unlocked"},
        {.unitsOnly = true, .playable = "+++---", .reason = "only the units are unlocked"},
        {.health = 1, .playable = "+++++-", .reason = "the offering is too expensive"},
        {.onlyIndex = 3, .playable = "---+--", .reason = "only the spell is unlocked"},
        {.health = 1, .onlyIndex = 5, .playable = "------", .reason = "the offering is too expensive"},
        {.onlyIndex = 9, .playable = "------", .reason = "there is no card with this index"}}) {
    hand().Block();
    EXPECT_EQ(playableCards(), "------");
    game().user.ChangeHealth(c.health - *game().user.health());
    if (c.onlyIndex >= 0) {
      hand().UnlockOne(c.onlyIndex);
    } else {
      hand().Unlock(c.unitsOnly);
    }
    EXPECT_EQ(playableCards(), c.playable) << c.reason;
  }
}

TEST_F(HandTest, aTappedCardGoesToTheTappedCell) {
  startBattle();
  CardObject* card = hand().list()[1];
  CardCell* cell = middleCell();

  tap(*card);
  EXPECT_EQ(hand().currentSelected(), card);
  EXPECT_TRUE(cell->isGlowed()) << "free cells should light up";

  enemyHand().SelectCard(enemyHand().list()[3]);
  EXPECT_EQ(enemyHand().currentSelected(), nullptr) << "the opponent's cards can't be selected";

  tap(*cell);
  wait(1);
  EXPECT_EQ(cell->childCard, card);
  expectConsistentHandAndDeck(handSize + deckSize - 1);
}

TEST_F(HandTest, theSelectedCardIsMarkedEvenDuringTheOpponentsTurn) {
  startBattle();
  const runtime::TexturePtr mark = game().texture("selection_frame");
  const CardObject& card = *hand().list()[2];
  hand().Block();  // called when the player's turn ends
  EXPECT_FALSE(findImage(mark, hand()));

  tap(card);
  const runtime::Image* shownMark = findImage(mark, hand());
  ASSERT_TRUE(shownMark);
  EXPECT_EQ(shownMark->parent()->position(), card.position());
}

TEST_F(HandTest, unitsAreMarkedAsTargetsOnlyWhileAWeaponIsSelected) {
  startBattle();
  const int player = 0;
  auto* unit = game().make<CardObjectUnit>(*game().cards.find("c_red_knight"), /*x=*/0.0, /*y=*/0.0, player);
  unit->TakeCell(*middleCell());
  game().scene.Add(unit, game().scene.unitsContainer);
  const runtime::TexturePtr mark = game().cardTexture(CardInfo::ID_FIGHTER, "weapon_glow");

  const int indexOfWeapon = 4;
  tap(*hand().list()[indexOfWeapon]);
  EXPECT_TRUE(findImage(mark, *unit));
  tap(*hand().list()[0]);  // selects a unit instead
  EXPECT_FALSE(findImage(mark, *unit));
}

// The first card of the hand is selected, so a tap on a cell would play it there.
TEST_F(HandTest, onlyATapOnTheCellItselfPlaysTheCard) {
  startBattle();
  CardCell* cell = middleCell();
  hold(placeOf(*cell), /*seconds=*/0.6);  // too long for a tap, like a resting thumb

  const runtime::Point start = placeOf(*cell);
  drag(start, start + runtime::Point{30, 0});
  wait(1);
  EXPECT_GT(placeOf(*cell).x, start.x) << "the board should follow the finger";

  // A button that the lobby lays over the battle takes the tap.
  const runtime::Point place = placeOf(*cell);
  auto& button = application.stage.make<runtime::Shape>().rectangle({place.x - 20, place.y - 20, 40, 40});
  tap(*cell);
  wait(1);
  EXPECT_EQ(cell->childCard, nullptr) << "no card should have been played yet";

  button.removeFromParent();
  hold(placeOf(*cell), /*seconds=*/0.4);  // still short enough for a tap
  wait(1);
  EXPECT_NE(cell->childCard, nullptr);
}

// When the battle starts, the first card of the hand is selected, so a tap on a cell plays it there.
TEST_F(HandTest, aFingerThatSlipsOffTheCellStillPlaysTheCardThere) {
  startBattle();
  CardCell* cell = middleCell();
  runtime::Point rightEdge = placeOf(*cell);
  while (cell->HitTest(int(rightEdge.x), int(rightEdge.y))) ++rightEdge.x;
  const runtime::Point onCell = rightEdge - runtime::Point{5, 0};
  const runtime::Point besideCell = rightEdge + runtime::Point{5, 0};

  drag(onCell, besideCell);
  wait(1);
  EXPECT_NE(cell->childCard, nullptr);
}

// The player's right thumb rests on the edge of the screen while the left one plays.
TEST_F(HandTest, cardsCanBePlayedWhileAThumbRestsOnTheScreen) {
  startBattle();
  CardObject* card = hand().list()[2];
  CardCell* cell = middleCell();
  const int restingThumb = 1;  // the number of this finger
  const runtime::Point rightEdgeOfScreen{1270, 360};
  application.stage.press(rightEdgeOfScreen, restingThumb);
  wait(0.3);

  tap(*card);
  EXPECT_EQ(hand().currentSelected(), card);
  tap(*cell);
  wait(1);
  EXPECT_EQ(cell->childCard, card);
}

// Two fingers zoom the board by moving apart. The first one begins on a free cell.
TEST_F(HandTest, twoFingersOnTheBoardPlayNoCard) {
  startBattle();
  const int firstFinger = 1, secondFinger = 2;
  const runtime::Point firstStart = placeOf(*middleCell());
  const runtime::Point firstEnd = firstStart - runtime::Point{50, 50};
  const runtime::Point secondStart = firstStart + runtime::Point{60, 60};
  const runtime::Point secondEnd = secondStart + runtime::Point{50, 50};

  application.stage.press(firstStart, firstFinger);
  wait(0.05);
  application.stage.press(secondStart, secondFinger);
  wait(0.05);
  application.stage.move(firstEnd, firstFinger);
  application.stage.move(secondEnd, secondFinger);
  wait(0.05);
  application.stage.release(firstEnd, firstFinger);
  application.stage.release(secondEnd, secondFinger);
  wait(1);

  for (const CardCell* cell : game().scene.unitCells) EXPECT_EQ(cell->childCard, nullptr);
}

// Cards are only played by taps, never by dragging them onto the board. Tries 400 random swipes. Some lead
// from a card onto the board, or onto the button that passes the turn.
TEST_F(HandTest, swipesPlayNoCard) {
  session.turn_timeout = 100000;  // seconds, so that the turn doesn't end meanwhile
  startBattle();
  allowPassing();
  runtime::Random chance;
  chance.seed(3);
  const auto tossCoin = [&] { return chance.next() < 0.5; };
  const auto anywhereOnScreen = [&] { return runtime::Point{1280 * chance.next(), 720 * chance.next()}; };

  for (int swipe = 0; swipe < 400; ++swipe) {
    SCOPED_TRACE("swipe " + std::to_string(swipe));
    const double framesPerSecond = tossCoin() ? 60 : 5;
    const double frame = 1000 / framesPerSecond;  // milliseconds
    const bool beginsOnCard = tossCoin(), endsOnPassButton = tossCoin(), restsAtStart = tossCoin();
    const runtime::Point from = beginsOnCard ? middleOf(*hand().list()[swipe % 6]) : anywhereOnScreen();
    const runtime::Point to = endsOnPassButton ? passButton : anywhereOnScreen();
    const runtime::Point halfway = from + (to - from) * 0.5;
    const bool isTooShort = (to - from).length() < 40;  // it could count as a tap
    if (isTooShort) continue;

    const int finger = 1;
    application.stage.press(from, finger);
    if (restsAtStart) runFrame(frame);
    application.stage.move(halfway, finger);
    runFrame(frame);
    application.stage.move(to, finger);
    application.stage.release(to, finger);
    for (int i = 0; i < 4; ++i) runFrame(frame);

    for (const CardCell* cell : game().scene.cells) ASSERT_EQ(cell->childCard, nullptr);
    ASSERT_TRUE(game().mode->isPlayerTurn);
    ASSERT_FALSE(gui().HasWindow<WindowPlask>()) << "no message box should open";
  }

  tap(passButton);
  EXPECT_FALSE(game().mode->isPlayerTurn) << "a tap should still pass the turn";
}

// The first card of the hand is selected, so a tap on a free cell plays it there. When two fingers pinch the
// board, one of them often rests, which mustn't count as a tap. Here it rests on a free cell.
TEST_F(HandTest, aStillFingerInAPinchPlaysNoCard) {
  startBattle();
  CardCell* cell = middleCell();
  const runtime::Point restingPlace = placeOf(*cell);
  const runtime::Point startOfMove = restingPlace + runtime::Point{200, 0};
  const runtime::Point endOfMove = restingPlace + runtime::Point{300, 0};
  const int firstFinger = 1, secondFinger = 2;
  const auto press = [&](runtime::Point place, int finger) {
    application.stage.press(place, finger);
    wait(0.05);
  };
  const auto moveAndLift = [&](int movingFinger, int restingFinger) {
    application.stage.move(endOfMove, movingFinger);
    wait(0.05);
    application.stage.release(endOfMove, movingFinger);
    wait(0.05);
    application.stage.release(restingPlace, restingFinger);
    wait(1);
  };

  press(restingPlace, firstFinger);
  press(startOfMove, secondFinger);
  moveAndLift(/*movingFinger=*/secondFinger, /*restingFinger=*/firstFinger);
  EXPECT_EQ(cell->childCard, nullptr);

  press(startOfMove, firstFinger);
  press(restingPlace, secondFinger);
  moveAndLift(/*movingFinger=*/firstFinger, /*restingFinger=*/secondFinger);
  EXPECT_EQ(cell->childCard, nullptr);

  tap(*cell);
  wait(1);
  EXPECT_NE(cell->childCard, nullptr) << "a real tap should play the card";
}

}  // namespace
}  // namespace battle
