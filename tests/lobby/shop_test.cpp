// Purchases, from the player's tap to the server's record.
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/rewarded_videos.h"
#include "lobby/screens/screen_bank.h"
#include "lobby/screens/screen_booster.h"
#include "lobby/screens/screen_shop.h"
#include "lobby_fixture.h"
#include "runtime/file.h"

namespace lobby {
namespace {

struct ShopPlay : LobbyFixture {
  ShopPlay() {
    newPlayersAre = "rich";
    hasDailyBonus = false;
    restartServerWith();
  }
  Device& enter() {
    Device& device = start("anna");
    EXPECT_TRUE(until([&] { return device.isIn(); }));
    wait(200);
    return device;
  }
  User& user(Device& device) { return device.client->session->user; }
  // Returns the player's record on the server.
  Record saved() {
    const std::string id = devices.back()->client->session->user.qvuid();
    return (*server->database.find(server::Database::Table::players, id))["user"];
  }
  bool waitFor(Device& device, const std::string& text) {
    return until([&] { return findText(device.application->stage, text) != nullptr; });
  }
  void leave() {
    devices.back()->client.reset();
    devices.clear();
  }
};

TEST_F(ShopPlay, EmeraldsAreSoldWithAGift) {
  Device& device = enter();
  Client& client = *device.client;
  bool isLeft = false;
  client.navigator.showBank(client.completion([&] { isLeft = true; }), {});
  wait(100);
  Screen_Bank& bank = client.screens.get<Screen_Bank>();
  const runtime::Rectangle line = bank.displayObject("wg_navigation_bar").globalBounds();
  press(device, runtime::Point{line.x + 0.9 * line.width, line.center().y});
  EXPECT_TRUE(findText(bank, "30%\nfor free"));

  press(device, "9.99 $");
  ASSERT_TRUE(waitFor(device, "TEST STORE"));
  EXPECT_FALSE(client.application.stage.isInputBlocked()) << "the store's dialog needs input";
  wait(100);
  press(device, "NO");
  wait(100);
  EXPECT_FALSE(client.application.stage.isInputBlocked());
  EXPECT_EQ(user(device).hardCurrency(), 1500u);

  press(device, "9.99 $");
  ASSERT_TRUE(waitFor(device, "TEST STORE"));
  wait(100);
  press(device, "BUY");
  ASSERT_TRUE(waitFor(device, "YOUR EMERALDS"));
  EXPECT_EQ(user(device).hardCurrency(), 2150u);
  wait(100);
  expectSameLogin(client);  // a new login already includes the gift
  press(device, "OK");
  ASSERT_TRUE(waitFor(device, "GIFT"));
  wait(100);
  press(device, "OK");
  wait(100);
  EXPECT_EQ(int(saved()["free_hard_currency"]) + int(saved()["paid_hard_currency"]), 2150);
  press(device, "BACK");
  wait(200);
  EXPECT_TRUE(isLeft);
}

TEST_F(ShopPlay, StarterPackIsDeliveredBeforeItsDialogOpens) {
  Device& device = enter();
  device.client->navigator.showStarterPack();
  wait(100);
  press(device, "1.99 $");
  ASSERT_TRUE(waitFor(device, "TEST STORE"));
  wait(100);
  press(device, "BUY");
  ASSERT_TRUE(waitFor(device, "SUCCESS"));
  wait(100);
  expectSameLogin(*device.client);
}

TEST_F(ShopPlay, BoosterShowsTheScrollsReceivedForOwnedBlackCards) {
  restartServerWith([&](Record& settings) {
    for (const std::string& card : rules->items.special_cards)
      settings["players"]["rich"]["user"]["inv_items"]["items"][card] = {{"N", 1}, {"L", 1}};
  });
  Device& device = enter();
  Client& client = *device.client;
  const std::uint32_t scrolls = user(device).scrolls();
  client.navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  wait(100);
  press(device, client.screens.get<Screen_Shop>().button("wg_slot1.btn_buy").globalBounds().center());
  const Screen_Booster& booster = client.screens.get<Screen_Booster>();
  ASSERT_TRUE(until([&] { return client.frame.screen() == &booster; }));
  const std::uint32_t gain = user(device).scrolls() - scrolls;
  EXPECT_GT(gain, 0);
  ASSERT_TRUE(until([&] { return booster.btn_back.enabled() && client.frame.isIdle(); }));
  wait(300);
  client.frame.refill();
  wait(2);
  for (const auto& channel : device.application->mixer.playing())
    EXPECT_THAT(channel->sound().name(), testing::HasSubstr("lobby.mp3"))
        << "only the first opening has a sound";
  client.frame.closeScreen(client.screens.get<Screen_Booster>());
  const Dialog_CollectedResources& told = client.dialogs.get<Dialog_CollectedResources>();
  ASSERT_TRUE(until([&] { return client.frame.isOpen(told); }));
  EXPECT_EQ(told.textField("lbl_amount").text(), std::to_string(gain));
}

TEST_F(ShopPlay, SteamPurchaseIsDeliveredOnceConfirmed) {
  const std::filesystem::path sample = projectFolder() / "tests/lobby/devices/steam_anna.json";
  Device& device = start("anna", "Linux", runtime::parse(runtime::readFile(sample)));
  ASSERT_TRUE(until([&] { return device.isIn(); }));
  wait(200);
  const std::uint32_t emeralds = user(device).hardCurrency();
  device.client->navigator.showBank({}, {});
  wait(100);
  press(device, "0.99 $");
  ASSERT_TRUE(waitFor(device, "TEST STORE"));
  wait(100);
  press(device, "BUY");
  ASSERT_TRUE(waitFor(device, "YOUR EMERALDS"));
  EXPECT_EQ(user(device).hardCurrency(), emeralds + 50);
}

TEST_F(ShopPlay, SteamPurchaseWorksAfterALostConnection) {
  connection = std::make_unique<Connection>(port.number);
  server.reset();
  startServer();
  const std::filesystem::path sample = projectFolder() / "tests/lobby/devices/steam_anna.json";
  Device& device = start("anna", "Linux", runtime::parse(runtime::readFile(sample)));
  ASSERT_TRUE(until([&] { return device.isIn(); }));
  wait(200);
  device.client->navigator.showBank({}, {});
  wait(100);
  connection->cut();
  wait(100);
  press(device, "0.99 $");
  wait(100);
  connection->restore();
  wait(1500);
  press(device, "0.99 $");
  EXPECT_TRUE(waitFor(device, "TEST STORE"));
}

// The game crashes when the receipt has been written to the disk, or when the server has booked the payment.
TEST_F(ShopPlay, PaidItemsAreDeliveredOnceAfterACrash) {
  enter();
  leave();
  const std::filesystem::path receipts = folder / "anna/purchases";
  std::filesystem::create_directories(receipts);
  std::ofstream(receipts / "torn.receipt") << "{\"id\": \"to";
  Device* device = &enter();
  const std::string qvuid = user(*device).qvuid();
  const std::string uid = qvuid.substr(qvuid.find('@') + 1), code = qvuid.substr(0, qvuid.find('@'));
  leave();
  for (const char* id : {"r1", "r2"}) {
    std::ofstream(receipts / (std::string(id) + ".receipt"))
        << Record{{"id", id}, {"product", "emeralds.0"}, {"payload", code + ";" + uid + ";USD;99"}};
  }
  device = &enter();
  EXPECT_TRUE(exists(receipts / "torn.receipt.refused"));
  EXPECT_FALSE(exists(receipts / "r1.receipt"));
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(waitFor(*device, "YOUR EMERALDS"));
    wait(100);
    EXPECT_EQ(user(*device).hardCurrency(), 1600u) << "both payments are delivered at once";
    EXPECT_EQ(std::ranges::count(reports("anna"), "TotalHardPurchased"), 2)
        << "both payments are reported before the dialogs are closed";
    press(*device, "OK");
    wait(100);
  }
  leave();
  device = &enter();
  EXPECT_EQ(user(*device).hardCurrency(), 1600u);
  EXPECT_EQ(findText(device->application->stage, "YOUR EMERALDS"), nullptr);
}

TEST_F(ShopPlay, PurchaseContinuesAfterBuyingTheMissingCoins) {
  Device& device = enter();
  Client& client = *device.client;
  user(device).decreaseSoftCurrency(user(device).softCurrency() - 100);  // only changes the client's balance
  int left = 0;
  client.navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, client.completion([&] { ++left; }));
  wait(100);
  Screen_Shop& shop = client.screens.get<Screen_Shop>();
  press(device, shop.booster_for_tutorial->globalBounds().center());
  ASSERT_TRUE(waitFor(device, "FAILURE"));
  wait(100);
  press(device, "YES");
  wait(200);
  EXPECT_EQ(shop.activeCategory(), ShopItemType::CATEGORY_CHESTS);
  EXPECT_EQ(left, 0);
  press(device, shop.booster_for_tutorial->globalBounds().center());
  ASSERT_TRUE(waitFor(device, "TREASURE CHEST"));
  wait(100);
  press(device, "OK");
  wait(200);
  if (findText(device.application->stage, "GIFT")) press(device, "OK");  // a trophy chest may follow
  wait(100);
  press(device, "BACK");
  wait(300);
  EXPECT_EQ(left, 1);
  EXPECT_EQ(client.frame.screen(), &client.screens.get<Screen_Booster>())
      << "the purchase that lacked coins continues";
}

TEST_F(ShopPlay, ClosedStoreIsReported) {
  hasStore = false;
  server.reset();
  startServer();
  Device& device = enter();
  device.client->navigator.showBank(device.client->completion([] {}), {});
  wait(100);
  press(device, "0.99 $");
  ASSERT_TRUE(waitFor(device, "TEST STORE"));
  wait(100);
  press(device, "OK");
  wait(100);
  EXPECT_FALSE(device.application->stage.isInputBlocked());
  press(device, "BACK");
  wait(100);
}

// The bank offers videos with a reward.
struct VideoPlay : ShopPlay {
  VideoPlay() {
    hasAdverts = true;
    restartServerWith([](Record& settings) { settings["config"]["REWADS_INACTIVE_DAYS_FOR_DONATOR"] = 0; });
  }
  Screen_Bank& openBank(Device& device) {
    device.client->navigator.showBank(device.client->completion([] {}), {});
    wait(100);
    return device.client->screens.get<Screen_Bank>();
  }
  // Starts a video and waits until it plays.
  void begin(Device& device) {
    press(device, device.client->screens.get<Screen_Bank>().btn_rewads.globalBounds().center());
    ASSERT_TRUE(waitFor(device, "SPECIAL OFFER"));
    wait(100);
    press(device, "YES");
    ASSERT_TRUE(waitFor(device, "TEST ADVERTISEMENT"));
  }
};

TEST_F(VideoPlay, VideoIsOnlyRewardedIfWatchedToTheEnd) {
  Device& device = enter();
  Screen_Bank& bank = openBank(device);
  ASSERT_TRUE(bank.btn_rewads.visible);
  begin(device);
  wait(300);
  runtime::Container* video = findText(device.application->stage, "TEST ADVERTISEMENT")->parent();
  press(device, dynamic_cast<gui::Symbol&>(*video).button("btn_close").globalBounds().center());
  wait(300);
  EXPECT_EQ(findText(device.application->stage, "TEST ADVERTISEMENT"), nullptr);
  EXPECT_EQ(user(device).hardCurrency(), 1500u);

  begin(device);
  ASSERT_TRUE(waitFor(device, "YOUR EMERALDS"));
  EXPECT_EQ(user(device).hardCurrency(), 1501u);
  wait(100);
  press(device, "OK");
  wait(100);
  EXPECT_EQ(saved()["free_hard_currency"], 601);

  for (int i = 2; i < rules->variables.REWADS_BASE_CAP; ++i) device.client->videos->consumePoints(1);
  wait(2);
  EXPECT_FALSE(bank.btn_rewads.visible) << "no points for videos are left";

  // Other screens offer videos even if no points are left. The server rejects them, since it checks the
  // points, too.
  for (int i = 2; i < rules->variables.REWADS_BASE_CAP; ++i) {
    device.client->server.Command("misc", "rewads_start_playback", {{"type", "raids"}});
  }
  device.client->videos->showRewardedVideo(RewardedVideoType::RAIDS, ResourceType::RAIDS, 5);
  ASSERT_TRUE(waitFor(device, "SPECIAL OFFER"));
  wait(100);
  press(device, "YES");
  EXPECT_TRUE(waitFor(device, "LATER"));
}

TEST_F(VideoPlay, VideosRewardSurvivesAServerFailure) {
  Device& device = enter();
  openBank(device);
  begin(device);
  server.reset();
  wait(600);
  startServer();
  ASSERT_TRUE(waitFor(device, "YOUR EMERALDS"));
  EXPECT_EQ(user(device).hardCurrency(), 1501u);
  leave();
  EXPECT_EQ(user(enter()).hardCurrency(), 1501u);
}

TEST_F(ShopPlay, VipSubscriptionLastsUntilItIsCancelled) {
  sellsSubscriptions = true;
  restartServerWith([](Record& settings) {
    Record& rich = settings["players"]["rich"];
    rich["session"].erase("vip_ends_ms");
    rich["user"].erase("vip_bonus_days");
  });
  Device& device = enter();
  EXPECT_FALSE(user(device).vipAccountActive());
  bool goesOn = false;
  device.client->navigator.showShop(ShopItemType::CATEGORY_VIP, device.client->completion([&] {
    EXPECT_TRUE(user(device).vipAccountActive());
    goesOn = true;
  }));
  ASSERT_TRUE(waitFor(device, "4.99 $"));
  wait(100);
  press(device, "SUBSCRIBE");
  ASSERT_TRUE(waitFor(device, "TEST STORE"));
  wait(100);
  // The player leaves the screen, because the store is slow. Then the answer to the purchase gets lost.
  device.client->frame.leaveScreen();
  press(device, "BUY");
  const std::string player = user(device).qvuid();
  ASSERT_TRUE(until([&] {
    return server->database.find(server::Database::Table::players, player)->contains("subscription");
  }));
  serverIsSilentUntil = clock->milliseconds() + 12000;
  ASSERT_TRUE(until([&] { return user(device).vipAccountActive(); }));
  wait(100);
  EXPECT_TRUE(goesOn);
  device.client->navigator.showShop(ShopItemType::CATEGORY_VIP, {});
  wait(100);
  // Returning to the VIP page sends no request, so other screens can be opened at once.
  device.client->navigator.showBank({}, {});
  device.client->frame.leaveScreen();
  EXPECT_FALSE(device.client->frame.player_waits);
  for (const char* button : {"cancel subscription", "RESUME", "cancel subscription"}) {
    wait(100);
    press(device, button);
    wait(200);
  }
  leave();
  clock->advance(29 * 86400e3);
  EXPECT_TRUE(user(enter()).vipAccountActive()) << "the paid month isn't over";
  leave();
  clock->advance(2 * 86400e3);
  EXPECT_FALSE(user(enter()).vipAccountActive());
}

}  // namespace
}  // namespace lobby
