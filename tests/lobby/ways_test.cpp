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
  std::vector<std::string> closed;  // names of callbacks from `whenClosed`, in the order of their calls

  WaysTest() {
    restartServerForPlayersLike("rich");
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
  // The next tap can follow after 0.2 s.
  void tapQuickly(const runtime::Point& place) {
    device->application->stage.press(place);
    runFrame();
    device->application->stage.release(place);
    wait(190ms);
  }
  // Taps this place 30 times, about three times a second.
  void tapThirtyTimes(const runtime::Point& place) {
    for (int taps = 0; taps < 30; ++taps) {
      device->application->stage.press(place);
      wait(100ms);
      device->application->stage.release(place);
      wait(250ms);
    }
  }
  // Returns a callback for the closing of a screen, which adds this name to `closed`.
  runtime::Done whenClosed(const std::string& name) {
    return client->completion([this, name] { closed.push_back(name); });
  }

  // Changes from Facebook's account to the device's own.
  void changeAccount() {
    const std::shared_ptr<GameSession> before = client->session;
    client->navigator.showSettings();
    click(client->dialogs.get<Dialog_Settings>().btn_switch_account);
    click(*client->dialogs.get<Dialog_SwitchAccount>().btn_accounts[0]);
    ASSERT_TRUE(waitUntil([&] { return client->session != before; }));
    wait(500ms);
  }
  Screen* screen() const { return client->frame.screen(); }  // the top one
};

// The player opens the bank, from there the shop, and from there the bank again.
TEST_F(WaysTest, BackReturnsToWhereTheScreenWasOpened) {
  ScreensAndPanels& screens = client->screens;
  client->navigator.showBank(whenClosed("bank"), {});
  client->navigator.showShop(ShopItemType::CATEGORY_VIP, whenClosed("shop"));
  client->navigator.showBank(whenClosed("second bank"), {});

  click(screens.get<Screen_Bank>().btn_back);
  EXPECT_THAT(closed, ElementsAre("second bank"));
  EXPECT_EQ(screen(), &screens.get<Screen_Shop>());

  click(screens.get<Screen_Shop>().btn_back);
  click(screens.get<Screen_Bank>().btn_back);
  EXPECT_THAT(closed, ElementsAre("second bank", "shop", "bank"));
  EXPECT_EQ(screen(), &screens.get<Screen_Lobby>());
  EXPECT_THAT(device->log, IsEmpty());
}

// The player opens the bank, from there the shop, and from there the bank again. The last step is requested
// twice, but the second request finds the bank open already.
TEST_F(WaysTest, BackClosesAScreenOnceEvenIfItWasRequestedTwice) {
  ScreensAndPanels& screens = client->screens;
  client->navigator.showBank(whenClosed("bank"), {});
  client->navigator.showShop(ShopItemType::CATEGORY_VIP, whenClosed("shop"));
  client->navigator.showBank(whenClosed("first request"), {});
  client->navigator.showBank(whenClosed("second request"), {});

  click(screens.get<Screen_Bank>().btn_back);
  EXPECT_EQ(screen(), &screens.get<Screen_Shop>());
  EXPECT_THAT(closed, ElementsAre("second request", "first request"))
      << "the callbacks of both requests should be called, the latest one first";

  click(screens.get<Screen_Shop>().btn_back);
  click(screens.get<Screen_Bank>().btn_back);
  EXPECT_THAT(closed, ElementsAre("second request", "first request", "shop", "bank"));
  EXPECT_EQ(screen(), &screens.get<Screen_Lobby>());
  EXPECT_THAT(device->log, IsEmpty());
}

// Extra taps on BACK must not buy anything: when it has closed a screen, the home screen has a button in the
// same place, which speeds up the forge's upgrade for emeralds.
TEST_F(WaysTest, QuickTapsInTheSamePlaceCountAsOne) {
  const std::string playerId = device->user().qvuid();
  closeGame(*device);
  editPlayerOnServer(playerId, [](server::Player& player) {
    constexpr double day = 24 * 3600;  // seconds
    setUpgradeTimeLeft(player, /*the forge*/ "bld_smith", day);
  });
  logIn();

  const std::uint32_t emeralds = device->emeralds();
  Navigator& navigator = client->navigator;
  const std::function<void()> waysToOpenAScreen[] = {
      [&] { navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {}); }, [&] { navigator.showBank({}, {}); },
      [&] { navigator.showDeck(DeckCategory::UNIT, {}); }, [&] { navigator.showRanking(); }};
  for (const auto& openScreen : waysToOpenAScreen) {
    openScreen();
    wait(1s);
    const runtime::Point back = screen()->displayObject("btn_back").globalBounds().center();
    for (int taps = 0; taps < 5; ++taps) tapQuickly(back);
    wait(1s);
    EXPECT_EQ(screen(), &client->screens.get<Screen_Lobby>());
    EXPECT_FALSE(client->frame.modalDialog()) << "no dialog should open";
    EXPECT_EQ(device->emeralds(), emeralds);
  }
}

// The player opens the shop from the bank, quickly taps two of its categories, and then BACK.
TEST_F(WaysTest, QuickTapsInDifferentPlacesAllCount) {
  Screen_Shop& shop = client->screens.get<Screen_Shop>();
  const auto buttonOf = [&](ShopItemType category) -> gui::Button& {
    return *shop.buttons_by_category[static_cast<std::size_t>(category)];
  };
  client->navigator.showBank({}, {});
  for (int visits = 0; visits < 3; ++visits) {
    client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
    for (const auto category : {ShopItemType::CATEGORY_CHESTS, ShopItemType::CATEGORY_CATALYSTS}) {
      tapQuickly(buttonOf(category).globalBounds().center());
      EXPECT_EQ(shop.activeCategory(), category);
    }
    tapQuickly(shop.btn_back.globalBounds().center());
    EXPECT_EQ(screen(), &client->screens.get<Screen_Bank>());
  }
}

// The player taps FUSE again and again. After the fusion, the next taps in the same place would upgrade the
// new card for coins. But when the view has changed, the game ignores further taps in the same place until
// the player stops tapping for a moment.
TEST_F(WaysTest, RepeatedTapsOnFuseBuyNothingElse) {
  const auto& card = *client->items.find<InventoryUnitCardSKU>("c_red_mekka");
  const std::uint32_t coins = device->coins();
  const std::uint32_t price = 5000;  // of a card of tier 5
  showFusing(*client, card, *fuseRecipe(device->user(), client->session->server_vars, card), {});
  wait(1s);

  tapThirtyTimes(client->screens.get<Screen_Fusing>().btn_fuse.globalBounds().center());
  EXPECT_TRUE(device->user().inventoryCard(card.id)) << "the player should own the card";
  EXPECT_EQ(device->coins(), coins - price) << "the player should only pay for the fusion";
  EXPECT_EQ(screen(), &client->screens.get<Screen_Fusing>()) << "the upgrade's screen shouldn't open";
}

// A player without coins wants to buy a booster, and goes to the shop's page that sells coins. The purchase
// would continue when the player leaves the shop, but the player changes to another account before that.
TEST_F(WaysTest, ChangingTheAccountCancelsAPendingPurchase) {
  Screen_Shop& shop = client->screens.get<Screen_Shop>();
  device->user().adjustSoftCurrency(/*total=*/0);
  client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  click(*shop.booster_for_tutorial);                                // tries to buy it
  click(client->dialogs.get<Dialog_ConfirmationMsgBox>().btn_yes);  // agrees to get coins
  EXPECT_EQ(shop.activeCategory(), ShopItemType::CATEGORY_CHESTS) << "this page sells coins";

  changeAccount();
  EXPECT_EQ(screen(), &client->screens.get<Screen_Lobby>());
  const std::uint32_t coins = device->coins();
  EXPECT_GT(coins, 0) << "the other account should have coins";

  closeDialogs(*device);
  client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  click(shop.btn_back);  // would continue the purchase
  wait(500ms);
  EXPECT_EQ(screen(), &client->screens.get<Screen_Lobby>());
  EXPECT_EQ(device->coins(), coins) << "the other account shouldn't pay for the booster";
  EXPECT_THAT(device->log, IsEmpty()) << "the client shouldn't log anything";
}

// Without coins, the player tries to buy two things, and is sent to the shop for coins each time. When the
// player leaves the shop, both purchases continue. They have to do so one after the other, since a second
// request at the same time fails.
TEST_F(WaysTest, PurchasesThatWaitForTheShopAreMadeInTurn) {
  checksNextLogin = false;  // the server doesn't know of these coins
  int purchasesMade = 0;
  const auto buy = [&](bool canPay, const Requests::Price&) {
    EXPECT_TRUE(canPay);
    const auto onAnswer = [&](const runtime::RecordPtr& answer) {
      const bool hasFailed = answer == nullptr;
      if (!hasFailed) ++purchasesMade;
    };
    client->requests.modalServerRequest("time.sync", Record::object(), onAnswer);  // stands for the purchase
  };
  device->user().adjustSoftCurrency(/*total=*/0);
  for (int purchases = 0; purchases < 2; ++purchases) {
    client->purchases.showPurchaseConfirmation(/*price=*/10, CurrencyType::CURRENCY_COINS, buy);
    wait(200ms);
    click(client->dialogs.get<Dialog_ConfirmationMsgBox>().btn_yes);  // agrees to get coins in the shop
  }

  device->user().adjustSoftCurrency(/*total=*/50);
  client->frame.leaveScreen();  // the shop, which is only open once
  EXPECT_TRUE(waitUntil([&] { return purchasesMade == 2; }));
  EXPECT_THAT(device->log, IsEmpty()) << "the client shouldn't log anything";
}

// The player uses a Facebook account. Its deck contains two wizards at first.
TEST_F(WaysTest, OpenDeckIsSavedWhenTheGameOrTheAccountIsLeft) {
  const std::string facebookPlayer = device->user().qvuid();
  const auto openDeckAndSetWizards = [&](std::uint32_t count) {
    client->navigator.showDeck(DeckCategory::UNIT, {});
    device->user().currentDeck().setCardsNumber("c_blue_wizard", count);
  };
  const auto restartGameAndCountWizards = [&] {
    saveAndCloseGame(*device);
    logIn();
    EXPECT_EQ(device->user().qvuid(), facebookPlayer) << "the game should log in to Facebook again";
    return device->user().currentDeck().getCardsNumber("c_blue_wizard");
  };

  openDeckAndSetWizards(1);
  EXPECT_EQ(restartGameAndCountWizards(), 1) << "closing the game should save the deck";

  openDeckAndSetWizards(0);
  changeAccount();  // to the device's own
  saveAndCloseGame(*device);
  logIn();
  EXPECT_NE(device->user().qvuid(), facebookPlayer) << "the next start should use the new account";

  client->options.last_account_id = "fb";  // lets the next start log in to Facebook again
  EXPECT_EQ(restartGameAndCountWizards(), 0) << "leaving the account should save the deck";
}

// The device is logged in to Facebook, but not to Google.
TEST_F(WaysTest, RejectedChangeOfTheAccountIsShown) {
  const std::string player = device->user().qvuid();
  client->navigator.showSettings();
  click(client->dialogs.get<Dialog_Settings>().btn_switch_account);
  runtime::DisplayObject& google = *client->dialogs.get<Dialog_SwitchAccount>().btn_accounts[1];

  click(google);
  EXPECT_TRUE(waitForText(*device, "FAILURE"));
  EXPECT_EQ(device->user().qvuid(), player) << "the player should stay logged in";
}

// The player goes from the deck to the bank and on to the library, which has a button that leads to the deck.
TEST_F(WaysTest, DeckButtonReturnsToTheOpenDeck) {
  ScreensAndPanels& screens = client->screens;
  client->navigator.showDeck(DeckCategory::UNIT, whenClosed("deck"));
  client->navigator.showBank(whenClosed("bank"), {});
  client->navigator.showLibrary();

  click(screens.get<Screen_Library>().btn_goto_deck);
  EXPECT_EQ(screen(), &screens.get<Screen_Deck>());
  EXPECT_EQ(screens.get<Screen_Deck>().activeCategory(), DeckCategory::SPECIAL)
      << "the library's button leads to this category";
  EXPECT_FALSE(client->frame.isOpen(screens.get<Screen_Bank>())) << "the screens above the deck should close";

  click(screens.get<Screen_Deck>().btn_back);
  EXPECT_THAT(closed, ElementsAre("deck")) << "the bank's callback should be cancelled";
  EXPECT_EQ(screen(), &screens.get<Screen_Lobby>());
  EXPECT_THAT(device->log, IsEmpty());
}

// The library shows the player's scrolls, and the warehouse shows a chest in its first place.
TEST_F(WaysTest, OpenScreensUpdateWhenThePlayersItemsChange) {
  checksNextLogin = false;  // the server doesn't know of these changes
  client->navigator.showLibrary();
  device->user().adjustScrolls(/*total=*/7);
  runFrame();
  EXPECT_EQ(client->screens.get<Screen_Library>().lbl_scrolls_amount.text(), "7");
  client->frame.leaveScreen();

  client->navigator.showTrophies({});
  const auto& iconOfChest = client->screens.get<Screen_Trophies>().displayObject("wg_slot1.wg_smtrophy_icon");
  EXPECT_TRUE(iconOfChest.visible);

  const InventoryTrophy& chest = *device->user().inventoryTrophy("tr_1");
  device->user().removeTrophy(chest);
  runFrame();
  EXPECT_FALSE(iconOfChest.visible);
}

// The player opens the shop from the world map, and from there the bank and the shop again.
TEST_F(WaysTest, WorldMapReturnsAfterAVisitToTheShop) {
  ScreensAndPanels& screens = client->screens;
  client->navigator.showWorldMap();
  ASSERT_TRUE(waitForScreen<Screen_WorldMap>(*device));
  click(screens.get<Screen_WorldMap>().btn_add_expts);  // opens the shop
  ASSERT_TRUE(waitForScreen<Screen_Shop>(*device));
  client->navigator.showBank({}, {});
  client->navigator.showShop(ShopItemType::CATEGORY_VIP, {});

  client->frame.leaveScreen();
  client->frame.leaveScreen();
  EXPECT_EQ(screen(), &screens.get<Screen_Shop>()) << "this is the first visit to the shop";

  client->frame.leaveScreen();
  ASSERT_TRUE(waitForScreen<Screen_WorldMap>(*device));
  click(screens.get<Screen_WorldMap>().btn_back);
  EXPECT_TRUE(waitForScreen<Screen_Lobby>(*device));
  EXPECT_THAT(device->log, IsEmpty());
}

}  // namespace
}  // namespace lobby
