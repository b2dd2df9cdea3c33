// Phones are touched by fingers, which swipe, rest on the display, slip, and tap too often.
#include <random>

#include "lobby/battles/battle_host.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/screens/screen_deck.h"
#include "lobby/screens/screen_shop.h"
#include "lobby_fixture.h"

namespace lobby {
namespace {

struct FingersTest : LobbyFixture {
  static constexpr int finger = 1;  // number of the pointer; 0 is the mouse
  Device* device = nullptr;
  Client* client = nullptr;
  std::mt19937 random{7};

  FingersTest() {
    restartServerForPlayersLike("rich");
    device = &startAndLogIn("anna", "Android");
    client = device->client.get();
    wait(1s);
  }
  runtime::Stage& stage() { return device->application->stage; }
  double randomBetween(double least, double most) {
    return std::uniform_real_distribution<double>(least, most)(random);
  }
  runtime::Point randomPlace() {
    return {randomBetween(0, stage().stageWidth()), randomBetween(0, stage().stageHeight())};
  }
  // Swipes from a random place in a random direction, and waits for 0.4 s. `frame`: the duration of a frame.
  void swipeAnywhere(Milliseconds frame) {
    const runtime::Point start = randomPlace(), direction = randomPlace() - start;
    const double length = randomBetween(0.05, 0.6) * stage().stageHeight();
    const runtime::Point path = direction * (length / direction.length());
    stage().press(start, finger);
    runFrame(frame);
    for (const double progress : {0.1, 0.5, 1.}) {
      stage().move(start + path * progress, finger);
      runFrame(frame);
    }
    stage().release(start + path, finger);
    for (Milliseconds time = 0ms; time < 400ms; time += frame) runFrame(frame);
  }
  // Swipes from this point up by 100 pixels.
  void swipeUp(runtime::Point start) {
    stage().press(start, finger);
    runFrame();
    for (const double distance : {20, 60, 100}) {
      stage().move(start - runtime::Point{0, distance}, finger);
      runFrame();
    }
    stage().release(start - runtime::Point{0, 100}, finger);
  }
  // Presses the phone's BACK key. Returns whether this ends the game.
  bool backEndsTheGame() {
    stage().pressKey(runtime::keyBack);
    runFrame();
    // If the game hasn't ended, the next frame ends it with another exit code.
    runtime::Application& application = *device->application;
    constexpr int endedByBack = 0, endedByTest = 1;
    const auto nextFrame = stage().frame.add([&](double) { application.quit(endedByTest); });
    return application.run() == endedByBack;
  }
};

TEST_F(FingersTest, SwipesBuyAndOpenNothing) {
  Navigator& navigator = client->navigator;
  const std::function<void()> waysToOpenAScreen[] = {
      [] {},  // stays on the home screen
      [&] { navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {}); },
      [&] { navigator.showShop(ShopItemType::CATEGORY_CHESTS, {}); },
      [&] { navigator.showBank({}, {}); },
      [&] { navigator.showDeck(DeckCategory::UNIT, {}); },
      [&] { navigator.showGameModeSelection(); },
      [&] { navigator.showPortal(); },
      [&] { navigator.showLibrary(); }};
  const std::pair<int, int> displays[] = {{2400, 1080}, {1280, 720}, {2048, 1536}};
  const std::uint32_t coins = device->coins(), emeralds = device->emeralds();
  const std::size_t items = device->user().inventory().size();
  const Milliseconds smoothFrame = 1000ms / 60., slowFrame = 200ms;
  for (const auto& [width, height] : displays) {
    stage().resize(width, height);
    for (const auto& openScreen : waysToOpenAScreen) {
      openScreen();
      ASSERT_TRUE(waitUntil([&] { return !stage().isInputBlocked(); }));
      wait(1s);
      const Screen* screen = client->frame.screen();
      SCOPED_TRACE(screen->name);
      for (int swipe = 0; swipe < 12; ++swipe) {
        const bool isSmooth = swipe % 2 == 0;
        swipeAnywhere(isSmooth ? smoothFrame : slowFrame);
        ASSERT_EQ(client->frame.screen(), screen) << "a swipe shouldn't open another screen";
        ASSERT_FALSE(client->frame.modalDialog()) << "a swipe shouldn't open a dialog";
        ASSERT_FALSE(client->battles.running()) << "a swipe shouldn't start a battle";
      }
      client->frame.forceCloseScreens();
    }
  }
  EXPECT_EQ(device->coins(), coins);
  EXPECT_EQ(device->emeralds(), emeralds);
  EXPECT_EQ(device->user().inventory().size(), items);
}

TEST_F(FingersTest, TheDeckScrollsFromAnyControlAndKeepsItsPosition) {
  Screen_Deck& deck = client->screens.get<Screen_Deck>();
  client->navigator.showDeck(DeckCategory::UNIT, {});
  wait(1s);
  const auto topOfCards = [&] { return deck.first_row_header->getBounds(&deck).y; };
  const gui::Symbol& card = dynamic_cast<gui::Symbol&>(*deck.first_unit_card_slot);
  const double topBeforeScrolling = topOfCards();
  for (const char* control : {"btn_increase", "wg_icon"}) {
    deck.scrollTo(0);
    swipeUp(card.displayObject(control).globalBounds().center());
    wait(2s);
    EXPECT_LT(topOfCards(), topBeforeScrolling - 50) << "the list should follow a finger on " << control;
  }
  EXPECT_FALSE(client->frame.modalDialog()) << "swipes shouldn't click the controls";

  const double topAfterScrolling = topOfCards();
  stage().resize(1280, 800);  // the display changes its height, as when a system bar disappears
  wait(100ms);
  EXPECT_EQ(topOfCards(), topAfterScrolling) << "the list should keep its position";
}

// The deck contains two copies of a card. Its MINUS button takes one of them out. After the second tap it
// disappears, so the next taps hit the card itself. They follow so quickly that they were meant for the
// button, and should be ignored.
TEST_F(FingersTest, RepeatedTapsOnMinusDoNotOpenTheCard) {
  client->navigator.showDeck(DeckCategory::UNIT, {});
  wait(1s);
  DeckPreset& deck = device->user().currentDeck();
  const std::string firstCard = "c_red_musketer";
  deck.setCardsNumber(firstCard, 2);
  wait(10ms);
  const runtime::DisplayObject& slot = *client->screens.get<Screen_Deck>().first_unit_card_slot;
  const auto& minus = dynamic_cast<const gui::Symbol&>(slot).displayObject("btn_decrease");
  const runtime::Point placeOfMinus = minus.globalBounds().center();

  for (int taps = 0; taps < 4; ++taps) {
    stage().press(placeOfMinus, finger);
    runFrame(50ms);
    stage().release(placeOfMinus, finger);
    runFrame(100ms);
  }
  EXPECT_EQ(deck.getCardsNumber(firstCard), 0);
  EXPECT_FALSE(client->frame.modalDialog()) << "the card's details shouldn't open";

  client->frame.leaveScreen();  // saves the deck, because the fixture compares it with a new login
  wait(1s);
}

// On the home screen, BACK ends the game, except during lessons and less than a second after another BACK.
TEST_F(FingersTest, BackDoesNotEndTheGameRightAfterAnotherBack) {
  client->navigator.showBank({}, {});
  wait(1s);
  EXPECT_FALSE(backEndsTheGame()) << "the first BACK should only close the bank";
  EXPECT_EQ(client->frame.screen()->name, "asset_dlg_lobby") << "the home screen should be shown";

  wait(500ms);
  EXPECT_FALSE(backEndsTheGame()) << "this BACK follows too soon";

  wait(1100ms);
  client->frame.tutorial = "tut_fd";
  EXPECT_FALSE(backEndsTheGame()) << "a lesson is running";

  client->frame.tutorial = "";
  wait(1100ms);
  EXPECT_TRUE(backEndsTheGame());
}

}  // namespace
}  // namespace lobby
