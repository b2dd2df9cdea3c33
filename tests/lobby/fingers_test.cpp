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
  Device* device = nullptr;
  Client* client = nullptr;
  std::mt19937 chance{7};

  FingersTest() {
    newPlayersAre = "rich";
    hasDailyBonus = false;
    restartServerWith();
    device = &startAndLogIn("anna", "Android");
    client = device->client.get();
    wait(1s);
  }
  runtime::Stage& stage() { return device->application->stage; }
  double between(double least, double most) {
    return std::uniform_real_distribution<double>(least, most)(chance);
  }
  runtime::Point anywhere() { return {between(0, stage().stageWidth()), between(0, stage().stageHeight())}; }
  void swipe(double frame) {
    const runtime::Point from = anywhere(), way = anywhere() - from;
    const double length = between(0.05, 0.6) * stage().stageHeight();
    stage().press(from, 1);
    runFrame(frame * 1ms);
    for (const double passed : {0.1, 0.5, 1.}) {
      stage().move(from + way * (passed * length / way.length()), 1);
      runFrame(frame * 1ms);
    }
    stage().release(from + way * (length / way.length()), 1);
    for (double time = 0; time < 400; time += frame) runFrame(frame * 1ms);
  }
};

TEST_F(FingersTest, SwipesBuyAndOpenNothing) {
  Navigator& go = client->navigator;
  const std::function<void()> views[] = {[] {},
                                         [&] { go.showShop(ShopItemType::CATEGORY_BOOSTERS, {}); },
                                         [&] { go.showShop(ShopItemType::CATEGORY_CHESTS, {}); },
                                         [&] { go.showBank({}, {}); },
                                         [&] { go.showDeck(DeckCategory::UNIT, {}); },
                                         [&] { go.showGameModeSelection(); },
                                         [&] { go.showPortal(); },
                                         [&] { go.showLibrary(); }};
  const std::pair<int, int> displays[] = {{2400, 1080}, {1280, 720}, {2048, 1536}};
  const User& user = client->session->user;
  const auto has = [&] {
    return std::tuple(user.softCurrency(), user.hardCurrency(), user.inventory().size());
  };
  const auto before = has();
  for (const auto& [width, height] : displays) {
    stage().resize(width, height);
    for (const auto& open : views) {
      open();
      ASSERT_TRUE(waitUntil([&] { return !stage().isInputBlocked(); }));
      wait(1s);
      const Screen* screen = client->frame.screen();
      for (int i = 0; i < 12; ++i) {
        swipe(i % 2 == 0 ? 1000. / 60 : 200);
        ASSERT_EQ(client->frame.screen(), screen);
        ASSERT_FALSE(client->frame.modalDialog() || client->battles.running()) << screen->name;
      }
      client->frame.forceCloseScreens();
    }
  }
  EXPECT_EQ(has(), before);
}

TEST_F(FingersTest, TheDeckScrollsFromAnyControlAndKeepsItsPosition) {
  Screen_Deck& deck = client->screens.get<Screen_Deck>();
  client->navigator.showDeck(DeckCategory::UNIT, {});
  wait(1s);
  const auto heightOf = [&] { return deck.first_row_header->getBounds(&deck).y; };
  const gui::Symbol& card = dynamic_cast<gui::Symbol&>(*deck.first_unit_card_slot);
  const double start = heightOf();
  for (const char* part : {"btn_increase", "wg_icon"}) {
    deck.scrollTo(0);
    const runtime::Point from = card.displayObject(part).globalBounds().center();
    stage().press(from, 1);
    runFrame();
    for (const double way : {20, 60, 100}) {
      stage().move(from - runtime::Point{0, way}, 1);
      runFrame();
    }
    stage().release(from - runtime::Point{0, 100}, 1);
    wait(2s);
    EXPECT_LT(heightOf(), start - 50) << part;
  }
  EXPECT_FALSE(client->frame.modalDialog());

  const double place = heightOf();
  stage().resize(1280, 800);  // the display changes its height, as when a system bar disappears
  wait(100ms);
  EXPECT_EQ(heightOf(), place);
}

TEST_F(FingersTest, RepeatedTapsOnMinusDoNotOpenTheCard) {
  client->navigator.showDeck(DeckCategory::UNIT, {});
  wait(1s);
  DeckPreset& deck = client->session->user.currentDeck();
  const std::string card = "c_red_musketer";
  deck.setCardsNumber(card, 2);
  wait(10ms);
  const runtime::DisplayObject& slot = *client->screens.get<Screen_Deck>().first_unit_card_slot;
  const auto& minus = dynamic_cast<const gui::Symbol&>(slot).displayObject("btn_decrease");
  const runtime::Point finger = minus.globalBounds().center();
  for (int i = 0; i < 4; ++i) {
    stage().press(finger, 1);
    runFrame(50ms);
    stage().release(finger, 1);
    runFrame(100ms);
  }
  EXPECT_EQ(deck.getCardsNumber(card), 0);
  EXPECT_FALSE(client->frame.modalDialog());
  client->frame.leaveScreen();
  wait(1s);
}

// On the home screen, BACK ends the game, except right after another BACK.
TEST_F(FingersTest, BackDoesNotEndTheGameRightAfterAnotherBack) {
  // Returns whether BACK ends the game with exit code 0. If it doesn't, the next frame ends it with another
  // code.
  const auto endsTheGame = [&] {
    stage().pressKey(runtime::keyBack);
    runFrame();
    runtime::Application& application = *device->application;
    const auto next = stage().frame.add([&](double) { application.quit(1); });
    return application.run() == 0;
  };
  client->navigator.showBank({}, {});
  wait(1s);
  EXPECT_FALSE(endsTheGame());
  EXPECT_EQ(client->frame.screen()->name, "asset_dlg_lobby");
  wait(500ms);
  EXPECT_FALSE(endsTheGame());
  wait(1100ms);
  client->frame.tutorial = "tut_fd";
  EXPECT_FALSE(endsTheGame());
  client->frame.tutorial = "";
  wait(1100ms);
  EXPECT_TRUE(endsTheGame());
}

}  // namespace
}  // namespace lobby
