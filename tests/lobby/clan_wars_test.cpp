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
  static constexpr int honorPerAction = 2;

  // Starts a server whose wars have 8 turns, and whose new accounts resemble this sample player. "rich" is in
  // a clan, "founder" isn't.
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
  void tapAndWait(Device& device, const std::string& button) {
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
  static Screen_WorldMap_ClanWar& battlefield(Device& device) {
    return device.client->screens.get<Screen_WorldMap_ClanWar>();
  }
  static bool battlefieldIsShown(Device& device) {
    return device.client->frame.screen() == &battlefield(device);
  }
  // Returns the war as the server shows it to this player.
  std::unique_ptr<ClanWar> fetchWar(Device& device, const std::string& id) {
    std::unique_ptr<ClanWar> war;
    device.client->server.Command(
        "clanwar", "fetch", {{"id", id}, {"full", true}}, [&](const runtime::RecordPtr& answer) {
          war = std::make_unique<ClanWar>(runtime::parse((*answer)["clanwar"].get<std::string>()));
        });
    EXPECT_TRUE(waitUntil([&] { return war != nullptr; }));
    return war;
  }
  // Returns where the only fighter of the second clan stands.
  static OffsetCoord enemyCell(const ClanWar& war) {
    const ClanWarPlayerState enemy = war.players[1].state();
    return {static_cast<int>(enemy.x), static_cast<int>(enemy.y)};
  }
  // Requests a war for the player's clan, with this player as its only fighter.
  void requestWar(Device& device) {
    device.client->navigator.showClanWarsList();
    wait(200ms);
    tapAndWait(device, "REQUEST");
    tapAndWait(device, "YES");
  }
  // Waits until the server has found an enemy, which takes five seconds. Returns the war's id.
  std::string awaitWar(Device& device) {
    wait(6s, /*frame=*/1s);
    const std::optional<std::string>& id = device.user().activeClanWar;
    EXPECT_TRUE(waitUntil([&] { return id.has_value(); }));
    return id.value_or("");
  }
  void leaveBattlefield(Device& device) {
    tap(device, battlefield(device).btn_back);
    EXPECT_TRUE(device.client->screens.get<Panel_LobbyTop>().visible);
    EXPECT_FALSE(device.client->frame.isOpen("asset_dlg_loading_worldmap"));
  }
};

// Anna is the only fighter of her clan, and the server plays the only enemy. In each turn, she can move,
// weaken an enemy and strengthen an ally once.
TEST_F(ClanWarsPlay, OnePlayerCanPlayAWholeWar) {
  startServer("rich");
  Device& anna = logIn("anna");
  User& user = anna.user();
  requestWar(anna);
  EXPECT_TRUE(textIsShown(anna, "REQUESTS 1/1"));
  const std::string id = awaitWar(anna);
  tapAndWait(anna, "PLAY...");  // the list has updated itself and now has this button
  ASSERT_TRUE(battlefieldIsShown(anna));
  EXPECT_FALSE(anna.client->screens.get<Panel_LobbyTop>().visible);

  // First turn: each action is rewarded with honor.
  const std::unique_ptr<ClanWar> war = fetchWar(anna, id);
  const OffsetCoord enemy = enemyCell(*war);
  const std::uint32_t honor = user.honor();
  tapCell(anna, enemy);
  EXPECT_EQ(user.honor(), honor) << "no action is selected yet";
  EXPECT_FALSE(battlefield(anna).action_buttons[ClanWar::CLANWAR_ACTION_BUFF]->enabled())
      << "there is no ally to strengthen";
  tapAndWait(anna, "WEAKEN");
  tapCell(anna, enemy);
  EXPECT_EQ(user.honor(), honor + honorPerAction);
  tapAndWait(anna, "OK");
  EXPECT_FALSE(battlefield(anna).action_buttons[ClanWar::CLANWAR_ACTION_DEBUFF]->enabled())
      << "each action is possible once in a turn";
  tapAndWait(anna, "MOVE");
  tapCell(anna, enemy);
  EXPECT_EQ(user.honor(), honor + honorPerAction) << "the enemy's cell is too far away";
  tapAnyCell(anna);
  EXPECT_EQ(user.honor(), honor + 2 * honorPerAction);
  tapAndWait(anna, "OK");
  EXPECT_TRUE(battlefield(anna).lbl_hint.text().starts_with("Your orders are given"));

  // The second turn begins while Anna watches. The battlefield first shows the turn that is over.
  const auto warMusic = [&]() -> const runtime::Sound* {
    for (const auto& channel : anna.application->mixer.playing()) {
      if (channel->sound().name().ends_with("clanwar.mp3")) return &channel->sound();
    }
    return nullptr;
  };
  const runtime::Sound* musicBefore = warMusic();
  EXPECT_NE(musicBefore, nullptr);
  endTurn();
  EXPECT_TRUE(waitForText(anna, "0/1")) << "the past turn should be shown from its start";
  EXPECT_EQ(warMusic(), musicBefore) << "the music should continue instead of starting again";
  EXPECT_EQ(std::ranges::count(reportedEvents("anna"), "VisitClanwar"), 1)
      << "a new turn isn't another visit";
  tap(anna, battlefield(anna).btn_next);
  EXPECT_EQ(battlefield(anna).state(), ClanWar::CLANWAR_STATE_NONE)
      << "past turns shouldn't be shown any more";
  EXPECT_TRUE(battlefield(anna).action_buttons[ClanWar::CLANWAR_ACTION_MOVE]->enabled())
      << "actions should be possible in the new turn";

  // At the end of the second turn, the server is late with the third one. Anna leaves, and returns after it
  // has begun.
  while (anna.client->session->serverTime() < war->reg_date + (2 * turnSeconds - 1) * 1000.) runFrame(100ms);
  pauseServer(2s);
  EXPECT_TRUE(waitUntil([&] { return battlefield(anna).lbl_hint.text().starts_with("This turn is over"); }));
  leaveBattlefield(anna);
  wait(3s);
  anna.client->navigator.showClanWar(id);
  wait(1s);
  EXPECT_TRUE(battlefieldIsShown(anna));

  // The war has 8 turns. After the last one, the battlefield offers to show the result.
  for (int i = 0; i < 8; ++i) endTurn();
  EXPECT_TRUE(waitUntil([&] { return !user.activeClanWar; }));
  tapAndWait(anna, "YOUR TURN");
  EXPECT_TRUE(waitForText(anna, "YES"));
  tapAndWait(anna, "YES");
  EXPECT_EQ(anna.client->frame.screen(), &anna.client->screens.get<Screen_ClanWarInfo>());
  EXPECT_TRUE(textIsShown(anna, "WOLVES VICTORY!") ||
              textIsShown(anna, fetchWar(anna, id)->clan2_tag + " VICTORY!"));
  EXPECT_FALSE(findButton(*anna.client->frame.screen(), "WATCH")->visible)
      << "the player comes from the battlefield";
  tapAndWait(anna, "BACK");

  // The clan's log offers a replay, which starts with the first turn.
  anna.client->navigator.showClanHall();
  wait(1s);
  tap(anna, anna.client->screens.get<Panel_LobbyTop>().btn_clanlog);
  wait(500ms);
  tapAndWait(anna, "WATCH");
  tapAndWait(anna, "WATCH");
  ASSERT_TRUE(battlefieldIsShown(anna));
  EXPECT_FALSE(battlefield(anna).displayObject("wg_actions").visible) << "the war is over";
  EXPECT_FALSE(battlefield(anna).btn_prev.enabled()) << "there is no turn before the first one";
  tap(anna, battlefield(anna).btn_latest);
  EXPECT_FALSE(battlefield(anna).btn_latest.enabled()) << "the last turn is already shown";
  leaveBattlefield(anna);
}

// The device is suspended for 130 s, during which two turns of 60 s end.
TEST_F(ClanWarsPlay, ResumedDeviceShowsTheCurrentTurn) {
  startServer("rich");
  Device& anna = logIn("anna");
  requestWar(anna);
  const std::string id = awaitWar(anna);
  tapAndWait(anna, "PLAY...");
  ASSERT_TRUE(battlefieldIsShown(anna));
  anna.isStopped = true;
  wait(130s, /*frame=*/100ms);
  anna.isStopped = false;
  wait(5s);
  // The battlefield first shows the past turns, and the current one after them.
  for (int i = 0; i < 3 && battlefield(anna).btn_next.enabled(); ++i) tap(anna, battlefield(anna).btn_next);
  EXPECT_TRUE(battlefield(anna).action_buttons[ClanWar::CLANWAR_ACTION_MOVE]->enabled())
      << "actions should be possible in the current turn";
  const double secondsSinceStart = (anna.client->session->serverTime() - fetchWar(anna, id)->reg_date) / 1000;
  const std::string timer = battlefield(anna).textField("wg_actions.wg_timer_block.lbl_timer").text();
  const double shownSeconds = std::stod(timer.substr(timer.rfind(':') + 1));
  EXPECT_NEAR(shownSeconds, turnSeconds - std::fmod(secondsSinceStart, turnSeconds), 2)
      << "the timer should show the rest of the current turn: " << timer;
}

// Anna fights for the Night Owls, and Otto for the Day Larks. Vera is in Anna's clan, but doesn't fight.
TEST_F(ClanWarsPlay, TwoClansFightAndAMemberWatches) {
  startServer("founder");
  Device &anna = logIn("anna"), &otto = logIn("otto"), &vera = logIn("vera");
  const auto sendClanCommand = [&](Device& device, const char* name, Record data) {
    bool done = false;
    device.client->server.Command("clan", name, std::move(data),
                                  [&](const runtime::RecordPtr& answer) { done = answer != nullptr; });
    EXPECT_TRUE(waitUntil([&] { return done; }));
  };
  const auto createClan = [&](Device& device, const std::string& tag) {
    sendClanCommand(device, "create", {{"tag", tag}, {"insignia", 67}, {"faction", 0}});
    server::Database& database = server->database;
    // Only clans with gates can request wars.
    Record clan = database.find(server::Database::Table::clans, server::Clan::keyOf(tag)).value();
    clan["snapshot"]["inv_items"]["items"]["bld_clangates"] = {{"N", 1}, {"L", 0}};
    database.save(server::Database::Table::clans, server::Clan::keyOf(tag), clan);
  };
  createClan(anna, "Night Owls");
  createClan(otto, "Day Larks");
  sendClanCommand(vera, "join", {{"tag", "Night Owls"}});
  for (Device* device : {&anna, &otto, &vera}) {
    device->user().clanTag = device == &otto ? "Day Larks" : "Night Owls";
    device->client->navigator.showClanHall();
    wait(500ms);
  }
  requestWar(anna);
  requestWar(otto);
  EXPECT_TRUE(textIsShown(otto, "The war has just begun!")) << "the other clan was already waiting";
  tapAndWait(otto, "OK");
  tapAndWait(otto, "PLAY...");
  ASSERT_TRUE(battlefieldIsShown(otto));
  const std::string id = otto.user().activeClanWar.value();
  EXPECT_EQ(anna.user().activeClanWar, id);
  EXPECT_FALSE(vera.user().activeClanWar) << "she doesn't fight";
  tapAndWait(vera, "WARS");
  EXPECT_TRUE(textIsShown(vera, "WATCH...")) << "her clan's hall was open, and should know of the new war";

  // First turn: Anna weakens Otto.
  anna.client->navigator.showClanWar(id);
  wait(500ms);
  tapAndWait(anna, "WEAKEN");
  tapCell(anna, enemyCell(*fetchWar(anna, id)));
  tapAndWait(anna, "OK");
  constexpr std::size_t ottosIndex = 1;
  EXPECT_GT(fetchWar(anna, id)->players[ottosIndex].debuff(), 0u);
  EXPECT_EQ(fetchWar(otto, id)->players[ottosIndex].debuff(), 0u)
      << "opponents shouldn't see the action before the turn ends";

  // After the turn, Otto and Vera see what has happened in it: the damage appears when they go from its start
  // to its end.
  endTurn();
  EXPECT_TRUE(waitForText(otto, "0/1"));
  leaveBattlefield(otto);
  for (Device* device : {&otto, &vera}) {
    device->client->navigator.showClanWar(id);
    wait(500ms);
    const runtime::DisplayObject& damageByAnnasClan =
        battlefield(*device).displayObject("wg_clan1.wg_damage");
    EXPECT_TRUE(textIsShown(*device, "0/1"));
    EXPECT_FALSE(damageByAnnasClan.visible);
    tap(*device, battlefield(*device).btn_next);
    EXPECT_TRUE(damageByAnnasClan.visible);
  }
  EXPECT_TRUE(battlefield(otto).displayObject("wg_actions").visible);
  EXPECT_FALSE(battlefield(vera).displayObject("wg_actions").visible) << "she only watches";

  // Vera keeps watching until the war ends, and Otto keeps the list of wars open.
  leaveBattlefield(otto);
  otto.client->navigator.showClanWarsList();
  wait(500ms);
  EXPECT_TRUE(textIsShown(otto, "PLAY..."));
  endTurn();
  EXPECT_TRUE(waitForText(vera, "1/2")) << "a spectator's battlefield should also show the new turn";
  for (int i = 0; i < 6; ++i) endTurn();
  EXPECT_TRUE(waitForText(otto, "REQUEST"))
      << "when the war is over, the open list should offer to request one";

  // The war has changed the treasury of Vera's clan. Her client learns this with its next request. The
  // fixture then checks that all clients have the same data as after a new login.
  vera.client->server.Request("time.sync", Record::object(), [](const auto&) {});
  wait(500ms);
}

// One war doesn't exist, and another one has an unreadable record in the server's database.
TEST_F(ClanWarsPlay, AWarThatCannotBeLoadedLeavesTheLobbyUnchanged) {
  startServer("rich");
  Device& anna = logIn("anna");
  requestWar(anna);
  const std::string unreadable = awaitWar(anna);
  Record war = server->database.find(server::Database::Table::wars, unreadable).value();
  war["snapshot"]["history"] = "[[1]]";
  server->database.save(server::Database::Table::wars, unreadable, war);
  const Screen* screenBefore = anna.client->frame.screen();
  const std::pair<std::string, const char*> wars[] = {
      {"unknown id", "The replay of this war is no longer kept."},
      {unreadable, "The clan war could not be loaded. Please try again later."}};
  for (const auto& [id, message] : wars) {
    anna.client->navigator.showClanWar(id);
    wait(1s);
    EXPECT_TRUE(textIsShown(anna, message)) << id;
    tapAndWait(anna, "OK");
    EXPECT_EQ(anna.client->frame.screen(), screenBefore);
    EXPECT_TRUE(anna.client->screens.get<Panel_LobbyTop>().visible);
  }
}

}  // namespace
}  // namespace lobby
