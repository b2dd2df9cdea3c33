// Clan wars with one player on each side, on the devices of these players and of a spectator.
#include "lobby/clans/clan_records.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_clanwarinfo.h"
#include "lobby/screens/screen_clanwarlist.h"
#include "lobby/screens/screen_worldmap_clanwar.h"
#include "lobby/worldmap/viewport.h"
#include "lobby_fixture.h"
#include "server/clan.h"
#include "server/database.h"

namespace lobby {
namespace {

using core::OffsetCoord;
using runtime::Point;

struct ClanWarsPlay : LobbyFixture {
  static constexpr int turnSeconds = 60, mapSize = 6;

  void startServer(const std::string& players) {
    newPlayersAre = players;
    hasDailyBonus = false;
    restartServerWith([](Record& settings) {
      settings.merge_patch(Record::parse(std::ifstream(projectFolder() / "tests/server/short_war.json")));
      settings["rules"]["clanwar"]["turn_seconds"] = turnSeconds;
    });
  }
  Device& logIn(const std::string& name) {
    Device& device = startAndLogIn(name);
    wait(2s);
    return device;
  }
  void go(Device& device, const std::string& button) {
    LobbyFixture::tap(device, button);
    wait(1500ms);
  }
  void tap(Device& device, const runtime::DisplayObject& control) {
    LobbyFixture::tap(device, control);
    wait(1s);
  }
  // Taps a cell of the battlefield, which is shown slightly smaller than a world map. The difference is less
  // than half a cell.
  void tapCell(Device& device, OffsetCoord cell) {
    const runtime::Stage& stage = device.application->stage;
    const Point middle{stage.stageWidth() / 2., stage.stageHeight() / 2.};
    LobbyFixture::tap(device, middle + (centerOf(cell) - centerOf({mapSize / 2, mapSize / 2})) *
                                           Viewport(*device.application).scale());
    wait(1s);
  }
  void tapAnyCell(Device& device) {  // taps all cells until a dialog opens
    for (int i = 0; i < mapSize * mapSize && !device.client->frame.modalDialog(); ++i) {
      tapCell(device, {i % mapSize, i / mapSize});
    }
  }
  void endTurn() {
    for (int i = 0; i <= turnSeconds * 5; ++i) runFrame(200ms);  // spectators poll the server meanwhile
    wait(1s);
  }
  static Screen_WorldMap_ClanWar& field(Device& device) {
    return device.client->screens.get<Screen_WorldMap_ClanWar>();
  }
  static bool onField(Device& device) { return device.client->frame.screen() == &field(device); }
  // Returns the war as the server shows it to this player.
  std::unique_ptr<ClanWar> fetch(Device& device, const std::string& id) {
    std::unique_ptr<ClanWar> war;
    device.client->server.Command(
        "clanwar", "fetch", {{"id", id}, {"full", true}}, [&](const runtime::RecordPtr& answer) {
          war = std::make_unique<ClanWar>(runtime::parse((*answer)["clanwar"].get<std::string>()));
        });
    EXPECT_TRUE(waitUntil([&] { return war != nullptr; }));
    return war;
  }
  void enlist(Device& device) {
    device.client->navigator.showClanWarsList();
    wait(200ms);
    go(device, "REQUEST");
    go(device, "YES");
  }
  // Waits until the server has found an enemy, which takes five seconds. Returns the war's id.
  std::string awaitWar(Device& device) {
    wait(6s, /*frame=*/1s);
    const std::optional<std::string>& id = device.user().activeClanWar;
    EXPECT_TRUE(waitUntil([&] { return id.has_value(); }));
    return id.value_or("");
  }
  void leaveField(Device& device) {
    tap(device, field(device).btn_back);
    EXPECT_TRUE(device.client->screens.get<Panel_LobbyTop>().visible);
    EXPECT_FALSE(device.client->frame.isOpen("asset_dlg_loading_worldmap"));
  }
};

TEST_F(ClanWarsPlay, OnePlayerCanPlayAWholeWar) {
  startServer("rich");
  Device& anna = logIn("anna");
  User& user = anna.user();
  enlist(anna);
  EXPECT_TRUE(textIsShown(anna, "REQUESTS 1/1"));
  const std::string id = awaitWar(anna);
  go(anna, "PLAY...");  // the list has updated itself and now has this button
  ASSERT_TRUE(onField(anna));
  EXPECT_FALSE(anna.client->screens.get<Panel_LobbyTop>().visible);

  const std::unique_ptr<ClanWar> war = fetch(anna, id);
  const ClanWarPlayerState& enemy = war->players[1].state();
  const OffsetCoord enemyCell{static_cast<int>(enemy.x), static_cast<int>(enemy.y)};
  const std::uint32_t honor = user.honor();
  tapCell(anna, enemyCell);
  EXPECT_EQ(user.honor(), honor) << "no action is selected yet";
  EXPECT_FALSE(field(anna).action_buttons[ClanWar::CLANWAR_ACTION_BUFF]->enabled())
      << "there is no ally to strengthen";
  go(anna, "WEAKEN");
  tapCell(anna, enemyCell);
  EXPECT_EQ(user.honor(), honor + 2);
  go(anna, "OK");
  EXPECT_FALSE(field(anna).action_buttons[ClanWar::CLANWAR_ACTION_DEBUFF]->enabled());
  go(anna, "MOVE");
  tapCell(anna, enemyCell);
  EXPECT_EQ(user.honor(), honor + 2) << "the enemy's cell is too far away";
  tapAnyCell(anna);
  EXPECT_EQ(user.honor(), honor + 4);
  go(anna, "OK");
  EXPECT_TRUE(field(anna).lbl_hint.text().starts_with("Your orders are given"));

  const auto music = [&]() -> const runtime::Sound* {
    for (const auto& channel : anna.application->mixer.playing()) {
      if (channel->sound().name().ends_with("clanwar.mp3")) return &channel->sound();
    }
    return nullptr;
  };
  const runtime::Sound* before = music();
  EXPECT_NE(before, nullptr);
  endTurn();
  EXPECT_TRUE(waitForText(anna, "0/1")) << "the open battlefield shows the last turn";
  EXPECT_EQ(music(), before) << "the music continues";
  EXPECT_EQ(std::ranges::count(reportedEvents("anna"), "VisitClanwar"), 1);
  tap(anna, field(anna).btn_next);
  EXPECT_EQ(field(anna).state(), ClanWar::CLANWAR_STATE_NONE);
  EXPECT_TRUE(field(anna).action_buttons[0]->enabled()) << "actions are possible in the new turn";

  while (anna.client->session->serverTime() < war->reg_date + (2 * turnSeconds - 1) * 1000.) runFrame(100ms);
  pauseServer(2s);
  EXPECT_TRUE(waitUntil([&] { return field(anna).lbl_hint.text().starts_with("This turn is over"); }));
  leaveField(anna);
  wait(3s);  // the next turn begins while nobody watches
  anna.client->navigator.showClanWar(id);
  wait(1s);
  EXPECT_TRUE(onField(anna));

  for (int i = 0; i < 8; ++i) endTurn();
  EXPECT_TRUE(waitUntil([&] { return !user.activeClanWar; }));
  go(anna, "YOUR TURN");
  EXPECT_TRUE(waitForText(anna, "YES"));
  go(anna, "YES");
  EXPECT_EQ(anna.client->frame.screen(), &anna.client->screens.get<Screen_ClanWarInfo>());
  EXPECT_TRUE(textIsShown(anna, "WOLVES VICTORY!") ||
              textIsShown(anna, fetch(anna, id)->clan2_tag + " VICTORY!"));
  EXPECT_FALSE(findButton(*anna.client->frame.screen(), "WATCH")->visible);
  go(anna, "BACK");

  anna.client->navigator.showClanHall();
  wait(1s);
  tap(anna, anna.client->screens.get<Panel_LobbyTop>().btn_clanlog);
  wait(500ms);
  go(anna, "WATCH");
  go(anna, "WATCH");
  ASSERT_TRUE(onField(anna)) << "the clan's log opens the replay";
  EXPECT_FALSE(field(anna).displayObject("wg_actions").visible);
  EXPECT_FALSE(field(anna).btn_prev.enabled());
  tap(anna, field(anna).btn_latest);
  EXPECT_FALSE(field(anna).btn_latest.enabled());
  leaveField(anna);
}

TEST_F(ClanWarsPlay, ResumedDeviceShowsTheCurrentTurn) {
  startServer("rich");
  Device& anna = logIn("anna");
  enlist(anna);
  const std::string id = awaitWar(anna);
  go(anna, "PLAY...");
  ASSERT_TRUE(onField(anna));
  anna.isStopped = true;
  wait(130s, /*frame=*/100ms);
  anna.isStopped = false;
  wait(5s);
  for (int i = 0; i < 3 && field(anna).btn_next.enabled(); ++i) tap(anna, field(anna).btn_next);
  EXPECT_TRUE(field(anna).action_buttons[0]->enabled()) << "actions are possible in the new turn";
  const double passed = (anna.client->session->serverTime() - fetch(anna, id)->reg_date) / 1000;
  const std::string timer = field(anna).textField("wg_actions.wg_timer_block.lbl_timer").text();
  const double left = std::stod(timer.substr(timer.rfind(':') + 1));
  EXPECT_NEAR(left, turnSeconds - std::fmod(passed, turnSeconds), 2) << timer;
}

TEST_F(ClanWarsPlay, TwoClansFightAndAMemberWatches) {
  startServer("founder");
  Device &anna = logIn("anna"), &otto = logIn("otto"), &vera = logIn("vera");
  const auto command = [&](Device& device, const char* name, Record data) {
    bool done = false;
    device.client->server.Command("clan", name, std::move(data),
                                  [&](const runtime::RecordPtr& answer) { done = answer != nullptr; });
    EXPECT_TRUE(waitUntil([&] { return done; }));
  };
  const auto createClan = [&](Device& device, const std::string& tag) {
    command(device, "create", {{"tag", tag}, {"insignia", 67}, {"faction", 0}});
    server::Database& database = server->database;
    Record clan = database.find(server::Database::Table::clans, server::Clan::keyOf(tag)).value();
    clan["snapshot"]["inv_items"]["items"]["bld_clangates"] = {{"N", 1}, {"L", 0}};
    database.save(server::Database::Table::clans, server::Clan::keyOf(tag), clan);
  };
  createClan(anna, "Night Owls");
  createClan(otto, "Day Larks");
  command(vera, "join", {{"tag", "Night Owls"}});
  for (Device* device : {&anna, &otto, &vera}) {
    device->user().clanTag = device == &otto ? "Day Larks" : "Night Owls";
    device->client->navigator.showClanHall();
    wait(500ms);
  }
  enlist(anna);
  enlist(otto);
  EXPECT_TRUE(textIsShown(otto, "The war has just begun!"));
  go(otto, "OK");
  go(otto, "PLAY...");
  ASSERT_TRUE(onField(otto));
  const std::string id = otto.user().activeClanWar.value();
  EXPECT_EQ(anna.user().activeClanWar, id);
  EXPECT_FALSE(vera.user().activeClanWar);
  go(vera, "WARS");
  EXPECT_TRUE(textIsShown(vera, "WATCH...")) << "the open hall is updated";

  anna.client->navigator.showClanWar(id);
  wait(500ms);
  go(anna, "WEAKEN");
  const ClanWarPlayerState target = fetch(anna, id)->players[1].state();
  tapCell(anna, {static_cast<int>(target.x), static_cast<int>(target.y)});
  go(anna, "OK");
  EXPECT_GT(fetch(anna, id)->players[1].debuff(), 0u);
  EXPECT_EQ(fetch(otto, id)->players[1].debuff(), 0u) << "hidden from the opponent";

  endTurn();
  EXPECT_TRUE(waitForText(otto, "0/1"));
  leaveField(otto);
  for (Device* device : {&otto, &vera}) {
    device->client->navigator.showClanWar(id);
    wait(500ms);
    const runtime::DisplayObject& damage = field(*device).displayObject("wg_clan1.wg_damage");
    EXPECT_TRUE(textIsShown(*device, "0/1"));
    EXPECT_FALSE(damage.visible);
    tap(*device, field(*device).btn_next);
    EXPECT_TRUE(damage.visible);
  }
  EXPECT_TRUE(field(otto).displayObject("wg_actions").visible);
  EXPECT_FALSE(field(vera).displayObject("wg_actions").visible) << "she only watches";

  leaveField(otto);
  otto.client->navigator.showClanWarsList();
  wait(500ms);
  EXPECT_TRUE(textIsShown(otto, "PLAY..."));
  endTurn();
  EXPECT_TRUE(waitForText(vera, "1/2")) << "the spectator's view continues, too";
  for (int i = 0; i < 6; ++i) endTurn();
  EXPECT_TRUE(waitForText(otto, "REQUEST")) << "the open list shows the war's end, too";
  vera.client->server.Request("time.sync", Record::object(), [](const auto&) {});
  wait(500ms);  // by then, her client has received the changes of the treasury
}

TEST_F(ClanWarsPlay, AWarThatCannotBeLoadedLeavesTheLobbyUnchanged) {
  startServer("rich");
  Device& anna = logIn("anna");
  enlist(anna);
  const std::string broken = awaitWar(anna);
  Record war = server->database.find(server::Database::Table::wars, broken).value();
  war["snapshot"]["history"] = "[[1]]";
  server->database.save(server::Database::Table::wars, broken, war);
  const Screen* before = anna.client->frame.screen();
  const std::pair<std::string, const char*> wars[] = {
      {"nobody knows it", "The replay of this war is no longer kept."},
      {broken, "The clan war could not be loaded. Please try again later."}};
  for (const auto& [id, reason] : wars) {
    anna.client->navigator.showClanWar(id);
    wait(1s);
    EXPECT_TRUE(textIsShown(anna, reason)) << id;
    go(anna, "OK");
    EXPECT_EQ(anna.client->frame.screen(), before);
    EXPECT_TRUE(anna.client->screens.get<Panel_LobbyTop>().visible);
  }
}

}  // namespace
}  // namespace lobby
