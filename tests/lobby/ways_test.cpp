// Unusual ways through the lobby: screens above screens, with a change of the account in between.
#include "lobby/cards/fusing.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_settings.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/screens/screen_bank.h"
#include "lobby/screens/screen_booster.h"
#include "lobby/screens/screen_deck.h"
#include "lobby/screens/screen_fusing.h"
#include "lobby/screens/screen_library.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_shop.h"
#include "lobby/screens/screen_trophies.h"
#include "lobby/screens/screen_worldmap.h"
#include "lobby_fixture.h"

namespace lobby {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct WaysTest : LobbyFixture {
  Device* device = nullptr;
  Client* client = nullptr;
  std::vector<std::string> told;

  WaysTest() {
    newPlayersAre = "rich";
    hasDailyBonus = false;
    restartServerWith();
    logIn();
  }
  void logIn() {
    device = &startAndLogIn("anna", "Android", answersOfDevice("facebook_anna"));
    client = device->client.get();
    wait(500ms);
  }
  void click(runtime::DisplayObject& control) {
    tap(*device, control);
    wait(200ms);
  }
  runtime::Done note(const std::string& what) {
    return client->completion([this, what] { told.push_back(what); });
  }
  void changeAccount() {
    const std::shared_ptr<GameSession> before = client->session;
    client->navigator.showSettings();
    click(client->dialogs.get<Dialog_Settings>().btn_switch_account);
    click(*client->dialogs.get<Dialog_SwitchAccount>().accounts[0]);
    ASSERT_TRUE(waitUntil([&] { return client->session != before; }));
    wait(500ms);
  }
  Screen* screen() const { return client->frame.screen(); }
};

TEST_F(WaysTest, BackReturnsToWhereTheScreenWasOpened) {
  ScreensAndPanels& screens = client->screens;
  client->navigator.showBank(note("bank"), {});
  client->navigator.showShop(ShopItemType::CATEGORY_VIP, note("shop"));
  client->navigator.showBank(note("second bank"), {});
  client->navigator.showBank(note("the same bank"), {});
  click(screens.get<Screen_Bank>().btn_back);
  EXPECT_THAT(told, ElementsAre("the same bank", "second bank"));
  EXPECT_EQ(screen(), &screens.get<Screen_Shop>());
  click(screens.get<Screen_Shop>().btn_back);
  click(screens.get<Screen_Bank>().btn_back);
  EXPECT_THAT(told, ElementsAre("the same bank", "second bank", "shop", "bank"));
  EXPECT_EQ(screen(), &screens.get<Screen_Lobby>());
  EXPECT_THAT(device->log, IsEmpty());
}

// When BACK has closed a screen, the same place of the home screen has a button that speeds up the forge's
// upgrade for emeralds.
TEST_F(WaysTest, FiveQuickTapsOnBackCountAsOne) {
  const std::string me = client->session->user.qvuid();
  device->client.reset();
  editPlayerOnServer(me, [](server::Player& player) {
    player.user()["inv_items"]["items"]["bld_smith"]["U"] = player.now / 1000 + 24 * 3600;
  });
  logIn();
  runtime::Stage& stage = device->application->stage;
  const auto tap = [&](runtime::Point place) {  // taps, then waits 0.2 s
    stage.press(place);
    runFrame();
    stage.release(place);
    wait(190ms);
  };
  const std::uint32_t emeralds = client->session->user.hardCurrency();
  Navigator& navigator = client->navigator;
  const std::function<void()> ways[] = {
      [&] { navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {}); }, [&] { navigator.showBank({}, {}); },
      [&] { navigator.showDeck(DeckCategory::UNIT, {}); }, [&] { navigator.showRanking(); }};
  for (const auto& open : ways) {
    open();
    wait(1s);
    const runtime::Point back = screen()->displayObject("btn_back").globalBounds().center();
    for (int i = 0; i < 5; ++i) tap(back);
    wait(1s);
    EXPECT_EQ(screen(), &client->screens.get<Screen_Lobby>());
    EXPECT_FALSE(client->frame.modalDialog());
    EXPECT_EQ(client->session->user.hardCurrency(), emeralds);
  }
  // Quick taps in different places all count.
  Screen_Shop& shop = client->screens.get<Screen_Shop>();
  client->navigator.showBank({}, {});
  for (int i = 0; i < 3; ++i) {
    client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
    for (const auto category : {ShopItemType::CATEGORY_CHESTS, ShopItemType::CATEGORY_CATALYSTS}) {
      tap(shop.buttons_by_category[static_cast<std::size_t>(category)]->globalBounds().center());
      EXPECT_EQ(shop.activeCategory(), category);
    }
    tap(shop.btn_back.globalBounds().center());
    EXPECT_EQ(screen(), &client->screens.get<Screen_Bank>());
  }
}

// After fusing, the place of the FUSE button has the new card's button, and then one that upgrades the card
// for coins.
TEST_F(WaysTest, RepeatedTapsOnFuseBuyNothingElse) {
  const auto& card = *client->items.find<InventoryUnitCardSKU>("c_red_mekka");
  const std::uint32_t coins = client->session->user.softCurrency(),
                      price = fusingPrice(client->session->server_vars, card);
  showFusing(*client, card, *client->session->user.fuseRecipe(card), {});
  wait(1s);
  const runtime::Point finger = client->screens.get<Screen_Fusing>().btn_fuse.globalBounds().center();
  for (int i = 0; i < 30; ++i) {
    device->application->stage.press(finger);
    wait(100ms);
    device->application->stage.release(finger);
    wait(250ms);
  }
  EXPECT_TRUE(client->session->user.inventoryCard(card.id));
  EXPECT_EQ(client->session->user.softCurrency(), coins - price);
  EXPECT_EQ(screen(), &client->screens.get<Screen_Fusing>());
}

TEST_F(WaysTest, ChangingTheAccountCancelsAPendingPurchase) {
  Screen_Shop& shop = client->screens.get<Screen_Shop>();
  client->session->user.adjustSoftCurrency(0);
  client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  click(*shop.booster_for_tutorial);
  click(client->dialogs.get<Dialog_ConfirmationMsgBox>().btn_yes);  // opens the shop's page that sells coins
  EXPECT_EQ(shop.activeCategory(), ShopItemType::CATEGORY_CHESTS);
  changeAccount();
  EXPECT_EQ(screen(), &client->screens.get<Screen_Lobby>());
  const std::uint32_t coins = client->session->user.softCurrency();
  EXPECT_GT(coins, 0);
  while (gui::Symbol* dialog = client->frame.modalDialog()) click(dialog->displayObject("btn_close"));
  client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  click(shop.btn_back);
  wait(500ms);
  EXPECT_EQ(screen(), &client->screens.get<Screen_Lobby>());
  EXPECT_EQ(client->session->user.softCurrency(), coins);
  EXPECT_THAT(device->log, IsEmpty());
}

TEST_F(WaysTest, PurchasesThatWaitForTheShopAreMadeInTurn) {
  checksNextLogin = false;  // the server doesn't know of these coins
  client->session->user.adjustSoftCurrency(0);
  int bought = 0;
  const auto buy = [&](bool paid, const Requests::Price&) {
    EXPECT_TRUE(paid);
    client->requests.modalServerRequest("time.sync", Record::object(),
                                        [&](const auto& answer) { bought += answer != nullptr; });
  };
  for (int i = 0; i < 2; ++i) {
    client->purchases.showPurchaseConfirmation(10, CurrencyType::CURRENCY_COINS, buy);
    wait(200ms);
    click(client->dialogs.get<Dialog_ConfirmationMsgBox>().btn_yes);
  }
  client->session->user.adjustSoftCurrency(50);
  client->frame.leaveScreen();
  EXPECT_TRUE(waitUntil([&] { return bought == 2; }));
  EXPECT_THAT(device->log, IsEmpty());
}

TEST_F(WaysTest, DeckIsSavedWhenTheGameOrTheAccountIsLeft) {
  const std::string me = client->session->user.qvuid();
  const auto change = [&](std::uint32_t knights) {
    client->navigator.showDeck(DeckCategory::UNIT, {});
    client->session->user.currentDeck().setCardsNumber("c_blue_wizard", knights);
  };
  const auto comeBack = [&] {
    const runtime::Listener serving = device->application->stage.frame.add([&](double) { server->turn(0); });
    device->client.reset();
    logIn();
    EXPECT_EQ(client->session->user.qvuid(), me);
    return client->session->user.currentDeck().getCardsNumber("c_blue_wizard");
  };
  change(1);
  EXPECT_EQ(comeBack(), 1);
  change(0);
  changeAccount();
  client->options.last_account_id = "fb";
  EXPECT_EQ(comeBack(), 0);
}

TEST_F(WaysTest, RejectedChangeOfTheAccountIsShown) {
  const std::string me = client->session->user.qvuid();
  client->navigator.showSettings();
  click(client->dialogs.get<Dialog_Settings>().btn_switch_account);
  click(*client->dialogs.get<Dialog_SwitchAccount>().accounts[1]);  // Google rejects the login
  EXPECT_TRUE(waitForText(*device, "FAILURE"));
  EXPECT_EQ(client->session->user.qvuid(), me);
}

TEST_F(WaysTest, DeckButtonReturnsToTheOpenDeck) {
  ScreensAndPanels& screens = client->screens;
  client->navigator.showDeck(DeckCategory::UNIT, note("deck"));
  client->navigator.showBank(note("bank"), {});
  client->navigator.showLibrary();
  click(screens.get<Screen_Library>().btn_goto_deck);
  EXPECT_EQ(screen(), &screens.get<Screen_Deck>());
  EXPECT_EQ(screens.get<Screen_Deck>().activeCategory(), DeckCategory::SPECIAL);
  EXPECT_FALSE(client->frame.isOpen(screens.get<Screen_Bank>()));
  click(screens.get<Screen_Deck>().btn_back);
  EXPECT_THAT(told, ElementsAre("deck"));
  EXPECT_EQ(screen(), &screens.get<Screen_Lobby>());
  EXPECT_THAT(device->log, IsEmpty());
}

TEST_F(WaysTest, OpenScreensUpdateWithThePlayersItems) {
  checksNextLogin = false;  // the server doesn't know of these gifts
  User& user = client->session->user;
  client->navigator.showLibrary();
  user.adjustScrolls(7);
  runFrame();
  EXPECT_EQ(client->screens.get<Screen_Library>().lbl_scrolls_amount.text(), "7");
  client->frame.leaveScreen();

  client->navigator.showTrophies({});
  const auto& chest = client->screens.get<Screen_Trophies>().displayObject("wg_slot1.wg_smtrophy_icon");
  EXPECT_TRUE(chest.visible);
  user.removeTrophy(*user.inventoryTrophy("tr_1"));
  runFrame();
  EXPECT_FALSE(chest.visible);
}

TEST_F(WaysTest, WorldMapReturnsAfterAVisitToTheShop) {
  ScreensAndPanels& screens = client->screens;
  client->navigator.showWorldMap();
  const auto mapIsShown = [&] { return screen() == &screens.get<Screen_WorldMap>(); };
  ASSERT_TRUE(waitUntil(mapIsShown));
  click(screens.get<Screen_WorldMap>().btn_add_expts);
  ASSERT_TRUE(waitUntil([&] { return screen() == &screens.get<Screen_Shop>(); }));
  client->navigator.showBank({}, {});
  client->navigator.showShop(ShopItemType::CATEGORY_VIP, {});
  client->frame.leaveScreen();
  client->frame.leaveScreen();
  EXPECT_EQ(screen(), &screens.get<Screen_Shop>());
  client->frame.leaveScreen();
  ASSERT_TRUE(waitUntil(mapIsShown));
  click(screens.get<Screen_WorldMap>().btn_back);
  EXPECT_TRUE(waitUntil([&] { return screen() == &screens.get<Screen_Lobby>(); }));
  EXPECT_THAT(device->log, IsEmpty());
}

}  // namespace
}  // namespace lobby
