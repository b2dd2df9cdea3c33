// Purchases, from the player's tap to the server's record.
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/rewarded_videos.h"
#include "lobby/screens/screen_bank.h"
#include "lobby/screens/screen_booster.h"
#include "lobby/screens/screen_shop.h"
#include "lobby_fixture.h"

namespace lobby {
namespace {

struct ShopPlay : LobbyFixture {
  ShopPlay() {
    newPlayersAre = "rich";
    hasDailyBonus = false;
    restartServerWith();
  }
  Device& logIn() {
    Device& device = startAndLogIn("anna");
    wait(2s);
    return device;
  }
  User& user(Device& device) { return device.user(); }
  // Returns the player's record on the server.
  Record saved() { return recordOnServer(*devices.back())["user"]; }
  void closeGame() {
    devices.back()->client.reset();
    devices.clear();
  }
};

TEST_F(ShopPlay, EmeraldsAreSoldWithAGift) {
  Device& device = logIn();
  Client& client = *device.client;
  bool isLeft = false;
  client.navigator.showBank(client.completion([&] { isLeft = true; }), {});
  wait(1s);
  Screen_Bank& bank = client.screens.get<Screen_Bank>();
  const runtime::Rectangle line = bank.displayObject("wg_navigation_bar").globalBounds();
  tap(device, runtime::Point{line.x + 0.9 * line.width, line.center().y});
  EXPECT_TRUE(findText(bank, "30%\nfor free"));

  tap(device, "9.99 $");
  ASSERT_TRUE(waitForText(device, "TEST STORE"));
  EXPECT_FALSE(client.application.stage.isInputBlocked()) << "the store's dialog needs input";
  wait(1s);
  tap(device, "NO");
  wait(1s);
  EXPECT_FALSE(client.application.stage.isInputBlocked());
  EXPECT_EQ(user(device).hardCurrency(), 1500u);

  tap(device, "9.99 $");
  ASSERT_TRUE(waitForText(device, "TEST STORE"));
  wait(1s);
  tap(device, "BUY");
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  EXPECT_EQ(user(device).hardCurrency(), 2150u);
  wait(1s);
  expectSameAfterNewLogin(client);  // a new login already includes the gift
  tap(device, "OK");
  ASSERT_TRUE(waitForText(device, "GIFT"));
  wait(1s);
  tap(device, "OK");
  wait(1s);
  EXPECT_EQ(int(saved()["free_hard_currency"]) + int(saved()["paid_hard_currency"]), 2150);
  tap(device, "BACK");
  wait(2s);
  EXPECT_TRUE(isLeft);
}

TEST_F(ShopPlay, StarterPackIsDeliveredBeforeItsDialogOpens) {
  Device& device = logIn();
  device.client->navigator.showStarterPack();
  wait(1s);
  tap(device, "1.99 $");
  ASSERT_TRUE(waitForText(device, "TEST STORE"));
  wait(1s);
  tap(device, "BUY");
  ASSERT_TRUE(waitForText(device, "SUCCESS"));
  wait(1s);
  expectSameAfterNewLogin(*device.client);
}

TEST_F(ShopPlay, BoosterShowsTheScrollsReceivedForOwnedBlackCards) {
  restartServerWith([&](Record& settings) {
    for (const std::string& card : rules->items.special_cards)
      settings["players"]["rich"]["user"]["inv_items"]["items"][card] = {{"N", 1}, {"L", 1}};
  });
  Device& device = logIn();
  Client& client = *device.client;
  const std::uint32_t scrolls = user(device).scrolls();
  client.navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  wait(1s);
  tap(device, client.screens.get<Screen_Shop>().button("wg_slot1.btn_buy"));
  const Screen_Booster& booster = client.screens.get<Screen_Booster>();
  ASSERT_TRUE(waitUntil([&] { return client.frame.screen() == &booster; }));
  const std::uint32_t gain = user(device).scrolls() - scrolls;
  EXPECT_GT(gain, 0);
  ASSERT_TRUE(waitUntil([&] { return booster.btn_back.enabled() && client.frame.isIdle(); }));
  wait(3s);
  client.frame.refill();
  wait(20ms);
  for (const auto& channel : device.application->mixer.playing())
    EXPECT_THAT(channel->sound().name(), testing::HasSubstr("lobby.mp3"))
        << "only the first opening has a sound";
  client.frame.closeScreen(client.screens.get<Screen_Booster>());
  const Dialog_CollectedResources& told = client.dialogs.get<Dialog_CollectedResources>();
  ASSERT_TRUE(waitUntil([&] { return client.frame.isOpen(told); }));
  EXPECT_EQ(told.textField("lbl_amount").text(), std::to_string(gain));
}

TEST_F(ShopPlay, SteamPurchaseIsDeliveredOnceConfirmed) {
  Device& device = startAndLogIn("anna", "Linux", answersOfDevice("steam_anna"));
  wait(2s);
  const std::uint32_t emeralds = user(device).hardCurrency();
  device.client->navigator.showBank({}, {});
  wait(1s);
  tap(device, "0.99 $");
  ASSERT_TRUE(waitForText(device, "TEST STORE"));
  wait(1s);
  tap(device, "BUY");
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  EXPECT_EQ(user(device).hardCurrency(), emeralds + 50);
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
  tap(device, "0.99 $");
  wait(1s);
  connection->restore();
  wait(15s);
  tap(device, "0.99 $");
  EXPECT_TRUE(waitForText(device, "TEST STORE"));
}

// The game crashes when the receipt has been written to the disk, or when the server has booked the payment.
TEST_F(ShopPlay, PaidItemsAreDeliveredOnceAfterACrash) {
  logIn();
  closeGame();
  const std::filesystem::path receipts = folder / "anna/purchases";
  std::filesystem::create_directories(receipts);
  std::ofstream(receipts / "torn.receipt") << "{\"id\": \"to";
  Device* device = &logIn();
  const std::string qvuid = user(*device).qvuid();
  const std::string uid = qvuid.substr(qvuid.find('@') + 1), code = qvuid.substr(0, qvuid.find('@'));
  closeGame();
  for (const char* id : {"r1", "r2"}) {
    std::ofstream(receipts / (std::string(id) + ".receipt"))
        << Record{{"id", id}, {"product", "emeralds.0"}, {"payload", code + ";" + uid + ";USD;99"}};
  }
  device = &logIn();
  EXPECT_TRUE(exists(receipts / "torn.receipt.refused"));
  EXPECT_FALSE(exists(receipts / "r1.receipt"));
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(waitForText(*device, "YOUR EMERALDS"));
    wait(1s);
    EXPECT_EQ(user(*device).hardCurrency(), 1600u) << "both payments are delivered at once";
    EXPECT_EQ(std::ranges::count(reportedEvents("anna"), "TotalHardPurchased"), 2)
        << "both payments are reported before the dialogs are closed";
    tap(*device, "OK");
    wait(1s);
  }
  closeGame();
  device = &logIn();
  EXPECT_EQ(user(*device).hardCurrency(), 1600u);
  EXPECT_FALSE(textIsShown(*device, "YOUR EMERALDS"));
}

TEST_F(ShopPlay, PurchaseContinuesAfterBuyingTheMissingCoins) {
  Device& device = logIn();
  Client& client = *device.client;
  user(device).decreaseSoftCurrency(user(device).softCurrency() - 100);  // only changes the client's balance
  int left = 0;
  client.navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, client.completion([&] { ++left; }));
  wait(1s);
  Screen_Shop& shop = client.screens.get<Screen_Shop>();
  tap(device, *shop.booster_for_tutorial);
  ASSERT_TRUE(waitForText(device, "FAILURE"));
  wait(1s);
  tap(device, "YES");
  wait(2s);
  EXPECT_EQ(shop.activeCategory(), ShopItemType::CATEGORY_CHESTS);
  EXPECT_EQ(left, 0);
  tap(device, *shop.booster_for_tutorial);
  ASSERT_TRUE(waitForText(device, "TREASURE CHEST"));
  wait(1s);
  tap(device, "OK");
  wait(2s);
  if (textIsShown(device, "GIFT")) tap(device, "OK");  // a trophy chest may follow
  wait(1s);
  tap(device, "BACK");
  wait(3s);
  EXPECT_EQ(left, 1);
  EXPECT_EQ(client.frame.screen(), &client.screens.get<Screen_Booster>())
      << "the purchase that lacked coins continues";
}

TEST_F(ShopPlay, ClosedStoreIsReported) {
  hasStore = false;
  restartServer();
  Device& device = logIn();
  device.client->navigator.showBank(device.client->completion([] {}), {});
  wait(1s);
  tap(device, "0.99 $");
  ASSERT_TRUE(waitForText(device, "TEST STORE"));
  wait(1s);
  tap(device, "OK");
  wait(1s);
  EXPECT_FALSE(device.application->stage.isInputBlocked());
  tap(device, "BACK");
  wait(1s);
}

// The bank offers videos with a reward.
struct VideoPlay : ShopPlay {
  VideoPlay() {
    hasAdverts = true;
    restartServerWith([](Record& settings) { settings["config"]["REWADS_INACTIVE_DAYS_FOR_DONATOR"] = 0; });
  }
  Screen_Bank& openBank(Device& device) {
    device.client->navigator.showBank(device.client->completion([] {}), {});
    wait(1s);
    return device.client->screens.get<Screen_Bank>();
  }
  // Starts a video and waits until it plays.
  void begin(Device& device) {
    tap(device, device.client->screens.get<Screen_Bank>().btn_rewads);
    ASSERT_TRUE(waitForText(device, "SPECIAL OFFER"));
    wait(1s);
    tap(device, "YES");
    ASSERT_TRUE(waitForText(device, "TEST ADVERTISEMENT"));
  }
};

TEST_F(VideoPlay, VideoIsOnlyRewardedIfWatchedToTheEnd) {
  Device& device = logIn();
  Screen_Bank& bank = openBank(device);
  ASSERT_TRUE(bank.btn_rewads.visible);
  begin(device);
  wait(3s);
  runtime::Container* video = findText(device.application->stage, "TEST ADVERTISEMENT")->parent();
  tap(device, dynamic_cast<gui::Symbol&>(*video).button("btn_close"));
  wait(3s);
  EXPECT_FALSE(textIsShown(device, "TEST ADVERTISEMENT"));
  EXPECT_EQ(user(device).hardCurrency(), 1500u);

  begin(device);
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  EXPECT_EQ(user(device).hardCurrency(), 1501u);
  wait(1s);
  tap(device, "OK");
  wait(1s);
  EXPECT_EQ(saved()["free_hard_currency"], 601);

  for (int i = 2; i < rules->variables.REWADS_BASE_CAP; ++i) device.client->videos->consumePoints(1);
  wait(20ms);
  EXPECT_FALSE(bank.btn_rewads.visible) << "no points for videos are left";

  // Other screens offer videos even if no points are left. The server rejects them, since it checks the
  // points, too.
  for (int i = 2; i < rules->variables.REWADS_BASE_CAP; ++i) {
    device.client->server.Command("misc", "rewads_start_playback", {{"type", "raids"}});
  }
  device.client->videos->showRewardedVideo(RewardedVideoType::RAIDS, ResourceType::RAIDS, 5);
  ASSERT_TRUE(waitForText(device, "SPECIAL OFFER"));
  wait(1s);
  tap(device, "YES");
  EXPECT_TRUE(waitForText(device, "LATER"));
}

TEST_F(VideoPlay, VideosRewardSurvivesAServerFailure) {
  Device& device = logIn();
  openBank(device);
  begin(device);
  stopServer();
  wait(6s);
  startServer();
  ASSERT_TRUE(waitForText(device, "YOUR EMERALDS"));
  EXPECT_EQ(user(device).hardCurrency(), 1501u);
  closeGame();
  EXPECT_EQ(user(logIn()).hardCurrency(), 1501u);
}

TEST_F(ShopPlay, VipSubscriptionLastsUntilItIsCancelled) {
  sellsSubscriptions = true;
  restartServerWith([](Record& settings) {
    Record& rich = settings["players"]["rich"];
    rich["session"].erase("vip_ends_ms");
    rich["user"].erase("vip_bonus_days");
  });
  Device& device = logIn();
  EXPECT_FALSE(user(device).vipAccountActive());
  bool goesOn = false;
  device.client->navigator.showShop(ShopItemType::CATEGORY_VIP, device.client->completion([&] {
    EXPECT_TRUE(user(device).vipAccountActive());
    goesOn = true;
  }));
  ASSERT_TRUE(waitForText(device, "4.99 $"));
  wait(1s);
  tap(device, "SUBSCRIBE");
  ASSERT_TRUE(waitForText(device, "TEST STORE"));
  wait(1s);
  // The player leaves the screen, because the store is slow. Then the answer to the purchase gets lost.
  device.client->frame.leaveScreen();
  tap(device, "BUY");
  const std::string player = user(device).qvuid();
  ASSERT_TRUE(waitUntil([&] {
    return server->database.find(server::Database::Table::players, player)->contains("subscription");
  }));
  pauseServer(12s);
  ASSERT_TRUE(waitUntil([&] { return user(device).vipAccountActive(); }));
  wait(1s);
  EXPECT_TRUE(goesOn);
  device.client->navigator.showShop(ShopItemType::CATEGORY_VIP, {});
  wait(1s);
  // Returning to the VIP page sends no request, so other screens can be opened at once.
  device.client->navigator.showBank({}, {});
  device.client->frame.leaveScreen();
  EXPECT_FALSE(device.client->frame.player_waits);
  for (const char* button : {"cancel subscription", "RESUME", "cancel subscription"}) {
    wait(1s);
    tap(device, button);
    wait(2s);
  }
  closeGame();
  clock->advance(29 * 86400e3);
  EXPECT_TRUE(user(logIn()).vipAccountActive()) << "the paid month isn't over";
  closeGame();
  clock->advance(2 * 86400e3);
  EXPECT_FALSE(user(logIn()).vipAccountActive());
}

}  // namespace
}  // namespace lobby
