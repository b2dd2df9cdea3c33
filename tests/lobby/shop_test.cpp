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

  ShopPlay() { restartServerForPlayersLike("rich"); }
  Device& logIn() {
    Device& device = startAndLogIn("anna");
    wait(2s);
    return device;
  }
  User& user(Device& device) { return device.user(); }
  // Free emeralds were won or received as gifts; the others were bought.
  std::uint32_t freeEmeraldsOnServer() {
    return runtime::toUnsigned(savedPlayer(*devices.back())["user"]["free_hard_currency"]);
  }
  std::uint32_t emeraldsOnServer() {
    return freeEmeraldsOnServer() +
           runtime::toUnsigned(savedPlayer(*devices.back())["user"]["paid_hard_currency"]);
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
  void closeGame() {
    devices.back()->client.reset();
    devices.clear();
  }
};

// The package for $9.99 contains 500 emeralds, 30% more for free, and a gift.
TEST_F(ShopPlay, EmeraldsAreSoldWithAGift) {
  Device& device = logIn();
  Client& client = *device.client;
  bool isBankLeft = false;
  client.navigator.showBank(client.completion([&] { isBankLeft = true; }), {});
  wait(1s);
  Screen_Bank& bank = client.screens.get<Screen_Bank>();
  const runtime::Rectangle pages = bank.displayObject("wg_navigation_bar").globalBounds();
  tap(device, runtime::Point{pages.x + 0.9 * pages.width, pages.center().y});  // opens the second page
  EXPECT_TRUE(findText(bank, "30%\nfor free"));

  // The player cancels the payment.
  startPayment(device, "9.99 $");
  EXPECT_FALSE(client.application.stage.isInputBlocked()) << "the store's dialog needs input";
  wait(1s);
  tap(device, "NO");
  wait(1s);
  EXPECT_FALSE(client.application.stage.isInputBlocked()) << "the game should accept taps again";
  EXPECT_EQ(user(device).hardCurrency(), initialEmeralds);

  // The player buys the package. One dialog shows the emeralds, and the next one the gift.
  pay(device, "9.99 $");
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  const std::uint32_t bonus = 500 * 30 / 100;
  EXPECT_EQ(user(device).hardCurrency(), initialEmeralds + 500 + bonus);
  wait(1s);
  expectSameAfterNewLogin(client);  // a new login already includes the gift
  tap(device, "OK");
  ASSERT_TRUE(waitForText(device, "GIFT"));
  wait(1s);
  tap(device, "OK");
  wait(1s);
  EXPECT_EQ(emeraldsOnServer(), initialEmeralds + 500 + bonus);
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

// Boosters contain golden cards. Players who own such a card in black, which isn't used up in duels, receive
// scrolls instead. This player owns all of them in black.
TEST_F(ShopPlay, BoosterShowsTheScrollsReceivedForOwnedBlackCards) {
  restartServerWith([&](Record& settings) {
    const Record blackCard{{"N", 1}, {"L", 1}};  // one copy; level 1 makes it black
    for (const std::string& card : rules->items.special_cards)
      settings["players"]["rich"]["user"]["inv_items"]["items"][card] = blackCard;
  });
  Device& device = logIn();
  Client& client = *device.client;
  const std::uint32_t scrolls = user(device).scrolls();
  client.navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  wait(1s);
  tap(device, client.screens.get<Screen_Shop>().button("wg_slot1.btn_buy"));
  const Screen_Booster& booster = client.screens.get<Screen_Booster>();
  ASSERT_TRUE(waitUntil([&] { return client.frame.screen() == &booster; }));
  const std::uint32_t receivedScrolls = user(device).scrolls() - scrolls;
  EXPECT_GT(receivedScrolls, 0);

  // The open booster is drawn again, as after an update of the player's data. This must not open it a second
  // time, which would play its music.
  ASSERT_TRUE(waitUntil([&] { return booster.btn_back.enabled() && client.frame.isIdle(); }));
  wait(3s);
  client.frame.refill();
  wait(20ms);
  for (const auto& channel : device.application->mixer.playing())
    EXPECT_THAT(channel->sound().name(), testing::HasSubstr("lobby.mp3"))
        << "only the lobby's music should play";

  client.frame.closeScreen(client.screens.get<Screen_Booster>());
  const Dialog_CollectedResources& reward = client.dialogs.get<Dialog_CollectedResources>();
  ASSERT_TRUE(waitUntil([&] { return client.frame.isOpen(reward); }));
  EXPECT_EQ(reward.textField("lbl_amount").text(), std::to_string(receivedScrolls));
}

TEST_F(ShopPlay, SteamPurchaseIsDeliveredOnceConfirmed) {
  Device& device = startAndLogIn("anna", "Linux", answersOfDevice("steam_anna"));
  wait(2s);
  const std::uint32_t emeralds = user(device).hardCurrency();
  device.client->navigator.showBank({}, {});
  wait(1s);
  pay(device, "0.99 $");
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  const std::uint32_t emeraldsInPackage = 50;
  EXPECT_EQ(user(device).hardCurrency(), emeralds + emeraldsInPackage);
}

// Steam doesn't report that the player has cancelled a purchase.
TEST_F(ShopPlay, SteamPurchaseWorksAfterACancelledOne) {
  Device& device = startAndLogIn("anna", "Linux", answersOfDevice("steam_anna"));
  wait(2s);
  device.client->navigator.showBank({}, {});
  wait(1s);
  auto& steam = dynamic_cast<platform::LocalExtension&>(device.client->extension());
  const auto openStore = steam.answerStoreCall;
  steam.answerStoreCall = [](auto&...) { return true; };  // never calls back
  tap(device, "0.99 $");
  wait(1s);

  steam.answerStoreCall = openStore;
  tap(device, "0.99 $");
  EXPECT_TRUE(waitForText(device, "TEST STORE")) << "the second purchase should open the store";
}

// After the player has paid on Steam, the game asks the server whether the payment was successful.
TEST_F(ShopPlay, SteamPurchaseIsDeliveredIfThePlayerBuysAgainBeforeItsConfirmation) {
  Device& device = startAndLogIn("anna", "Linux", answersOfDevice("steam_anna"));
  wait(2s);
  device.client->navigator.showBank({}, {});
  wait(1s);
  auto& steam = dynamic_cast<platform::LocalExtension&>(device.client->extension());
  const auto openStore = steam.answerStoreCall;
  steam.answerStoreCall = [&](auto& name, auto& arguments, auto& answer) {
    return openStore(name, arguments, [this, answer](const std::string* receipt) {
      pauseServer(1s);
      answer(receipt);
    });
  };
  pay(device, "0.99 $");
  wait(500ms);
  tap(device, "0.99 $");
  EXPECT_TRUE(waitForText(device, "YOUR EMERALDS"));
}

TEST_F(ShopPlay, SteamPurchaseWorksAfterALostConnection) {
  connection = std::make_unique<Connection>(port.number);
  restartServer();
  Device& device = startAndLogIn("anna", "Linux", answersOfDevice("steam_anna"));
  wait(2s);
  device.client->navigator.showBank({}, {});
  wait(1s);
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
  logIn();
  closeGame();
  const std::filesystem::path receipts = folder / "anna/purchases";
  std::filesystem::create_directories(receipts);
  std::ofstream(receipts / "torn.receipt") << "{\"id\": \"to";  // the rest is missing
  Device* device = &logIn();
  const std::string player = user(*device).qvuid();  // such as "se@anna"
  const std::string network = player.substr(0, player.find('@')), id = player.substr(player.find('@') + 1);
  closeGame();
  for (const char* receipt : {"r1", "r2"}) {
    std::ofstream(receipts / (std::string(receipt) + ".receipt"))
        << Record{{"id", receipt}, {"product", "emeralds.0"}, {"payload", network + ";" + id + ";USD;99"}};
  }

  device = &logIn();
  EXPECT_TRUE(exists(receipts / "torn.receipt.refused")) << "an incomplete receipt should be set aside";
  EXPECT_FALSE(exists(receipts / "r1.receipt")) << "a confirmed receipt should be deleted";
  for (int payment = 0; payment < 2; ++payment) {  // each has a dialog of its own
    ASSERT_TRUE(waitForText(*device, "YOUR EMERALDS"));
    wait(1s);
    EXPECT_EQ(user(*device).hardCurrency(), initialEmeralds + 2 * 50)
        << "both payments should be delivered at once";
    EXPECT_EQ(std::ranges::count(reportedEvents("anna"), "TotalHardPurchased"), 2)
        << "both payments should be reported before the dialogs are closed";
    tap(*device, "OK");
    wait(1s);
  }

  closeGame();
  device = &logIn();
  EXPECT_EQ(user(*device).hardCurrency(), initialEmeralds + 2 * 50) << "nothing should be delivered again";
  EXPECT_FALSE(textIsShown(*device, "YOUR EMERALDS"));
}

// The player can't pay for a booster, and buys a chest of coins first.
TEST_F(ShopPlay, PurchaseContinuesAfterBuyingTheMissingCoins) {
  Device& device = logIn();
  Client& client = *device.client;
  user(device).decreaseSoftCurrency(user(device).softCurrency() - 100);  // only changes the client's balance
  int timesShopWasLeft = 0;
  client.navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, client.completion([&] { ++timesShopWasLeft; }));
  wait(1s);
  Screen_Shop& shop = client.screens.get<Screen_Shop>();
  const auto tapFirstOffer = [&] { tap(device, *shop.booster_for_tutorial); };  // of the page that is open
  tapFirstOffer();
  ASSERT_TRUE(waitForText(device, "FAILURE"));  // the dialog asks whether the player wants to buy coins
  wait(1s);
  tap(device, "YES");
  wait(2s);
  EXPECT_EQ(shop.activeCategory(), ShopItemType::CATEGORY_CHESTS) << "the shop should offer coins";
  EXPECT_EQ(timesShopWasLeft, 0);
  tapFirstOffer();
  ASSERT_TRUE(waitForText(device, "TREASURE CHEST"));
  wait(1s);
  tap(device, "OK");
  wait(2s);
  if (textIsShown(device, "GIFT")) tap(device, "OK");  // a trophy chest may follow
  wait(1s);
  tap(device, "BACK");
  wait(3s);
  EXPECT_EQ(timesShopWasLeft, 1);
  EXPECT_EQ(client.frame.screen(), &client.screens.get<Screen_Booster>())
      << "the booster should now be bought and opened";
}

// The server accepts no payments. The store's dialog then only has an OK button.
TEST_F(ShopPlay, ClosedStoreIsReported) {
  hasStore = false;
  restartServer();
  Device& device = logIn();
  device.client->navigator.showBank(device.client->completion([] {}), {});
  wait(1s);
  startPayment(device, "0.99 $");
  wait(1s);
  tap(device, "OK");
  wait(1s);
  EXPECT_FALSE(device.application->stage.isInputBlocked()) << "the game should accept taps again";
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
  Screen_Bank& openBank(Device& device) {
    device.client->navigator.showBank(device.client->completion([] {}), {});
    wait(1s);
    return device.client->screens.get<Screen_Bank>();
  }
  void acceptOfferOfVideo(Device& device) {
    ASSERT_TRUE(waitForText(device, "SPECIAL OFFER"));
    wait(1s);
    tap(device, "YES");
  }
  // Starts a video in the bank, and returns when it plays.
  void startVideo(Device& device) {
    tap(device, device.client->screens.get<Screen_Bank>().btn_rewads);
    acceptOfferOfVideo(device);
    ASSERT_TRUE(waitForText(device, "TEST ADVERTISEMENT"));
  }
};

TEST_F(VideoPlay, VideoIsOnlyRewardedIfWatchedToTheEnd) {
  Device& device = logIn();
  Screen_Bank& bank = openBank(device);
  ASSERT_TRUE(bank.btn_rewads.visible);
  startVideo(device);
  wait(3s);
  runtime::Container* video = findText(device.application->stage, "TEST ADVERTISEMENT")->parent();
  tap(device, dynamic_cast<gui::Symbol&>(*video).button("btn_close"));  // before the video's end
  wait(3s);
  EXPECT_FALSE(textIsShown(device, "TEST ADVERTISEMENT"));
  EXPECT_EQ(user(device).hardCurrency(), initialEmeralds) << "a closed video shouldn't be rewarded";

  startVideo(device);
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));  // after the video's end
  EXPECT_EQ(user(device).hardCurrency(), initialEmeralds + 1);
  wait(1s);
  tap(device, "OK");
  wait(1s);
  EXPECT_EQ(freeEmeraldsOnServer(), initialFreeEmeralds + 1);

  // The bank offers videos until no points are left.
  const int remainingPoints = rules->variables.REWADS_BASE_CAP - 2;
  for (int i = 0; i < remainingPoints; ++i) device.client->videos->consumePoints(1);
  wait(20ms);
  EXPECT_FALSE(bank.btn_rewads.visible) << "both videos should have cost a point, even the closed one";
}

// The bank only offers videos to players with points, but other screens always do. So the server checks the
// points, too.
TEST_F(VideoPlay, ServerRejectsVideosWithoutPoints) {
  Device& device = logIn();
  openBank(device);
  for (int i = 0; i < rules->variables.REWADS_BASE_CAP; ++i) {  // each request uses up a point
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
  EXPECT_EQ(user(device).hardCurrency(), initialEmeralds + 1);
  closeGame();
  Device& restartedDevice = logIn();
  EXPECT_EQ(user(restartedDevice).hardCurrency(), initialEmeralds + 1);
}

// Each payment for the subscription covers 30 days. The subscription must begin even if the player
// leaves the shop early and the server's answer is late.
TEST_F(ShopPlay, CancelledVipSubscriptionLastsUntilThePaidDaysAreOver) {
  sellsSubscriptions = true;
  restartServerWith([](Record& settings) {  // the sample player is a VIP already
    Record& rich = settings["players"]["rich"];
    rich["session"].erase("vip_ends_ms");
    rich["user"].erase("vip_bonus_days");
  });
  Device& device = logIn();
  EXPECT_FALSE(user(device).vipAccountActive());
  bool isShopLeft = false;
  device.client->navigator.showShop(ShopItemType::CATEGORY_VIP, device.client->completion([&] {
    EXPECT_TRUE(user(device).vipAccountActive());
    isShopLeft = true;
  }));
  ASSERT_TRUE(waitForText(device, "4.99 $"));
  wait(1s);
  tap(device, "SUBSCRIBE");
  ASSERT_TRUE(waitForText(device, "TEST STORE"));
  wait(1s);

  // The player leaves the screen, because the store is slow. Then the server doesn't answer for 12 s.
  device.client->frame.leaveScreen();
  tap(device, "BUY");
  const std::string player = user(device).qvuid();
  ASSERT_TRUE(waitUntil([&] {
    return server->database.find(server::Database::Table::players, player)->contains("subscription");
  }));
  pauseServer(12s);
  ASSERT_TRUE(waitUntil([&] { return user(device).vipAccountActive(); }));
  wait(1s);
  EXPECT_TRUE(isShopLeft);

  device.client->navigator.showShop(ShopItemType::CATEGORY_VIP, {});
  wait(1s);
  // Returning to the VIP page sends no request, so other screens can be opened at once.
  device.client->navigator.showBank({}, {});
  device.client->frame.leaveScreen();
  EXPECT_FALSE(device.client->frame.player_waits);

  // The player cancels the subscription, resumes it, and cancels it again.
  for (const char* button : {"cancel subscription", "RESUME", "cancel subscription"}) {
    wait(1s);
    tap(device, button);
    wait(2s);
  }
  constexpr double day = 24 * 3600e3;  // milliseconds
  closeGame();
  clock->advance(29 * day);
  Device& deviceOnDay29 = logIn();
  EXPECT_TRUE(user(deviceOnDay29).vipAccountActive()) << "the 30 paid days aren't over";
  closeGame();
  clock->advance(2 * day);
  Device& deviceOnDay31 = logIn();
  EXPECT_FALSE(user(deviceOnDay31).vipAccountActive());
}

}  // namespace
}  // namespace lobby
