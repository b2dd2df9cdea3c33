// Purchases, from the player's tap to the server's record.
#include "lobby/dialogs/dialog_purchases.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/rewarded_videos.h"
#include "lobby/screens/dialog_lottery.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_bank.h"
#include "lobby/screens/screen_booster.h"
#include "lobby/screens/screen_deck.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_raid.h"
#include "lobby/screens/screen_shop.h"
#include "lobby_fixture.h"
#include "platform/local_extension.h"
#include "server/store.h"
#include "tests/shown.h"
#include "views_fixture.h"

namespace lobby {
namespace {

struct ShopPlay : LobbyFixture {
  // What the player owns at first
  static constexpr std::uint32_t initialFreeEmeralds = 600, initialEmeralds = initialFreeEmeralds + 900;
  const std::filesystem::path receipts = folder / "anna/purchases";  // on Anna's device

  ShopPlay() { restartServerForPlayersLike("rich"); }
  // For `restartServerWith`: new players aren't VIP, unlike the sample player.
  static void endVip(Record& settings) {
    Record& rich = settings["players"]["rich"];
    rich["session"].erase("vip_ends_ms");
    rich["user"].erase("vip_bonus_days");
  }
  Device& logIn() {
    Device& device = startAndLogIn("anna");
    wait(2s);
    return device;
  }
  Device& logInOnSteam() {
    Device& device = startAndLogIn("anna", "Linux", answersOfDevice("steam_anna"));
    wait(2s);
    return device;
  }
  static void doNothing() {}
  // Opens the bank, which sells emeralds for money. `onClose` is called when the player has left it.
  void openBank(Device& device, const std::function<void()>& onClose = doNothing) {
    device.client->navigator.showBank(device.client->completion(onClose), {});
    wait(1s);
  }
  void openSecondPageOfBank(Device& device) {
    // The bar below the offers has a mark for each page.
    const Screen_Bank& bank = device.client->screens.get<Screen_Bank>();
    const runtime::Rectangle marks = bank.displayObject("wg_navigation_bar").globalBounds();
    tap(device, runtime::Point{marks.x + 0.9 * marks.width, marks.center().y});
  }
  void openShop(Device& device, ShopItemType category, const std::function<void()>& onClose = doNothing) {
    device.client->navigator.showShop(category, device.client->completion(onClose));
    wait(1s);
  }
  const Dialog_Lottery& openLottery(Device& device) {
    device.client->navigator.showLottery();
    wait(1s);
    return device.client->screens.get<Dialog_Lottery>();
  }
  // Buys the first item of the page that the shop shows.
  void buyFirstItem(Device& device) {
    tap(device, device.client->screens.get<Screen_Shop>().button("wg_slot1.btn_buy"));
  }
  // Taps the button with this price. The store then asks the player to confirm the payment.
  void startPayment(Device& device, const std::string& price) {
    tap(device, price);
    ASSERT_TRUE(waitForText(device, "TEST STORE"));
  }
  // Buys what has this price.
  void pay(Device& device, const std::string& price) {
    startPayment(device, price);
    wait(1s);
    tap(device, "BUY");
  }
  static bool gameIgnoresTaps(const Device& device) { return device.application->stage.isInputBlocked(); }

  // From now on, `connection` can be interrupted.
  void useUnreliableConnection() {
    connection = std::make_unique<Connection>(port.number);
    restartServer();  // tells devices to connect to the address of `connection`
  }
  // Returns the store's receipt of a payment for 50 emeralds.
  static Record receiptOf(const std::string& id, const std::string& player) {
    const std::string payer = "io;" + player + ";USD;99";  // the player's network and id, and 99 cents
    return {{"id", id}, {"product", "emeralds.0"}, {"payload", payer}};
  }
  // Puts such a receipt on Anna's device, as the store does.
  void saveReceipt(const std::string& id, const std::string& player) const {
    std::ofstream(receipts / (id + ".receipt")) << receiptOf(id, player);
  }
  // Returns how many purchases of emeralds Anna's device has reported to analytics.
  long reportedPurchases() const { return std::ranges::count(reportedEvents("anna"), "TotalHardPurchased"); }

  // As soon as a player has paid on Steam, the server stops answering for a second.
  void pauseServerAfterPayments(const Device& device) {
    auto& steam = dynamic_cast<platform::LocalExtension&>(device.client->extension());
    const auto openStore = steam.answerStoreCall;
    steam.answerStoreCall = [this, openStore](auto& name, auto& arguments, auto& answer) {
      const auto onPaid = [this, answer](const std::string* receipt) {
        pauseServer(1s);
        answer(receipt);
      };
      return openStore(name, arguments, onPaid);
    };
  }
};

TEST_F(ShopPlay, CancelledPaymentBuysNothing) {
  constexpr std::uint32_t emeraldsInPackage = 50;
  Device& device = logIn();
  openBank(device);
  startPayment(device, "0.99 $");
  EXPECT_FALSE(gameIgnoresTaps(device)) << "the store's dialog needs input";
  wait(1s);
  tap(device, "NO");
  wait(1s);
  EXPECT_FALSE(gameIgnoresTaps(device)) << "the player should be able to go on";
  EXPECT_EQ(device.emeralds(), initialEmeralds);

  pay(device, "0.99 $");
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS")) << "the next payment should work";
  EXPECT_THAT(playingSounds(device), testing::Contains(testing::HasSubstr("win.wav")));
  EXPECT_EQ(device.emeralds(), initialEmeralds + emeraldsInPackage);
}

// The package for $9.99 contains 500 emeralds, 30% more for free, and a gift. One dialog shows the emeralds,
// and the next one the gift.
TEST_F(ShopPlay, EmeraldsAreSoldWithAGift) {
  constexpr std::uint32_t emeraldsInPackage = 500 + 150;
  Device& device = logIn();
  bool isBankClosed = false;
  openBank(device, /*onClose=*/[&] { isBankClosed = true; });
  openSecondPageOfBank(device);
  EXPECT_TRUE(textIsShown(device, "30%\nfor free"));

  pay(device, "9.99 $");
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  EXPECT_EQ(device.emeralds(), initialEmeralds + emeraldsInPackage);
  wait(1s);
  expectSameAfterNewLogin(*device.client);  // the server has saved the same gift
  tap(device, "OK");
  ASSERT_TRUE(waitForText(device, "GIFT"));
  wait(1s);
  tap(device, "OK");
  wait(1s);
  EXPECT_EQ(emeraldsOnServer(device), initialEmeralds + emeraldsInPackage)
      << "the emeralds should be delivered once, although two dialogs were shown";

  tap(device, "BACK");
  wait(2s);
  EXPECT_TRUE(isBankClosed) << "the player should be able to go on";
}

// Other players get shards of a card that they lack.
TEST_F(ShopPlay, PlayersWithAllCardsGetEmeraldsAsAGift) {
  constexpr std::uint32_t emeraldsInPackage = 500 + 150, emeraldsInGift = 60;
  Device& device = logIn();
  editPlayerOnServer(device.user().qvuid(), [](server::Player& player) {
    for (const std::string& card : player.missingTierlessUnits()) player.addItem(card);
  });
  device.client->requests.renewSession();
  openBank(device);
  openSecondPageOfBank(device);
  pay(device, "9.99 $");
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  wait(1s);
  tap(device, "OK");
  EXPECT_TRUE(waitForText(device, "The gift contained a pile of emeralds!"));
  EXPECT_EQ(device.emeralds(), initialEmeralds + emeraldsInPackage + emeraldsInGift);
}

// The starter pack contains 5000 coins, catalysts and cards.
TEST_F(ShopPlay, StarterPackIsDeliveredBeforeItsDialogOpens) {
  Device& device = logIn();
  const std::uint32_t coinsBefore = device.coins();
  device.client->navigator.showStarterPack();
  wait(1s);
  pay(device, "1.99 $");

  ASSERT_TRUE(waitForText(device, "SUCCESS"));  // the dialog that shows the pack's contents
  EXPECT_EQ(device.coins(), coinsBefore + 5000);
  wait(1s);
  expectSameAfterNewLogin(*device.client);  // the server has delivered the same items
}

// Boosters are packs of random golden cards, which are shown one by one when the player has bought the pack.
struct BoosterPlay : ShopPlay {
  // Buys the shop's first booster, and waits until its cards are about to be shown.
  void buyBooster(Device& device) {
    openShop(device, ShopItemType::CATEGORY_BOOSTERS);
    buyFirstItem(device);
    ASSERT_TRUE(waitForScreen<Screen_Booster>(device));
  }
  void waitUntilAllCardsAreShown(const Device& device) {
    const gui::Button& backButton = device.client->screens.get<Screen_Booster>().btn_back;
    ASSERT_TRUE(waitUntil([&] { return backButton.enabled() && device.client->frame.isIdle(); }));
  }
};

// Golden cards are used up when they are played, unless the player has turned them black. Nobody needs a
// second copy of a black card, so the player gets scrolls for it. This player already has all golden cards in
// black, and gets scrolls for each card of the booster.
TEST_F(BoosterPlay, BoosterShowsTheScrollsReceivedForOwnedBlackCards) {
  restartServerWith([&](Record& settings) {
    constexpr int copies = 1, black = 1;  // golden cards have level 0, and black ones level 1
    const Record oneBlackCopy{{"N", copies}, {"L", black}};
    const std::vector<std::string>& goldenCards = rules->items.special_cards;
    Record& ownedItems = settings["players"]["rich"]["user"]["inv_items"]["items"];
    for (const std::string& card : goldenCards) ownedItems[card] = oneBlackCopy;
  });
  Device& device = logIn();
  const std::uint32_t scrollsBefore = device.user().scrolls();
  buyBooster(device);
  const std::uint32_t receivedScrolls = device.user().scrolls() - scrollsBefore;
  EXPECT_GT(receivedScrolls, 0);

  waitUntilAllCardsAreShown(device);
  device.client->frame.refill();  // an update of the player's data, which shouldn't change the scrolls
  device.client->frame.closeScreen(device.client->screens.get<Screen_Booster>());
  ASSERT_TRUE(waitForDialog<Dialog_CollectedResources>(device));
  const auto& reward = device.client->dialogs.get<Dialog_CollectedResources>();
  EXPECT_EQ(reward.textField("lbl_amount").text(), std::to_string(receivedScrolls));
}

// An update of the player's data draws the open booster again.
TEST_F(BoosterPlay, RedrawingAnOpenBoosterDoesntRepeatItsMusic) {
  Device& device = logIn();
  buyBooster(device);
  EXPECT_THAT(playingSounds(device), testing::Contains(testing::HasSubstr("booster.wav")));
  waitUntilAllCardsAreShown(device);
  EXPECT_THAT(playingSounds(device), testing::Each(testing::HasSubstr("lobby.mp3")))
      << "the booster's music should be over";

  device.client->frame.refill();  // draws it again
  wait(20ms);
  EXPECT_THAT(playingSounds(device), testing::Each(testing::HasSubstr("lobby.mp3")))
      << "only the lobby's music should play";
}

TEST_F(ShopPlay, EmeraldsBoughtOnSteamAreDelivered) {
  constexpr std::uint32_t emeraldsInPackage = 50;
  Device& device = logInOnSteam();
  const std::uint32_t emeraldsBefore = device.emeralds();
  openBank(device);
  pay(device, "0.99 $");

  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  EXPECT_EQ(device.emeralds(), emeraldsBefore + emeraldsInPackage);
}

// Steam doesn't report that the player has cancelled a purchase.
TEST_F(ShopPlay, SteamPurchaseWorksAfterACancelledOne) {
  Device& device = logInOnSteam();
  openBank(device);
  auto& steam = dynamic_cast<platform::LocalExtension&>(device.client->extension());
  const auto openStore = steam.answerStoreCall;

  // The player cancels the first purchase: Steam accepts the game's call, but never reports a result.
  steam.answerStoreCall = [](auto&...) { return true; };
  tap(device, "0.99 $");
  wait(1s);

  steam.answerStoreCall = openStore;
  tap(device, "0.99 $");
  EXPECT_TRUE(waitForText(device, "TEST STORE")) << "the second purchase should open the store";
}

// After the player has paid on Steam, the game asks the server whether the payment was successful. Until the
// server has answered, the game ignores further purchases.
TEST_F(ShopPlay, SteamPurchaseIsDeliveredIfThePlayerBuysAgainBeforeItsConfirmation) {
  Device& device = logInOnSteam();
  openBank(device);
  pauseServerAfterPayments(device);

  pay(device, "0.99 $");
  wait(500ms);
  tap(device, "0.99 $");
  EXPECT_TRUE(waitForText(device, "YOUR EMERALDS")) << "the first purchase should be delivered";
}

TEST_F(ShopPlay, SteamPurchaseWorksAfterALostConnection) {
  useUnreliableConnection();
  Device& device = logInOnSteam();
  openBank(device);

  connection->cut();
  wait(1s);
  tap(device, "0.99 $");  // can't reach the store
  wait(1s);

  connection->restore();
  wait(15s);  // by then, the client has reconnected
  tap(device, "0.99 $");
  EXPECT_TRUE(waitForText(device, "TEST STORE")) << "the second attempt should open the store";
}

// The server can't save the payment at first, since another program locks its database.
TEST_F(ShopPlay, PaymentIsDeliveredAfterAServerFailure) {
  constexpr std::uint32_t emeraldsInPackage = 50;
  Device& device = logIn();
  openBank(device);
  lockDatabaseWhile([&] {
    pay(device, "0.99 $");
    wait(1s);
  });
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  EXPECT_EQ(device.emeralds(), initialEmeralds + emeraldsInPackage);
}

// The store needs so long to credit the payment that the game stops asking for it.
TEST_F(ShopPlay, PaymentThatIsCreditedLateIsDeliveredAfterANotice) {
  constexpr std::uint32_t emeraldsInPackage = 50;
  Device& device = logIn();
  const std::string player = device.client->session->user_profile.uid;
  openBank(device);
  auto& store = dynamic_cast<platform::LocalExtension&>(device.client->extension());
  store.answerStoreCall = [](auto&, auto&, auto& answer) {  // the player pays at once
    const std::string noReceipt;
    answer(&noReceipt);
    return true;
  };
  tap(device, "0.99 $");
  ASSERT_TRUE(waitForText(device, "PROCESSING..."));
  wait(1s);
  tap(device, "OK");

  server->game().runTransaction([&] { server::bookPayment(server->game(), receiptOf("late", player)); });
  device.client->requests.renewSessionWhenFree();  // as at midnight
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  EXPECT_EQ(device.emeralds(), initialEmeralds + emeraldsInPackage);
}

// The game has crashed after two payments, each for 50 emeralds. Their receipts are still on the device,
// since the game only deletes them when the server has confirmed them. A third receipt is incomplete.
TEST_F(ShopPlay, PaidItemsAreDeliveredOnceAfterACrash) {
  constexpr std::uint32_t paidEmeralds = 50 + 50;
  Device& device = logIn();
  const std::string player = device.client->session->user_profile.uid;
  closeGame(device);
  std::filesystem::create_directories(receipts);
  saveReceipt("r1", player);
  saveReceipt("r2", player);
  std::ofstream(receipts / "torn.receipt") << "{\"id\": \"to";  // the rest is missing

  Device& restarted = logIn();
  EXPECT_TRUE(exists(receipts / "torn.receipt.refused")) << "an incomplete receipt should be set aside";
  EXPECT_FALSE(exists(receipts / "r1.receipt")) << "confirmed receipts should be deleted";
  EXPECT_FALSE(exists(receipts / "r2.receipt")) << "confirmed receipts should be deleted";
  for (const char* payment : {"first payment", "second payment"}) {  // each has a dialog of its own
    SCOPED_TRACE(payment);
    ASSERT_TRUE(waitForText(restarted, "YOUR EMERALDS"));
    wait(1s);
    EXPECT_EQ(restarted.emeralds(), initialEmeralds + paidEmeralds)
        << "both payments should be delivered at once";
    EXPECT_EQ(reportedPurchases(), 2) << "both payments should be reported before the dialogs are closed";
    tap(restarted, "OK");
    wait(1s);
  }

  closeGame(restarted);
  Device& restartedAgain = logIn();
  EXPECT_EQ(restartedAgain.emeralds(), initialEmeralds + paidEmeralds) << "nothing should be delivered again";
  EXPECT_FALSE(textIsShown(restartedAgain, "YOUR EMERALDS"));
}

// The player has 100 coins, but a booster costs 400. So the player buys a chest of 1000 coins first.
struct MissingCoinsPlay : BoosterPlay {
  int timesShopWasLeft = 0;

  MissingCoinsPlay() {
    restartServerWith([](Record& settings) {
      Record& player = settings["players"]["rich"]["user"];
      player["free_soft_currency"] = 100;
      player["paid_soft_currency"] = 0;
    });
  }
  // Tries to buy the booster, and accepts the offer to get coins. The shop then shows the page with the
  // chests.
  void acceptOfferOfCoins(Device& device) {
    openShop(device, ShopItemType::CATEGORY_BOOSTERS, /*onClose=*/[&] { ++timesShopWasLeft; });
    buyFirstItem(device);
    ASSERT_TRUE(waitForText(device, "FAILURE"));  // the dialog asks whether the player wants to buy coins
    wait(1s);
    tap(device, "YES");
    wait(2s);
  }
  void buyChest(Device& device) {
    buyFirstItem(device);
    ASSERT_TRUE(waitForText(device, "TREASURE CHEST"));
    wait(1s);
    tap(device, "OK");
    wait(2s);
    if (textIsShown(device, "GIFT")) tap(device, "OK");  // some purchases bring a trophy chest, at random
    wait(1s);
  }
};

// The purchase of the booster continues when the player leaves the shop.
TEST_F(MissingCoinsPlay, PurchaseContinuesAfterBuyingTheMissingCoins) {
  Device& device = logIn();
  acceptOfferOfCoins(device);
  const Screen_Shop& shop = device.client->screens.get<Screen_Shop>();
  EXPECT_EQ(shop.activeCategory(), ShopItemType::CATEGORY_CHESTS) << "the shop should offer chests of coins";
  EXPECT_EQ(timesShopWasLeft, 0);

  buyChest(device);
  EXPECT_EQ(device.client->dialogs.get<Dialog_ChestCoins>().textField("lbl_coins").text(), "1 000");
  tap(device, "BACK");
  wait(3s);
  EXPECT_EQ(timesShopWasLeft, 1);
  EXPECT_TRUE(screenIsShown<Screen_Booster>(device)) << "the booster should now be bought and opened";
}

TEST_F(MissingCoinsPlay, BoosterThatWasBoughtMeanwhileIsntBoughtAgain) {
  Device& device = logIn();
  acceptOfferOfCoins(device);
  buyChest(device);
  buyBooster(device);
  waitUntilAllCardsAreShown(device);
  tap(device, device.client->screens.get<Screen_Booster>().btn_back);
  wait(2s);
  tapCloseButtons(device);  // such as a trophy chest, which some purchases bring

  const std::uint32_t coins = device.coins();
  EXPECT_EQ(coins, 100 + 1000 - 400);
  tap(device, "BACK");
  wait(3s);
  EXPECT_TRUE(screenIsShown<Screen_Lobby>(device));
  EXPECT_EQ(device.coins(), coins) << "leaving the shop should cost nothing";
}

TEST_F(ShopPlay, CrackedDragonEggIsGone) {
  constexpr std::uint32_t coinsInEgg = 250;
  Device& device = logIn();
  const gui::Symbol& egg = device.client->screens.get<Screen_Bank>().wg_dragonegg;
  openBank(device);
  const std::uint32_t coinsBefore = device.coins();
  tap(device, egg);
  ASSERT_TRUE(waitForDialog<Dialog_CollectedResources>(device));
  EXPECT_EQ(device.coins(), coinsBefore + coinsInEgg);
  wait(1s);
  tap(device, "OK");
  wait(1s);

  device.client->frame.refill();  // fills the bank again, as after a purchase
  EXPECT_FALSE(egg.visible) << "the next egg should take hours";
  tap(device, device.client->screens.get<Screen_Bank>().btn_dragonegg_info);
  EXPECT_THAT(textsIn(device.application->stage),
              testing::HasSubstr("The next one will appear in 7h. 59min."));
}

// The player has one ticket for the lottery.
struct LastTicketPlay : ShopPlay {
  LastTicketPlay() { restartServerWithPrize("expts_small"); }  // 5 exploration points
  // Restarts the server with a lottery in which only this prize can be won.
  void restartServerWithPrize(const char* onlyPrize) {
    restartServerWith([onlyPrize](Record& settings) {
      settings["players"]["rich"]["user"]["lottery_tickets"] = 1;
      Record& prizes = settings["rules"]["lottery"]["prizes"];
      for (Record& prize : prizes) prize["chance"] = 0;
      prizes[onlyPrize]["chance"] = 1;
      for (const char* card : {"black_card", "conquest_card", "fused_unit_reachable", "fused_unit_top"}) {
        prizes.erase(card);  // leaves twelve prizes, which are all on the wheel
      }
    });
  }
};

TEST_F(LastTicketPlay, LastLotteryTicketWinsAPrize) {
  Device& device = logIn();
  const std::uint32_t pointsBefore = device.user().explorationPoints();
  tap(device, openLottery(device).btn_spin);
  EXPECT_TRUE(waitUntil([&] { return device.user().lotteryTickets() == 0; }));
  EXPECT_EQ(device.user().explorationPoints(), pointsBefore + 5);
}

TEST_F(LastTicketPlay, WonCoinsAreShownWhenTheWheelHasStopped) {
  restartServerWithPrize("coins_small");  // 500 coins
  Device& device = logIn();
  const gui::Button& coinsAtTheTop = device.client->screens.get<Panel_LobbyTop>().btn_soft_currency;
  tap(device, openLottery(device).btn_spin);
  wait(5s);
  EXPECT_EQ(coinsAtTheTop.text(), "200 000") << "the prize shouldn't be revealed while the wheel turns";
  wait(8s);
  EXPECT_EQ(coinsAtTheTop.text(), "200 500");
}

TEST_F(LastTicketPlay, SpinWithoutTicketsOffersToBuySome) {
  constexpr std::uint32_t boughtTickets = 5;
  Device& device = logIn();
  const Dialog_Lottery& wheel = openLottery(device);
  tap(device, wheel.btn_spin);  // uses up the ticket
  wait(13s);                    // until the wheel has stopped
  tapCloseButtons(device);
  const auto acceptOffer = [&] {
    tap(device, wheel.btn_spin);
    ASSERT_TRUE(waitForText(device, "TICKETS"));
    wait(1s);
    tap(device, "YES");
    ASSERT_TRUE(waitForText(device, "TEST STORE"));
    wait(1s);
  };
  acceptOffer();
  tap(device, "NO");
  wait(1s);
  EXPECT_FALSE(textIsShown(device, "TICKETS")) << "after cancelling the payment, nothing should be offered";

  acceptOffer();
  tap(device, "BUY");
  ASSERT_TRUE(waitForText(device, "YOUR LOTTERY TICKETS"));
  wait(1s);
  tap(device, "OK");
  EXPECT_TRUE(waitUntil([&] { return device.user().lotteryTickets() < boughtTickets; }))
      << "the wheel should turn at once";
}

TEST_F(ShopPlay, LotteryWheelShowsTheNextPrizesAfterASpin) {
  Device& device = logIn();
  const Dialog_Lottery& wheel = openLottery(device);
  tap(device, wheel.btn_spin);
  wait(13s);  // until the wheel has stopped
  tapCloseButtons(device);
  const std::string shownPrizes = ViewsFixture::textOf(wheel);

  device.client->frame.leaveScreen();
  openLottery(device);  // requests the prizes from the server
  EXPECT_EQ(shownPrizes, ViewsFixture::textOf(wheel));
}

TEST_F(ShopPlay, BoughtLotteryTicketsAreAddedToOthers) {
  Device& device = logIn();
  openLottery(device);
  pay(device, "0.99 $");
  ASSERT_TRUE(waitForText(device, "YOUR LOTTERY TICKETS"));
  EXPECT_EQ(device.user().lotteryTickets(), 3 + 5) << "the player had three tickets";
}

TEST_F(ShopPlay, ItemsBoughtForEmeraldsAreDeliveredAtOnce) {
  restartServerWith(endVip);
  Device& device = logIn();
  for (const ShopItemType category :
       {ShopItemType::CATEGORY_CATALYSTS, ShopItemType::CATEGORY_ELIXIRS, ShopItemType::CATEGORY_VIP}) {
    const std::uint32_t emeraldsBefore = device.emeralds();
    openShop(device, category);
    tap(device, device.client->screens.get<Screen_Shop>().button("wg_slot1.btn_info"));
    EXPECT_TRUE(waitForText(device, "DESCRIPTION"));
    tapCloseButtons(device);
    buyFirstItem(device);
    ASSERT_TRUE(waitUntil([&] { return device.emeralds() < emeraldsBefore; }));
    wait(1s);
    expectSameAfterNewLogin(*device.client);  // the server has delivered the same items
    tapCloseButtons(device);
  }
  EXPECT_TRUE(device.user().vipAccountActive());
}

// The player needs more rating for the top league, and lacks fusion cards of both orders.
TEST_F(ShopPlay, RatingPackageLeadsToTheTopLeague) {
  constexpr std::uint32_t topLeague = 4;
  restartServerWith([&](Record& settings) {
    Record& player = settings["players"]["rich"]["user"];
    player["league"] = topLeague - 1;
    player["rating"] = 2400;
    player["free_hard_currency"] = 2000;
  });
  Device& device = logIn();
  openShop(device, ShopItemType::CATEGORY_PACKS);
  const Screen_Shop& shop = device.client->screens.get<Screen_Shop>();
  EXPECT_TRUE(shop.displayObject("wg_slot3").visible) << "all three packages should be offered";
  buyFirstItem(device);
  EXPECT_TRUE(waitUntil([&] { return device.user().league() == topLeague; }));
}

// The player has some of the 20 cards that are made by a first fusion.
TEST_F(ShopPlay, FusionPackageContainsAllMissingCardsAndLeadsToTheDeck) {
  restartServerWith(
      [](Record& settings) { settings["players"]["rich"]["user"]["free_hard_currency"] = 2500; });
  Device& device = logIn();
  openShop(device, ShopItemType::CATEGORY_PACKS);
  buyFirstItem(device);
  ASSERT_TRUE(waitForText(device, "CONGRATULATIONS!"));
  EXPECT_THAT(device.user().missingCards(rules->items.fuse1_cards), testing::IsEmpty());
  wait(1s);
  tap(device, "YES");
  EXPECT_TRUE(waitForScreen<Screen_Deck>(device));
}

TEST_F(ShopPlay, PlayerIsToldThatTheStoreIsClosed) {
  hasStore = false;
  restartServer();
  Device& device = logIn();
  openBank(device);
  startPayment(device, "0.99 $");
  EXPECT_TRUE(textIsShown(device, "The store is closed: the game server runs without it."));

  wait(1s);
  tap(device, "OK");
  wait(1s);
  EXPECT_FALSE(gameIgnoresTaps(device)) << "the player should be able to go on";
  tap(device, "BACK");
  wait(1s);
  EXPECT_TRUE(screenIsShown<Screen_Lobby>(device)) << "the player should be able to leave the bank";
}

// The bank gives an emerald for each advertising video. Videos cost points, which return with time.
struct VideoPlay : ShopPlay {
  static constexpr std::uint32_t pointsAtFirst = 5;

  VideoPlay() {
    hasAdverts = true;
    restartServerWith([](Record& settings) {
      Record& config = settings["config"];  // in which "rewads" are rewarded videos
      config["REWADS_BASE_CAP"] = pointsAtFirst;
      config["REWADS_INACTIVE_DAYS_FOR_DONATOR"] = 0;  // otherwise, recent payers are offered no videos
    });
  }
  void acceptOfferOfVideo(Device& device) {
    ASSERT_TRUE(waitForText(device, "SPECIAL OFFER"));
    wait(1s);
    tap(device, "YES");
  }
  static bool bankOffersVideo(const Device& device) {
    return device.client->screens.get<Screen_Bank>().btn_rewads.visible;
  }
  // Starts a video in the bank, and returns when it plays.
  void startVideo(Device& device) {
    tap(device, device.client->screens.get<Screen_Bank>().btn_rewads);
    acceptOfferOfVideo(device);
    ASSERT_TRUE(waitForText(device, "TEST ADVERTISEMENT"));
  }
  // Watches a video to its end, and closes the dialog that shows the reward.
  void watchVideo(Device& device) {
    startVideo(device);
    ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
    wait(1s);
    tap(device, "OK");
    wait(1s);
  }
  void closeVideo(Device& device) {
    runtime::Container* video = findText(device.application->stage, "TEST ADVERTISEMENT")->parent();
    tap(device, dynamic_cast<gui::Symbol&>(*video).button("btn_close"));
  }
};

TEST_F(VideoPlay, VideoIsOnlyRewardedIfWatchedToTheEnd) {
  Device& device = logIn();
  openBank(device);
  ASSERT_TRUE(bankOffersVideo(device));
  startVideo(device);
  wait(3s);
  closeVideo(device);  // before its end
  wait(3s);
  EXPECT_FALSE(textIsShown(device, "TEST ADVERTISEMENT"));
  EXPECT_EQ(device.emeralds(), initialEmeralds) << "a closed video shouldn't be rewarded";

  watchVideo(device);
  EXPECT_EQ(device.emeralds(), initialEmeralds + 1);
  EXPECT_EQ(freeEmeraldsOnServer(device), initialFreeEmeralds + 1) << "the emerald wasn't bought";
}

// The bank offers videos until the player has no points left.
TEST_F(VideoPlay, EvenAClosedVideoCostsAPoint) {
  Device& device = logIn();
  openBank(device);
  startVideo(device);
  wait(3s);
  closeVideo(device);  // costs one point
  wait(3s);
  watchVideo(device);  // costs another one
  EXPECT_TRUE(bankOffersVideo(device));

  device.client->videos->consumePoints(pointsAtFirst - 2);
  wait(20ms);
  EXPECT_FALSE(bankOffersVideo(device)) << "no points should be left";
}

TEST_F(VideoPlay, BankOffersNoVideosRightAfterAPayment) {
  restartServerWith();  // with the usual 30 days without videos after a payment
  Device& device = logIn();
  openBank(device);
  EXPECT_TRUE(bankOffersVideo(device)) << "the last payment was 40 days ago";

  pay(device, "0.99 $");
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  EXPECT_FALSE(bankOffersVideo(device));
}

// The bank only offers videos to players with points, but other screens always do. So the server checks the
// points, too.
TEST_F(VideoPlay, ServerRejectsVideosWithoutPoints) {
  Device& device = logIn();
  for (std::uint32_t i = 0; i < pointsAtFirst; ++i) {  // each start of a video uses up a point on the server
    device.client->server.Command("misc", "rewads_start_playback", {{"type", "raids"}});
  }

  device.client->videos->showRewardedVideo(RewardedVideoType::RAIDS, ResourceType::RAIDS, /*amount=*/5);
  acceptOfferOfVideo(device);
  EXPECT_TRUE(waitForText(device, "LATER")) << "a notice should ask the player to come back later";
}

TEST_F(VideoPlay, VideoRestoresAllRaidAttempts) {
  constexpr std::uint32_t mostAttempts = 2 * 5;  // VIP doubles them
  Device& device = logIn();
  while (device.user().raidTrials() > 0) device.user().consumeRaidTrial();
  device.client->navigator.searchRaid();
  ASSERT_TRUE(waitForScreen<Screen_Raid>(device));
  wait(1s);
  tap(device, device.client->screens.get<Screen_Raid>().btn_raids_rewads);
  acceptOfferOfVideo(device);
  EXPECT_TRUE(waitForText(device, "Thanks for watching! Your raid attempts are restored."));
  EXPECT_EQ(device.user().raidTrials(), mostAttempts);
}

// The server can't be reached when the video ends, and runs again a second later.
TEST_F(VideoPlay, VideosRewardSurvivesAServerFailure) {
  Device& device = logIn();
  openBank(device);
  startVideo(device);
  stopServer();
  wait(6s);
  startServer();
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  EXPECT_EQ(device.emeralds(), initialEmeralds + 1);

  closeGame(device);  // while it is still confirming the delivery to the server
  Device& restarted = logIn();
  EXPECT_EQ(restarted.emeralds(), initialEmeralds + 1);
}

// The shop sells VIP accounts as a subscription. Each payment covers 30 days.
struct SubscriptionPlay : ShopPlay {
  SubscriptionPlay() {
    sellsSubscriptions = true;
    restartServerWith(endVip);
  }
  static bool isVip(const Device& device) { return device.user().vipAccountActive(); }
  // Chooses the subscription on the shop's VIP page. The store then asks the player to confirm the payment.
  void startSubscription(Device& device) {
    ASSERT_TRUE(waitForText(device, "4.99 $"));
    wait(1s);
    tap(device, "SUBSCRIBE");
    ASSERT_TRUE(waitForText(device, "TEST STORE"));
    wait(1s);
  }
  // Becomes a VIP. The shop stays open.
  void subscribe(Device& device) {
    openShop(device, ShopItemType::CATEGORY_VIP);
    startSubscription(device);
    tap(device, "BUY");
    ASSERT_TRUE(waitUntil([&] { return isVip(device); }));
    wait(1s);
  }
  bool serverHasSubscription(const Device& device) const {
    return savedPlayer(device).contains("subscription");
  }
};

// Some views open the shop for players who aren't VIP, and continue when the player has become VIP and left
// the shop. Here, the player leaves it before confirming the payment, and the game learns late of the
// success.
TEST_F(SubscriptionPlay, ViewThatOpenedTheShopWaitsForAPendingSubscription) {
  Device& device = logIn();
  EXPECT_FALSE(isVip(device));
  bool viewContinues = false;
  const auto continueView = [&] {
    EXPECT_TRUE(isVip(device)) << "the subscription should have begun before";
    viewContinues = true;
  };
  openShop(device, ShopItemType::CATEGORY_VIP, /*onClose=*/continueView);
  startSubscription(device);

  device.client->frame.leaveScreen();  // closes the shop, but not the store's dialog
  tap(device, "BUY");
  ASSERT_TRUE(waitUntil([&] { return serverHasSubscription(device); }));
  pauseServer(12s);  // the game's request for the result fails after 10 s, and has to be repeated
  ASSERT_TRUE(waitUntil([&] { return isVip(device); }));
  wait(1s);
  EXPECT_TRUE(viewContinues);
}

// A request would make the player wait for its answer.
TEST_F(SubscriptionPlay, ReturningToTheVipPageSendsNoRequest) {
  Device& device = logIn();
  subscribe(device);
  device.client->navigator.showBank({}, {});
  device.client->frame.leaveScreen();  // back to the VIP page
  EXPECT_FALSE(device.client->frame.player_waits)
      << "the player should be able to open other screens at once";
  EXPECT_EQ(device.client->screens.get<Screen_Shop>().activeCategory(), ShopItemType::CATEGORY_VIP)
      << "the VIP page should be open again";
}

// The player cancels the subscription, resumes it, and cancels it again. Only the last choice counts.
TEST_F(SubscriptionPlay, CancelledVipSubscriptionLastsUntilThePaidDaysAreOver) {
  constexpr double day = 24 * 3600e3;  // milliseconds
  Device& device = logIn();
  subscribe(device);
  device.client->frame.leaveScreen();
  openShop(device, ShopItemType::CATEGORY_VIP);
  for (const char* button : {"cancel subscription", "RESUME", "cancel subscription"}) {
    wait(1s);
    tap(device, button);
    wait(2s);
  }
  closeGame(device);

  clock->advance(29 * day);
  Device& deviceOnDay29 = logIn();
  EXPECT_TRUE(isVip(deviceOnDay29)) << "the 30 paid days aren't over";
  closeGame(deviceOnDay29);

  clock->advance(2 * day);
  Device& deviceOnDay31 = logIn();
  EXPECT_FALSE(isVip(deviceOnDay31));
}

}  // namespace
}  // namespace lobby
