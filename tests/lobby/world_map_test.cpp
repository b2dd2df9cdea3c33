// A player's visits to the world map, and the bosses there.
#include "core/cell.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/boss_fight.h"
#include "lobby/dialogs/dialog_boss_results.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_deck.h"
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

constexpr OffsetCoord northOfCastle{32, 31}, fartherNorth{32, 30}, southOfCastle{32, 33};
constexpr Cell goldMine{.state = Cell::STATE_DISCOVERED,
                        .content = Cell::CONTENT_ENCOUNTER,
                        .encounter = Cell::ENCOUNTER_RESOURCE};
constexpr Cell bossWithRunes{.state = Cell::STATE_DISCOVERED,
                             .content = Cell::CONTENT_ENCOUNTER,
                             .encounter = Cell::ENCOUNTER_BOSS,
                             .encounter_value = Cell::ENCOUNTERVALUE_BOSS_RUNE};
constexpr Cell bossInSandWithShard{.setting_id = Cell::SETTING_SAND,
                                   .state = Cell::STATE_DISCOVERED,
                                   .content = Cell::CONTENT_ENCOUNTER,
                                   .encounter = Cell::ENCOUNTER_BOSS,
                                   .encounter_value = Cell::ENCOUNTERVALUE_BOSS_CARD_SHARD};
constexpr Cell smallChest{
    .state = Cell::STATE_DISCOVERED, .content = Cell::CONTENT_ENCOUNTER, .encounter = Cell::ENCOUNTER_CHEST};

struct WorldMapTest : WithAdverts {
  Device& device = startGame("anna");
  Client& client = *device.client;
  Screen_WorldMap& map = client.screens.get<Screen_WorldMap>();

  WorldMapTest() {
    EXPECT_TRUE(waitForLogin(device));
    skipLesson(device);
    wait(1s);
  }
  User& user() { return device.user(); }
  // Stores discovered cells on the server. Each costs an exploration point.
  void saveDiscoveredCells(const std::vector<std::pair<OffsetCoord, Cell>>& cells) {
    std::string queue;  // a slot and a packed cell for each discovery, such as "0;4711;1;4712"
    for (const auto& [place, cell] : cells) {
      const int slot = numSavedCells_++;
      const auto packedCell = CellWord::PackCellWithCoords(cell.storageValue(), place.col, place.row);
      if (!queue.empty()) queue += ";";
      queue += std::to_string(slot) + ";" + std::to_string(packedCell);
    }
    bool stored = false;
    client.server.Command("worldmap", "commit_queue",
                          {{"queue", queue}, {"expts_used", cells.size()}, {"respt_used", false}},
                          [&](const runtime::RecordPtr& answer) { stored = answer != nullptr; });
    ASSERT_TRUE(waitUntil([&] { return stored; }));
    user().consumeExplorationPoints(static_cast<std::uint32_t>(cells.size()));
  }
  // Determines what the player finds in the next unexplored cell. Call this before opening the map.
  enum Discovery { nothing, resource, boss, chest };
  void setNextDiscovery(Discovery discovery) {
    std::vector<std::uint32_t> chances(4);  // in percent
    chances[discovery] = 100;
    client.options.worldmap_encounter_generators = chances;
  }
  bool mapIsShown() { return screenIsShown<Screen_WorldMap>(device); }
  // Whether the player is told that a request is being processed, or that it has failed
  bool requestNoticeIsShown() { return client.dialogs.get<Dialog_Process>().stage() != nullptr; }
  bool loadingScreenIsOpen() { return client.frame.isOpen(client.screens.get<Screen_WorldMapLoading>()); }
  void openMap() {
    client.navigator.showWorldMap();
    ASSERT_TRUE(waitForScreen<Screen_WorldMap>(device));
    runFrame();
  }
  void leaveMap() {
    tap(map.btn_back);
    ASSERT_TRUE(waitUntil([&] { return !mapIsShown(); }));
  }
  using LobbyFixture::tap;
  void tap(const runtime::DisplayObject& control) { tap(device, control); }
  // Returns the cell's place on the display. The castle must be in the middle.
  Point placeOf(OffsetCoord cell) {
    const runtime::Stage& stage = device.application->stage;
    const Point middle{stage.stageWidth() / 2., stage.stageHeight() / 2.};
    constexpr OffsetCoord castle{32, 32};
    return middle + (centerOf(cell) - centerOf(castle)) * Viewport(*device.application).scale();
  }
  void tapCell(OffsetCoord cell) { tap(device, placeOf(cell)); }
  // Waits until this number of points flashes red.
  bool waitForFlash(const char* label) {
    return waitUntil([&] { return map.textField(label).color != runtime::Color(); });
  }
  void closeFailureNotice() { LobbyFixture::closeFailureNotice(device); }
  // Begins the fight against the boss to the north of the castle, and ends it with a victory. Then the
  // results are shown.
  void defeatBoss() {
    tapCell(northOfCastle);
    ASSERT_TRUE(waitUntil([&] { return client.battles.running(); }));
    client.battles.end({.victory = true});
    ASSERT_TRUE(waitForDialog<Dialog_BossResults>(device));
  }
  // Closes the results of a fight. The map then opens again.
  void closeResults() {
    wait(1s);
    tap(client.dialogs.get<Dialog_BossResults>().btn_close);
    ASSERT_TRUE(waitForScreen<Screen_WorldMap>(device));
    wait(1s);
  }
  // Closes the dialogs that show what the player has found.
  void closeFinds() {
    wait(1s);
    while (client.frame.modalDialog()) {  // a miner may be found, too
      tap(client.dialogs.get<Dialog_CollectedResources>().btn_close);
      wait(1s);
    }
  }

 private:
  int numSavedCells_ = 0;
};

// There is a gold mine to the north of the castle, and an unexplored cell to the south.
TEST_F(WorldMapTest, reopenedMapContainsExploredCellsAndNoTakenLoot) {
  saveDiscoveredCells({{northOfCastle, goldMine}});
  setNextDiscovery(nothing);
  const std::uint32_t points = user().explorationPoints(), coins = device.coins();
  const Panel_LobbyTop& lobbysTopPanel = client.screens.get<Panel_LobbyTop>();

  openMap();
  EXPECT_FALSE(lobbysTopPanel.visible);
  tapCell(southOfCastle);
  EXPECT_EQ(user().explorationPoints(), points - 1) << "exploring a cell should cost a point";
  tapCell(northOfCastle);
  ASSERT_TRUE(waitForDialog<Dialog_CollectedResources>(device));
  wait(1s);
  tap(client.dialogs.get<Dialog_CollectedResources>().btn_close);
  wait(1s);
  const bool hasFoundMiner = user().miners() > 0;  // at random
  const bool isMinerAnnounced = client.frame.modalDialog() != nullptr;
  EXPECT_EQ(isMinerAnnounced, hasFoundMiner);
  closeFinds();
  EXPECT_GT(device.coins(), coins) << "the player should receive the mine's coins";

  leaveMap();
  EXPECT_TRUE(lobbysTopPanel.visible);
  EXPECT_FALSE(loadingScreenIsOpen());

  const std::uint32_t coinsAfterFirstVisit = device.coins();
  openMap();
  tapCell(northOfCastle);
  wait(1s);
  EXPECT_EQ(device.coins(), coinsAfterFirstVisit) << "the mine should be empty";
  tapCell(southOfCastle);
  wait(1s);
  EXPECT_EQ(user().explorationPoints(), points - 1) << "an explored cell shouldn't cost another point";
}

// The first tap explores the cell and finds a boss. Two more taps follow so quickly that they can't be meant
// for the boss.
TEST_F(WorldMapTest, repeatedTapsOnACellDontStartItsEncounter) {
  setNextDiscovery(boss);
  openMap();
  const Point cell = placeOf(southOfCastle);
  for (int taps = 0; taps < 3; ++taps) {
    device.application->stage.press(cell);
    runFrame(60ms);
    device.application->stage.release(cell);
    runFrame(140ms);
  }
  wait(1s);
  EXPECT_TRUE(mapIsShown()) << "no battle should begin";
  EXPECT_FALSE(client.frame.modalDialog()) << "no dialog should open";

  tap(device, cell);
  ASSERT_TRUE(waitForBattle(device)) << "a later tap should start the fight";
  retreat(device);
}

TEST_F(WorldMapTest, discoveriesAreSavedWhenTheGameIsClosed) {
  openMap();
  tapCell(southOfCastle);  // explores it
  saveAndCloseGame(device);

  const Device& restartedDevice = startAndLogIn("anna");
  runtime::RecordPtr savedMap;
  restartedDevice.client->server.Command("worldmap", "load", Record::object(),
                                         [&](const runtime::RecordPtr& answer) { savedMap = answer; });
  ASSERT_TRUE(waitUntil([&] { return savedMap != nullptr; }));
  EXPECT_TRUE(savedMap->contains("storage")) << "this field is missing if no cell is explored";
}

// The map can be requested in two ways: `showWorldMap` begins a visit, and `reenterWorldMap` continues it
// after another view. If the map is already open, both only return to it.
TEST_F(WorldMapTest, mapOpensOnceHoweverOftenItIsRequested) {
  client.navigator.reenterWorldMap();
  runFrame();
  client.navigator.showWorldMap();  // while the map is still loading
  ASSERT_TRUE(waitForScreen<Screen_WorldMap>(device));
  client.navigator.showWorldMap();  // while it is open
  leaveMap();
  EXPECT_TRUE(waitForScreen<Screen_Lobby>(device)) << "no second map should be open below the first";

  client.navigator.reenterWorldMap();
  ASSERT_TRUE(waitForScreen<Screen_WorldMap>(device));
  client.navigator.reenterWorldMap();
  wait(1s);
  tap(map.btn_back);
  wait(1s);
  EXPECT_TRUE(screenIsShown<Screen_Lobby>(device)) << "no second map should be open below the first";
  EXPECT_THAT(device.log, testing::IsEmpty()) << "the client shouldn't log anything";
}

// The player opens the shop above the map. The shop has the lobby's panel at the top, and the map hasn't.
TEST_F(WorldMapTest, requestingTheMapClosesTheShopAboveIt) {
  const Panel_LobbyTop& lobbysTopPanel = client.screens.get<Panel_LobbyTop>();
  client.navigator.reenterWorldMap();
  ASSERT_TRUE(waitForScreen<Screen_WorldMap>(device));
  wait(1s);
  client.navigator.showShop(ShopItemType::CATEGORY_VIP, {});
  EXPECT_TRUE(lobbysTopPanel.visible);

  client.navigator.showWorldMap();
  EXPECT_TRUE(mapIsShown()) << "the map shouldn't be loaded again";
  EXPECT_FALSE(lobbysTopPanel.visible);

  tap(map.btn_back);
  wait(1s);
  EXPECT_TRUE(screenIsShown<Screen_Lobby>(device)) << "neither the shop nor a second map should be open";
  EXPECT_TRUE(lobbysTopPanel.visible);
  EXPECT_THAT(device.log, testing::IsEmpty()) << "the client shouldn't log anything";
}

// The player explores a cell, and then tries to empty a mine. Before the mine is emptied, the server has to
// save the explored cell, but it has stopped.
TEST_F(WorldMapTest, mineKeepsItsCoinsIfTheMapCantBeSaved) {
  saveDiscoveredCells({{northOfCastle, goldMine}});
  openMap();
  const std::uint32_t coins = device.coins();
  stopServer();
  tapCell(southOfCastle);  // explores it
  tapCell(northOfCastle);  // the mine
  closeFailureNotice();
  EXPECT_TRUE(mapIsShown()) << "the map should stay open";

  startServer();
  wait(5s);  // until the game has reconnected
  tapCell(northOfCastle);
  EXPECT_TRUE(waitUntil([&] { return device.coins() > coins; })) << "the mine should still contain its coins";
}

// The player opens the shop from the map. Leaving the shop loads the map again, but the server can't be
// reached.
TEST_F(WorldMapTest, loadingScreenClosesIfTheServerFails) {
  openMap();
  stopServer();
  tap(map.btn_add_expts);  // opens the shop
  ASSERT_TRUE(waitForScreen<Screen_Shop>(device));
  wait(1s);
  tap(client.screens.get<Screen_Shop>().btn_back);
  EXPECT_TRUE(loadingScreenIsOpen());

  closeFailureNotice();
  EXPECT_FALSE(loadingScreenIsOpen()) << "it has no button with which the player could leave it";
}

// The server doesn't answer when the player empties a mine, so the player tries it again.
TEST_F(WorldMapTest, secondAttemptToEmptyAMineSucceeds) {
  saveDiscoveredCells({{northOfCastle, goldMine}});
  openMap();
  const std::uint32_t coins = device.coins();
  pauseServer();
  tapCell(northOfCastle);
  closeFailureNotice();
  tapCell(northOfCastle);
  resumeServer();
  ASSERT_TRUE(waitUntil([&] { return device.coins() > coins; }));
  closeFinds();
  EXPECT_FALSE(requestNoticeIsShown()) << "the server shouldn't reject the second attempt";

  const std::uint32_t coinsWithLoot = device.coins();
  tapCell(northOfCastle);
  wait(1s);
  EXPECT_EQ(device.coins(), coinsWithLoot) << "after the second attempt, the mine should be empty";
}

// When the player leaves the map, the client sends the explored cell to the server. There is no answer, so
// the player is told of a failure. Then the map closes, and the client sends the cell again.
TEST_F(WorldMapTest, exploredCellCostsOnePointIfItIsSavedLate) {
  openMap();
  const std::uint32_t points = user().explorationPoints();
  pauseServer();
  tapCell(southOfCastle);  // explores it
  tap(map.btn_back);
  closeFailureNotice();
  resumeServer();
  ASSERT_TRUE(waitUntil([&] { return !mapIsShown(); }));
  wait(2s);  // by then, the late answer has arrived
  EXPECT_EQ(user().explorationPoints(), points - 1) << "the late answer shouldn't change the points again";
}

TEST_F(WorldMapTest, cellsAreNotDiscoveredWithoutPoints) {
  checksNextLogin = false;  // the server doesn't know that the points are used up, and would return them
  openMap();
  user().consumeExplorationPoints(user().explorationPoints());

  tapCell(southOfCastle);
  EXPECT_TRUE(waitForFlash("lbl_expts_value")) << "the number of exploration points should flash";

  tap(map.btn_back);
  EXPECT_FALSE(mapIsShown()) << "the map should close at once, since there is no discovered cell to be saved";
}

// The player has explored the whole map. Each visit begins with the question whether to reset it.
TEST_F(WorldMapTest, exploredMapIsOnlyResetWithThePlayersConsent) {
  editPlayerOnServer(user().qvuid(), [](server::Player& player) {
    constexpr Cell explored{.state = Cell::STATE_DISCOVERED};
    Record& savedCells = player.record["worldmap"] = Record::array();
    for (int column = 0; column < 64; ++column) {
      for (int row = 0; row < 64; ++row) {
        savedCells.push_back(CellWord::PackCellWithCoords(explored.storageValue(), column, row));
      }
    }
  });
  const std::uint32_t points = user().explorationPoints();
  // Opens the map, and answers whether to reset it.
  const auto openMapAndAnswer = [&](const char* answer) {
    client.navigator.showWorldMap();
    ASSERT_TRUE(waitForButton(device, answer));
    wait(1s);
    tap(device, answer);
    ASSERT_TRUE(waitForScreen<Screen_WorldMap>(device));
    wait(1s);
  };
  openMapAndAnswer("NO");
  tapCell(southOfCastle);
  EXPECT_EQ(user().explorationPoints(), points) << "the cell should still be explored";
  leaveMap();
  client.session->last_worldmap_viewport_target_ws = centerOf({1, 1});  // as if the player had scrolled there

  setNextDiscovery(nothing);
  openMapAndAnswer("YES");
  tapCell(southOfCastle);
  EXPECT_EQ(user().explorationPoints(), points - 1)
      << "the cell should be unexplored again, and the castle in the middle";
  leaveMap();

  openMap();  // without the question
}

// When the player taps the boss, the client first has to load the player's data again. Then the fight begins.
// The player doesn't tap in it. After three missed turns, the side with more health wins. This is the player,
// because a boss so near the castle is weak.
TEST_F(WorldMapTest, oneTapOnABossStartsAFightThatLeadsBackToTheMap) {
  saveDiscoveredCells({{northOfCastle, bossWithRunes}});
  openMap();
  client.requests.renewSession();  // the client loads the player's data before the next request
  tapCell(northOfCastle);
  ASSERT_TRUE(waitForBattle(device)) << "the fight should begin without a second tap";
  for (int i = 0; i < 100000 && client.battles.running(); ++i) runFrame(200ms);

  ASSERT_TRUE(waitForDialog<Dialog_BossResults>(device));
  EXPECT_EQ(user().stats.boss_kills, 1u) << "the player should have won";
  wait(1s);
  tap(client.dialogs.get<Dialog_BossResults>().btn_close);
  EXPECT_TRUE(waitForScreen<Screen_WorldMap>(device));
}

// The player's deck lacks a card, and bosses can only be fought with a complete one.
TEST_F(WorldMapTest, mapReturnsAfterTheDeckWasCompletedForABoss) {
  saveDiscoveredCells({{northOfCastle, bossWithRunes}});
  user().currentDeck().setCardsNumber("c_red_musketer", 4);  // instead of 5
  openMap();
  tapCell(northOfCastle);
  ASSERT_TRUE(waitForButton(device, "YES"));  // opens the deck
  wait(1s);
  tap(device, "YES");
  ASSERT_TRUE(waitForScreen<Screen_Deck>(device));
  wait(1s);
  const Screen_Deck& deck = client.screens.get<Screen_Deck>();
  tap(dynamic_cast<gui::Symbol&>(*deck.first_unit_card_slot).button("btn_increase"));
  tap(deck.btn_back);
  ASSERT_TRUE(waitForScreen<Screen_WorldMap>(device));
  wait(1s);
  defeatBoss();
}

// Bosses block the cells around them. The player finds one to the north of the castle.
TEST_F(WorldMapTest, cellsBehindABossCanBeExploredAfterItsDefeat) {
  setNextDiscovery(boss);
  openMap();
  tapCell(northOfCastle);
  wait(1s);
  const std::uint32_t points = user().explorationPoints();
  tapCell(fartherNorth);
  EXPECT_EQ(user().explorationPoints(), points) << "the boss should block this cell";

  defeatBoss();
  closeResults();
  tapCell(fartherNorth);
  EXPECT_EQ(user().explorationPoints(), points - 1);
  leaveMap();  // saves the cell
}

TEST_F(WorldMapTest, bossesInSandGuardShardsOfTheWyvern) {
  saveDiscoveredCells({{northOfCastle, bossInSandWithShard}});
  openMap();
  defeatBoss();
  const InventoryItem* shards = user().inventoryGenericItem("shrd_wyvern");
  ASSERT_TRUE(shards) << "the player should receive the shard";
  EXPECT_EQ(shards->amount, 1u);
}

TEST_F(WorldMapTest, bossGuardsAKeyIfThePlayerOwnsItsCard) {
  editPlayerOnServer(user().qvuid(), [](server::Player& player) {
    const Record oneCard{{"N", 1}, {"L", 0}};  // not upgraded
    itemsOf(player)["c_yellow_wyvern"] = oneCard;
  });
  client.requests.renewSession();
  saveDiscoveredCells({{northOfCastle, bossInSandWithShard}});
  openMap();
  const std::uint32_t keys = user().chestkeys();
  defeatBoss();
  EXPECT_EQ(user().chestkeys(), keys + 1);
}

// New players have no warehouse, in which chests are stored.
TEST_F(WorldMapTest, chestStaysOnTheMapIfThereIsNoRoomForIt) {
  saveDiscoveredCells({{northOfCastle, smallChest}});
  openMap();
  for (const char* attempt : {"first attempt", "second attempt"}) {
    tapCell(northOfCastle);
    EXPECT_TRUE(waitForDialog<Dialog_NewTrophy>(device)) << attempt;
    wait(1s);
    closeDialogs(device);
  }
}

TEST_F(WorldMapTest, bossResultsShowTheWonRunesAndOfferOneVideoForCoins) {
  saveDiscoveredCells({{northOfCastle, bossWithRunes}});
  openMap();
  const std::uint32_t runes = user().runes();
  defeatBoss();
  const std::uint32_t wonRunes = user().runes() - runes;
  EXPECT_GT(wonRunes, 1) << "the boss should guard several runes";
  const Dialog_BossResults& results = client.dialogs.get<Dialog_BossResults>();
  const gui::TextField& shownRunes = results.textField("wg_win.lbl_shards");
  EXPECT_TRUE(shownRunes.visible);
  EXPECT_EQ(shownRunes.text(), "x" + std::to_string(wonRunes));

  wait(1s);
  const gui::Button& videoButton = results.btn_rewads;
  ASSERT_TRUE(videoButton.visible);
  const std::uint32_t coins = device.coins();
  const std::uint32_t coinsForVideo = client.session->server_vars.REWADS_BOSSCOINS_REWARD;
  tap(videoButton);
  wait(1s);
  tap(device, "YES");  // starts the video, which takes some seconds
  ASSERT_TRUE(waitUntil([&] { return device.coins() > coins; }));
  wait(1s);
  EXPECT_EQ(device.coins(), coins + coinsForVideo);

  tap(client.dialogs.get<Dialog_CollectedResources>().btn_close);
  wait(1s);
  EXPECT_FALSE(videoButton.enabled()) << "each victory should only offer one video";
}

// The player has defeated the boss to the north of the castle, and can revive it. The map is open.
struct BossRevivalTest : WorldMapTest {
  BossRevivalTest() {
    saveDiscoveredCells({{northOfCastle, bossWithRunes}});
    const std::string id = user().qvuid();
    editPlayerOnServer(id, [&](server::Player& player) {
      server->game().clan("WOLVES")->add(id);  // this clan's fountain can revive bosses
      const int revivalPoints = 2;
      player.user().update({{"clan_tag", "WOLVES"}, {"respts_extra", revivalPoints}});
    });
    client.requests.renewSession();
    wait(1s);
    openMap();
    defeatBoss();
    closeResults();
  }
  // Pays a point to revive the defeated boss. If the server answers, this begins another fight.
  void reviveBossToFightAgain() {
    tapCell(northOfCastle);
    wait(1s);
    tap(device, "YES");
  }
};

// The server's answer to the first attempt is late, so the player leaves the map and tries again.
TEST_F(BossRevivalTest, revivalOfABossIsPaidOnce) {
  const std::uint32_t revivalPoints = user().ressurectionPoints();
  pauseServer();
  reviveBossToFightAgain();
  closeFailureNotice();
  resumeServer();
  leaveMap();

  openMap();
  reviveBossToFightAgain();
  ASSERT_TRUE(waitUntil([&] { return client.battles.running(); }));
  EXPECT_EQ(user().ressurectionPoints(), revivalPoints - 1);
}

TEST_F(BossRevivalTest, revivalPointsFlashIfNoneIsLeft) {
  checksNextLogin = false;  // the server doesn't know that the points are used up, and would return them
  user().consumeRessurectionPoints(user().ressurectionPoints());
  tapCell(northOfCastle);
  EXPECT_TRUE(waitForFlash("wg_respts.lbl_respts_value"));
}

// A fight uses up the player's bonus health. But players who fight too often get no reward for a victory, and
// then they keep the bonus health, too. The client only learns this from the server's answer. Until then, it
// shows the player without the bonus health.
TEST_F(BossRevivalTest, unrewardedVictoryKeepsTheBonusHealth) {
  reviveBossToFightAgain();
  ASSERT_TRUE(waitUntil([&] { return client.battles.running(); }));
  editPlayerOnServer(user().qvuid(), [](server::Player& player) {
    player.user()["bonus_hp"] = 1;
    const int mostFightsPerHour = 40;
    const Record fightsNow = {player.now, mostFightsPerHour};  // a time, and how many fights ended then
    player.record["fights"]["hour"] = Record::array({fightsNow});
  });
  user().setBonusHP();  // since the client doesn't know of the changes on the server

  client.battles.end({.victory = true});
  ASSERT_TRUE(waitForDialog<Dialog_NoticeMsgBox>(device))
      << "the player should be told that the victory isn't rewarded";
  EXPECT_FALSE(user().hasBonusHP()) << "the client should deduct it first, as after each fight";
  EXPECT_TRUE(waitUntil([&] { return user().hasBonusHP(); }))
      << "then the client should load it again from the server, which hasn't deducted it";
}

// Tests what the lobby passes to the battle module for a fight.
struct BossFightTest : WorldMapTest {
  struct TestedBoss {
    double power = 0;  // 0 beside the castle, 1 in the map's corners
    bool isRevived = false;
    std::uint32_t seed = 1;  // for what is random in the fight
  };
  BattleData fightAgainst(const TestedBoss& boss) {
    runtime::PRNG chance(boss.seed);
    return bossFight(*client.session, {"c_red_monk.png", "Monk", boss.power, "air", boss.isRevived}, chance);
  }
  static const BattleData::Player& playerOf(const BattleData& fight) { return fight.players[0]; }
  static const BattleData::Player& bossOf(const BattleData& fight) { return fight.players[1]; }
};

// The power of a boss is 0 beside the castle, and 1 in the map's corners.
TEST_F(BossFightTest, powerfulBossesHaveMoreHealthAndMakeNoMistakes) {
  const BattleData weakestFight = fightAgainst({.power = 0});
  EXPECT_EQ(bossOf(weakestFight).hp, 2u);
  const std::string simpleCards = "c_blue_sprite:5;c_green_driad:5;c_red_musketer:5;";  // five of each
  EXPECT_THAT(bossOf(weakestFight).deck, testing::StartsWith(simpleCards));
  EXPECT_THAT(bossOf(weakestFight).card_levels, testing::IsEmpty()) << "its cards shouldn't be upgraded";
  EXPECT_EQ(weakestFight.board, "mode_boss1") << "fights near the castle always have this board";
  EXPECT_DOUBLE_EQ(weakestFight.stupid_move_chance, 0.3) << "the weakest boss should often make mistakes";

  const BattleData strongestFight = fightAgainst({.power = 1});
  EXPECT_EQ(bossOf(strongestFight).hp, 8u);
  EXPECT_EQ(strongestFight.stupid_move_chance, 0) << "the strongest boss shouldn't make mistakes";
}

// At half the greatest power, a boss has 3 health points and cards of different levels.
TEST_F(BossFightTest, revivedBossesHaveTwiceTheHealthAndOneLevelForAllCards) {
  const BattleData fight = fightAgainst({.power = 0.5});
  const BattleData revivedFight = fightAgainst({.power = 0.5, .isRevived = true});
  EXPECT_EQ(bossOf(fight).hp, 3u);
  EXPECT_EQ(bossOf(revivedFight).hp, 2 * 3u);

  const std::uint32_t levelOfAllCards = 4;                             // for a revived boss of this power
  const DeckPreset::Cards& levels = bossOf(revivedFight).card_levels;  // by the cards' ids
  EXPECT_FALSE(levels.empty());
  for (const auto& [id, level] : levels) EXPECT_EQ(level, levelOfAllCards) << id;
}

TEST_F(BossFightTest, bossHasTheSameCardLevelsAndRatingInEachFight) {
  const BattleData fight = fightAgainst({.power = 1, .seed = 1});
  const BattleData nextFight = fightAgainst({.power = 1, .seed = 2});
  EXPECT_EQ(bossOf(nextFight).card_levels, bossOf(fight).card_levels);
  EXPECT_EQ(bossOf(nextFight).rating, bossOf(fight).rating);
}

TEST_F(BossFightTest, playerHasSixCardsAndAllUpgradesInBossFights) {
  const BattleData fight = fightAgainst({.power = 1});
  EXPECT_EQ(playerOf(fight).hand.size(), 6u);

  const std::string card = user().currentDeck().allUnitCardIds().front();
  const std::uint32_t upgradedLevel = 2;
  user().inventoryCard(card)->setLevel(upgradedLevel);
  const DeckPreset::Cards levelsOfUpgradedCards = {{card, upgradedLevel}};
  EXPECT_EQ(playerOf(fightAgainst({.power = 1})).card_levels, levelsOfUpgradedCards);
  user().inventoryCard(card)->setLevel(0);  // as on the server, since the fixture compares it at the end
}

TEST_F(BossFightTest, bonusHealthIsOnePointInBossFights) {
  const BattleData fight = fightAgainst({.power = 1});
  user().setBonusHP();  // as if bought in the library
  const BattleData fightWithBonus = fightAgainst({.power = 1});
  EXPECT_EQ(playerOf(fightWithBonus).hp, playerOf(fight).hp + 1);
}

}  // namespace
}  // namespace lobby
