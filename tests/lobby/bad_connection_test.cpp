// The connection of a phone often stalls instead of breaking. The player is then told that the server doesn't
// answer, although it has carried out the request.
#include <sys/resource.h>

#include <csignal>

#include "core/cell.h"
#include "core/duel_signature.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/duels.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/dialogs/dialog_duel_results.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/events/daily_bonus.h"
#include "lobby/screens/screen_matchmaking.h"
#include "lobby/screens/screen_raid.h"
#include "tests/lobby/bad_connection_fixture.h"

namespace lobby {
namespace {

using runtime::RecordPtr, runtime::toUnsigned;

struct BadConnectionTest : BadConnectionFixture {};

TEST_F(BadConnectionTest, RepeatedPurchaseAfterALostAnswerIsPaidOnce) {
  const std::uint32_t emeralds = emeraldsOnServer();
  actWithLateAnswer([&] { buyBooster(); });
  EXPECT_THAT(answers, testing::ElementsAre(nullptr));
  buyBooster();
  ASSERT_TRUE(waitUntil([&] { return answers.size() == 2; }));
  ASSERT_TRUE(answers[1]);
  const std::uint32_t price = emeralds - emeraldsOnServer();
  EXPECT_GT(price, 0);
  EXPECT_EQ((*answers[1])["hardcurrency"], emeralds - price);
  buyBooster();
  ASSERT_TRUE(waitUntil([&] { return answers.size() == 3; }));
  EXPECT_EQ(emeraldsOnServer(), emeralds - 2 * price) << "a later tap is another purchase";

  // A late answer also reaches the client if the player does something else instead of repeating the
  // purchase.
  actWithLateAnswer([&] { buyBooster(); });
  const InventoryCard* card = user().cards().begin()->second.get();
  EXPECT_EQ(user().hardCurrency(), emeralds) << "the late answers aren't applied yet";
  sendRequest("time.sync", Record::object());
  ASSERT_TRUE(waitUntil([&] { return answers.size() == 5; }));
  EXPECT_EQ(user().hardCurrency(), emeralds - 3 * price);
  EXPECT_EQ(user().cards().begin()->second.get(), card) << "views keep pointers to it";
  EXPECT_THAT(device->log, testing::IsEmpty());
}

TEST_F(BadConnectionTest, PurchaseRetriedForMinutesIsPaidOnce) {
  const std::uint32_t emeralds = emeraldsOnServer();
  actWithLateAnswer([&] { buyBooster(); });
  ASSERT_TRUE(waitUntil([&] { return emeraldsOnServer() < emeralds; }));
  const std::uint32_t left = emeraldsOnServer();
  for (int press = 0; press < 3; ++press) {
    wait(40s, /*frame=*/100ms);
    stopServer();
    wait(press * 1s);  // in some cases, the game notices the lost connection before the next tap
    buyBooster();
    ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
    tap(*device, "GOT IT");
    startServer();
    wait(10s);  // the client renews its session
  }
  buyBooster();
  wait(2s);
  EXPECT_EQ(emeraldsOnServer(), left);
}

TEST_F(BadConnectionTest, DailyBonusIsOfferedAgainIfItsRequestWasLost) {
  const Dialog_DailyBonus& bonus = client->dialogs.get<Dialog_DailyBonus>();
  showDailyBonus(*client, client->completion([] {}));
  wait(1s);
  stopServer();
  tap(*device, bonus.btn_take);
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
  tap(*device, "GOT IT");
  wait(2s);
  EXPECT_FALSE(bonus.stage());
  startServer();
  client->requests.renewSession();
  ASSERT_TRUE(waitUntil([&] { return client->frame.isOpen(bonus); }));
  wait(1s);
  tap(*device, bonus.btn_take);
  ASSERT_TRUE(waitUntil([&] { return !client->session->dailybonus_stage; }));
  wait(3s);
  client->requests.renewSession();
  wait(3s);
  EXPECT_FALSE(bonus.stage()) << "the bonus was already received";
}

TEST_F(BadConnectionTest, PaidDungeonRunIsKeptIfItsAnswerIsLate) {
  const std::uint32_t emeralds = emeraldsOnServer(), price = client->session->server_vars.DUNGEON_PRICE;
  actWithLateAnswer([&] { client->navigator.enterDungeon(); });
  ASSERT_TRUE(waitUntil([&] { return emeraldsOnServer() == emeralds - price; }));
  sendRequest("time.sync", Record::object());
  ASSERT_TRUE(waitUntil([&] { return !answers.empty(); }));
  user().adjustHardCurrency(0);  // no emeralds are left, but the run is already paid
  client->navigator.showGameModeSelection();
  const runtime::TextField& shown =
      client->screens.get<Screen_MatchMaking>().textField("wg_dungeon_price.lbl_price");
  EXPECT_EQ(shown.text(), "0");
  client->navigator.enterDungeon();
  ASSERT_TRUE(waitUntil([&] { return client->battles.running(); }));
  EXPECT_EQ(emeraldsOnServer(), emeralds - price);
  EXPECT_EQ(user().hardCurrency(), emeralds - price);
  client->battles.end({.retreat = true});
  wait(1s);
  EXPECT_EQ(shown.text(), std::to_string(price)) << "the next run isn't free";
}

TEST_F(BadConnectionTest, PaidDungeonRunIsKeptIfTheGameIsClosedBeforeTheAnswer) {
  const std::uint32_t emeralds = emeraldsOnServer(), price = client->session->server_vars.DUNGEON_PRICE;
  pauseServer();
  client->navigator.enterDungeon();
  wait(30s);
  closeGame();
  resumeServer();
  logIn("ruth");
  ASSERT_TRUE(waitUntil([&] { return emeraldsOnServer() == emeralds - price; }));
  client->navigator.enterDungeon();
  ASSERT_TRUE(waitUntil([&] { return client->battles.running(); }));
  EXPECT_EQ(emeraldsOnServer(), emeralds - price);
  EXPECT_EQ(user().hardCurrency(), emeralds - price);
}

// A dungeon run that was interrupted by closing the game can be repeated once for free. A run that ended in
// any other way can't.
struct ClosedRunTest : BadConnectionTest {
  const std::uint32_t price = client->session->server_vars.DUNGEON_PRICE;
  std::uint32_t emeralds = emeraldsOnServer();

  void enterDungeon() {
    client->navigator.enterDungeon();
    if (!client->session->login->dungeon_is_free) {
      wait(1s);
      const gui::Button& yes = client->dialogs.get<Dialog_ConfirmationMsgBox>().btn_yes;
      if (yes.stage()) tap(*device, yes);
    }
    ASSERT_TRUE(waitUntil([&] { return client->battles.running(); }));
  }
  // Returns whether the restarted game offers to repeat the run.
  bool restartShowsOffer(const std::string& spoken = "en") {
    closeGame();
    language = spoken;
    device = &startAndLogIn("ruth");
    client = device->client.get();
    const char* text = spoken == "en"
                           ? "Your run in the dungeon was cut off. You can begin it again for free."
                           : "Ваш поход в Каземат прервался. Его можно начать заново бесплатно.";
    bool isTold = false;
    for (int i = 0; i < 5; ++i) {
      wait(1s);
      isTold |= textIsShown(*device, text);
      if (gui::Symbol* dialog = client->frame.modalDialog()) client->frame.closeModalDialog(*dialog);
    }
    EXPECT_EQ(isTold, client->session->login->dungeon_is_free && !was_told_);
    was_told_ = client->session->login->dungeon_is_free;
    return isTold;
  }
  Record roomsThere() {
    const Record run = recordOnServer()["dungeon"];
    return {run["boss_encounter_room"], run["chest_encounter_room"], run["target_recipe"]};
  }
  std::uint32_t paidRuns() { return (emeralds - emeraldsOnServer()) / price; }

 private:
  bool was_told_ = false;
};

TEST_F(ClosedRunTest, InterruptedDungeonRunCanBeRepeatedOnce) {
  for (const char* spoken : {"en", "ru"}) {
    const std::uint32_t before = paidRuns();
    enterDungeon();
    const Record rooms = roomsThere();
    wait(spoken == std::string("en") ? 20s : 0s);  // the game is closed in the first room, or while loading
    EXPECT_TRUE(restartShowsOffer(spoken));
    EXPECT_FALSE(restartShowsOffer()) << "the notice is shown once";
    enterDungeon();
    EXPECT_EQ(roomsThere(), rooms);
    EXPECT_EQ(paidRuns(), before + 1);
    EXPECT_FALSE(restartShowsOffer());
    enterDungeon();
    EXPECT_EQ(paidRuns(), before + 2);
    client->battles.end({.retreat = true});
    wait(1s);
    EXPECT_FALSE(restartShowsOffer()) << "the run was left by retreating";
  }
}

TEST_F(ClosedRunTest, FinishedDungeonRunIsRewardedIfItsEndIsReportedLate) {
  enterDungeon();
  wait(20s);
  pauseServer();
  const Record run = {{"mobs_killed", 3}};
  const std::uint32_t coins = user().softCurrency();
  client->battles.end({.victory = true, .extra = runtime::share(Record(run))});
  wait(200ms);
  closeGame();
  resumeServer();
  logIn("ruth");
  ASSERT_TRUE(waitUntil([&] { return user().softCurrency() > coins; }));
  EXPECT_FALSE(client->session->login->dungeon_is_free);
  EXPECT_FALSE(recordOnServer().contains("dungeon"));
}

TEST_F(ClosedRunTest, InterruptedDungeonRunStaysFreeIfTheServerDoesNotAnswer) {
  enterDungeon();
  EXPECT_TRUE(restartShowsOffer());
  pauseServer();
  client->navigator.enterDungeon();
  wait(1s);
  closeGame();
  resumeServer();
  logIn("ruth");
  ASSERT_TRUE(waitUntil([&] { return client->session->login->dungeon_is_free; }));
  enterDungeon();
  EXPECT_EQ(paidRuns(), 1u);
}

// The run that can be repeated was started on another device.
TEST_F(ClosedRunTest, InterruptedDungeonRunIsOnlyFreeOnTheDeviceThatStartedIt) {
  enterDungeon();
  const std::string player = user().qvuid();
  closeGame();
  editPlayerOnServer(player,
                     [](server::Player& owner) { owner.record["dungeon"]["number"] = "of another device"; });
  logIn("ruth");
  wait(3s);
  EXPECT_FALSE(client->session->login->dungeon_is_free);
}

TEST_F(BadConnectionTest, DeckCanBeSavedAfterOneOfItsCardsWasDissipated) {
  const std::vector<std::string> golden = user().inventorySpecialCardIds();
  const std::string card = *std::ranges::find_if(golden, [&](const std::string& id) {
    return !dynamic_cast<const InventorySpecialCard*>(user().inventoryCard(id))->black;
  });
  user().currentDeck().setCardsNumber(card, 0);
  user().currentDeck().appendCard(card, 1);
  actWithLateAnswer([&] { sendRequest("card.dissipate", {{"card_id", card}, {"all", true}}); });
  sendRequest("time.sync", Record::object());
  ASSERT_TRUE(waitUntil([&] { return answers.size() == 2; }));
  sendRequest("deck.save", user().serializeDeckPresetsDelta());
  ASSERT_TRUE(waitUntil([&] { return answers.size() == 3; }));
  ASSERT_TRUE(answers[2]);
  EXPECT_FALSE(answers[2]->contains("error"));
  EXPECT_FALSE(user().inventoryCard(card));
}

TEST_F(BadConnectionTest, OnlyRaidsThatBeginUseUpAnAttempt) {
  const std::uint32_t attempts = user().raidTrials();
  const auto choose = [&](std::size_t slot) {
    tap(*device, client->screens.get<Screen_Raid>().wg_slots[slot].btn_select);
  };
  client->navigator.searchRaid();
  wait(2s);
  actWithLateAnswer([&] { choose(1); });
  while (client->frame.modalDialog()) tap(*device, "OK"), wait(1s);
  EXPECT_EQ(recordOnServer()["user"]["raid_trials"], attempts - 1);
  choose(0);
  ASSERT_TRUE(waitUntil([&] { return client->battles.running(); }));
  EXPECT_EQ(recordOnServer()["user"]["raid_trials"], attempts - 1);
  EXPECT_EQ(user().raidTrials(), attempts - 1);
}

TEST_F(BadConnectionTest, PlayerWhoStopsWaitingLeavesTheQueue) {
  actWithLateAnswer([&] { client->matchmaking.search(); });
  wait(3s);
  const std::string absent = user().qvuid();
  logIn("vera");
  client->matchmaking.search();
  wait(3s);
  EXPECT_FALSE(server->game().duels.fights(absent));
}

// The report is also repeated after a restart of the game.
TEST_F(BadConnectionTest, ReportIsRepeatedUntilTheServerAnswers) {
  const auto report = [&] {
    client->requests.modalReport("misc", "practice_reward", Record::object(),
                                 [this](const RecordPtr& answer) { answers.push_back(answer); });
  };
  const auto coinsThere = [&] { return toUnsigned(recordOnServer()["user"]["free_soft_currency"]); };
  const std::uint32_t coins = user().softCurrency(), there = coinsThere(),
                      reward = user().withBonuses(ResourceType::COINS, rules->number("rules.practice.coins"));
  actWithLateAnswer(report);
  ASSERT_TRUE(waitUntil([&] { return answers.size() == 2; }));
  EXPECT_FALSE(answers[0]);
  ASSERT_TRUE(answers[1]) << "the report is repeated automatically";
  EXPECT_EQ(coinsThere(), there + reward);

  pauseServer();
  report();
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
  resumeServer();
  wait(3s);
  tap(*device, "GOT IT");
  ASSERT_EQ(answers.size(), 4u);
  EXPECT_TRUE(answers[3]) << "the report arrived while the notice was open";

  wait(60s);  // the time that the next battle takes
  stopServer();
  report();
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
  closeGame();
  startServer();
  logIn("ruth");
  ASSERT_TRUE(waitUntil([&] { return user().softCurrency() == coins + 3 * reward; }));
  EXPECT_EQ(coinsThere(), there + 3 * reward);
}

// The server can't write to its database for a while, because another program copies the file, or because the
// disk is full.
struct FullDiskTest : BadConnectionTest {
  void expectRetry(const std::function<void(const std::function<void()>& meanwhile)>& hinder) {
    const std::uint32_t coins = user().softCurrency(),
                        reward =
                            user().withBonuses(ResourceType::COINS, rules->number("rules.practice.coins"));
    hinder([&] {
      client->requests.modalReport("misc", "practice_reward", Record::object(),
                                   [this](const RecordPtr& answer) { answers.push_back(answer); });
      EXPECT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
      tap(*device, "GOT IT");
      wait(3s);
    });
    ASSERT_TRUE(waitUntil([&] { return answers.size() == 2; }));
    EXPECT_FALSE(answers[0]);
    ASSERT_TRUE(answers[1]) << "the report is repeated automatically";
    client->requests.applyTotals(*answers[1]);
    EXPECT_EQ(user().softCurrency(), coins + reward);
  }
};

TEST_F(FullDiskTest, ReportIsRepeatedWhileTheDatabaseIsLocked) {
  server->database.setBusyTimeout(0);
  expectRetry(
      [&](const auto& meanwhile) { server::Database((folder / "server.db").string()).change(meanwhile); });
  EXPECT_THAT(serverLog, testing::Contains(testing::HasSubstr("database is locked")));
}

TEST_F(FullDiskTest, ReportIsRepeatedWhileTheDiskIsFull) {
  const auto before = std::signal(SIGXFSZ, SIG_IGN);
  rlimit all;
  getrlimit(RLIMIT_FSIZE, &all);
  expectRetry([&](const auto& meanwhile) {
    const rlimit none{file_size(folder / "server.db-wal"), all.rlim_max};
    setrlimit(RLIMIT_FSIZE, &none);
    meanwhile();
    setrlimit(RLIMIT_FSIZE, &all);
  });
  std::signal(SIGXFSZ, before);
  EXPECT_THAT(serverLog, testing::Contains(testing::HasSubstr("disk")));
}

TEST_F(BadConnectionTest, ProgressMadeWhileTheSessionIsRenewedIsKept) {
  closeGame();
  newPlayersAre = "new";
  restartServer();
  logIn("nina");
  pauseServer();
  client->requests.renewSession();
  wait(100ms);
  client->tutorial.finalizeTutorial("tut_goldmine", -1);
  resumeServer();
  for (int i = 0; i < 300; ++i) {
    runFrame();
    ASSERT_TRUE(user().tutorialStagePassed("tut_goldmine")) << i;
  }
  EXPECT_EQ(recordOnServer()["user"]["inv_items"]["items"]["tut_goldmine"]["N"], 1);
}

TEST_F(BadConnectionTest, ConnectionDialogBlocksOtherInput) {
  pauseServer();
  sendRequest("time.sync", Record::object());
  wait(3s);
  ASSERT_TRUE(client->dialogs.get<Dialog_Process>().stage()) << "the dialog waits for the answer";
  device->application->stage.resize(480, 320);
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
  const runtime::Point gotIt = client->dialogs.get<Dialog_Process>().btn_close.globalBounds().center();
  EXPECT_NEAR(gotIt.x, 240, 1);
  EXPECT_LT(gotIt.y, 320);
  const auto touched = [&](runtime::Point place) {
    const runtime::DisplayObject* met = nullptr;
    const auto listener = device->application->stage.pointer().add(
        [&](const runtime::PointerEvent& event) { met = event.target; });
    tap(*device, place);
    return met != nullptr;
  };
  runtime::Stage& stage = device->application->stage;
  for (const auto& [width, height] : {std::pair(1280, 720), std::pair(800, 600), std::pair(1920, 1080)}) {
    stage.resize(width, height);
    const auto button = client->dialogs.get<Dialog_Process>().btn_close.globalBounds();
    EXPECT_TRUE(stage.globalBounds().contains(button.center()));
    EXPECT_NEAR(button.center().x, width / 2., 1);
    for (int x = 5; x < width; x += width / 9) EXPECT_FALSE(touched({double(x), 5.})) << x;
  }
  // Message boxes that open in the meantime may cover the connection dialog. They have to be closed first.
  client->requests.showDefaultBox("", "one");
  client->requests.showNoticeBox("", "two");
  for (int i = 0; i < 6; ++i) {
    wait(2s);
    for (const gui::Button* button : {&client->dialogs.get<Dialog_NoticeMsgBox>().btn_close,
                                      &client->dialogs.get<Dialog_DefaultMsgBox>().btn_close,
                                      &client->dialogs.get<Dialog_Process>().btn_close}) {
      if (button->stage()) tap(*device, *button);
    }
  }
  EXPECT_FALSE(client->frame.modalDialog());
  EXPECT_EQ(answers.size(), 1u);
  EXPECT_TRUE(touched({5, 5})) << "everything responds again";
}

TEST_F(BadConnectionTest, RejectedRequestIsNotShownAsAConnectionFailure) {
  sendRequest("shop.purchase", {{"sku_id", "nothing"}});
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
  EXPECT_TRUE(findText(device->application->stage, "That isn't possible now.")->visible);
}

// An event just before the game is closed. The server receives its report either at once or at the next start
// of the game.
struct Happened {
  const char* name;
  void (*before)(server::Player& player);
  const char* command;  // group and name of the server's operation
  Record report;
  std::vector<const char*> boxes;  // the dialogs that the next start shows, one after another
};
struct ClosedAtOnceFixture : BadConnectionFixture {
  ClosedAtOnceFixture() {
    closeGame();
    hasDailyBonus = false;
    restartServerWith([](Record& settings) {
      settings["rules"]["finds"]["raid"] = {{"BIG", 100}};
      settings["rules"]["resources"]["miner_chance"] = 100;
    });
    logIn("rita");
  }
  // Closes all dialogs that open after the start, and returns their names.
  std::vector<std::string> restartAndReadBoxes() {
    device = &startAndLogIn("rita");
    client = device->client.get();
    std::vector<std::string> boxes;
    for (int quiet = 0; quiet < 300; ++quiet) {
      runFrame();
      gui::Symbol* dialog = client->frame.modalDialog();
      if (!dialog) continue;
      boxes.push_back(dialog->name);
      wait(1s);
      tap(*device, dialog->displayObject("btn_close"));
      wait(1s);
      quiet = 0;
    }
    return boxes;
  }
};
struct UnseenRewardsTest : ClosedAtOnceFixture, testing::WithParamInterface<Happened> {};

TEST_P(UnseenRewardsTest, UnseenRewardsAreShownOnceAtTheNextStart) {
  const std::string id = user().qvuid();
  const std::string command = GetParam().command;
  Record report = GetParam().report;
  report["command"] = command.substr(command.find(' ') + 1);
  const std::string family = command.substr(0, command.find(':')) + ".commands";
  for (const bool isHeard : {false, true}) {
    editPlayerOnServer(id, GetParam().before);
    // The server receives the report while the phone's screen is off. Then the system ends the game.
    if (isHeard) {
      device->application->stage.setActive(false);
      bool isAnswered = false;
      client->requests.report(family, report,
                              [&](const RecordPtr& answer) { isAnswered = answer != nullptr; });
      ASSERT_TRUE(waitUntil([&] { return isAnswered; }));
    } else {
      pauseServer();
      client->requests.report(family, report);
      wait(500ms);
      resumeServer();
    }
    closeGame();
    EXPECT_THAT(restartAndReadBoxes(), testing::ElementsAreArray(GetParam().boxes));
    closeGame();
    EXPECT_THAT(restartAndReadBoxes(), testing::IsEmpty()) << "the boxes are shown only once";
  }
  // Rewards that the game has already shown aren't shown again at the next start.
  editPlayerOnServer(id, GetParam().before);
  client->requests.report(family, report);
  wait(2s);
  closeGame();
  EXPECT_THAT(restartAndReadBoxes(), testing::IsEmpty());
}

struct UnseenDuelTest : ClosedAtOnceFixture {
  static Record duel(const std::string& uuid, const std::string& opponent) {
    return {{"uuid", uuid},
            {"answer",
             {{"result", "P1_VICTORY"},
              {"my_index", 0},
              {"ranked", true},
              {"rating_gain", 10},
              {"softcurrency_gain", 20},
              {"opponent_name", opponent}}}};
  }
  const Record report = {{"command", "fetch_results"}, {"uuid", "first"}, {"extra", nullptr}};
};

// The later duel was played on another device.
TEST_F(UnseenDuelTest, UnseenDuelResultIsShownDespiteALaterDuel) {
  editPlayerOnServer([](server::Player& player) { player.record["duel"] = duel("first", "Olga"); });
  device->application->stage.setActive(false);
  bool isAnswered = false;
  client->requests.report("duel.commands", report, [&](const RecordPtr& answer) { isAnswered = !!answer; });
  ASSERT_TRUE(waitUntil([&] { return isAnswered; }));
  editPlayerOnServer([](server::Player& player) { player.record["duel"] = duel("second", "Vera"); });
  closeGame();
  EXPECT_THAT(restartAndReadBoxes(), testing::ElementsAre("asset_dlg_match_results"));
}

// The login also names the duel whose result is unseen, because the server hasn't received the request for
// the result yet.
TEST_F(UnseenDuelTest, UnseenDuelResultIsShownOnceEvenIfTheLoginAlsoNamesIt) {
  editPlayerOnServer([](server::Player& player) {
    player.record["duel"] = duel("first", "Olga");
    player.session()["last_duel_uuid"] = "first";
  });
  pauseServer();
  client->requests.report("duel.commands", report);
  wait(500ms);
  closeGame();
  resumeServer();
  EXPECT_THAT(restartAndReadBoxes(), testing::ElementsAre("asset_dlg_match_results"));
}

// The start waits for a slow request to a social network. By the time it checks the last duel, the result has
// already been shown.
TEST_F(UnseenDuelTest, UnseenDuelResultIsShownOnceEvenIfTheStartIsSlow) {
  const Record answer = duel("first", "Olga")["answer"];
  editPlayerOnServer([](server::Player& player) { player.record["duel"] = duel("first", "Olga"); });
  auto& results = client->dialogs.get<Dialog_DuelResults>();
  client->duels.showUnseenResults("first", runtime::share(answer));
  ASSERT_TRUE(waitUntil([&] { return client->frame.isOpen(results); }));
  wait(1s);
  tap(*device, results.btn_close);
  ASSERT_TRUE(waitUntil([&] { return !client->frame.isOpen(results); }));
  bool isOver = false;
  client->duels.showLastDuel("first", [&] { isOver = true; });
  EXPECT_TRUE(waitUntil([&] { return isOver || client->frame.isOpen(results); }));
  EXPECT_TRUE(isOver);
}

std::uint32_t wordOfMine() {
  using core::Cell;
  const Cell mine{0, 0, Cell::STATE_DISCOVERED, Cell::CONTENT_ENCOUNTER, Cell::ENCOUNTER_RESOURCE, 0};
  return core::CellWord::PackCellWithCoords(mine.storageValue(), 33, 32);
}
std::uint32_t wordOfEmptiedMine() {
  const std::uint32_t word = wordOfMine();
  return core::CellWord::PackCellWithCoords(
      core::Cell::EncodeContent(core::CellWord::cell(word), core::Cell::CONTENT_CONSUMED_ENCOUNTER), 33, 32);
}
constexpr char gainBox[] = "asset_dlg_msgbox_collected_resources", shardsBox[] = "asset_dlg_shards_received",
               chestBox[] = "asset_dlg_msgbox_got_trophy", itemBox[] = "asset_dlg_msgbox_purchased_items";

INSTANTIATE_TEST_SUITE_P(
    BadConnection, UnseenRewardsTest,
    testing::Values(Happened{"Practice",
                             [](server::Player& player) { player.record.erase("practice_won"); },
                             "misc: practice_reward",
                             Record::object(),
                             {gainBox}},
                    Happened{"Raid",
                             [](server::Player& player) {
                               player.record["raid"] = {{"salt", "salt"}, {"slot", 1}, {"since", 0}};
                               Record& owned = player.user()["inv_items"]["items"];
                               for (const char* place : {"tr_1", "tr_2", "tr_3", "tr_4"}) owned.erase(place);
                             },
                             "raid: finish",
                             {{"victory", true}, {"signature", core::calcSignature({true, false, "salt"})}},
                             {gainBox, chestBox}},
                    Happened{"Dungeon",
                             [](server::Player& player) {
                               player.record["dungeon"] = {{"since", 0},
                                                           {"boss_encounter_room", 3},
                                                           {"chest_encounter_room", 2},
                                                           {"target_recipe", "c_red_executor"}};
                             },
                             "misc: exit_dungeon",
                             {{"mobs_defeated", 7}, {"boss_defeated", true}, {"chest_received", true}},
                             {gainBox, gainBox, itemBox}},
                    Happened{"RevivedBoss",
                             [](server::Player& player) { player.record["revived"] = {1}; },
                             "worldmap: consume_ressurected_boss",
                             Record::object(),
                             {gainBox}},
                    Happened{"Mine",
                             [](server::Player& player) { player.record["worldmap"] = {wordOfMine()}; },
                             "worldmap: consume_encounter",
                             {{"index", 0},
                              {"cell", wordOfEmptiedMine()},
                              {"encounter_type", "resource"},
                              {"resource_type", "coins"}},
                             {gainBox, gainBox}},
                    Happened{"Goblin",
                             [](server::Player& player) {
                               player.record["event_attempt"] = {{"prize", true}};
                             },
                             "misc: weeklyevent_goblin_commit_prize",
                             {{"possible_cards", {"c_red_hammerite"}}},
                             {shardsBox}}),
    [](const auto& happened) { return std::string(happened.param.name); });

}  // namespace
}  // namespace lobby
