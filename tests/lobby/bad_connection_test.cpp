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

struct BadConnectionTest : BadConnectionFixture {
  // Waits until `answers` has this many entries in all. Returns false if that takes more than 30 s.
  bool awaitAnswers(std::size_t count) {
    return waitUntil([&] { return answers.size() == count; });
  }
  // Sends the smallest request. Like every request, it first brings the client's data up to date.
  void sendSyncRequest() { sendRequest("time.sync", Record::object()); }
  void reportPracticeVictory() {
    client->requests.modalReport("misc", "practice_reward", Record::object(),
                                 [this](const RecordPtr& answer) { answers.push_back(answer); });
  }
  // Returns the coins for a victory against the computer.
  std::uint32_t practiceReward() {
    return user().withBonuses(ResourceType::COINS, rules->number("rules.practice.coins"));
  }
};

TEST_F(BadConnectionTest, RepeatedPurchaseAfterALostAnswerIsPaidOnce) {
  const std::uint32_t emeralds = emeraldsOnServer();
  actWithLateAnswer([&] { buyBooster(); });
  EXPECT_THAT(answers, testing::ElementsAre(nullptr)) << "the purchase should seem to have failed";
  buyBooster();
  ASSERT_TRUE(awaitAnswers(2));
  const RecordPtr answerToRepetition = answers[1];
  ASSERT_TRUE(answerToRepetition);
  const std::uint32_t price = emeralds - emeraldsOnServer();
  EXPECT_GT(price, 0);
  EXPECT_EQ((*answerToRepetition)["hardcurrency"], emeralds - price);

  buyBooster();
  ASSERT_TRUE(awaitAnswers(3));
  EXPECT_EQ(emeraldsOnServer(), emeralds - 2 * price) << "after an answer, the next tap is another purchase";

  // The answer to a third purchase is late, too, but now the player does something else instead of repeating
  // it. The next request then also updates the client's emeralds. Until then they are unchanged, since only
  // the shop applies the answers to purchases, and this test doesn't use it.
  actWithLateAnswer([&] { buyBooster(); });
  const InventoryCard* firstCard = user().cards().begin()->second.get();
  EXPECT_EQ(user().hardCurrency(), emeralds) << "the client's emeralds shouldn't be updated yet";
  sendSyncRequest();
  ASSERT_TRUE(awaitAnswers(3 + 2)) << "null for the purchase and the answer to this request should arrive";
  EXPECT_EQ(user().hardCurrency(), emeralds - 3 * price);
  EXPECT_EQ(user().cards().begin()->second.get(), firstCard)
      << "the update should keep the card objects, since views have pointers to them";
  EXPECT_THAT(device->log, testing::IsEmpty());
}

// The server has carried out the purchase, but its answer was late. Each time that the player tries again,
// the server can't be reached.
TEST_F(BadConnectionTest, PurchaseRetriedForMinutesIsPaidOnce) {
  const std::uint32_t emeralds = emeraldsOnServer();
  actWithLateAnswer([&] { buyBooster(); });
  ASSERT_TRUE(waitUntil([&] { return emeraldsOnServer() < emeralds; }));
  const std::uint32_t emeraldsAfterPurchase = emeraldsOnServer();
  for (int attempt = 0; attempt < 3; ++attempt) {
    wait(40s, /*frame=*/100ms);
    stopServer();
    wait(attempt * 1s);  // in some cases, the game notices the lost connection before the next tap
    buyBooster();
    closeFailureNotice();
    startServer();
    wait(10s);  // the client renews its session
  }
  buyBooster();
  wait(2s);
  EXPECT_EQ(emeraldsOnServer(), emeraldsAfterPurchase);
}

TEST_F(BadConnectionTest, DailyBonusIsOfferedAgainIfItsRequestWasLost) {
  const Dialog_DailyBonus& bonus = client->dialogs.get<Dialog_DailyBonus>();
  showDailyBonus(*client, client->completion([] {}));
  wait(1s);
  stopServer();
  tap(*device, bonus.btn_take);
  closeFailureNotice();
  wait(2s);
  EXPECT_FALSE(bonus.stage()) << "the dialog should close after the failure";

  startServer();
  client->requests.renewSession();
  ASSERT_TRUE(waitUntil([&] { return client->frame.isOpen(bonus); }));
  wait(1s);
  tap(*device, bonus.btn_take);
  const auto isBonusReceived = [&] { return !client->session->dailybonus_stage; };
  ASSERT_TRUE(waitUntil(isBonusReceived));
  wait(3s);
  client->requests.renewSession();
  wait(3s);
  EXPECT_FALSE(bonus.stage()) << "a received bonus shouldn't be offered again";
}

// The player pays for a dungeon run, but is told that the server doesn't answer. The next entry is then free.
TEST_F(BadConnectionTest, PaidDungeonRunIsKeptIfItsAnswerIsLate) {
  const std::uint32_t emeralds = emeraldsOnServer(), price = client->session->server_vars.DUNGEON_PRICE;
  actWithLateAnswer([&] { client->navigator.enterDungeon(); });
  ASSERT_TRUE(waitUntil([&] { return emeraldsOnServer() == emeralds - price; }));
  sendSyncRequest();
  ASSERT_TRUE(waitUntil([&] { return !answers.empty(); }));

  user().adjustHardCurrency(0);  // no emeralds are left, but the run is already paid
  client->navigator.showGameModeSelection();
  const runtime::TextField& shownPrice =
      client->screens.get<Screen_MatchMaking>().textField("wg_dungeon_price.lbl_price");
  EXPECT_EQ(shownPrice.text(), "0");
  client->navigator.enterDungeon();
  ASSERT_TRUE(waitUntil([&] { return client->battles.running(); }));
  EXPECT_EQ(emeraldsOnServer(), emeralds - price) << "the run should be paid only once";
  EXPECT_EQ(user().hardCurrency(), emeralds - price) << "the client should show the server's balance";

  client->battles.end({.retreat = true});
  wait(1s);
  EXPECT_EQ(shownPrice.text(), std::to_string(price)) << "the next run shouldn't be free";
}

TEST_F(BadConnectionTest, PaidDungeonRunIsKeptIfTheGameIsClosedBeforeTheAnswer) {
  const std::uint32_t emeralds = emeraldsOnServer(), price = client->session->server_vars.DUNGEON_PRICE;
  pauseServer();
  client->navigator.enterDungeon();
  wait(30s);
  closeGame();
  resumeServer();  // carries out the request
  logIn("ruth");
  ASSERT_TRUE(waitUntil([&] { return emeraldsOnServer() == emeralds - price; }));

  client->navigator.enterDungeon();
  ASSERT_TRUE(waitUntil([&] { return client->battles.running(); }));
  EXPECT_EQ(emeraldsOnServer(), emeralds - price) << "the run should be paid only once";
  EXPECT_EQ(user().hardCurrency(), emeralds - price) << "the client should show the server's balance";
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
  // Closes the game, which interrupts a run, and starts it again. Sets `freeRunWasOffered`.
  void restartGame(const std::string& newLanguage = "en") {
    closeGame();
    language = newLanguage;
    device = &startAndLogIn("ruth");
    client = device->client.get();
    const char* offer = newLanguage == "en"
                            ? "Your run in the dungeon was cut off. You can begin it again for free."
                            : "Ваш поход в Каземат прервался. Его можно начать заново бесплатно.";
    freeRunWasOffered = false;
    for (int i = 0; i < 5; ++i) {
      wait(1s);
      freeRunWasOffered |= textIsShown(*device, offer);
      if (gui::Symbol* dialog = client->frame.modalDialog()) client->frame.closeModalDialog(*dialog);
    }
    const bool isNextRunFree = client->session->login->dungeon_is_free;
    EXPECT_EQ(freeRunWasOffered, isNextRunFree && !wasNextRunFree_) << "a free run should be offered once";
    wasNextRunFree_ = isNextRunFree;
  }
  bool freeRunWasOffered = false;  // whether the restarted game has shown a notice of the free run

  // Returns what the server has drawn for the current run: the rooms of the boss and the chest, and the
  // boss's recipe.
  Record drawnRun() {
    const Record run = savedPlayer()["dungeon"];
    return {run["boss_encounter_room"], run["chest_encounter_room"], run["target_recipe"]};
  }
  std::uint32_t paidRuns() { return (emeralds - emeraldsOnServer()) / price; }

 private:
  bool wasNextRunFree_ = false;  // after the previous restart
};

TEST_F(ClosedRunTest, InterruptedDungeonRunCanBeRepeatedOnce) {
  // The game is closed in the first room, or while the run is loading. The second time, it restarts in
  // Russian, and has to show the notice of the free run in that language.
  for (const auto& [newLanguage, timeUntilClosing] : {std::pair("en", 20s), std::pair("ru", 0s)}) {
    const std::uint32_t paidBefore = paidRuns();
    enterDungeon();
    const Record interruptedRun = drawnRun();
    wait(timeUntilClosing);
    restartGame(newLanguage);
    EXPECT_TRUE(freeRunWasOffered);
    restartGame();
    EXPECT_FALSE(freeRunWasOffered) << "the notice should be shown only once";

    enterDungeon();
    EXPECT_EQ(drawnRun(), interruptedRun) << "the same run should begin again";
    EXPECT_EQ(paidRuns(), paidBefore + 1) << "the repetition should be free";
    restartGame();
    EXPECT_FALSE(freeRunWasOffered) << "a run should be repeated only once";

    enterDungeon();
    EXPECT_EQ(paidRuns(), paidBefore + 2) << "the next run should be paid";
    client->battles.end({.retreat = true});
    wait(1s);
    restartGame();
    EXPECT_FALSE(freeRunWasOffered) << "a run that was left by retreating shouldn't be repeated";
  }
}

TEST_F(ClosedRunTest, FinishedDungeonRunIsRewardedIfItsEndIsReportedLate) {
  enterDungeon();
  wait(20s);
  pauseServer();
  const Record loot = {{"mobs_killed", 3}};
  const std::uint32_t coins = user().softCurrency();
  client->battles.end({.victory = true, .extra = runtime::share(Record(loot))});
  wait(200ms);
  closeGame();
  resumeServer();
  logIn("ruth");
  ASSERT_TRUE(waitUntil([&] { return user().softCurrency() > coins; }));
  EXPECT_FALSE(client->session->login->dungeon_is_free) << "a finished run can't be repeated for free";
  EXPECT_FALSE(savedPlayer().contains("dungeon")) << "the run should have ended on the server";
}

TEST_F(ClosedRunTest, InterruptedDungeonRunStaysFreeIfTheServerDoesNotAnswer) {
  enterDungeon();
  restartGame();
  EXPECT_TRUE(freeRunWasOffered);

  // The player accepts the offer, but closes the game before the server answers.
  pauseServer();
  client->navigator.enterDungeon();
  wait(1s);
  closeGame();
  resumeServer();
  logIn("ruth");
  ASSERT_TRUE(waitUntil([&] { return client->session->login->dungeon_is_free; }));
  enterDungeon();
  EXPECT_EQ(paidRuns(), 1u) << "only the interrupted run should be paid";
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

// The player dissipates a card of the deck, but is told that the server doesn't answer.
TEST_F(BadConnectionTest, DeckCanBeSavedAfterOneOfItsCardsWasDissipated) {
  const std::vector<std::string> golden = user().inventorySpecialCardIds();
  // Golden cards can also be black. Those can't be dissipated.
  const std::string card = *std::ranges::find_if(golden, [&](const std::string& id) {
    return !dynamic_cast<const InventorySpecialCard*>(user().inventoryCard(id))->black;
  });
  user().currentDeck().setCardsNumber(card, 0);
  user().currentDeck().appendCard(card, 1);
  actWithLateAnswer([&] { sendRequest("card.dissipate", {{"card_id", card}, {"all", true}}); });
  sendSyncRequest();  // also updates the client's cards
  ASSERT_TRUE(awaitAnswers(2)) << "null for the dissipated card and the sync request's answer should arrive";

  sendRequest("deck.save", user().serializeDeckPresetsDelta());
  ASSERT_TRUE(awaitAnswers(3));
  const RecordPtr answerToSaving = answers[2];
  ASSERT_TRUE(answerToSaving);
  EXPECT_FALSE(answerToSaving->contains("error"));
  EXPECT_FALSE(user().inventoryCard(card)) << "the client should know that the card is gone";
}

// The server begins a raid, but the player is told that it doesn't answer, and chooses another opponent.
TEST_F(BadConnectionTest, OnlyRaidsThatBeginUseUpAnAttempt) {
  const std::uint32_t attempts = user().raidTrials();
  const auto attemptsOnServer = [&]() -> Record { return savedPlayer()["user"]["raid_trials"]; };
  const auto chooseOpponent = [&](std::size_t slot) {
    tap(*device, client->screens.get<Screen_Raid>().wg_slots[slot].btn_select);
  };
  client->navigator.searchRaid();
  wait(2s);
  actWithLateAnswer([&] { chooseOpponent(1); });
  while (client->frame.modalDialog()) tap(*device, "OK"), wait(1s);
  EXPECT_EQ(attemptsOnServer(), attempts - 1);
  chooseOpponent(0);
  ASSERT_TRUE(waitUntil([&] { return client->battles.running(); }));
  EXPECT_EQ(attemptsOnServer(), attempts - 1) << "the attempt of the first raid should be given back";
  EXPECT_EQ(user().raidTrials(), attempts - 1) << "the client should know the attempts that are left";
}

// Ruth searches for an opponent until she is told that the server doesn't answer. Vera, who searches next,
// must not meet her.
TEST_F(BadConnectionTest, PlayerWhoStopsWaitingLeavesTheQueue) {
  actWithLateAnswer([&] { client->matchmaking.search(); });
  wait(3s);
  const std::string ruth = user().qvuid();
  logIn("vera");
  client->matchmaking.search();
  wait(3s);
  EXPECT_FALSE(server->game().duels.fights(ruth));
}

// A report says what has already happened, such as a victory. If it fails, its sender gets null first, and
// later the answer.
TEST_F(BadConnectionTest, ReportIsRepeatedUntilTheServerAnswers) {
  const auto coinsOnServer = [&] { return toUnsigned(savedPlayer()["user"]["free_soft_currency"]); };
  const std::uint32_t coins = user().softCurrency(), coinsOnServerBefore = coinsOnServer(),
                      reward = practiceReward();
  // The server answers after the player has closed the notice of the failure.
  actWithLateAnswer([&] { reportPracticeVictory(); });
  ASSERT_TRUE(awaitAnswers(2));
  EXPECT_FALSE(answers[0]) << "the failure should be reported first";
  ASSERT_TRUE(answers[1]) << "the report should be repeated automatically";
  EXPECT_EQ(coinsOnServer(), coinsOnServerBefore + reward);

  // The server answers while the notice is open.
  pauseServer();
  reportPracticeVictory();
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
  resumeServer();
  wait(3s);
  tap(*device, "GOT IT");
  ASSERT_EQ(answers.size(), 2u + 2u) << "null and the answer should follow when the notice is closed";
  EXPECT_TRUE(answers.back());

  // The server can only be reached after a restart of the game.
  wait(60s);  // the time that the next battle takes
  stopServer();
  reportPracticeVictory();
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
  closeGame();
  startServer();
  logIn("ruth");
  ASSERT_TRUE(waitUntil([&] { return user().softCurrency() == coins + 3 * reward; }));
  EXPECT_EQ(coinsOnServer(), coinsOnServerBefore + 3 * reward);
}

// The server can't write to its database for a while, because another program copies the file, or because the
// disk is full.
struct FullDiskTest : BadConnectionTest {
  const std::uint32_t coins = user().softCurrency(), reward = practiceReward();

  // To be called while the server can't write. The player closes the notice that the report has failed.
  void reportVictoryInVain() {
    reportPracticeVictory();
    EXPECT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
    tap(*device, "GOT IT");
    wait(3s);
  }
  // To be called when the server can write again.
  void expectRewardAfterRetry() {
    ASSERT_TRUE(awaitAnswers(2));
    EXPECT_FALSE(answers[0]) << "the report should fail at first";
    ASSERT_TRUE(answers[1]) << "the report should be repeated automatically";
    client->requests.applyTotals(*answers[1]);
    EXPECT_EQ(user().softCurrency(), coins + reward);
  }
};

TEST_F(FullDiskTest, ReportIsRepeatedWhileTheDatabaseIsLocked) {
  lockDatabaseWhile([&] { reportVictoryInVain(); });
  expectRewardAfterRetry();
  EXPECT_THAT(serverLog, testing::Contains(testing::HasSubstr("database is locked")));
}

// Instead of filling the disk, the test limits the size of files to what the database already uses.
TEST_F(FullDiskTest, ReportIsRepeatedWhileTheDiskIsFull) {
  const auto signalHandler = std::signal(SIGXFSZ, SIG_IGN);  // the signal would end the process
  rlimit usualLimit;
  getrlimit(RLIMIT_FSIZE, &usualLimit);
  const rlimit currentSize{file_size(folder / "server.db-wal"), usualLimit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &currentSize);
  reportVictoryInVain();
  setrlimit(RLIMIT_FSIZE, &usualLimit);
  expectRewardAfterRetry();
  std::signal(SIGXFSZ, signalHandler);
  EXPECT_THAT(serverLog, testing::Contains(testing::HasSubstr("disk")));
}

// The player skips a lesson while the client waits for the player's data, which don't include it yet.
TEST_F(BadConnectionTest, ProgressMadeWhileTheSessionIsRenewedIsKept) {
  closeGame();
  newPlayersAre = "new";
  restartServer();
  logIn("nina");
  pauseServer();
  client->requests.renewSession();
  wait(100ms);
  client->tutorial.finalizeTutorial("tut_goldmine", /*steps_done=*/-1);
  resumeServer();
  for (int frame = 0; frame < 300; ++frame) {
    runFrame();
    ASSERT_TRUE(user().tutorialStagePassed("tut_goldmine")) << "in frame " << frame;
  }
  EXPECT_EQ(savedItem("tut_goldmine")["N"], 1) << "the server should have saved the lesson as passed";
}

// The connection dialog shows that the player has to wait for the server, and later that it doesn't answer.
TEST_F(BadConnectionTest, ConnectionDialogBlocksOtherInput) {
  runtime::Stage& stage = device->application->stage;
  const Dialog_Process& connectionDialog = client->dialogs.get<Dialog_Process>();
  const auto tapReachesAView = [&](runtime::Point place) {
    const runtime::DisplayObject* tappedView = nullptr;
    const auto listener =
        stage.pointer().add([&](const runtime::PointerEvent& event) { tappedView = event.target; });
    tap(*device, place);
    return tappedView != nullptr;
  };
  pauseServer();
  sendSyncRequest();
  wait(3s);
  ASSERT_TRUE(connectionDialog.stage()) << "the dialog should be open while the player waits";

  // The window is resized before and after the dialog shows the failure.
  stage.resize(480, 320);
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
  const runtime::Point closeButton = connectionDialog.btn_close.globalBounds().center();
  EXPECT_NEAR(closeButton.x, 480 / 2, 1) << "the button should be in the middle of the small window";
  EXPECT_LT(closeButton.y, 320) << "the button should be inside the small window";
  for (const auto& [width, height] : {std::pair(1280, 720), std::pair(800, 600), std::pair(1920, 1080)}) {
    stage.resize(width, height);
    const auto button = connectionDialog.btn_close.globalBounds();
    EXPECT_TRUE(stage.globalBounds().contains(button.center())) << "window's width: " << width;
    EXPECT_NEAR(button.center().x, width / 2., 1) << "the button should stay in the middle";
    for (int x = 5; x < width; x += width / 9) {
      EXPECT_FALSE(tapReachesAView({double(x), 5.}))
          << "the dialog should block taps at the upper edge, x = " << x;
    }
  }

  // Message boxes that open in the meantime may cover the connection dialog. They have to be closed first.
  client->requests.showDefaultBox("", "one");
  client->requests.showNoticeBox("", "two");
  for (int i = 0; i < 6; ++i) {
    wait(2s);
    for (const gui::Button* button :
         {&client->dialogs.get<Dialog_NoticeMsgBox>().btn_close,
          &client->dialogs.get<Dialog_DefaultMsgBox>().btn_close, &connectionDialog.btn_close}) {
      if (button->stage()) tap(*device, *button);
    }
  }
  EXPECT_FALSE(client->frame.modalDialog()) << "all boxes should be closed";
  EXPECT_EQ(answers.size(), 1u) << "closing the dialog should end the request";
  EXPECT_TRUE(tapReachesAView({5, 5})) << "other views should respond again";
}

TEST_F(BadConnectionTest, RejectedRequestIsNotShownAsAConnectionFailure) {
  sendRequest("shop.purchase", {{"sku_id", "nothing"}});
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
  EXPECT_TRUE(findText(device->application->stage, "That isn't possible now.")->visible);
}

// The game is closed right after the player has earned a reward, and then started again.
struct ClosedAtOnceFixture : BadConnectionFixture {
  ClosedAtOnceFixture() {
    closeGame();
    hasDailyBonus = false;
    restartServerWith([](Record& settings) {
      constexpr int always = 100;                              // percent
      settings["rules"]["finds"]["raid"] = {{"BIG", always}};  // a big chest
      settings["rules"]["resources"]["miner_chance"] = always;
    });
    logIn("rita");
  }
  // Starts the game, and closes all dialogs that open then. Returns their names.
  std::vector<std::string> dialogsOfNextStart() {
    device = &startAndLogIn("rita");
    client = device->client.get();
    std::vector<std::string> dialogs;
    for (int framesWithoutDialog = 0; framesWithoutDialog < 300; ++framesWithoutDialog) {
      runFrame();
      gui::Symbol* dialog = client->frame.modalDialog();
      if (!dialog) continue;
      dialogs.push_back(dialog->name);
      wait(1s);
      tap(*device, dialog->displayObject("btn_close"));
      wait(1s);
      framesWithoutDialog = 0;
    }
    return dialogs;
  }
  // Sends a report while the phone's screen is off, so that the player doesn't see the reward. Returns
  // whether the server has answered.
  bool reportWithScreenOff(const std::string& command, const Record& params) {
    device->goToBackground();
    bool isAnswered = false;
    client->requests.report(command, params,
                            [&](const RecordPtr& answer) { isAnswered = answer != nullptr; });
    return waitUntil([&] { return isAnswered; });
  }
};

struct UnseenReward {
  const char* name;
  void (*allowReward)(server::Player& player);  // changes the player so that the server accepts the report
  const char *group, *command;                  // of the report, such as "misc" and "practice_reward"
  Record params = Record::object();             // of the report
  std::vector<const char*> dialogs;             // show the reward, one after another
};
struct UnseenRewardsTest : ClosedAtOnceFixture, testing::WithParamInterface<UnseenReward> {};

TEST_P(UnseenRewardsTest, UnseenRewardsAreShownOnceAtTheNextStart) {
  const std::string command = std::string(GetParam().group) + ".commands";
  Record report = GetParam().params;
  report["command"] = GetParam().command;
  const auto expectRewardAtNextStart = [&] {
    closeGame();
    EXPECT_THAT(dialogsOfNextStart(), testing::ElementsAreArray(GetParam().dialogs));
    closeGame();
    EXPECT_THAT(dialogsOfNextStart(), testing::IsEmpty()) << "the reward should be shown only once";
  };

  // The game is closed before the server has answered the report.
  editPlayerOnServer(GetParam().allowReward);
  pauseServer();
  client->requests.report(command, report);
  wait(500ms);
  resumeServer();
  expectRewardAtNextStart();

  // The server answers while the phone's screen is off. Then the system ends the game.
  editPlayerOnServer(GetParam().allowReward);
  ASSERT_TRUE(reportWithScreenOff(command, report));
  expectRewardAtNextStart();

  // The server answers while the player uses the game, which then shows the reward itself.
  editPlayerOnServer(GetParam().allowReward);
  client->requests.report(command, report);
  wait(2s);
  closeGame();
  EXPECT_THAT(dialogsOfNextStart(), testing::IsEmpty()) << "the player has already seen the reward";
}

constexpr char gainBox[] = "asset_dlg_msgbox_collected_resources", shardsBox[] = "asset_dlg_shards_received",
               chestBox[] = "asset_dlg_msgbox_got_trophy", itemBox[] = "asset_dlg_msgbox_purchased_items",
               duelResults[] = "asset_dlg_match_results";

struct UnseenDuelTest : ClosedAtOnceFixture {
  // Makes this the player's last duel on the server: a victory.
  void winDuelOnServer(const std::string& uuid, const std::string& opponent) {
    editPlayerOnServer([&](server::Player& player) {
      player.record["duel"] = {{"uuid", uuid}, {"answer", resultsAgainst(opponent)}};
    });
  }
  static Record resultsAgainst(const std::string& opponent) {
    return {{"result", "P1_VICTORY"}, {"my_index", 0},           {"ranked", true},
            {"rating_gain", 10},      {"softcurrency_gain", 20}, {"opponent_name", opponent}};
  }
  // The parameters of "duel.commands" with which the game asks for the results of the duel "first"
  const Record fetchResultsOfFirst = {{"command", "fetch_results"}, {"uuid", "first"}, {"extra", nullptr}};
};

// The phone fetches the results of the first duel while its screen is off, so the player doesn't see them.
// The later duel was played on another device.
TEST_F(UnseenDuelTest, UnseenDuelResultIsShownDespiteALaterDuel) {
  winDuelOnServer("first", "Olga");
  ASSERT_TRUE(reportWithScreenOff("duel.commands", fetchResultsOfFirst));
  winDuelOnServer("second", "Vera");
  closeGame();
  EXPECT_THAT(dialogsOfNextStart(), testing::ElementsAre(duelResults));
}

// The login also names the duel whose result is unseen, because the server hasn't received the request for
// the result yet.
TEST_F(UnseenDuelTest, UnseenDuelResultIsShownOnceEvenIfTheLoginAlsoNamesIt) {
  winDuelOnServer("first", "Olga");
  editPlayerOnServer([](server::Player& player) { player.session()["last_duel_uuid"] = "first"; });
  pauseServer();  // so that the request only arrives after the game was closed
  client->requests.report("duel.commands", fetchResultsOfFirst);
  wait(500ms);
  closeGame();
  resumeServer();
  EXPECT_THAT(dialogsOfNextStart(), testing::ElementsAre(duelResults));
}

// The start waits for a slow request to a social network. By the time it checks the last duel, the result has
// already been shown.
TEST_F(UnseenDuelTest, UnseenDuelResultIsShownOnceEvenIfTheStartIsSlow) {
  winDuelOnServer("first", "Olga");
  auto& results = client->dialogs.get<Dialog_DuelResults>();
  client->duels.showUnseenResults("first", runtime::share(resultsAgainst("Olga")));
  ASSERT_TRUE(waitUntil([&] { return client->frame.isOpen(results); }));
  wait(1s);
  tap(*device, results.btn_close);
  ASSERT_TRUE(waitUntil([&] { return !client->frame.isOpen(results); }));

  bool hasStartContinued = false;
  client->duels.showLastDuel("first", [&] { hasStartContinued = true; });
  EXPECT_TRUE(waitUntil([&] { return hasStartContinued || client->frame.isOpen(results); }));
  EXPECT_TRUE(hasStartContinued) << "the results shouldn't be shown again";
}

// Returns a mine with coins beside the castle, in the form in which maps are saved.
std::uint32_t savedMine(core::Cell::Content content) {
  using core::Cell;
  const Cell mine{.state = Cell::STATE_DISCOVERED,
                  .content = content,
                  .encounter = Cell::ENCOUNTER_RESOURCE,
                  .encounter_value = Cell::ENCOUNTERVALUE_RESOURCE_COINS};
  return core::CellWord::PackCellWithCoords(mine.storageValue(), 33, 32);
}
std::uint32_t fullMine() { return savedMine(core::Cell::CONTENT_ENCOUNTER); }
std::uint32_t emptiedMine() { return savedMine(core::Cell::CONTENT_CONSUMED_ENCOUNTER); }

std::vector<UnseenReward> unseenRewards() {
  return {{.name = "Practice",
           .allowReward = [](server::Player& player) { player.record.erase("practice_won"); },
           .group = "misc",
           .command = "practice_reward",
           .dialogs = {gainBox}},
          {.name = "Raid",
           .allowReward =
               [](server::Player& player) {
                 player.record["raid"] = {{"salt", "salt"}, {"slot", 1}, {"since", 0}};
                 // Makes room for the chest.
                 Record& owned = player.user()["inv_items"]["items"];
                 for (const char* place : {"tr_1", "tr_2", "tr_3", "tr_4"}) owned.erase(place);
               },
           .group = "raid",
           .command = "finish",
           .params = {{"victory", true},
                      {"signature", core::calcSignature({/*victory=*/true, /*draw=*/false, "salt"})}},
           .dialogs = {gainBox, chestBox}},
          {.name = "Dungeon",
           .allowReward =
               [](server::Player& player) {
                 player.record["dungeon"] = {{"since", 0},
                                             {"boss_encounter_room", 3},
                                             {"chest_encounter_room", 2},
                                             {"target_recipe", "c_red_executor"}};
               },
           .group = "misc",
           .command = "exit_dungeon",
           .params = {{"mobs_defeated", 7}, {"boss_defeated", true}, {"chest_received", true}},
           .dialogs = {/*coins*/ gainBox, /*scrolls of the chest*/ gainBox, /*the boss's recipe*/ itemBox}},
          {.name = "RevivedBoss",
           .allowReward = [](server::Player& player) { player.record["revived"] = {1}; },
           .group = "worldmap",
           .command = "consume_ressurected_boss",
           .dialogs = {gainBox}},
          {.name = "Mine",
           .allowReward = [](server::Player& player) { player.record["worldmap"] = {fullMine()}; },
           .group = "worldmap",
           .command = "consume_encounter",
           .params = {{"index", 0},
                      {"cell", emptiedMine()},
                      {"encounter_type", "resource"},
                      {"resource_type", "coins"}},
           .dialogs = {/*coins*/ gainBox, /*a miner*/ gainBox}},
          {.name = "Goblin",
           .allowReward =
               [](server::Player& player) {
                 player.record["event_attempt"] = {{"prize", true}};
               },
           .group = "misc",
           .command = "weeklyevent_goblin_commit_prize",
           .params = {{"possible_cards", {"c_red_hammerite"}}},
           .dialogs = {shardsBox}}};
}
INSTANTIATE_TEST_SUITE_P(BadConnection, UnseenRewardsTest, testing::ValuesIn(unseenRewards()),
                         [](const auto& reward) { return std::string(reward.param.name); });

}  // namespace
}  // namespace lobby
