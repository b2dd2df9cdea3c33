// Buildings, mines, chests and the library of a kingdom, played with a game server, and the lesson about
// mines.
#include <algorithm>

#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_assign_miner.h"
#include "lobby/dialogs/dialog_building.h"
#include "lobby/dialogs/dialog_mail.h"
#include "lobby/dialogs/dialog_msg_box.h"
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

struct KingdomTest : LobbyFixture {
  Device* device = nullptr;
  Client* client = nullptr;

  // Logs in as Anna, again if the game is running. `like`: the sample player whose data a new account gets
  void logIn(const std::string& like) {
    if (device) device->client.reset();
    if (like != newPlayersAre) {
      newPlayersAre = like;
      hasDailyBonus = false;
      restartServerWith();
    }
    device = &startAndLogIn("anna");
    client = device->client.get();
    skipLesson(*device);
    wait(1s);
    closeDialogs();
  }
  void closeDialogs() {
    for (int i = 0; i < 20 && client->frame.modalDialog(); ++i) {
      tap(client->frame.modalDialog()->button("btn_close"));
    }
  }
  void tap(runtime::DisplayObject& control) {
    LobbyFixture::tap(*device, control);
    wait(1s);
  }
  User& user() { return client->session->user; }
  std::uint32_t coins() { return user().softCurrency(); }
};

TEST_F(KingdomTest, TheFirstMineIsBuiltInALesson) {
  logIn("new");
  EXPECT_THAT(client->screens.get<Screen_Lobby>().shownNotifications(), testing::Contains("tut_goldmine"));
  const std::uint32_t coinsBefore = coins();
  client->navigator.tryToLaunchTutorial("tut_goldmine");
  EXPECT_EQ(client->frame.tutorial, "tut_goldmine");
  // Taps what the lesson points at, or anywhere if it only has a text.
  for (int i = 0; i < 60 && client->frame.tutorialRuns(); ++i) {
    const auto spot = client->tutorial.spot();
    if (client->tutorial.stepRuns())
      LobbyFixture::tap(*device, spot ? spot->center() : runtime::Point{640, 650});
    wait(1s);
  }
  ASSERT_FALSE(client->frame.tutorialRuns()) << "stopped at step " << client->tutorial.steps_done();
  EXPECT_TRUE(user().tutorialStagePassed("tut_goldmine"));
  constexpr std::uint32_t priceOfMine = 600, minedCoins = 150, steps = 8, rewardPerStep = 10;
  const std::uint32_t reward = (steps + 1) * rewardPerStep;  // the end of the lesson counts like another step
  EXPECT_TRUE(waitUntil([&] { return coins() == coinsBefore - priceOfMine + minedCoins + reward; }))
      << coins();
  wait(1s);
  EXPECT_EQ(client->frame.screen(), &client->screens.get<Screen_Lobby>());
  EXPECT_THAT(client->screens.get<Screen_Lobby>().shownNotifications(),
              testing::Not(testing::Contains("tut_goldmine")));
}

// The bar has no room for all notifications. Each quest that isn't shown is completed for a moment, and
// should then take the place of another notification.
TEST_F(KingdomTest, ACompletedQuestIsShownEvenIfTheNotificationBarIsFull) {
  logIn("new");
  const auto notifications = [&] { return client->screens.get<Screen_Lobby>().shownNotifications(); };
  const std::vector<std::string> before = notifications();
  int hiddenQuests = 0;
  for (auto& [id, quest] : client->session->login->daily_quests_tracker) {
    const bool isShown = std::ranges::count(before, id) > 0;
    if (quest.depends_on || isShown) continue;  // a dependent quest comes later
    ++hiddenQuests;
    quest.progress = static_cast<std::int32_t>(quest.threshold);
    wait(10ms);
    EXPECT_THAT(notifications(), testing::AllOf(testing::Contains(id), testing::SizeIs(before.size())));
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
  const std::uint32_t coinsBefore = coins(), price = dialog.upgrade->price;
  tap(dialog.btn_upgrade);
  EXPECT_TRUE(waitUntil([&] { return coins() == coinsBefore - price; }));
  EXPECT_TRUE(user().inventoryBuilding("bld_castle")->upgrading());
  wait(1s);
  closeDialogs();
  device->client.reset();
  wait(5min, /*frame=*/250ms);  // the duration of the upgrade
  logIn("new");
  EXPECT_EQ(user().inventoryBuilding("bld_castle")->level(), 1);
  EXPECT_EQ(coins(), coinsBefore - price) << "the upgrade should be paid once";
}

TEST_F(KingdomTest, ClansMasonryAndMinersImproveAMine) {
  logIn("rich");
  client->navigator.showBuilding("bld_goldmine", {});
  wait(1s);
  EXPECT_THAT(client->dialogs.get<Dialog_BuildingInfo>().textField("lbl_desc").text(),
              testing::HasSubstr("in 108 minutes"))
      << "the masonry of the player's clan should save 10% of 120 minutes";
  closeDialogs();

  // Five miners work in the mine. The player sends another one.
  client->navigator.showMine("bld_goldmine");
  wait(1s);
  const std::uint32_t idleMiners = user().miners() - user().assignedMiners();
  gui::Symbol& slots = *client->screens.get<Screen_Mine>().first_miner_row_for_tutorial;
  tap(slots.button("wg_slot5.btn_add_friend"));
  tap(client->dialogs.get<Dialog_AssignMiner>().btn_assign);
  EXPECT_TRUE(waitUntil([&] { return user().miners() - user().assignedMiners() == idleMiners - 1; }));
  EXPECT_EQ(client->screens.get<Screen_Mine>().textField("lbl_mined_value").text(), "2 049")
      << "700 coins, 10% more for each of 6 miners, then 22% more for the rank, and 50% more with VIP";
  tap(client->screens.get<Screen_Mine>().btn_back);
}

// The first chest can be opened, and contains 350 coins. The second one opens in an hour, or with keys.
TEST_F(KingdomTest, TrophyChestsOpenEarlierWithKeys) {
  logIn("rich");
  client->navigator.showTrophies({});
  wait(1s);
  Screen_Trophies& trophies = client->screens.get<Screen_Trophies>();
  const std::uint32_t coinsBefore = coins(), keysBefore = user().chestkeys();
  tap(trophies.button("wg_slot1.btn_collect"));
  constexpr std::uint32_t withRank = 350 * 122 / 100, withVip = withRank + withRank / 2;  // 22% and 50% more
  EXPECT_TRUE(waitUntil([&] { return coins() == coinsBefore + withVip; }));
  EXPECT_FALSE(user().inventoryTrophy("tr_1")) << "the chest should be gone";
  wait(1s);
  closeDialogs();

  tap(trophies.button("wg_slot2.wg_speedup.btn_speedup"));
  LobbyFixture::tap(*device, "YES");
  EXPECT_TRUE(waitUntil([&] { return user().chestkeys() < keysBefore; }));
  wait(1s);
  closeDialogs();
  EXPECT_TRUE(trophies.displayObject("wg_slot2.btn_collect").visible);
  tap(trophies.btn_back);
}

// The player already has an additional heart for the next battle.
TEST_F(KingdomTest, LibrarySellsARuneButNoSecondHeart) {
  logIn("rich");
  client->navigator.showLibrary();
  wait(1s);
  const std::uint32_t scrolls = user().scrolls(), runes = user().runes();
  const auto& slots = client->screens.get<Screen_Library>().wg_slots;
  constexpr std::size_t heart = 0, rune = 2;
  constexpr std::uint32_t priceOfRune = 40;
  tap(slots[heart].btn_buy);
  closeDialogs();
  EXPECT_EQ(user().scrolls(), scrolls);
  tap(slots[rune].btn_buy);
  EXPECT_TRUE(waitUntil([&] { return user().runes() == runes + 1; }));
  EXPECT_EQ(user().scrolls(), scrolls - priceOfRune);
}

// Nine buildings are being upgraded: the smith's for another 10 s, and the others for a day.
TEST_F(KingdomTest, SpeedupButtonsDontOverlapAndStayVisible) {
  newPlayersAre = "rich";
  hasDailyBonus = false;
  constexpr int day = 86400, accountAge = 400 * day;  // at the login, in seconds
  restartServerWith([](Record& settings) {
    for (auto& [id, item] : settings["players"]["rich"]["user"]["inv_items"]["items"].items()) {
      if (!id.starts_with("bld_") || id == "bld_clanhall") continue;
      item["L"] = 2;                                            // level
      item["U"] = accountAge + (id == "bld_smith" ? 10 : day);  // end of the upgrade
    }
  });
  logIn("rich");
  runtime::Stage& stage = device->application->stage;
  const std::vector<Screen_Lobby::Site>& sites = client->screens.get<Screen_Lobby>().sites();
  const auto visibleButtons = [&] {
    return std::ranges::count_if(sites, [](const auto& site) { return site.speedup.visible; });
  };
  ASSERT_EQ(visibleButtons(), 9);
  for (const auto& [width, height] : {std::pair(2400, 1080), {1280, 720}, {1024, 768}}) {
    stage.resize(width, height);
    wait(10ms);
    for (const Screen_Lobby::Site& site : sites) {
      if (!site.speedup.visible) continue;
      const runtime::Rectangle button = site.btn_speedup.globalBounds();
      for (int i = 0; i < 25; ++i) {  // in five rows and columns
        const runtime::Point point{button.x + button.width * (0.05 + 0.225 * (i % 5)),
                                   button.y + button.height * (0.05 + 0.225 * (i / 5))};
        const runtime::DisplayObject* tapped = stage.hit(point);
        EXPECT_TRUE(tapped && (tapped == &site.btn_speedup || site.btn_speedup.contains(*tapped)))
            << "something covers the button of " << site.building << " at " << point.x << ", " << point.y
            << " on a stage of " << width << " x " << height;
      }
    }
  }

  // The buttons of the other eight buildings stay visible when one upgrade ends, and when the view is filled
  // again after a dialog has opened.
  client->navigator.showBuilding("bld_clanhall", {});
  client->frame.refill();
  long fewestButtons = 9;
  for (int i = 0; i < 1500; ++i) runFrame(), fewestButtons = std::min<long>(fewestButtons, visibleButtons());
  EXPECT_FALSE(user().inventoryBuilding("bld_smith")->upgrading());
  EXPECT_EQ(fewestButtons, 8);
}

// A clock that runs like the server's, but shows a different time.
struct WrongClock : runtime::Clock {
  std::shared_ptr<runtime::Clock> right;
  double error = 0;  // in milliseconds
  double milliseconds() const override { return right->milliseconds(); }
  double unixTime() const override { return right->unixTime() + error; }
  double utcOffset(double time) const override { return right->utcOffset(time); }
};

// The device's clock is wrong by a day, and jumps by two days while the castle is being upgraded, which takes
// five minutes. The age of a mail and the absence of a clan's leader must be right, too.
TEST_F(KingdomTest, ShownTimesFollowTheServersClock) {
  constexpr double day = 86400e3;
  const auto wrong = std::make_shared<WrongClock>();
  wrong->right = clock;
  deviceClock = wrong;
  const struct { double atStart, later; } errors[] = {{day, -day}, {-day, day}};
  for (const auto& [atStart, later] : errors) {
    wrong->error = atStart;
    logIn("new");
    if (!user().inventoryBuilding("bld_castle")->upgrading()) {
      client->navigator.showBuilding("bld_castle", {});
      wait(1s);
      client->loop.clock.advance(-0.9);  // a small error of the client's clock, which isn't corrected
      tap(client->dialogs.get<Dialog_BuildingInfo>().btn_upgrade);
      ASSERT_TRUE(waitUntil([&] { return user().inventoryBuilding("bld_castle")->upgrading(); }));
      EXPECT_THAT(client->dialogs.get<Dialog_NoticeMsgBox>().textField("lbl_message").text(),
                  testing::HasSubstr("will be finished in 5M"));
    }
    const InventoryBuilding& castle = *user().inventoryBuilding("bld_castle");
    const auto secondsLeft = [&] { return *castle.upgrade_end_time - client->loop.clock.now(); };
    const double secondsLeftBefore = secondsLeft();
    EXPECT_GT(secondsLeftBefore, 200) << "the clock is wrong by " << atStart << " ms";
    EXPECT_LE(secondsLeftBefore, 301) << "the clock is wrong by " << atStart << " ms";
    wrong->error = later;
    wait(3s);  // the lobby takes the jump of the clock for standby, and reconnects
    EXPECT_NEAR(secondsLeft(), secondsLeftBefore - 3, 1) << "the clock is now wrong by " << later << " ms";
    EXPECT_EQ(client->session->server_vars.buildingUpgradeSpeedupPrice(castle, client->loop.clock.now()), 3)
        << "ending the upgrade at once should cost one emerald for each 100 s that are left, rounded up";

    // A new mail shows its age.
    closeDialogs();
    server->game().runTransaction([&] {
      server::writeMail(server->game(), user().qvuid(), {.kind = "BROADCAST", .attachment = {{"text", "!"}}});
    });
    client->navigator.showMailbox();
    wait(1s);
    EXPECT_THAT(client->dialogs.get<Dialog_Mailbox>().textField("wg_entry1.lbl_date").text(),
                testing::EndsWith("S"))
        << "the mail should be some seconds old";

    // A leader can be replaced after a certain number of days without a visit.
    Clan clan(*client->session);
    clan.last_leader_visit =
        clock->unixTime() - (client->session->server_vars.CLAN_LEADER_MAX_ABSENSE_DAYS - 0.5) * day;
    EXPECT_FALSE(clan.leaderAbsentTooLong());
    clan.last_leader_visit -= day;
    EXPECT_TRUE(clan.leaderAbsentTooLong());
  }
}

}  // namespace
}  // namespace lobby
