// Buildings, mines, chests and the library of a kingdom, played with a game server, and the lesson about
// mines.
#include <algorithm>

#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_assign_miner.h"
#include "lobby/dialogs/dialog_building.h"
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/dialogs/dialog_mail.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/navigator.h"
#include "lobby/screens/screen_library.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_mine.h"
#include "lobby/screens/screen_trophies.h"
#include "lobby_fixture.h"
#include "server/mail.h"

namespace lobby {
namespace {

using testing::AllOf, testing::Contains, testing::HasSubstr, testing::Not, testing::SizeIs;

struct KingdomTest : LobbyFixture {
  Device* device = nullptr;
  Client* client = nullptr;

  // Logs in as Anna, again if the game is running. `like`: the sample player whose data a new account gets.
  // `system`: the operating system of her device
  void logIn(const std::string& like, const std::string& system = "Linux") {
    if (device) device->client.reset();
    if (like != newPlayersAre) restartServerForPlayersLike(like);
    device = &startAndLogIn("anna", system);
    client = device->client.get();
    skipLesson(*device);
    wait(1s);
    tapCloseButtons(*device);
  }
  using LobbyFixture::tap;
  void tap(runtime::DisplayObject& control) {
    tap(*device, control);
    wait(1s);
  }
  // Returns the ids of the lessons, quests and other offers in the bar at the side of the home screen.
  std::vector<std::string> notifications() const {
    return client->screens.get<Screen_Lobby>().notification_bar.shownNotifications();
  }
  // Does what the running lesson asks for, until it ends.
  void followLesson() {
    for (int i = 0; i < 60 && client->frame.tutorialRuns(); ++i) {
      const bool isPausing = !client->tutorial.stepRuns();  // between two steps
      if (!isPausing) tap(*device, whereLessonAsksToTap(*device));
      wait(1s);
    }
    ASSERT_FALSE(client->frame.tutorialRuns()) << "stopped at step " << client->tutorial.steps_done();
  }
  User& user() { return device->user(); }
  std::uint32_t coins() const { return device->coins(); }
  const InventoryBuilding& building(const std::string& id) { return *user().inventoryBuilding(id); }
};

// The lesson asks the player to build a gold mine, and to take the 150 coins that it already contains.
TEST_F(KingdomTest, TheFirstMineIsBuiltInALesson) {
  logIn("new");
  EXPECT_THAT(notifications(), Contains("tut_goldmine"));
  const std::uint32_t coinsBefore = coins();
  client->messages.showNoticeBox("ATTENTION", "This notice is open when the lesson begins.");
  client->navigator.tryToLaunchTutorial("tut_goldmine");
  EXPECT_EQ(client->frame.tutorial, "tut_goldmine");
  wait(1s);
  tap(client->dialogs.get<Dialog_NoticeMsgBox>().btn_close);
  EXPECT_FALSE(client->frame.modalDialog())
      << "the lesson should wait until the player has closed the notice";

  followLesson();
  EXPECT_TRUE(user().tutorialStagePassed("tut_goldmine"));
  constexpr std::uint32_t priceOfMine = 600, coinsFromMine = 150;
  constexpr std::uint32_t reward = 8 * 10 + 10;  // for each of the lesson's 8 steps, and for its end
  EXPECT_TRUE(waitUntil([&] { return coins() == coinsBefore - priceOfMine + coinsFromMine + reward; }))
      << coins();
  wait(1s);
  EXPECT_TRUE(screenIsShown<Screen_Lobby>(*device));
  EXPECT_THAT(notifications(), Not(Contains("tut_goldmine")));
}

TEST_F(KingdomTest, TheFirstMinesLessonIsOfferedAgainWhenThePlayerHasEnoughCoins) {
  logIn("new");
  std::uint32_t& price = client->session->server_vars.shop_pricelist.at("bld_goldmine").price;
  const std::uint32_t usualPrice = price;
  price = coins() + 1;
  wait(10ms);
  EXPECT_THAT(notifications(), Not(Contains("tut_goldmine")));
  price = usualPrice;
  wait(10ms);
  EXPECT_THAT(notifications(), Contains("tut_goldmine"));
}

TEST_F(KingdomTest, TheGameFromApplesStoreHasNoLottery) {
  logIn("new", "Android");
  EXPECT_THAT(notifications(), Contains("lottery"));
  logIn("new", "iOS");
  EXPECT_THAT(notifications(), Not(Contains("lottery")));
}

// The bar has no room for all notifications. Each quest that isn't shown is completed for a moment, and
// should then take the place of another notification.
TEST_F(KingdomTest, ACompletedQuestIsShownEvenIfTheNotificationBarIsFull) {
  logIn("new");
  const std::vector<std::string> before = notifications();
  int hiddenQuests = 0;
  for (auto& [id, quest] : client->session->login->daily_quests_tracker) {
    const bool isShown = std::ranges::count(before, id) > 0;
    const bool comesLater = quest.depends_on.has_value();  // after another quest
    if (isShown || comesLater) continue;
    ++hiddenQuests;

    quest.progress = static_cast<std::int32_t>(quest.threshold);  // completes it
    wait(10ms);
    EXPECT_THAT(notifications(), AllOf(Contains(id), SizeIs(before.size())));

    quest.progress = 0;
    wait(10ms);
    EXPECT_EQ(notifications(), before);
  }
  EXPECT_GT(hiddenQuests, 0) << "the bar should be too small for all quests";
}

TEST_F(KingdomTest, UpgradesEndWhileThePlayerIsAway) {
  logIn("new");
  client->navigator.showBuilding("bld_castle", {});
  wait(1s);
  Dialog_BuildingInfo& dialog = client->dialogs.get<Dialog_BuildingInfo>();
  const std::uint32_t coinsBefore = coins(), price = dialog.upgradePrice().value();
  tap(dialog.btn_upgrade);
  EXPECT_TRUE(waitUntil([&] { return coins() == coinsBefore - price; }));
  EXPECT_TRUE(building("bld_castle").upgrading());
  wait(1s);
  tapCloseButtons(*device);

  device->client.reset();       // closes the game
  wait(5min, /*frame=*/250ms);  // the duration of the upgrade
  logIn("new");
  EXPECT_EQ(building("bld_castle").level(), 1);
  EXPECT_EQ(coins(), coinsBefore - price) << "the upgrade should be paid once";
}

// Without a masonry, the gold mine would produce its coins in 120 minutes.
TEST_F(KingdomTest, MasonryOfTheClanMakesMinesTenPercentFaster) {
  logIn("rich");
  client->navigator.showBuilding("bld_goldmine", {});
  wait(1s);
  const Dialog_BuildingInfo& mineInfo = client->dialogs.get<Dialog_BuildingInfo>();
  EXPECT_THAT(mineInfo.textField("lbl_desc").text(), HasSubstr("in 108 minutes"));
  tapCloseButtons(*device);
}

// Five workers are in the gold mine. The player sends a miner to the free place in its first row.
TEST_F(KingdomTest, MinersIncreaseTheCoinsOfAMine) {
  logIn("rich");
  client->navigator.showMine("bld_goldmine");
  wait(1s);
  const Screen_Mine& mine = client->screens.get<Screen_Mine>();
  const auto idleMiners = [&] { return user().miners() - user().assignedMiners(); };
  const std::uint32_t idleMinersBefore = idleMiners();
  const gui::Symbol& firstRow = *mine.first_miner_row_for_tutorial;
  tap(firstRow.button("wg_slot5.btn_add_friend"));            // asks whether to send a friend or a miner
  tap(client->dialogs.get<Dialog_AssignMiner>().btn_assign);  // a miner
  EXPECT_TRUE(waitUntil([&] { return idleMiners() == idleMinersBefore - 1; }));
  EXPECT_EQ(mine.textField("lbl_mined_value").text(), "2 049")
      << "700 coins without workers, * 1.6 with six workers, * 1.22 for the player's rank, * 1.5 with VIP";
  tap(mine.btn_back);
}

// The player is a marquess with VIP, and gets more coins for both. The first chest can be opened, and
// contains 350 coins. The second one opens in an hour, or with keys.
TEST_F(KingdomTest, TrophyChestsPayCoinsAndOpenEarlierWithKeys) {
  logIn("rich");
  client->navigator.showTrophies({});
  wait(1s);
  Screen_Trophies& trophies = client->screens.get<Screen_Trophies>();
  constexpr std::uint32_t coinsOfMarquess = 350 * 122 / 100;                     // 22% more
  constexpr std::uint32_t coinsWithVip = coinsOfMarquess + coinsOfMarquess / 2;  // another 50% more
  const std::uint32_t coinsBefore = coins();
  tap(trophies.button("wg_slot1.btn_collect"));
  EXPECT_TRUE(waitUntil([&] { return coins() == coinsBefore + coinsWithVip; }));
  EXPECT_FALSE(user().inventoryTrophy("tr_1")) << "the chest should be gone";
  wait(1s);
  tapCloseButtons(*device);

  const std::uint32_t keysBefore = user().chestkeys();
  tap(trophies.button("wg_slot2.wg_speedup.btn_speedup"));
  tap(*device, "YES");
  EXPECT_TRUE(waitUntil([&] { return user().chestkeys() < keysBefore; }));
  wait(1s);
  tapCloseButtons(*device);
  EXPECT_TRUE(trophies.displayObject("wg_slot2.btn_collect").visible) << "the second chest should be open";
  tap(trophies.btn_back);
}

// Four golden cards are in the third chest.
TEST_F(KingdomTest, GoldenCardsFromATrophyChestAreShownAndCanBeUsedAtOnce) {
  restartServerForPlayersLike("rich", [](Record& settings) {
    settings["players"]["rich"]["user"]["inv_items"]["items"]["tr_3"]["T"] = 0;  // can be opened
  });
  logIn("rich");
  client->navigator.showTrophies({});
  wait(1s);
  tap(client->screens.get<Screen_Trophies>().button("wg_slot3.btn_collect"));
  EXPECT_TRUE(waitUntil([&] { return !user().inventoryTrophy("tr_3"); }));
  wait(1s);
  tap(client->dialogs.get<Dialog_CollectedResources>().btn_close);  // this dialog shows the number of cards
  wait(1s);  // until the first card's dialog has opened
  int shownCards = 0;
  while (dialogIsOpen<Dialog_CardInfo>(*device) && shownCards < 10) {  // otherwise it might never end
    ++shownCards;
    tap(client->dialogs.get<Dialog_CardInfo>().btn_close);
  }
  EXPECT_EQ(shownCards, 4);
  expectSameAfterNewLogin(*client);  // the server has saved the same cards
}

TEST_F(KingdomTest, BoughtPlaceForTrophyChestsCanBeUsedAtOnce) {
  logIn("rich");
  client->navigator.showTrophies({});
  wait(1s);
  const Screen_Trophies& trophies = client->screens.get<Screen_Trophies>();
  tap(trophies.button("wg_slot6.wg_unlock_slot.btn_purchase"));
  tapCloseButtons(*device);
  EXPECT_FALSE(trophies.displayObject("wg_slot6.wg_unlock_slot").visible);
  EXPECT_TRUE(trophies.displayObject("wg_slot7.wg_unlock_slot").visible)
      << "the next place should be offered";
}

// At first, the player has no additional heart for the next battle.
TEST_F(KingdomTest, LibrarySellsRunesAndBlackCardsButNoSecondHeart) {
  constexpr std::uint32_t scrollsAtFirst = 200, priceOfHeart = 10, priceOfRune = 40;
  restartServerForPlayersLike("rich", [&](Record& settings) {
    Record& player = settings["players"]["rich"]["user"];
    player["bonus_hp"] = 0;  // hearts
    player["scrolls"] = scrollsAtFirst;
  });
  logIn("rich");
  client->navigator.showLibrary();
  wait(1s);
  const std::uint32_t runes = user().runes();
  const Screen_Library& library = client->screens.get<Screen_Library>();
  tap(library.button("wg_slot_hp.btn_buy"));
  EXPECT_TRUE(user().hasBonusHP()) << "the heart should be there at once";
  tapCloseButtons(*device);
  tap(library.button("wg_slot_hp.btn_buy"));
  tapCloseButtons(*device);
  EXPECT_EQ(user().scrolls(), scrollsAtFirst - priceOfHeart) << "the second heart shouldn't be sold";

  tap(library.button("wg_slot_runes.btn_buy"));
  EXPECT_TRUE(waitUntil([&] { return user().runes() == runes + 1; }));
  const std::uint32_t scrollsLeft = user().scrolls();
  EXPECT_EQ(scrollsLeft, scrollsAtFirst - priceOfHeart - priceOfRune);
  tapCloseButtons(*device);

  tap(library.button("wg_slot_blackcard.btn_buy"));
  EXPECT_LT(user().scrolls(), scrollsLeft);
  ASSERT_TRUE(textIsShown(*device, "Now 1 random golden card will be chosen and turn black!"));
  tap(client->dialogs.get<Dialog_NoticeMsgBox>().btn_close);
  EXPECT_TRUE(dialogIsOpen<Dialog_CardInfo>(*device)) << "the card should be shown";
  EXPECT_TRUE(findText(client->dialogs.get<Dialog_CardInfo>(), "BLACK CARD"));
  expectSameAfterNewLogin(*client);  // the server has saved the same black card
}

// Nine buildings are being upgraded: the smith's for another 10 s, and the others for a day. Beside each of
// them, a button offers to speed this up.
struct SpeedupButtonsTest : KingdomTest {
  SpeedupButtonsTest() {
    newPlayersAre = "rich";
    hasDailyBonus = false;
    restartServerWith([](Record& settings) {
      constexpr int day = 86400;        // seconds
      constexpr int login = 400 * day;  // on the player's game clock, which counts from the registration
      for (auto& [id, item] : settings["players"]["rich"]["user"]["inv_items"]["items"].items()) {
        if (!id.starts_with("bld_") || id == "bld_clanhall") continue;
        const int secondsLeft = id == "bld_smith" ? 10 : day;
        item["L"] = 2;                    // level
        item["U"] = login + secondsLeft;  // end of the upgrade
      }
    });
    logIn("rich");
  }
  const std::vector<BuildingSite>& buildings() const { return client->screens.get<Screen_Lobby>().sites(); }
  long visibleButtons() const {
    return std::ranges::count_if(buildings(), [](const auto& building) { return building.speedup.visible; });
  }
  // Whether a tap on this point reaches the button, because nothing covers it there
  bool tapReaches(const gui::Button& button, runtime::Point point) const {
    const runtime::DisplayObject* tapped = device->application->stage.hit(point);
    return tapped && (tapped == &button || button.contains(*tapped));
  }
};

TEST_F(SpeedupButtonsTest, SpeedupButtonsDontOverlapOnAnyStage) {
  ASSERT_EQ(visibleButtons(), 9);
  for (const auto& [width, height] : {std::pair(2400, 1080), {1280, 720}, {1024, 768}}) {
    device->application->stage.resize(width, height);
    wait(10ms);
    for (const BuildingSite& building : buildings()) {
      if (!building.speedup.visible) continue;
      const runtime::Rectangle area = building.btn_speedup.globalBounds();
      for (const double right : {0.05, 0.275, 0.5, 0.725, 0.95}) {  // as fractions of the button's size
        for (const double down : {0.05, 0.275, 0.5, 0.725, 0.95}) {
          const runtime::Point point{area.x + right * area.width, area.y + down * area.height};
          EXPECT_TRUE(tapReaches(building.btn_speedup, point))
              << "something covers the button of " << building.building << " at " << point.x << ", "
              << point.y << " on a stage of " << width << " x " << height;
        }
      }
    }
  }
}

// The smith's upgrade ends after 10 s. Meanwhile, the view of the kingdom is filled again below a dialog.
// Both should never hide the buttons of the other eight buildings, not even for a frame.
TEST_F(SpeedupButtonsTest, SpeedupButtonsStayVisibleWhenAnotherUpgradeEnds) {
  ASSERT_EQ(visibleButtons(), 9);
  client->navigator.showBuilding("bld_clanhall", {});  // opens a dialog
  client->frame.refill();                              // fills the view again
  long fewestButtons = 9;
  for (int frame = 0; frame < 1500; ++frame) {  // 15 s
    runFrame();
    fewestButtons = std::min(fewestButtons, visibleButtons());
  }
  EXPECT_FALSE(building("bld_smith").upgrading());
  EXPECT_EQ(fewestButtons, 8);
}

// The clock of the player's device is wrong by a day. After the login, it jumps to the opposite error. The
// parameter is its error at the first login, in milliseconds.
struct WrongClockTest : KingdomTest, testing::WithParamInterface<double> {
  static constexpr double day = 86400e3;  // milliseconds
  std::shared_ptr<WrongClock> wrongClock = std::make_shared<WrongClock>();

  WrongClockTest() {
    wrongClock->right = clock;
    wrongClock->error = GetParam();
    deviceClock = wrongClock;
    logIn("new");
  }
  // In milliseconds. The fixture's clock is that of the server; devices have `wrongClock`.
  double serverTime() const { return clock->unixTime(); }
  void letDevicesClockJump() {
    wrongClock->error = -wrongClock->error;
    wait(3s);  // the lobby takes the jump for standby, and reconnects
  }
  void restartGame() { logIn("new"); }
  // Begins to upgrade the castle, which takes five minutes.
  void startUpgrade() {
    client->navigator.showBuilding("bld_castle", {});
    wait(1s);
    tap(client->dialogs.get<Dialog_BuildingInfo>().btn_upgrade);
    ASSERT_TRUE(waitUntil([&] { return building("bld_castle").upgrading(); }));
  }
  void receiveMail() {
    server::Game& game = server->game();
    game.runTransaction([&] {
      server::writeMail(game, user().qvuid(), {.kind = "BROADCAST", .attachment = {{"text", "!"}}});
    });
  }
  // Returns how long the upgrade still takes, as the game shows it.
  double secondsLeftOfUpgrade() {
    return *building("bld_castle").upgrade_end_time - client->loop.clock.now();
  }
  void expectSameUpgradeTimeAfterDevicesClockJumps() {
    const double secondsLeftBefore = secondsLeftOfUpgrade();
    letDevicesClockJump();  // takes 3 s
    EXPECT_NEAR(secondsLeftOfUpgrade(), secondsLeftBefore - 3, 1);
    const std::uint32_t priceOfSpeedup = client->session->server_vars.buildingUpgradeSpeedupPrice(
        building("bld_castle"), client->loop.clock.now());
    EXPECT_EQ(priceOfSpeedup, 3)
        << "ending the upgrade at once should cost one emerald for each 100 s that are left, rounded up";
  }
};

// The clock of the player's device is wrong by a day, and jumps during an upgrade, which takes 5 minutes. The
// game should still show the right time that is left.
TEST_P(WrongClockTest, UpgradeTimeFollowsTheServersClock) {
  client->loop.clock.advance(-0.9);  // what the game takes for the server's time may be up to a second late
  startUpgrade();
  EXPECT_THAT(client->dialogs.get<Dialog_NoticeMsgBox>().textField("lbl_message").text(),
              HasSubstr("will be finished in 5M"))
      << "the time shouldn't be rounded up to 6 minutes";
  EXPECT_NEAR(secondsLeftOfUpgrade(), 300, 2);
  expectSameUpgradeTimeAfterDevicesClockJumps();

  const double secondsLeftBefore = secondsLeftOfUpgrade();
  restartGame();  // takes a few seconds
  EXPECT_NEAR(secondsLeftOfUpgrade(), secondsLeftBefore, 10);
  expectSameUpgradeTimeAfterDevicesClockJumps();
}

TEST_P(WrongClockTest, AgeOfMailFollowsTheServersClock) {
  letDevicesClockJump();
  tapCloseButtons(*device);
  receiveMail();
  client->navigator.showMailbox();
  wait(1s);
  const std::string age = client->dialogs.get<Dialog_Mailbox>().textField("wg_entry1.lbl_date").text();
  EXPECT_THAT(age, testing::MatchesRegex("[0-9]S")) << "the mail should be some seconds old, such as 2S";
}

// A clan's leader can be replaced after 14 days without a visit. The clock of the player's device is wrong by
// a day, which shouldn't matter.
TEST_P(WrongClockTest, AbsenceOfLeadersFollowsTheServersClock) {
  letDevicesClockJump();
  Clan clan(*client->session);
  clan.last_leader_visit = serverTime() - 13.5 * day;
  EXPECT_FALSE(clan.leaderAbsentTooLong());
  clan.last_leader_visit = serverTime() - 14.5 * day;
  EXPECT_TRUE(clan.leaderAbsentTooLong());
}

INSTANTIATE_TEST_SUITE_P(Clocks, WrongClockTest, testing::Values(WrongClockTest::day, -WrongClockTest::day),
                         [](const auto& error) { return error.param > 0 ? "ADayFast" : "ADaySlow"; });

}  // namespace
}  // namespace lobby
