// Purchases, from the player's tap to the server's record.
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/rewarded_videos.h"
#include "lobby/screens/screen_bank.h"
#include "lobby/screens/screen_booster.h"
#include "lobby/screens/screen_shop.h"
#include "lobby_fixture.h"
#include "platform/local_extension.h"

namespace lobby {
namespace {

struct ShopPlay : LobbyFixture {
  // What the player owns at first
  static constexpr std::uint32_t initialFreeEmeralds = 600, initialEmeralds = initialFreeEmeralds + 900;
  const std::filesystem::path receipts = folder / "anna/purchases";  // on Anna's device

  ShopPlay() { restartServerForPlayersLike("rich"); }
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
  void openShop(Device& device, ShopItemType category, const std::function<void()>& onClose = doNothing) {
    device.client->navigator.showShop(category, device.client->completion(onClose));
    wait(1s);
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

  // Free emeralds were won or received as gifts; the others were bought.
  std::uint32_t freeEmeraldsOnServer(const Device& device) const {
    return runtime::toUnsigned(savedPlayer(device)["user"]["free_hard_currency"]);
  }
  std::uint32_t emeraldsOnServer(const Device& device) const {
    const Record boughtEmeralds = savedPlayer(device)["user"]["paid_hard_currency"];
    return freeEmeraldsOnServer(device) + runtime::toUnsigned(boughtEmeralds);
  }
};

TEST_F(ShopPlay, CancelledPaymentBuysNothing) {
  Device& device = logIn();
  openBank(device);
  startPayment(device, "0.99 $");
  EXPECT_FALSE(gameIgnoresTaps(device)) << "the store's dialog needs input";
  wait(1s);
  tap(device, "NO");
  wait(1s);
  EXPECT_FALSE(gameIgnoresTaps(device)) << "the player should be able to go on";
  EXPECT_EQ(device.emeralds(), initialEmeralds);

  startPayment(device, "0.99 $");  // fails if the store doesn't open again
}

// The package for $9.99 is on the bank's second page. It contains 500 emeralds, 30% more for free, and a
// gift.
TEST_F(ShopPlay, EmeraldsAreSoldWithAGift) {
  constexpr std::uint32_t emeraldsInPackage = 500 + 500 * 30 / 100;
  Device& device = logIn();
  bool isBankLeft = false;
  openBank(device, [&] { isBankLeft = true; });
  const Screen_Bank& bank = device.client->screens.get<Screen_Bank>();
  const runtime::Rectangle pages = bank.displayObject("wg_navigation_bar").globalBounds();
  const runtime::Point markOfSecondPage{pages.x + 0.9 * pages.width, pages.center().y};
  tap(device, markOfSecondPage);
  EXPECT_TRUE(findText(bank, "30%\nfor free"));

  // One dialog shows the emeralds, and the next one the gift.
  pay(device, "9.99 $");
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  EXPECT_EQ(device.emeralds(), initialEmeralds + emeraldsInPackage);
  wait(1s);
  expectSameAfterNewLogin(*device.client);  // a new login already includes the gift
  tap(device, "OK");
  ASSERT_TRUE(waitForText(device, "GIFT"));
  wait(1s);
  tap(device, "OK");
  wait(1s);
  EXPECT_EQ(emeraldsOnServer(device), initialEmeralds + emeraldsInPackage);

  tap(device, "BACK");
  wait(2s);
  EXPECT_TRUE(isBankLeft);
}

TEST_F(ShopPlay, StarterPackIsDeliveredBeforeItsDialogOpens) {
  Device& device = logIn();
  device.client->navigator.showStarterPack();
  wait(1s);
  pay(device, "1.99 $");

  ASSERT_TRUE(waitForText(device, "SUCCESS"));  // the dialog that shows the pack's contents
  wait(1s);
  expectSameAfterNewLogin(*device.client);
}

// Boosters are packs of random cards, which are shown one by one when the player has bought the pack.
struct BoosterPlay : ShopPlay {
  // Buys the shop's first booster, and waits until its cards are about to be shown.
  void buyBooster(Device& device) {
    openShop(device, ShopItemType::CATEGORY_BOOSTERS);
    tap(device, device.client->screens.get<Screen_Shop>().button("wg_slot1.btn_buy"));
    ASSERT_TRUE(waitForScreen<Screen_Booster>(device));
  }
  void waitUntilAllCardsAreShown(const Device& device) {
    const gui::Button& backButton = device.client->screens.get<Screen_Booster>().btn_back;
    ASSERT_TRUE(waitUntil([&] { return backButton.enabled() && device.client->frame.isIdle(); }));
  }
};

// Boosters contain golden cards. Players who own such a card in black, which isn't used up in duels, receive
// scrolls instead. This player owns all of them in black.
TEST_F(BoosterPlay, BoosterShowsTheScrollsReceivedForOwnedBlackCards) {
  restartServerWith([&](Record& settings) {
    const Record blackCard{{"N", 1}, {"L", 1}};  // one copy; level 1 makes it black
    Record& ownedItems = settings["players"]["rich"]["user"]["inv_items"]["items"];
    for (const std::string& card : rules->items.special_cards) ownedItems[card] = blackCard;
  });
  Device& device = logIn();
  const std::uint32_t scrollsBefore = device.user().scrolls();
  buyBooster(device);
  const std::uint32_t receivedScrolls = device.user().scrolls() - scrollsBefore;
  EXPECT_GT(receivedScrolls, 0);

  waitUntilAllCardsAreShown(device);
  device.client->frame.closeScreen(device.client->screens.get<Screen_Booster>());
  ASSERT_TRUE(waitForDialog<Dialog_CollectedResources>(device));
  const auto& reward = device.client->dialogs.get<Dialog_CollectedResources>();
  EXPECT_EQ(reward.textField("lbl_amount").text(), std::to_string(receivedScrolls));
}

// An update of the player's data draws the open booster again.
TEST_F(BoosterPlay, RedrawingAnOpenBoosterDoesntRepeatItsMusic) {
  Device& device = logIn();
  buyBooster(device);
  waitUntilAllCardsAreShown(device);
  wait(3s);

  device.client->frame.refill();  // draws it again
  wait(20ms);
  for (const auto& channel : device.application->mixer.playing()) {
    EXPECT_THAT(channel->sound().name(), testing::HasSubstr("lobby.mp3"))
        << "only the lobby's music should play";
  }
}

TEST_F(ShopPlay, SteamPurchaseIsDeliveredOnceConfirmed) {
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
  const auto openStoreWithoutAnswer = [](auto&...) { return true; };  // never reports an end of the purchase

  steam.answerStoreCall = openStoreWithoutAnswer;
  tap(device, "0.99 $");
  wait(1s);

  steam.answerStoreCall = openStore;
  tap(device, "0.99 $");
  EXPECT_TRUE(waitForText(device, "TEST STORE")) << "the second purchase should open the store";
}

// After the player has paid on Steam, the game asks the server whether the payment was successful. Here, the
// server only answers after a second.
TEST_F(ShopPlay, SteamPurchaseIsDeliveredIfThePlayerBuysAgainBeforeItsConfirmation) {
  Device& device = logInOnSteam();
  openBank(device);
  auto& steam = dynamic_cast<platform::LocalExtension&>(device.client->extension());
  const auto openStore = steam.answerStoreCall;
  steam.answerStoreCall = [&](auto& name, auto& arguments, auto& answer) {
    const auto onPaid = [this, answer](const std::string* receipt) {
      pauseServer(1s);
      answer(receipt);
    };
    return openStore(name, arguments, onPaid);
  };

  pay(device, "0.99 $");
  wait(500ms);
  tap(device, "0.99 $");  // before the server has answered
  EXPECT_TRUE(waitForText(device, "YOUR EMERALDS"));
}

TEST_F(ShopPlay, SteamPurchaseWorksAfterALostConnection) {
  connection = std::make_unique<Connection>(port.number);
  restartServer();
  Device& device = logInOnSteam();
  openBank(device);

  connection->cut();
  wait(1s);
  tap(device, "0.99 $");  // can't reach the store
  wait(1s);

  connection->restore();
  wait(15s);
  tap(device, "0.99 $");
  EXPECT_TRUE(waitForText(device, "TEST STORE")) << "the second attempt should open the store";
}

// The game has crashed after two payments, each for 50 emeralds. Their receipts are still on the device,
// since the game only deletes them when the server has confirmed them.
TEST_F(ShopPlay, PaidItemsAreDeliveredOnceAfterACrash) {
  constexpr std::uint32_t paidEmeralds = 50 + 50;
  Device& device = logIn();
  std::string payload = device.user().qvuid() + ";USD;99";  // such as "se@anna;USD;99"
  payload.replace(payload.find('@'), 1, ";");               // stores separate both parts of the id
  closeGame(device);
  std::filesystem::create_directories(receipts);
  for (const std::string id : {"r1", "r2"}) {
    const Record receipt{{"id", id}, {"product", "emeralds.0"}, {"payload", payload}};
    std::ofstream(receipts / (id + ".receipt")) << receipt;
  }

  Device& restarted = logIn();
  EXPECT_FALSE(exists(receipts / "r1.receipt")) << "a confirmed receipt should be deleted";
  for (const char* payment : {"first payment", "second payment"}) {  // each has a dialog of its own
    SCOPED_TRACE(payment);
    ASSERT_TRUE(waitForText(restarted, "YOUR EMERALDS"));
    wait(1s);
    EXPECT_EQ(restarted.emeralds(), initialEmeralds + paidEmeralds)
        << "both payments should be delivered at once";
    EXPECT_EQ(std::ranges::count(reportedEvents("anna"), "TotalHardPurchased"), 2)
        << "both payments should be reported before the dialogs are closed";
    tap(restarted, "OK");
    wait(1s);
  }

  closeGame(restarted);
  Device& restartedAgain = logIn();
  EXPECT_EQ(restartedAgain.emeralds(), initialEmeralds + paidEmeralds) << "nothing should be delivered again";
  EXPECT_FALSE(textIsShown(restartedAgain, "YOUR EMERALDS"));
}

TEST_F(ShopPlay, IncompleteReceiptIsSetAside) {
  std::filesystem::create_directories(receipts);
  std::ofstream(receipts / "torn.receipt") << "{\"id\": \"to";  // the rest is missing
  logIn();
  EXPECT_TRUE(exists(receipts / "torn.receipt.refused"));
}

// The player can't pay for a booster, and buys a chest of coins first.
TEST_F(ShopPlay, PurchaseContinuesAfterBuyingTheMissingCoins) {
  Device& device = logIn();
  device.user().adjustSoftCurrency(/*total=*/100);  // only changes the client's balance
  int timesShopWasLeft = 0;
  openShop(device, ShopItemType::CATEGORY_BOOSTERS, [&] { ++timesShopWasLeft; });
  const Screen_Shop& shop = device.client->screens.get<Screen_Shop>();
  const auto buyFirstOffer = [&] { tap(device, *shop.booster_for_tutorial); };  // of the page that is open

  buyFirstOffer();
  ASSERT_TRUE(waitForText(device, "FAILURE"));  // the dialog asks whether the player wants to buy coins
  wait(1s);
  tap(device, "YES");
  wait(2s);
  EXPECT_EQ(shop.activeCategory(), ShopItemType::CATEGORY_CHESTS) << "the shop should offer coins";
  EXPECT_EQ(timesShopWasLeft, 0);

  buyFirstOffer();
  ASSERT_TRUE(waitForText(device, "TREASURE CHEST"));
  wait(1s);
  tap(device, "OK");
  wait(2s);
  if (textIsShown(device, "GIFT")) tap(device, "OK");  // a trophy chest may follow
  wait(1s);

  tap(device, "BACK");
  wait(3s);
  EXPECT_EQ(timesShopWasLeft, 1);
  EXPECT_TRUE(screenIsShown<Screen_Booster>(device)) << "the booster should now be bought and opened";
}

// The server accepts no payments. The store's dialog then only has an OK button.
TEST_F(ShopPlay, ClosedStoreIsReported) {
  hasStore = false;
  restartServer();
  Device& device = logIn();
  openBank(device);
  startPayment(device, "0.99 $");
  wait(1s);
  tap(device, "OK");
  wait(1s);
  EXPECT_FALSE(gameIgnoresTaps(device)) << "the player should be able to go on";
  tap(device, "BACK");
  wait(1s);
}

// The bank gives an emerald for each advertising video. Videos cost points, which return with time.
struct VideoPlay : ShopPlay {
  VideoPlay() {
    hasAdverts = true;
    // Without this, players who have paid recently aren't offered videos.
    restartServerWith([](Record& settings) { settings["config"]["REWADS_INACTIVE_DAYS_FOR_DONATOR"] = 0; });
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

  startVideo(device);
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));  // after the video's end
  EXPECT_EQ(device.emeralds(), initialEmeralds + 1);
  wait(1s);
  tap(device, "OK");
  wait(1s);
  EXPECT_EQ(freeEmeraldsOnServer(device), initialFreeEmeralds + 1);

  // The bank offers videos until no points are left.
  const std::uint32_t pointsAtFirst = rules->variables.REWADS_BASE_CAP;
  device.client->videos->consumePoints(pointsAtFirst - 2);
  wait(20ms);
  EXPECT_FALSE(bankOffersVideo(device)) << "both videos should have cost a point, even the closed one";
}

// The bank only offers videos to players with points, but other screens always do. So the server checks the
// points, too.
TEST_F(VideoPlay, ServerRejectsVideosWithoutPoints) {
  Device& device = logIn();
  openBank(device);
  const int pointsAtFirst = rules->variables.REWADS_BASE_CAP;
  for (int i = 0; i < pointsAtFirst; ++i) {  // each request uses up a point
    device.client->server.Command("misc", "rewads_start_playback", {{"type", "raids"}});
  }

  device.client->videos->showRewardedVideo(RewardedVideoType::RAIDS, ResourceType::RAIDS, /*amount=*/5);
  acceptOfferOfVideo(device);
  EXPECT_TRUE(waitForText(device, "LATER")) << "a notice should ask the player to come back later";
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

  closeGame(device);
  Device& restarted = logIn();
  EXPECT_EQ(restarted.emeralds(), initialEmeralds + 1);
}

// The shop sells VIP accounts as a subscription. Each payment covers 30 days.
struct SubscriptionPlay : ShopPlay {
  SubscriptionPlay() {
    sellsSubscriptions = true;
    restartServerWith([](Record& settings) {  // the sample player is a VIP already
      Record& rich = settings["players"]["rich"];
      rich["session"].erase("vip_ends_ms");
      rich["user"].erase("vip_bonus_days");
    });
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
  bool subscriptionIsSaved(const Device& device) const {
    return savedPlayer(device).contains("subscription");
  }
};

// Other views send players to the shop to become VIP, and continue when the shop reports that the player has
// left it. Here, the player leaves it before confirming the payment, and the server's answer is late.
TEST_F(SubscriptionPlay, ShopWaitsForAPendingVipSubscriptionBeforeItReportsItsEnd) {
  Device& device = logIn();
  EXPECT_FALSE(isVip(device));
  bool isEndReported = false;
  openShop(device, ShopItemType::CATEGORY_VIP, [&] {
    EXPECT_TRUE(isVip(device)) << "the subscription should have begun before";
    isEndReported = true;
  });
  startSubscription(device);

  device.client->frame.leaveScreen();
  tap(device, "BUY");
  ASSERT_TRUE(waitUntil([&] { return subscriptionIsSaved(device); }));
  pauseServer(12s);
  ASSERT_TRUE(waitUntil([&] { return isVip(device); }));
  wait(1s);
  EXPECT_TRUE(isEndReported);
}

TEST_F(SubscriptionPlay, ReturningToTheVipPageSendsNoRequest) {
  Device& device = logIn();
  subscribe(device);
  device.client->navigator.showBank({}, {});
  device.client->frame.leaveScreen();  // back to the VIP page
  EXPECT_FALSE(device.client->frame.player_waits)
      << "the player should be able to open other screens at once";
}

TEST_F(SubscriptionPlay, CancelledVipSubscriptionLastsUntilThePaidDaysAreOver) {
  constexpr double day = 24 * 3600e3;  // milliseconds
  Device& device = logIn();
  subscribe(device);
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
