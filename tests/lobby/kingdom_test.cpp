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

  void logIn(const std::string& like) {
    if (device) device->client.reset();
    if (like != newPlayersAre) {
      newPlayersAre = like;
      hasDailyBonus = false;
      restartServerWith();
    }
    device = &startAndLogIn("anna");
    client = device->client.get();
    if (client->frame.tutorialRuns()) client->tutorial.skip();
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
  const std::uint32_t before = coins();
  client->navigator.tryToLaunchTutorial("tut_goldmine");
  EXPECT_EQ(client->frame.tutorial, "tut_goldmine");
  for (int i = 0; i < 60 && client->frame.tutorialRuns(); ++i) {
    const auto spot = client->tutorial.spot();
    if (client->tutorial.stepRuns())
      LobbyFixture::tap(*device, spot ? spot->center() : runtime::Point{640, 650});
    wait(1s);
  }
  ASSERT_FALSE(client->frame.tutorialRuns()) << "stopped at step " << client->tutorial.steps_done();
  EXPECT_TRUE(user().tutorialStagePassed("tut_goldmine"));
  const std::uint32_t reward = 9 * client->session->server_vars.TUTORIAL_STEP_REWARD;
  EXPECT_TRUE(waitUntil([&] { return coins() == before - 600 + 150 + reward; })) << coins();
  wait(1s);
  EXPECT_EQ(client->frame.screen(), &client->screens.get<Screen_Lobby>());
  EXPECT_THAT(client->screens.get<Screen_Lobby>().shownNotifications(),
              testing::Not(testing::Contains("tut_goldmine")));
}

TEST_F(KingdomTest, ACompletedQuestIsShownEvenIfTheNotificationBarIsFull) {
  logIn("new");
  const auto bar = [&] { return client->screens.get<Screen_Lobby>().shownNotifications(); };
  const std::vector<std::string> before = bar();
  int crowded_out = 0;
  for (auto& [id, quest] : client->session->login->daily_quests_tracker) {
    if (quest.depends_on || std::ranges::count(before, id)) continue;
    ++crowded_out;
    quest.progress = static_cast<std::int32_t>(quest.threshold);
    wait(10ms);
    EXPECT_THAT(bar(), testing::AllOf(testing::Contains(id), testing::SizeIs(before.size())));
    quest.progress = 0;
    wait(10ms);
    EXPECT_EQ(bar(), before);
  }
  EXPECT_GT(crowded_out, 0);
}

TEST_F(KingdomTest, UpgradesEndWhileThePlayerIsAway) {
  logIn("new");
  client->navigator.showBuilding("bld_castle", {});
  wait(1s);
  Dialog_BuildingInfo& dialog = client->dialogs.get<Dialog_BuildingInfo>();
  const std::uint32_t before = coins(), price = dialog.upgrade->price;
  tap(dialog.btn_upgrade);
  EXPECT_TRUE(waitUntil([&] { return coins() == before - price; }));
  EXPECT_TRUE(user().inventoryBuilding("bld_castle")->upgrading());
  wait(1s);
  closeDialogs();
  device->client.reset();
  for (int i = 0; i < 5 * 60 * 4; ++i) runFrame(250ms);
  logIn("new");
  EXPECT_EQ(user().inventoryBuilding("bld_castle")->level(), 1);
  EXPECT_EQ(coins(), before - price);
}

TEST_F(KingdomTest, ARichPlayerCanUseMinesChestsAndTheLibrary) {
  logIn("rich");
  // The clan's masons reduce the duration of upgrades.
  client->navigator.showBuilding("bld_goldmine", {});
  wait(1s);
  EXPECT_THAT(client->dialogs.get<Dialog_BuildingInfo>().textField("lbl_desc").text(),
              testing::HasSubstr("in 108 minutes"));
  closeDialogs();

  // A robot works in the mine, which then yields more.
  client->navigator.showMine("bld_goldmine");
  wait(1s);
  const std::uint32_t free = user().miners() - user().assignedMiners();
  gui::Symbol& row = *client->screens.get<Screen_Mine>().first_miner_row_for_tutorial;
  tap(row.button("wg_slot5.btn_add_friend"));
  tap(client->dialogs.get<Dialog_AssignMiner>().btn_assign);
  EXPECT_TRUE(waitUntil([&] { return user().miners() - user().assignedMiners() == free - 1; }));
  EXPECT_EQ(client->screens.get<Screen_Mine>().textField("lbl_mined_value").text(), "2 049")
      << "including the bonuses for rank and VIP";
  tap(client->screens.get<Screen_Mine>().btn_back);

  // One chest is open, and another one needs keys.
  client->navigator.showTrophies({});
  wait(1s);
  const std::uint32_t before = coins(), keys = user().chestkeys();
  tap(client->screens.get<Screen_Trophies>().button("wg_slot1.btn_collect"));
  EXPECT_TRUE(waitUntil([&] { return coins() == before + 640; }));
  EXPECT_FALSE(user().inventoryTrophy("tr_1"));
  wait(1s);
  closeDialogs();
  tap(client->screens.get<Screen_Trophies>().button("wg_slot2.wg_speedup.btn_speedup"));
  LobbyFixture::tap(*device, "YES");
  EXPECT_TRUE(waitUntil([&] { return user().chestkeys() < keys; }));
  wait(1s);
  closeDialogs();
  EXPECT_TRUE(client->screens.get<Screen_Trophies>().displayObject("wg_slot2.btn_collect").visible);
  tap(client->screens.get<Screen_Trophies>().btn_back);

  // The library sells a rune, but no second heart.
  client->navigator.showLibrary();
  wait(1s);
  const std::uint32_t scrolls = user().scrolls(), runes = user().runes();
  tap(client->screens.get<Screen_Library>().wg_slots[0].btn_buy);
  closeDialogs();
  EXPECT_EQ(user().scrolls(), scrolls);
  tap(client->screens.get<Screen_Library>().wg_slots[2].btn_buy);
  EXPECT_TRUE(waitUntil([&] { return user().runes() == runes + 1; }));
  EXPECT_EQ(user().scrolls(), scrolls - 40);
}

TEST_F(KingdomTest, SpeedupButtonsOfNeighboringBuildingsDontOverlap) {
  newPlayersAre = "rich";
  hasDailyBonus = false;
  constexpr int day = 86400, age = 400 * day;  // age of the account at the login, in seconds
  restartServerWith([](Record& settings) {
    for (auto& [id, item] : settings["players"]["rich"]["user"]["inv_items"]["items"].items()) {
      if (!id.starts_with("bld_") || id == "bld_clanhall") continue;
      item["L"] = 2;
      item["U"] = age + (id == "bld_smith" ? 10 : day);
    }
  });
  logIn("rich");
  runtime::Stage& stage = device->application->stage;
  const std::vector<Screen_Lobby::Site>& sites = client->screens.get<Screen_Lobby>().sites();
  const auto upgraded = [&] {
    return std::ranges::count_if(sites, [](const auto& site) { return site.speedup.visible; });
  };
  ASSERT_EQ(upgraded(), 9);
  for (const auto& [width, height] : {std::pair(2400, 1080), {1280, 720}, {1024, 768}}) {
    stage.resize(width, height);
    wait(10ms);
    for (const Screen_Lobby::Site& site : sites) {
      if (!site.speedup.visible) continue;
      const runtime::Rectangle button = site.btn_speedup.globalBounds();
      for (int i = 0; i < 25; ++i) {
        const runtime::Point point{button.x + button.width * (0.05 + 0.225 * (i % 5)),
                                   button.y + button.height * (0.05 + 0.225 * (i / 5))};
        const runtime::DisplayObject* met = stage.hit(point);
        EXPECT_TRUE(met && (met == &site.btn_speedup || site.btn_speedup.contains(*met)))
            << site.building << " at " << point.x << " " << point.y << " of " << width;
      }
    }
  }

  // The buttons of the other eight buildings stay visible when one upgrade ends, and when the view is filled
  // again after a dialog has opened.
  client->navigator.showBuilding("bld_clanhall", {});
  client->frame.refill();
  long least = 9;
  for (int i = 0; i < 1500; ++i) runFrame(), least = std::min<long>(least, upgraded());
  EXPECT_FALSE(user().inventoryBuilding("bld_smith")->upgrading());
  EXPECT_EQ(least, 8);
}

// A clock that runs like the server's, but shows a different time.
struct WrongClock : runtime::Clock {
  std::shared_ptr<runtime::Clock> right;
  double fault = 0;
  double milliseconds() const override { return right->milliseconds(); }
  double unixTime() const override { return right->unixTime() + fault; }
  double utcOffset(double time) const override { return right->utcOffset(time); }
};

TEST_F(KingdomTest, ShownTimesFollowTheServersClock) {
  constexpr double day = 86400e3;
  const auto wrong = std::make_shared<WrongClock>();
  wrong->right = clock;
  deviceClock = wrong;
  // Errors of the device's clock in milliseconds: at the start of the game, and later.
  const std::pair<double, double> faults[] = {{day, -day}, {-day, day}};
  for (const auto& [first, then] : faults) {
    wrong->fault = first;
    logIn("new");
    if (!user().inventoryBuilding("bld_castle")->upgrading()) {
      client->navigator.showBuilding("bld_castle", {});
      wait(1s);
      client->loop.clock.advance(-0.9);  // a small difference between both clocks, which isn't corrected
      tap(client->dialogs.get<Dialog_BuildingInfo>().btn_upgrade);
      ASSERT_TRUE(waitUntil([&] { return user().inventoryBuilding("bld_castle")->upgrading(); }));
      EXPECT_THAT(client->dialogs.get<Dialog_NoticeMsgBox>().textField("lbl_message").text(),
                  testing::HasSubstr("will be finished in 5M"));
    }
    const InventoryBuilding& castle = *user().inventoryBuilding("bld_castle");
    const auto left = [&] { return *castle.upgrade_end_time - client->loop.clock.now(); };
    const double before = left();
    EXPECT_GT(before, 200) << first;
    EXPECT_LE(before, 301) << first;
    wrong->fault = then;
    wait(3s);  // the lobby takes the jump of the clock for standby, and reconnects
    EXPECT_NEAR(left(), before - 3, 1) << then;
    EXPECT_EQ(client->session->server_vars.buildingUpgradeSpeedupPrice(castle, client->loop.clock.now()), 3);

    closeDialogs();
    server->game().change([&] {
      server::writeMail(server->game(), user().qvuid(), {.kind = "BROADCAST", .attachment = {{"text", "!"}}});
    });
    client->navigator.showMailbox();
    wait(1s);
    EXPECT_THAT(client->dialogs.get<Dialog_Mailbox>().textField("wg_entry1.lbl_date").text(),
                testing::EndsWith("S"));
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
