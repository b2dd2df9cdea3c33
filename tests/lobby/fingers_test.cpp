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
    stage().press(start, finger);
    runFrame(frame);
    for (const double progress : {0.1, 0.5, 1.}) {
      stage().move(start + direction * (progress * length / direction.length()), finger);
      runFrame(frame);
    }
    stage().release(start + direction * (length / direction.length()), finger);
    for (Milliseconds time = 0ms; time < 400ms; time += frame) runFrame(frame);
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
  const User& user = client->session->user;
  const auto holdings = [&] {
    return std::tuple(user.softCurrency(), user.hardCurrency(), user.inventory().size());
  };
  const auto holdingsBefore = holdings();
  const Milliseconds smoothFrame = 1000ms / 60., slowFrame = 200ms;
  for (const auto& [width, height] : displays) {
    stage().resize(width, height);
    for (const auto& openScreen : waysToOpenAScreen) {
      openScreen();
      ASSERT_TRUE(waitUntil([&] { return !stage().isInputBlocked(); }));
      wait(1s);
      const Screen* screen = client->frame.screen();
      for (int i = 0; i < 12; ++i) {
        swipeAnywhere(i % 2 == 0 ? smoothFrame : slowFrame);
        ASSERT_EQ(client->frame.screen(), screen);
        ASSERT_FALSE(client->frame.modalDialog() || client->battles.running()) << screen->name;
      }
      client->frame.forceCloseScreens();
    }
  }
  EXPECT_EQ(holdings(), holdingsBefore);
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
    // The finger moves up by 100 pixels.
    const runtime::Point start = card.displayObject(control).globalBounds().center();
    stage().press(start, finger);
    runFrame();
    for (const double distance : {20, 60, 100}) {
      stage().move(start - runtime::Point{0, distance}, finger);
      runFrame();
    }
    stage().release(start - runtime::Point{0, 100}, finger);
    wait(2s);
    EXPECT_LT(topOfCards(), topBeforeScrolling - 50) << "the list should follow a finger on " << control;
  }
  EXPECT_FALSE(client->frame.modalDialog()) << "swipes shouldn't click the controls";

  const double topAfterScrolling = topOfCards();
  stage().resize(1280, 800);  // the display changes its height, as when a system bar disappears
  wait(100ms);
  EXPECT_EQ(topOfCards(), topAfterScrolling);
}

// The deck contains two copies of a card. Its MINUS button takes one of them out, and disappears with the
// last one, so that further taps hit the card.
TEST_F(FingersTest, RepeatedTapsOnMinusDoNotOpenTheCard) {
  client->navigator.showDeck(DeckCategory::UNIT, {});
  wait(1s);
  DeckPreset& deck = client->session->user.currentDeck();
  const std::string card = "c_red_musketer";
  deck.setCardsNumber(card, 2);
  wait(10ms);
  const runtime::DisplayObject& slot = *client->screens.get<Screen_Deck>().first_unit_card_slot;
  const auto& minus = dynamic_cast<const gui::Symbol&>(slot).displayObject("btn_decrease");
  const runtime::Point placeOfMinus = minus.globalBounds().center();
  for (int i = 0; i < 4; ++i) {
    stage().press(placeOfMinus, finger);
    runFrame(50ms);
    stage().release(placeOfMinus, finger);
    runFrame(100ms);
  }
  EXPECT_EQ(deck.getCardsNumber(card), 0);
  EXPECT_FALSE(client->frame.modalDialog());
  client->frame.leaveScreen();
  wait(1s);
}

// On the home screen, BACK ends the game, except during lessons and less than a second after another BACK.
TEST_F(FingersTest, BackDoesNotEndTheGameRightAfterAnotherBack) {
  // Returns whether the game has ended. If it hasn't, the next frame ends it with another exit code.
  const auto pressBackAndCheckForEnd = [&] {
    stage().pressKey(runtime::keyBack);
    runFrame();
    runtime::Application& application = *device->application;
    constexpr int endedByBack = 0, endedByTest = 1;
    const auto nextFrame = stage().frame.add([&](double) { application.quit(endedByTest); });
    return application.run() == endedByBack;
  };
  client->navigator.showBank({}, {});
  wait(1s);
  bool hasEnded = pressBackAndCheckForEnd();
  EXPECT_FALSE(hasEnded) << "the first BACK should only close the bank";
  EXPECT_EQ(client->frame.screen()->name, "asset_dlg_lobby");

  wait(500ms);
  hasEnded = pressBackAndCheckForEnd();
  EXPECT_FALSE(hasEnded) << "this BACK follows too soon";

  wait(1100ms);
  client->frame.tutorial = "tut_fd";
  hasEnded = pressBackAndCheckForEnd();
  EXPECT_FALSE(hasEnded) << "a lesson is running";

  client->frame.tutorial = "";
  wait(1100ms);
  hasEnded = pressBackAndCheckForEnd();
  EXPECT_TRUE(hasEnded);
}

}  // namespace
}  // namespace lobby
