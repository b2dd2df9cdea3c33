// A player's visits to the world map, and the bosses there.
#include <atomic>
#include <thread>

#include "core/cell.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/boss_fight.h"
#include "lobby/dialogs/dialog_boss_results.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_shop.h"
#include "lobby/screens/screen_worldmap.h"
#include "lobby/worldmap/viewport.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {
namespace {

using core::Cell, core::CellWord, core::OffsetCoord;
using runtime::Point;

struct WithAdverts : LobbyFixture {
  WithAdverts() { hasAdverts = true; }
};

struct WorldMapTest : WithAdverts {
  Device& device = startGame("anna");
  Client& client = *device.client;
  Screen_WorldMap& screen = client.screens.get<Screen_WorldMap>();

  WorldMapTest() {
    EXPECT_TRUE(waitUntil([&] { return device.isLoggedIn(); }));
    client.tutorial.skip();
    pass(1);
  }
  User& user() { return client.session->user; }
  void pass(double seconds) {
    for (int i = 0; i < seconds * 100; ++i) runFrame();
  }
  // Stores discovered cells on the server. Each costs an exploration point.
  void sendDiscoveries(const std::vector<std::pair<OffsetCoord, Cell>>& cells) {
    std::string queue;
    for (const auto& [place, cell] : cells) {
      queue += queue.empty() ? "" : ";";
      queue += std::to_string(slots_++) + ";" +
               std::to_string(CellWord::PackCellWithCoords(cell.storageValue(), place.col, place.row));
    }
    bool stored = false;
    client.server.Command("worldmap", "commit_queue",
                          {{"queue", queue}, {"expts_used", cells.size()}, {"respt_used", false}},
                          [&](const runtime::RecordPtr& answer) { stored = answer != nullptr; });
    ASSERT_TRUE(waitUntil([&] { return stored; }));
    user().consumeExplorationPoints(static_cast<std::uint32_t>(cells.size()));
  }
  bool mapIsShown() { return client.frame.screen() == &screen; }
  void openMap() {
    client.navigator.showWorldMap();
    ASSERT_TRUE(waitUntil([&] { return mapIsShown(); }));
    runFrame();
  }
  void click(Point place) { tap(device, place); }
  void click(const runtime::DisplayObject& control) { click(control.globalBounds().center()); }
  void closeFailure() {
    Dialog_Process& failure = client.dialogs.get<Dialog_Process>();
    ASSERT_TRUE(waitUntil([&] { return failure.stage() && failure.btn_close.visible; }));
    click(failure.btn_close);
  }
  void closeFinds() {
    pass(1);
    while (client.frame.modalDialog()) {  // a miner may be found, too
      click(client.dialogs.get<Dialog_CollectedResources>().btn_close);
      pass(1);
    }
  }
  void touch(OffsetCoord cell) {  // taps a cell; the castle must be in the middle of the display
    const runtime::Stage& stage = device.application->stage;
    const Point middle{stage.stageWidth() / 2., stage.stageHeight() / 2.};
    click(middle + (centerOf(cell) - centerOf({32, 32})) * Viewport(*device.application).scale());
  }

 private:
  int slots_ = 0;
};

constexpr OffsetCoord north{32, 31}, south{32, 33};
constexpr Cell mine{.state = Cell::STATE_DISCOVERED,
                    .content = Cell::CONTENT_ENCOUNTER,
                    .encounter = Cell::ENCOUNTER_RESOURCE};

TEST_F(WorldMapTest, reopenedMapContainsExploredCellsAndNoTakenLoot) {
  sendDiscoveries({{north, mine}});
  const std::uint32_t points = user().explorationPoints(), coins = user().softCurrency();
  openMap();
  EXPECT_FALSE(client.screens.get<Panel_LobbyTop>().visible);
  touch(south);
  EXPECT_EQ(user().explorationPoints(), points - 1);
  touch(north);
  ASSERT_TRUE(
      waitUntil([&] { return client.frame.isOpen(client.dialogs.get<Dialog_CollectedResources>()); }));
  closeFinds();
  EXPECT_GT(user().softCurrency(), coins);
  click(screen.btn_back);
  ASSERT_TRUE(waitUntil([&] { return !mapIsShown(); }));
  EXPECT_TRUE(client.screens.get<Panel_LobbyTop>().visible);
  EXPECT_FALSE(client.frame.isOpen(client.screens.get<Screen_WorldMapLoading>()));

  const std::uint32_t rich = user().softCurrency();
  openMap();
  touch(north);
  pass(1);
  EXPECT_EQ(user().softCurrency(), rich);
  touch(south);  // already explored, but it may contain something
  pass(1);
  EXPECT_EQ(user().explorationPoints(), points - 1);
}

TEST_F(WorldMapTest, repeatedTapsOnACellDontStartItsEncounter) {
  client.options.worldmap_encounter_generators = {0, 0, 10000, 0};  // the next encounter is a boss
  openMap();
  const runtime::Stage& stage = device.application->stage;
  const Point middle{stage.stageWidth() / 2., stage.stageHeight() / 2.};
  const Point cell = middle + (centerOf(south) - centerOf({32, 32})) * Viewport(*device.application).scale();
  for (int i = 0; i < 3; ++i) {
    device.application->stage.press(cell);
    runFrame(60ms);
    device.application->stage.release(cell);
    runFrame(140ms);
  }
  pass(1);
  EXPECT_TRUE(mapIsShown());
  EXPECT_FALSE(client.frame.modalDialog());
  click(cell);
  EXPECT_TRUE(waitUntil([&] { return !mapIsShown() || client.frame.modalDialog(); }))
      << "the encounter begins";
  if (client.battles.running()) retreat(device);
}

TEST_F(WorldMapTest, discoveriesAreSavedWhenTheGameIsClosed) {
  openMap();
  touch(south);
  std::atomic closed = false;
  std::thread serving([&] {
    while (!closed) server->turn(1);
  });
  device.client.reset();
  closed = true;
  serving.join();

  const Device& again = startAndLogIn("anna");
  runtime::RecordPtr map;
  again.client->server.Command("worldmap", "load", Record::object(),
                               [&](const runtime::RecordPtr& answer) { map = answer; });
  ASSERT_TRUE(waitUntil([&] { return map != nullptr; }));
  EXPECT_TRUE(map->contains("storage"));
}

TEST_F(WorldMapTest, mapOpensOnceHoweverOftenItIsRequested) {
  struct Visit {
    bool reenter;
    double stay, pause;  // in seconds
  };
  for (const auto& [reenter, stay, pause] :
       std::initializer_list<Visit>{{true, 0.02, 0.51}, {false, 0.73, 0.38}, {true, 0, 0.69}}) {
    reenter ? client.navigator.reenterWorldMap() : client.navigator.showWorldMap();
    pass(stay);
    if (client.frame.isIdle()) client.frame.leaveScreen();
    pass(pause);
  }
  client.navigator.showWorldMap();
  pass(1);
  client.navigator.showShop(ShopItemType::CATEGORY_VIP, {});
  EXPECT_TRUE(client.screens.get<Panel_LobbyTop>().visible);
  client.navigator.showWorldMap();
  EXPECT_TRUE(mapIsShown()) << "the open map is shown again";
  EXPECT_FALSE(client.screens.get<Panel_LobbyTop>().visible);
  click(screen.btn_back);
  pass(1);
  EXPECT_EQ(client.frame.screen(), &client.screens.get<Screen_Lobby>());
  EXPECT_TRUE(client.screens.get<Panel_LobbyTop>().visible);
  EXPECT_THAT(device.log, testing::IsEmpty());
}

TEST_F(WorldMapTest, mapSurvivesAServerFailure) {
  sendDiscoveries({{north, mine}});
  openMap();
  const std::uint32_t coins = user().softCurrency();
  stopServer();
  touch(south);
  touch(north);
  closeFailure();
  EXPECT_TRUE(mapIsShown());
  startServer();
  pass(5);
  touch(north);
  ASSERT_TRUE(waitUntil([&] { return user().softCurrency() > coins; }));
  closeFinds();

  stopServer();
  click(screen.btn_add_expts);
  pass(1);
  click(client.screens.get<Screen_Shop>().btn_back);
  EXPECT_TRUE(client.frame.isOpen(client.screens.get<Screen_WorldMapLoading>()));
  closeFailure();
  EXPECT_FALSE(client.frame.isOpen(client.screens.get<Screen_WorldMapLoading>()))
      << "the loading screen has no button to leave it";
}

TEST_F(WorldMapTest, mapLosesNothingWhileTheServerIsSilent) {
  sendDiscoveries({{north, mine}});
  openMap();
  const std::uint32_t coins = user().softCurrency(), points = user().explorationPoints();
  pauseServer();
  touch(north);
  closeFailure();
  touch(north);  // the player tries again
  resumeServer();
  ASSERT_TRUE(waitUntil([&] { return user().softCurrency() > coins; }));
  closeFinds();
  EXPECT_FALSE(client.dialogs.get<Dialog_Process>().stage()) << "no request was rejected";
  const std::uint32_t rich = user().softCurrency();
  touch(north);
  pass(1);
  EXPECT_EQ(user().softCurrency(), rich) << "nothing is left there";

  pauseServer();
  touch(south);
  click(screen.btn_back);
  closeFailure();
  resumeServer();
  ASSERT_TRUE(waitUntil([&] { return !mapIsShown(); }));
  pass(2);
  EXPECT_EQ(user().explorationPoints(), points - 1);
}

TEST_F(WorldMapTest, cellsAreNotDiscoveredWithoutPoints) {
  checksNextLogin = false;  // the server doesn't know that the points are used up
  openMap();
  user().consumeExplorationPoints(user().explorationPoints());
  touch(south);
  EXPECT_GT(screen.expts_flash, 0);
  click(screen.btn_back);
  EXPECT_FALSE(mapIsShown()) << "nothing has to be saved";
}

TEST_F(WorldMapTest, playerReturnsToTheMapFromABoss) {
  const Cell boss{.state = Cell::STATE_DISCOVERED,
                  .content = Cell::CONTENT_ENCOUNTER,
                  .encounter = Cell::ENCOUNTER_BOSS,
                  .encounter_value = Cell::ENCOUNTERVALUE_BOSS_CARD_SHARD};
  sendDiscoveries({{north, boss}});
  openMap();
  client.requests
      .renewSession();  // the next tap first waits for new data, and then works without a second tap
  touch(north);
  ASSERT_TRUE(waitUntil([&] { return !client.gui.displayList.container().visible; })) << "the fight begins";
  // The player wins without a tap: the board fills up, and a boss so near the castle has less health than the
  // player.
  for (int i = 0; i < 100000 && client.battles.running(); ++i) runFrame(200ms);
  Dialog_BossResults& results = client.dialogs.get<Dialog_BossResults>();
  ASSERT_TRUE(waitUntil([&] { return client.frame.isOpen(results); }));
  pass(1);
  const InventoryItem* shards =
      user().inventoryGenericItem(AllItemsDatabase::ExtractShardId("c_yellow_wyvern"));  // the boss in sand
  ASSERT_TRUE(shards);
  EXPECT_EQ(shards->amount, 1u);
  EXPECT_EQ(user().stats.boss_kills, 1u);

  ASSERT_TRUE(results.btn_rewads.visible);
  const std::uint32_t coins = user().softCurrency();
  click(results.btn_rewads);
  pass(1);
  tap(device, "YES");
  pass(6);
  ASSERT_TRUE(waitUntil([&] { return user().softCurrency() > coins; }));
  EXPECT_EQ(user().softCurrency(), coins + client.session->server_vars.REWADS_BOSSCOINS_REWARD);
  pass(1);
  click(client.dialogs.get<Dialog_CollectedResources>().btn_close);
  pass(1);
  EXPECT_FALSE(results.btn_rewads.enabled()) << "once for each victory";
  click(results.btn_close);
  ASSERT_TRUE(waitUntil([&] { return mapIsShown(); }));
}

TEST_F(WorldMapTest, bossShowsItsRunesAndCanBeRevived) {
  const Cell boss{.state = Cell::STATE_DISCOVERED,
                  .content = Cell::CONTENT_ENCOUNTER,
                  .encounter = Cell::ENCOUNTER_BOSS,
                  .encounter_value = Cell::ENCOUNTERVALUE_BOSS_RUNE};
  sendDiscoveries({{north, boss}});
  server::Game& game = server->game();
  game.change([&] {
    const std::string id = user().qvuid();
    game.clan("WOLVES")->add(id);  // this clan's fountain can revive bosses
    game.player(id).user().update({{"clan_tag", "WOLVES"}, {"respts_extra", 2}});
  });
  client.requests.renewSession();
  pass(1);
  openMap();
  const std::uint32_t runes = user().runes();
  touch(north);
  ASSERT_TRUE(waitUntil([&] { return client.battles.running(); }));
  client.battles.end({.victory = true});
  Dialog_BossResults& results = client.dialogs.get<Dialog_BossResults>();
  ASSERT_TRUE(waitUntil([&] { return client.frame.isOpen(results); }));
  const gui::TextField& amount = results.textField("wg_win.lbl_shards");
  EXPECT_TRUE(amount.visible);
  EXPECT_EQ(amount.text(), "x" + std::to_string(user().runes() - runes));
  EXPECT_GT(user().runes(), runes + 1);
  pass(1);
  click(results.btn_close);
  ASSERT_TRUE(waitUntil([&] { return mapIsShown(); }));
  pass(1);

  // The boss can be revived. If the answer is lost, the second attempt isn't paid again.
  const std::uint32_t points = user().ressurectionPoints();
  for (const bool isSilent : {true, false}) {
    if (isSilent) pauseServer();
    touch(north);
    pass(1);
    tap(device, "YES");
    if (!isSilent) break;
    closeFailure();
    resumeServer();
    click(screen.btn_back);
    ASSERT_TRUE(waitUntil([&] { return !mapIsShown(); }));
    openMap();
  }
  ASSERT_TRUE(waitUntil([&] { return client.battles.running(); }));
  EXPECT_EQ(user().ressurectionPoints(), points - 1);

  // Players who fight too often get no reward, but don't lose anything.
  game.change([&] {
    server::Player& player = game.player(user().qvuid());
    player.user()["bonus_hp"] = 1;
    player.record["fights"]["hour"] = {{player.now, 40}};
  });
  user().setBonusHP();
  client.battles.end({.victory = true});
  const auto& notice = client.dialogs.get<Dialog_NoticeMsgBox>();
  ASSERT_TRUE(waitUntil([&] { return client.frame.isOpen(notice); }));
  EXPECT_TRUE(waitUntil([&] { return user().hasBonusHP(); }));
}

// Bosses of the same tier always have the same cards; the rest is random.
TEST_F(WorldMapTest, bossesGrowStrongerWithTheDistance) {
  const auto bossAt = [&](double power, bool ressurected = false, std::uint32_t seed = 1) {
    runtime::PRNG chance(seed);
    return bossFight(*client.session, {"c_red_monk.png", "Monk", power, "air", ressurected}, chance);
  };
  const BattleData weakest = bossAt(0), strongest = bossAt(1), risen = bossAt(0.5, true);
  EXPECT_EQ(weakest.players[1].hp, 2u);
  EXPECT_THAT(weakest.players[1].deck,
              testing::StartsWith("c_blue_sprite:5;c_green_driad:5;c_red_musketer:5;"));
  EXPECT_THAT(weakest.players[1].card_levels, testing::IsEmpty());
  EXPECT_EQ(weakest.board, "mode_boss1");
  EXPECT_DOUBLE_EQ(weakest.stupid_move_chance, 0.3);
  EXPECT_EQ(strongest.players[1].hp, 8u);
  EXPECT_EQ(strongest.stupid_move_chance, 0);
  EXPECT_EQ(risen.players[1].hp, 6u);
  for (const auto& [id, level] : risen.players[1].card_levels) EXPECT_EQ(level, 4u) << id;
  const BattleData again = bossAt(1, false, 2);
  EXPECT_EQ(again.players[1].card_levels, strongest.players[1].card_levels);
  EXPECT_EQ(again.players[1].rating, strongest.players[1].rating);
  EXPECT_EQ(again.players[0].hand.size(), 6u);

  const std::string id = user().currentDeck().allUnitCardIds().front();
  InventoryCard& unit = *user().inventoryCard(id);
  unit.setLevel(2);
  EXPECT_EQ(bossAt(1).players[0].card_levels, (DeckPreset::Cards{{id, 2}})) << "the player's upgrades count";
  unit.setLevel(0);  // the server doesn't know of the upgrade

  const std::uint32_t health = strongest.players[0].hp;
  user().setBonusHP();
  EXPECT_EQ(bossAt(1).players[0].hp, health + 1) << "the library's bonus health";
}

}  // namespace
}  // namespace lobby
