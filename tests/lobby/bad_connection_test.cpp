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
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/dialogs/dialog_duel_results.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/events/daily_bonus.h"
#include "lobby/lessons/finished_lessons.h"
#include "lobby/screens/dialog_lottery.h"
#include "lobby/screens/screen_matchmaking.h"
#include "lobby/screens/screen_raid.h"
#include "tests/lobby/views_fixture.h"

namespace lobby {
namespace {

using runtime::RecordPtr, runtime::toUnsigned;

struct BadConnectionTest : BadConnectionFixture {
  // Waits until `answers` has this many entries in all. Returns false if that takes more than 30 s.
  bool awaitAnswers(std::size_t count) {
    return waitUntil([&] { return answers.size() == count; });
  }
  // Waits until a battle is running or being loaded. Returns false if that takes more than 30 s.
  bool waitForBattleToLoad() {
    return waitUntil([&] { return client->battles.running(); });
  }

  // Returns the id of a golden card that the player owns and can turn into scrolls.
  std::string goldenCard() {
    for (const std::string& id : user().inventorySpecialCardIds()) {
      const auto* card = dynamic_cast<const InventorySpecialCard*>(user().inventoryCard(id));
      if (!card->black) return id;  // black cards are golden cards that can't be turned into scrolls
    }
    ADD_FAILURE() << "the player has no golden card";
    return "";
  }

  // Victories against the computer

  // Reports a victory. The answer contains the player's new number of coins.
  void reportPracticeVictory() {
    client->requests.modalReport("misc", "practice_reward", Record::object(),
                                 [this](const RecordPtr& answer) {
                                   answers.push_back(answer);
                                   if (answer) client->requests.applyTotals(*answer);
                                 });
  }
  // Returns the coins for a victory against the computer.
  std::uint32_t practiceReward() {
    return user().withBonuses(ResourceType::COINS, rules->number("rules.practice.coins"));
  }
  std::uint32_t coinsOnServer() { return toUnsigned(savedPlayer()["user"]["free_soft_currency"]); }
};

TEST_F(BadConnectionTest, RepeatedPurchaseAfterALostAnswerIsPaidOnce) {
  const std::uint32_t emeralds = emeraldsOnServer();
  actAndLoseAnswer([&] { buyBooster(); });
  EXPECT_THAT(answers, testing::ElementsAre(nullptr)) << "the purchase should seem to have failed";

  buyBooster();  // the player tries again
  ASSERT_TRUE(awaitAnswers(/*inAll=*/2));
  const RecordPtr answerToRepetition = answers[1];
  ASSERT_TRUE(answerToRepetition);
  EXPECT_EQ((*answerToRepetition)["hardcurrency"], emeralds - boosterPrice)
      << "both attempts together should cost one booster";

  buyBooster();
  ASSERT_TRUE(awaitAnswers(/*inAll=*/3));
  EXPECT_EQ(emeraldsOnServer(), emeralds - 2 * boosterPrice) << "after an answer, this is another purchase";
  EXPECT_THAT(device->log, testing::IsEmpty());

  // At the test's end, the fixture compares the client's data with those of a new login. The shop would have
  // updated them after each purchase. Without it, the client has to fetch them again.
  client->requests.renewSession();
}

// The answer to a purchase gets lost. Instead of trying again, the player does something else. The client
// then also learns that the purchase has succeeded.
TEST_F(BadConnectionTest, NextRequestUpdatesTheClientAfterALostAnswer) {
  const std::uint32_t emeralds = emeraldsOnServer();
  const auto firstCard = [&] { return user().cards().begin()->second.get(); };
  const InventoryCard* firstCardBefore = firstCard();
  actAndLoseAnswer([&] { buyBooster(); });
  EXPECT_EQ(user().hardCurrency(), emeralds) << "the client can't know yet that the booster was paid";

  answers.clear();
  sendRequest("time.sync", Record::object());  // any other request
  ASSERT_TRUE(awaitAnswers(/*inAll=*/1));
  EXPECT_EQ(emeraldsOnServer(), emeralds - boosterPrice) << "the server should have carried out the purchase";
  EXPECT_EQ(user().hardCurrency(), emeralds - boosterPrice)
      << "the client should know it as soon as the other request is answered";
  EXPECT_EQ(firstCard(), firstCardBefore)
      << "the update should keep the card objects, since views have pointers to them";
  EXPECT_THAT(device->log, testing::IsEmpty());
}

// The server has carried out the purchase, but its answer got lost. Each time that the player tries again,
// the server can't be reached. If less than a minute has passed since the last attempt, the client sends the
// same purchase again, with the same number. The server carries out each number only once.
TEST_F(BadConnectionTest, PurchaseRetriedForMinutesIsPaidOnce) {
  const std::uint32_t emeralds = emeraldsOnServer();
  actAndLoseAnswer([&] { buyBooster(); });
  ASSERT_TRUE(waitUntil([&] { return emeraldsOnServer() < emeralds; }));
  const std::uint32_t emeraldsAfterPurchase = emeraldsOnServer();

  // The notice of a failure appears after 7 s. So the attempts are less than a minute apart.
  const auto waitForNextAttempt = [&] { wait(45s, /*frame=*/100ms); };
  for (const Milliseconds withoutConnection : {0s, 1s, 2s}) {
    waitForNextAttempt();
    stopServer();
    wait(withoutConnection);  // if this is long enough, the game notices it before the player tries again
    buyBooster();
    closeFailureNotice();
    startServer();
  }

  waitForNextAttempt();
  buyBooster();  // this time, the server answers
  wait(2s);
  EXPECT_EQ(emeraldsOnServer(), emeraldsAfterPurchase) << "all attempts should count as one purchase";
}

TEST_F(BadConnectionTest, DailyBonusIsOfferedAgainIfItsRequestWasLost) {
  const Dialog_DailyBonus& dialog = client->dialogs.get<Dialog_DailyBonus>();
  const gui::Button& takeButton = dialog.btn_take;
  const auto isBonusOffered = [&] { return dialogIsOpen<Dialog_DailyBonus>(*device); };
  showDailyBonus(*client, /*on_end=*/client->completion([] {}));
  wait(1s);
  EXPECT_TRUE(dialog.symbol("wg_slot3").filters.empty()) << "today is the third day, so it shouldn't be grey";
  stopServer();
  tap(*device, takeButton);
  closeFailureNotice();
  wait(2s);
  EXPECT_FALSE(isBonusOffered()) << "the dialog should close after the failure";

  startServer();
  client->requests.renewSession();  // fetches the player's data, which still contain the bonus
  ASSERT_TRUE(waitUntil(isBonusOffered));
  wait(1s);
  tap(*device, takeButton);
  const auto isBonusReceived = [&] { return !client->session->dailybonus_stage; };
  ASSERT_TRUE(waitUntil(isBonusReceived));

  wait(3s);
  client->requests.renewSession();
  wait(3s);
  EXPECT_FALSE(isBonusOffered()) << "a received bonus shouldn't be offered again";
}

// The player pays for a dungeon run, but is told that the server doesn't answer. The next entry is then free.
TEST_F(BadConnectionTest, PaidDungeonRunIsKeptIfItsAnswerGetsLost) {
  const std::uint32_t emeralds = emeraldsOnServer(), price = client->session->server_vars.DUNGEON_PRICE;
  actAndLoseAnswer([&] { client->navigator.enterDungeon(); });
  ASSERT_TRUE(waitUntil([&] { return emeraldsOnServer() == emeralds - price; }));
  syncWithServer();

  const auto shownPrice = [&] {
    return client->screens.get<Screen_MatchMaking>().textField("wg_dungeon_price.lbl_price").text();
  };
  client->navigator.showGameModeSelection();
  EXPECT_EQ(shownPrice(), "0") << "the next entry should be free";

  user().adjustHardCurrency(/*balance=*/0);  // now the client only lets the player enter if that is free
  client->navigator.enterDungeon();
  ASSERT_TRUE(waitForBattleToLoad()) << "the player should be able to enter without emeralds";
  EXPECT_EQ(emeraldsOnServer(), emeralds - price) << "the run should be paid only once";
  EXPECT_EQ(user().hardCurrency(), emeralds - price) << "the server's answer contains the right balance";

  client->battles.end({.retreat = true});
  wait(1s);
  EXPECT_EQ(shownPrice(), std::to_string(price)) << "the next run shouldn't be free";
}

TEST_F(BadConnectionTest, PaidDungeonRunIsKeptIfTheGameIsClosedBeforeTheAnswer) {
  const std::uint32_t emeralds = emeraldsOnServer(), price = client->session->server_vars.DUNGEON_PRICE;
  pauseServer();
  client->navigator.enterDungeon();
  wait(30s);  // far longer than the game waits for an answer
  closeGame();
  resumeServer();  // carries out the request
  reopenGame();
  ASSERT_TRUE(waitUntil([&] { return emeraldsOnServer() == emeralds - price; }));

  client->navigator.enterDungeon();
  ASSERT_TRUE(waitForBattleToLoad());
  EXPECT_EQ(emeraldsOnServer(), emeralds - price) << "the run should be paid only once";
  EXPECT_EQ(user().hardCurrency(), emeralds - price) << "the client should show the server's balance";
}

// A dungeon run that was interrupted by closing the game can be repeated once for free. A run that ended in
// any other way can't.
struct ClosedRunTest : BadConnectionTest {
  const std::uint32_t price = client->session->server_vars.DUNGEON_PRICE;
  std::uint32_t emeralds = emeraldsOnServer();
  // The notice with which the game offers a free run after its start
  std::string freeRunNotice = "Your run in the dungeon was cut off. You can begin it again for free.";

  // Enters the dungeon, and pays for it unless the run is free.
  void enterDungeon() {
    client->navigator.enterDungeon();
    if (!nextRunIsFree()) {
      wait(1s);
      const gui::Button& confirm = client->dialogs.get<Dialog_ConfirmationMsgBox>().btn_yes;
      const bool isAskedToConfirm = confirm.stage() != nullptr;
      if (isAskedToConfirm) tap(*device, confirm);
    }
    ASSERT_TRUE(waitForBattleToLoad());
  }
  void retreat() {
    client->battles.end({.retreat = true});
    wait(1s);
  }
  // Closes the game, which interrupts a run, and starts it again. Closes all dialogs that open then.
  void restartGame() {
    closeGame();
    device = &startAndLogIn("ruth");
    client = device->client.get();
    wasFreeRunOffered_ = false;
    for (int seconds = 0; seconds < 5; ++seconds) {
      wait(1s);
      if (textIsShown(*device, freeRunNotice)) wasFreeRunOffered_ = true;
      if (gui::Symbol* dialog = client->frame.modalDialog()) client->frame.closeModalDialog(*dialog);
    }
    const bool isNewlyFree = nextRunIsFree() && !wasNextRunFree_;
    EXPECT_EQ(wasFreeRunOffered_, isNewlyFree) << "a free run should be offered once";
    wasNextRunFree_ = nextRunIsFree();
  }
  // Whether the last `restartGame` has shown `freeRunNotice`
  bool freeRunWasOfferedAtStart() const { return wasFreeRunOffered_; }

  // As the client knows from its last login
  bool nextRunIsFree() const { return client->session->login->dungeon_is_free; }
  // Returns what the server has chosen at random for the current run: the rooms of the boss and the chest,
  // and the boss's recipe.
  Record contentsOfRun() {
    const Record run = savedPlayer()["dungeon"];
    return {run["boss_encounter_room"], run["chest_encounter_room"], run["target_recipe"]};
  }
  // Returns how many runs the player has paid since the test began.
  std::uint32_t paidRuns() { return (emeralds - emeraldsOnServer()) / price; }

 private:
  bool wasFreeRunOffered_ = false;  // after the last restart
  bool wasNextRunFree_ = false;     // after the restart before
};

TEST_F(ClosedRunTest, InterruptedDungeonRunCanBeRepeatedOnce) {
  constexpr Milliseconds inTheFirstRoom = 20s, whileTheRunIsLoading = 0s;
  for (const Milliseconds timeUntilClosing : {inTheFirstRoom, whileTheRunIsLoading}) {
    const std::uint32_t paidBefore = paidRuns();
    enterDungeon();
    const Record interruptedRun = contentsOfRun();
    wait(timeUntilClosing);
    restartGame();
    EXPECT_TRUE(freeRunWasOfferedAtStart());
    restartGame();
    EXPECT_FALSE(freeRunWasOfferedAtStart()) << "the notice should be shown only once";

    enterDungeon();
    EXPECT_EQ(contentsOfRun(), interruptedRun) << "the same run should begin again";
    EXPECT_EQ(paidRuns(), paidBefore + 1) << "the repetition should be free";
    restartGame();  // interrupts the repetition
    EXPECT_FALSE(nextRunIsFree()) << "a run should be repeated only once";

    enterDungeon();
    EXPECT_EQ(paidRuns(), paidBefore + 2) << "the next run should be paid";
    retreat();
    restartGame();
    EXPECT_FALSE(nextRunIsFree()) << "a run that was left by retreating shouldn't be repeated";
  }
}

// The run is interrupted by closing the game, so the next start offers to repeat it for free.
TEST_F(ClosedRunTest, FreeDungeonRunIsOfferedInThePlayersLanguage) {
  enterDungeon();
  language = "ru";  // of the next start
  freeRunNotice = "Ваш поход в Каземат прервался. Его можно начать заново бесплатно.";
  restartGame();
  EXPECT_TRUE(freeRunWasOfferedAtStart()) << "the notice should be shown in Russian";
}

TEST_F(ClosedRunTest, FinishedDungeonRunIsRewardedIfItsEndIsReportedLate) {
  enterDungeon();
  wait(20s);  // the server only rewards one defeated monster for each second of the run
  const std::uint32_t coins = user().softCurrency();

  // The player finishes the run while the server doesn't answer, and closes the game.
  pauseServer();
  client->battles.end({.victory = true, .extra = runtime::share({{"mobs_killed", 3}})});
  wait(200ms);
  closeGame();
  resumeServer();

  reopenGame();
  ASSERT_TRUE(waitUntil([&] { return user().softCurrency() > coins; })) << "the loot should bring coins";
  EXPECT_FALSE(nextRunIsFree()) << "a finished run can't be repeated for free";
  EXPECT_FALSE(savedPlayer().contains("dungeon")) << "the run should have ended on the server";
}

TEST_F(ClosedRunTest, InterruptedDungeonRunStaysFreeIfTheServerDoesNotAnswer) {
  enterDungeon();
  restartGame();
  EXPECT_TRUE(freeRunWasOfferedAtStart());

  // The player accepts the offer, but closes the game before the server answers.
  pauseServer();
  client->navigator.enterDungeon();
  wait(1s);
  closeGame();
  resumeServer();

  reopenGame();
  ASSERT_TRUE(waitUntil([&] { return nextRunIsFree(); }));
  enterDungeon();
  EXPECT_EQ(paidRuns(), 1u) << "only the interrupted run should be paid";
}

TEST_F(ClosedRunTest, InterruptedDungeonRunIsOnlyFreeOnTheDeviceThatStartedIt) {
  enterDungeon();
  const std::string player = user().qvuid();
  closeGame();

  // A run has the number of the request that has paid for it. Only the device that has sent this request
  // knows the number.
  editPlayerOnServer(player,
                     [](server::Player& owner) { owner.record["dungeon"]["number"] = "of another device"; });
  reopenGame();
  wait(3s);
  EXPECT_FALSE(nextRunIsFree());
}

// The player adds a card to the deck, and then turns it into scrolls, but is told that the server doesn't
// answer. The server would reject a deck that still contains this card.
TEST_F(BadConnectionTest, DeckCanBeSavedAfterOneOfItsCardsWasDissipated) {
  const std::string card = goldenCard();
  user().currentDeck().setCardsNumber(card, 1);  // the changed deck isn't saved yet
  actAndLoseAnswer([&] { sendRequest("card.dissipate", {{"card_id", card}, {"all", true}}); });
  syncWithServer();
  EXPECT_FALSE(user().inventoryCard(card)) << "the client should know that the card is gone";

  answers.clear();
  const Record changedDecks = user().serializeDeckPresetsDelta();
  sendRequest("deck.save", changedDecks);
  ASSERT_TRUE(awaitAnswers(/*inAll=*/1));
  const RecordPtr answerToSaving = answers[0];
  ASSERT_TRUE(answerToSaving);
  EXPECT_FALSE(answerToSaving->contains("error")) << "the client should have removed the card from the deck";
}

// The player chooses an opponent, but the answer gets lost. So this raid can't begin, although the server has
// counted it. Then the player chooses another opponent.
TEST_F(BadConnectionTest, RaidWhoseAnswerGotLostCostsNoAttempt) {
  const std::uint32_t attempts = user().raidTrials();
  const auto attemptsOnServer = [&]() -> Record { return savedPlayer()["user"]["raid_trials"]; };
  client->navigator.searchRaid();
  wait(2s);
  const auto& opponents = client->screens.get<Screen_Raid>().wg_slots;
  actAndLoseAnswer([&] { tap(*device, opponents[1].btn_select); });
  while (client->frame.modalDialog()) {  // says that the raid couldn't begin
    tap(*device, "OK");
    wait(1s);
  }
  EXPECT_EQ(attemptsOnServer(), attempts - 1) << "the server should have counted the first raid";

  tap(*device, opponents[0].btn_select);
  ASSERT_TRUE(waitForBattleToLoad());
  EXPECT_EQ(attemptsOnServer(), attempts - 1) << "now only the second raid should count";
  EXPECT_EQ(user().raidTrials(), attempts - 1) << "the client should know the attempts that are left";
}

// A player has one ticket for the lottery. The server draws a prize, but the answer gets lost. Then the
// client updates the player's data, which contain the prizes of the next spin.
struct LostSpinTest : BadConnectionTest {
  // The prize, which can only be won once: it is the only card of its kind that the player lacks.
  const std::string card = "c_yellow_ogre";

  LostSpinTest() {
    closeGame();
    hasDailyBonus = false;
    restartServerWith([](Record& settings) {
      Record& player = settings["players"]["rich"]["user"];
      player["lottery_tickets"] = 1;
      for (const char* owned : {"c_red_mekka", "c_green_minotaur"}) {
        player["inv_items"]["items"][owned] = {{"N", 1}, {"L", 0}};
      }
      Record& prizes = settings["rules"]["lottery"]["prizes"];
      for (const char* other : {"black_card", "conquest_card", "fused_unit_reachable"}) prizes.erase(other);
      for (auto& [name, prize] : prizes.items()) prize["chance"] = 0;
      prizes["fused_unit_top"]["chance"] = 1;
    });
    logIn("lotte");
    client->navigator.showLottery();
    wait(1s);
    actAndLoseAnswer([&] { spin(); });
    updatePlayersData();
    EXPECT_EQ(user().lotteryTickets(), 0u) << "the server should have drawn a prize";
  }
  const Dialog_Lottery& wheel() const { return client->screens.get<Dialog_Lottery>(); }
  void spin() { tap(*device, wheel().btn_spin); }
  // Lets the client fetch the player's data, as at midnight.
  void updatePlayersData() {
    client->requests.renewSessionWhenFree();
    EXPECT_TRUE(waitUntil([&] { return !client->requests.isRenewalScheduled(); }));
  }
};

TEST_F(LostSpinTest, LotteryPrizeWhoseAnswerGotLostIsShownAfterTheNextTap) {
  spin();
  wait(5s);
  EXPECT_FALSE(textIsShown(*device, "FORTUNE!")) << "the wheel should turn first";
  ASSERT_TRUE(waitForText(*device, "FORTUNE!")) << "the player should win without another ticket";
  wait(1s);
  tap(*device, "OK");
  EXPECT_TRUE(waitForDialog<Dialog_CardInfo>(*device)) << "the card should be shown";
  EXPECT_TRUE(user().inventoryCard(card));
  EXPECT_THAT(device->log, testing::IsEmpty());
}

// On another device, the wheel had other prizes when the player won the card.
TEST_F(LostSpinTest, LotteryPrizeThatIsntOnTheWheelIsShownAtOnce) {
  editPlayerOnServer([](server::Player& player) {
    Record& answerToSpin = player.record["answers"].back()[2];  // after the request's number and name
    answerToSpin["prize_type"] = "conquest_card";
  });
  spin();
  wait(1s);
  EXPECT_TRUE(textIsShown(*device, "FORTUNE!"));
}

// If the player decides anything else, the spin is given up and can't be repeated.
TEST_F(LostSpinTest, LotteryShowsTheNextPrizesOnceALostSpinIsGivenUp) {
  syncWithServer();
  const std::string nextWheel = ViewsFixture::textOf(wheel());
  spin();
  EXPECT_TRUE(waitForText(*device, "TICKETS")) << "the next spin should cost a ticket";
  closeDialogs();

  client->frame.leaveScreen();
  client->navigator.showLottery();  // requests the prizes from the server
  wait(1s);
  EXPECT_EQ(ViewsFixture::textOf(wheel()), nextWheel);
}

// Ruth searches for an opponent, but is told that the server doesn't answer. Later, the server handles her
// request after all. Her game then has to cancel the search. Otherwise, Vera would meet an opponent who is no
// longer waiting.
TEST_F(BadConnectionTest, PlayerWhoStopsWaitingLeavesTheQueue) {
  const std::string ruth = user().qvuid();
  actAndLoseAnswer([&] { client->matchmaking.search(); });
  wait(3s);

  logIn("vera");  // on another device; Ruth's game is still open
  client->matchmaking.search();
  wait(3s);
  EXPECT_FALSE(server->game().runningDuels.fights(ruth)) << "no duel should have begun";
}

// A report says what has already happened, such as a victory. If it fails, its sender gets null first, and
// later the answer.
TEST_F(BadConnectionTest, ReportIsRepeatedUntilTheServerAnswers) {
  const std::uint32_t coins = coinsOnServer(), reward = practiceReward();

  // The server answers after the player has closed the notice of the failure.
  pauseServer();
  reportPracticeVictory();
  closeFailureNotice();
  wait(2s);
  resumeServer();
  ASSERT_TRUE(awaitAnswers(/*inAll=*/2));
  EXPECT_FALSE(answers[0]) << "the failure should be reported first";
  ASSERT_TRUE(answers[1]) << "the report should be repeated automatically";
  EXPECT_EQ(coinsOnServer(), coins + reward);

  // The server answers while the notice is open.
  answers.clear();
  pauseServer();
  reportPracticeVictory();
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
  resumeServer();
  wait(3s);
  tap(*device, "GOT IT");
  ASSERT_EQ(answers.size(), 2u) << "null and the answer should follow when the notice is closed";
  EXPECT_TRUE(answers[1]);
  EXPECT_EQ(coinsOnServer(), coins + 2 * reward);
}

// The server can only be reached after a restart of the game.
TEST_F(BadConnectionTest, ReportIsRepeatedAfterARestartOfTheGame) {
  const std::uint32_t coins = user().softCurrency(), savedCoins = coinsOnServer(), reward = practiceReward();
  stopServer();
  reportPracticeVictory();
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
  closeGame();
  startServer();

  reopenGame();
  ASSERT_TRUE(waitUntil([&] { return user().softCurrency() == coins + reward; }));
  EXPECT_EQ(coinsOnServer(), savedCoins + reward);
}

// The player visits the server of a friend, whose address is the same as that of the own server. The
// connection breaks before the friend's server gets a report.
TEST_F(BadConnectionTest, ReportForAFriendsServerWaitsForTheNextVisit) {
  const std::uint32_t coinsAtHome = coinsOnServer(), reward = practiceReward();
  const auto changeServer = [&](const char* former, const char* next) {
    closeGame();
    replaceServer(former, next);
    reopenGame();
    ASSERT_TRUE(waitForSync(*device));
  };
  changeServer("own server", "friend's server");
  const std::uint32_t coinsAtFriend = coinsOnServer();
  stopServer();
  reportPracticeVictory();
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));

  changeServer("friend's server", "own server");
  EXPECT_EQ(coinsOnServer(), coinsAtHome) << "the victory wasn't won here";
  EXPECT_THAT(client->requests.storedReports("misc.commands"), testing::IsEmpty());
  reportPracticeVictory();  // which is also stored until there is an answer
  ASSERT_TRUE(waitForSync(*device));

  changeServer("own server", "friend's server");
  EXPECT_EQ(coinsOnServer(), coinsAtFriend + reward);
}

// The connection to a friend's server breaks, and the player starts another server, which gets its address.
TEST_F(BadConnectionTest, OpenGameDoesntContinueOnAnotherServer) {
  const std::uint32_t coins = coinsOnServer();
  stopServer();
  reportPracticeVictory();
  ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
  rename(databaseFile(), folder / "friend's server");
  startServer();
  EXPECT_TRUE(waitForText(*device, "Please start the game again.\n\nError code: other_server"));

  closeGame();
  reopenGame();
  ASSERT_TRUE(waitForSync(*device));
  EXPECT_EQ(coinsOnServer(), coins) << "the victory wasn't won here";
}

// The server can't write to its database for a while, because another program copies the file, or because the
// disk is full.
struct FullDiskTest : BadConnectionTest {
  const std::uint32_t coins = user().softCurrency(), reward = practiceReward();

  // Calls `act` while the server's database can't grow. Instead of filling the disk, this limits the size of
  // files to what the database already uses.
  void fillDiskWhile(const std::function<void()>& act) {
    const auto signalHandler = std::signal(SIGXFSZ, SIG_IGN);  // the signal would end the process
    rlimit usualLimit;
    getrlimit(RLIMIT_FSIZE, &usualLimit);
    const rlimit currentSize{file_size(folder / "server.db-wal"), usualLimit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &currentSize);
    act();
    setrlimit(RLIMIT_FSIZE, &usualLimit);
    std::signal(SIGXFSZ, signalHandler);
  }
  // To be called while the server can't write. The player closes the notice that the report has failed.
  void reportVictoryInVain() {
    reportPracticeVictory();
    EXPECT_TRUE(waitUntil([&] { return failureNoticeIsShown(); }));
    tap(*device, "GOT IT");
    wait(3s);
  }
  // To be called when the server can write again.
  void expectRewardAfterRetry() {
    ASSERT_TRUE(awaitAnswers(/*inAll=*/2));
    EXPECT_FALSE(answers[0]) << "the report should fail at first";
    ASSERT_TRUE(answers[1]) << "the report should be repeated automatically";
    EXPECT_EQ(user().softCurrency(), coins + reward);
  }
};

TEST_F(FullDiskTest, ReportIsRepeatedWhileTheDatabaseIsLocked) {
  lockDatabaseWhile([&] { reportVictoryInVain(); });
  expectRewardAfterRetry();
  EXPECT_THAT(serverLog, testing::Contains(testing::HasSubstr("database is locked")));
}

TEST_F(FullDiskTest, ReportIsRepeatedWhileTheDiskIsFull) {
  fillDiskWhile([&] { reportVictoryInVain(); });
  expectRewardAfterRetry();
  EXPECT_THAT(serverLog, testing::Contains(testing::HasSubstr("disk")));
}

// The player skips a lesson while the client waits for the player's data, which don't include it yet.
TEST_F(BadConnectionTest, ProgressMadeWhileTheSessionIsRenewedIsKept) {
  closeGame();
  newPlayersAre = "new";  // these haven't passed any lesson
  restartServer();
  logIn("nina");

  pauseServer();
  client->requests.renewSession();
  wait(100ms);
  lobby::skipLesson(*client, "tut_goldmine");
  resumeServer();

  // The data without the lesson arrive within these frames. They mustn't replace the progress for a moment.
  for (int frame = 0; frame < 300; ++frame) {
    runFrame();
    ASSERT_TRUE(user().tutorialStagePassed("tut_goldmine")) << "in frame " << frame;
  }
  EXPECT_TRUE(client->requests.trySync()) << "the client should have received the player's data by now";
  const Record lessonsOnServer = savedItem("tut_goldmine")["N"];  // a passed lesson is saved as an item
  EXPECT_EQ(lessonsOnServer, 1) << "the server should have saved the lesson as passed";
}

// The connection dialog shows that the player has to wait for the server, and later that it doesn't answer.
struct ConnectionDialogTest : BadConnectionTest {
  runtime::Stage& stage = device->application->stage;
  const Dialog_Process& connectionDialog = client->dialogs.get<Dialog_Process>();

  // Closes the dialog. Otherwise the game would still wait a second for the answer when it is closed.
  void TearDown() override {
    resumeServer();
    if (failureNoticeIsShown()) tap(*device, "GOT IT");
  }
  // Sends a request that the server doesn't answer.
  void sendRequestInVain() {
    pauseServer();
    sendRequest("time.sync", Record::object());
  }
  // Waits until the connection dialog shows that the server doesn't answer.
  bool waitForFailure() {
    return waitUntil([&] { return failureNoticeIsShown(); });
  }
  // Taps this point, and returns whether any view has received the tap.
  bool tapReachesAView(runtime::Point place) {
    const runtime::DisplayObject* tappedView = nullptr;
    const auto listener =
        stage.pointer().add([&](const runtime::PointerEvent& event) { tappedView = event.target; });
    tap(*device, place);
    return tappedView != nullptr;
  }
};

// The window can be resized while the player waits for the server, and also after the failure.
TEST_F(ConnectionDialogTest, ConnectionDialogStaysInTheMiddleOfTheWindow) {
  sendRequestInVain();
  wait(3s);
  ASSERT_TRUE(connectionDialog.stage()) << "the dialog should be open while the player waits";
  stage.resize(480, 320);
  ASSERT_TRUE(waitForFailure());
  const runtime::Point closeButton = connectionDialog.btn_close.globalBounds().center();
  EXPECT_NEAR(closeButton.x, 480 / 2, 1) << "the button should be in the middle of the small window";
  EXPECT_LT(closeButton.y, 320) << "the button should be inside the small window";

  for (const auto& [width, height] :
       {std::pair(1280, 720), std::pair(800, 600), std::pair(480, 720), std::pair(1920, 1080)}) {
    stage.resize(width, height);
    EXPECT_LT(connectionDialog.width(), width) << "the text shouldn't be cut off";
    const runtime::Point button = connectionDialog.btn_close.globalBounds().center();
    EXPECT_TRUE(stage.globalBounds().contains(button)) << "window's width: " << width;
    EXPECT_NEAR(button.x, width / 2., 1) << "the button should stay in the middle";
  }
}

TEST_F(ConnectionDialogTest, ConnectionDialogBlocksOtherInput) {
  sendRequestInVain();
  ASSERT_TRUE(waitForFailure());

  for (const auto& [width, height] : {std::pair(1280, 720), std::pair(800, 600), std::pair(1920, 1080)}) {
    stage.resize(width, height);
    // Taps along the upper edge of the window, where the lobby has buttons.
    for (int x = 5; x < width; x += width / 9) {
      EXPECT_FALSE(tapReachesAView({static_cast<double>(x), 5})) << "x = " << x << ", width: " << width;
    }
  }
}

// The connection dialog shows that the server doesn't answer. Two message boxes open meanwhile. The player
// can close all three.
TEST_F(ConnectionDialogTest, ClosingTheConnectionDialogEndsTheRequest) {
  sendRequestInVain();
  ASSERT_TRUE(waitForFailure());
  client->messages.showDefaultBox(/*title=*/"", "one");
  client->messages.showNoticeBox(/*title=*/"", "two");
  wait(2s);

  const gui::Button* closeButtons[] = {&connectionDialog.btn_close,
                                       &client->dialogs.get<Dialog_NoticeMsgBox>().btn_close,
                                       &client->dialogs.get<Dialog_DefaultMsgBox>().btn_close};
  for (const gui::Button* button : closeButtons) {
    tap(*device, *button);
    wait(2s);
  }
  EXPECT_FALSE(client->frame.modalDialog()) << "all boxes should be closed";
  EXPECT_THAT(answers, testing::ElementsAre(nullptr)) << "the request should have ended without an answer";
  EXPECT_TRUE(tapReachesAView({5, 5})) << "other views should respond again";
}

TEST_F(BadConnectionTest, RejectedRequestIsNotShownAsAConnectionFailure) {
  sendRequest("shop.purchase", {{"sku_id", "nothing"}});  // the shop doesn't sell this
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
  // Starts the game, and closes all dialogs that open then. Returns their names or, for the results of duels,
  // what they say, such as "A draw".
  std::vector<std::string> dialogsOfNextStart() {
    device = &startAndLogIn("rita");
    client = device->client.get();
    std::vector<std::string> dialogs;
    for (int framesWithoutDialog = 0; framesWithoutDialog < 300; ++framesWithoutDialog) {
      runFrame();
      gui::Symbol* dialog = client->frame.modalDialog();
      if (!dialog) continue;
      const bool isDuelResult = dialog == &client->dialogs.get<Dialog_DuelResults>();
      dialogs.push_back(isDuelResult ? dialog->textField("lbl_reason").text() : dialog->name);
      wait(1s);
      tap(*device, dialog->displayObject("btn_close"));
      wait(1s);
      framesWithoutDialog = 0;
    }
    return dialogs;
  }
  // Sends a request while the phone's screen is off, so that the player doesn't see what the answer brings.
  // Returns whether the server has answered.
  bool sendWithScreenOff(const std::string& command, const Record& params) {
    device->goToBackground();
    bool isAnswered = false;
    client->requests.report(command, params,
                            [&](const RecordPtr& answer) { isAnswered = answer != nullptr; });
    return waitUntil([&] { return isAnswered; });
  }
};

// The names of the dialogs that show rewards
constexpr char gainBox[] = "asset_dlg_msgbox_collected_resources", shardsBox[] = "asset_dlg_shards_received",
               chestBox[] = "asset_dlg_msgbox_got_trophy", itemBox[] = "asset_dlg_msgbox_purchased_items";

// Something that the game reports to the server, whose answer contains a reward
struct RewardedReport {
  const char* name;
  void (*makeAvailable)(server::Player& player);  // changes the player so that the server gives the reward
  const char *group, *command;                    // such as "misc" and "practice_reward"
  Record params = Record::object();
  std::vector<const char*> rewardDialogs;  // in the order in which they are shown
};
struct UnseenRewardsTest : ClosedAtOnceFixture, testing::WithParamInterface<RewardedReport> {
  const std::string request = std::string(GetParam().group) + ".commands";
  Record report = GetParam().params;

  UnseenRewardsTest() { report["command"] = GetParam().command; }
  // The server gives the reward for the next report, but only once.
  void makeRewardAvailable() { editPlayerOnServer(GetParam().makeAvailable); }
  void expectRewardAtNextStartOnly() {
    EXPECT_THAT(dialogsOfNextStart(), testing::ElementsAreArray(GetParam().rewardDialogs));
    closeGame();
    EXPECT_THAT(dialogsOfNextStart(), testing::IsEmpty()) << "the reward should be shown only once";
  }
};

TEST_P(UnseenRewardsTest, UnseenRewardsAreShownOnceAtTheNextStart) {
  // The game is closed before the server has answered the report.
  makeRewardAvailable();
  pauseServer();
  client->requests.report(request, report);
  wait(500ms);
  closeGame();
  resumeServer();
  expectRewardAtNextStartOnly();

  // Another reward: the server answers while the phone's screen is off. Then the system ends the game.
  makeRewardAvailable();
  ASSERT_TRUE(sendWithScreenOff(request, report));
  closeGame();
  expectRewardAtNextStartOnly();

  // A third reward: the server answers while the player uses the game, which then shows the reward itself.
  makeRewardAvailable();
  client->requests.report(request, report);
  wait(2s);
  closeGame();
  EXPECT_THAT(dialogsOfNextStart(), testing::IsEmpty()) << "the player has already seen the reward";
}

// The player wins practice battles without a connection, and closes the game.
TEST_F(ClosedAtOnceFixture, UnseenRewardsForPracticeAreShownTogether) {
  constexpr int victories = 3;
  const std::uint32_t coinsForVictory =
      user().withBonuses(ResourceType::COINS, rules->number("rules.practice.coins"));
  pauseServer();
  for (int i = 0; i < victories; ++i) {
    client->requests.report("misc.commands", {{"command", "practice_reward"}});
  }
  wait(500ms);
  closeGame();
  resumeServer();

  device = &startAndLogIn("rita");
  client = device->client.get();
  ASSERT_TRUE(waitForDialog<Dialog_CollectedResources>(*device));
  EXPECT_TRUE(textIsShown(*device, std::to_string(victories * coinsForVictory)));
  closeGame();
  EXPECT_THAT(dialogsOfNextStart(), testing::IsEmpty()) << "no victory should be shown twice";
}

struct UnseenDuelTest : ClosedAtOnceFixture {
  const Record victory = {{"result", "P1_VICTORY"}, {"my_index", 0}, {"rating_gain", 10}};
  const Record draw = {{"result", "DRAW"}, {"my_index", 0}, {"rating_gain", 0}};

  // Makes this the player's last duel on the server.
  void endDuelOnServer(const std::string& uuid, const Record& results) {
    editPlayerOnServer([&](server::Player& player) {
      player.record["duel"] = {{"uuid", uuid}, {"answer", results}};
    });
  }
  // The parameters of "duel.commands" with which the game asks for the results of the duel "first"
  const Record fetchResultsOfFirst = {{"command", "fetch_results"}, {"uuid", "first"}, {"extra", nullptr}};
};

// The phone fetches the results of the first duel while its screen is off, so the player doesn't see them.
// Then the player plays a second duel on another device, and sees its results there.
TEST_F(UnseenDuelTest, UnseenDuelResultIsShownDespiteALaterDuel) {
  endDuelOnServer("first", victory);
  ASSERT_TRUE(sendWithScreenOff("duel.commands", fetchResultsOfFirst));
  endDuelOnServer("second", draw);  // on the other device
  closeGame();
  EXPECT_THAT(dialogsOfNextStart(), testing::ElementsAre("A decisive victory!"))
      << "only the result of the first duel is unseen";
}

// The game is closed before its request for the results has reached the server. The next start gets them
// twice: it repeats the request, and the login names the last duel whose results the server hasn't sent yet.
TEST_F(UnseenDuelTest, UnseenDuelResultIsShownOnceEvenIfTheLoginAlsoNamesIt) {
  endDuelOnServer("first", victory);
  editPlayerOnServer([](server::Player& player) { player.session()["last_duel_uuid"] = "first"; });
  pauseServer();
  client->requests.report("duel.commands", fetchResultsOfFirst);
  wait(500ms);
  closeGame();
  resumeServer();
  EXPECT_THAT(dialogsOfNextStart(), testing::ElementsAre("A decisive victory!"));
}

// A starting game first shows results that the player hasn't seen. Later it also shows those of the last
// duel, unless that was the same one. If the start is slow, the player has closed the results by then.
TEST_F(UnseenDuelTest, UnseenDuelResultIsShownOnceEvenIfTheStartIsSlow) {
  client->duels.showUnseenResults("first", runtime::share(Record(victory)));
  ASSERT_TRUE(waitForDialog<Dialog_DuelResults>(*device));
  wait(1s);
  tap(*device, client->dialogs.get<Dialog_DuelResults>().btn_close);
  const auto areResultsOpen = [&] { return dialogIsOpen<Dialog_DuelResults>(*device); };
  ASSERT_TRUE(waitUntil([&] { return !areResultsOpen(); }));

  endDuelOnServer("first", victory);  // so the server also returns these results as those of the last duel
  bool hasStartContinued = false;
  client->duels.showLastDuel("first", /*on_close=*/[&] { hasStartContinued = true; });
  EXPECT_TRUE(waitUntil([&] { return hasStartContinued; }))
      << "the start shouldn't wait until the player closes the same results again";
  EXPECT_FALSE(areResultsOpen());
}

// Returns a mine with coins beside the castle, in the form in which maps are saved.
std::uint32_t savedMine(core::Cell::Content content) {
  using core::Cell;
  const Cell mine{.state = Cell::STATE_DISCOVERED,
                  .content = content,
                  .encounter = Cell::ENCOUNTER_RESOURCE,
                  .encounter_value = Cell::ENCOUNTERVALUE_RESOURCE_COINS};
  return core::CellWord::PackCellWithCoords(mine.storageValue(), /*col=*/33, /*row=*/32);
}
std::uint32_t fullMine() { return savedMine(core::Cell::CONTENT_ENCOUNTER); }
std::uint32_t emptiedMine() { return savedMine(core::Cell::CONTENT_CONSUMED_ENCOUNTER); }

std::vector<RewardedReport> rewardedReports() {
  return {{.name = "Practice",
           .makeAvailable = [](server::Player& player) { player.record.erase("practice_won"); },
           .group = "misc",
           .command = "practice_reward",
           .rewardDialogs = {gainBox}},
          {.name = "Raid",
           .makeAvailable =
               [](server::Player& player) {
                 player.record["raid"] = {{"salt", "salt"}, {"slot", 1}, {"since", 0}};
                 // Makes room for the chest.
                 Record& owned = LobbyFixture::itemsOf(player);
                 for (const char* place : {"tr_1", "tr_2", "tr_3", "tr_4"}) owned.erase(place);
               },
           .group = "raid",
           .command = "finish",
           .params = {{"victory", true},
                      {"signature", core::calcSignature({/*victory=*/true, /*draw=*/false, "salt"})}},
           .rewardDialogs = {gainBox, chestBox}},
          {.name = "Dungeon",
           .makeAvailable =
               [](server::Player& player) {
                 player.record["dungeon"] = {{"since", 0},
                                             {"boss_encounter_room", 3},
                                             {"chest_encounter_room", 2},
                                             {"target_recipe", "c_red_executor"}};
               },
           .group = "misc",
           .command = "exit_dungeon",
           .params = {{"mobs_defeated", 7}, {"boss_defeated", true}, {"chest_received", true}},
           .rewardDialogs = {/*coins*/ gainBox, /*scrolls of the chest*/ gainBox,
                             /*the boss's recipe*/ itemBox}},
          {.name = "RevivedBoss",
           .makeAvailable = [](server::Player& player) { player.record["revived"] = {1}; },
           .group = "worldmap",
           .command = "consume_ressurected_boss",
           .rewardDialogs = {gainBox}},
          {.name = "Mine",
           .makeAvailable = [](server::Player& player) { player.record["worldmap"] = {fullMine()}; },
           .group = "worldmap",
           .command = "consume_encounter",
           .params = {{"index", 0},
                      {"cell", emptiedMine()},
                      {"encounter_type", "resource"},
                      {"resource_type", "coins"}},
           .rewardDialogs = {/*coins*/ gainBox, /*a miner*/ gainBox}},
          {.name = "Goblin",
           .makeAvailable =
               [](server::Player& player) {
                 player.record["event_attempt"] = {{"prize", true}};
               },
           .group = "misc",
           .command = "weeklyevent_goblin_commit_prize",
           .params = {{"possible_cards", {"c_red_hammerite"}}},
           .rewardDialogs = {shardsBox}}};
}
INSTANTIATE_TEST_SUITE_P(BadConnection, UnseenRewardsTest, testing::ValuesIn(rewardedReports()),
                         [](const auto& reported) { return std::string(reported.param.name); });

}  // namespace
}  // namespace lobby
