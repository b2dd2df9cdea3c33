// Battles that begin and end in the lobby.
#include <dlfcn.h>

#include "bridge/battle_kinds.h"
#include "gui/developer_console.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/duels.h"
#include "lobby/battles/dungeon_run.h"
#include "lobby/battles/local_battles.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/battles/opponent_wait.h"
#include "lobby/dialogs/dialog_duel_results.h"
#include "lobby/dialogs/dialog_dungeon_result.h"
#include "lobby/dialogs/dialog_map_loading.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_arena.h"
#include "lobby/screens/screen_matchmaking.h"
#include "lobby/screens/screen_raid.h"
#include "runtime/text.h"
#include "server/referee.h"
#include "tests/folders.h"
#include "tests/host/random_taps.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {
namespace {

using testing::HasSubstr, testing::Not;

// Can delay or lose the server's answers.
struct DelayedAnswers : LobbyFixture {
  // Delays all answers to this player until `resumeAnswers` is called.
  void holdAnswersTo(const Device& player) {
    server->sessions.sendAnswer = [this, id = player.user().qvuid()](const auto& exchange,
                                                                     std::string answer) {
      if (server->sessions.askerOf(*exchange) != id) return exchange->answer(std::move(answer));
      held.emplace_back(exchange, std::move(answer));
    };
  }
  // The server carries out this player's requests, but its answers get lost until `resumeAnswers` is called.
  void loseAnswersTo(const Device& player) {
    server->sessions.sendAnswer = [this, id = player.user().qvuid()](const auto& exchange,
                                                                     std::string answer) {
      exchange->answer(server->sessions.askerOf(*exchange) == id ? "" : std::move(answer));
    };
  }
  // The next answers that contain this text get lost, whichever player they are for.
  void loseNextAnswersWith(const std::string& text, int count) {
    server->sessions.sendAnswer = [text, count](const auto& exchange, std::string answer) mutable {
      const bool isLost = count > 0 && answer.find(text) != std::string::npos;
      if (isLost) --count;
      exchange->answer(isLost ? "" : std::move(answer));
    };
  }
  // Sends the delayed answers, and all later ones at once.
  void resumeAnswers() {
    server->sessions.sendAnswer = [](const auto& exchange, std::string answer) {
      exchange->answer(std::move(answer));
    };
    for (auto& [exchange, answer] : std::exchange(held, {})) exchange->answer(std::move(answer));
  }
  std::vector<std::pair<server::HttpServer::ExchangePtr, std::string>> held;

  // In the server's messages, only answers to commands, such as the moves of a duel, contain this text.
  static constexpr char commandAnswer[] = "__cbid";
};

struct BattlesTest : DelayedAnswers {
  Device& device = startGame("anna");
  Client& client = *device.client;
  std::vector<BattleEnd> reportedEnds;  // of battles that `startBattle` has started

  BattlesTest() { EXPECT_TRUE(waitForLogin(device)); }
  // Starts a battle against the computer, which has the player's deck.
  void startBattle(BattleKind kind) {
    BattleData data = battleAgainstComputer(kind, *client.session);
    runtime::PRNG chance(7);
    addOwnDeck(data, *client.session, chance);
    auto& [me, computer] = data.players;
    me.hp = computer.hp = 3;
    computer.deck = me.deck;
    computer.hand = me.hand;
    client.battles.bootstrapGameplayModule(std::move(data),
                                           [&](const BattleEnd& end) { reportedEnds.push_back(end); });
  }
  bool lobbyIsShown() const { return LobbyFixture::lobbyIsShown(device); }
  void closeGame(Device& closed) {
    closed.client.reset();
    std::erase_if(devices, [&](const auto& each) { return each.get() == &closed; });
  }
  static bool battleModuleIsLoaded() {
    void* library = dlopen((applicationFolder() / "libbattle.so").c_str(), RTLD_LAZY | RTLD_NOLOAD);
    if (library) dlclose(library);
    return library != nullptr;
  }
};

TEST_F(BattlesTest, stoppedBattleReturnsToTheLobbyAndUnloadsItsModule) {
  constexpr int battleFrameRate = 60, lobbyFrameRate = 30;
  for (int battle = 0; battle < 2; ++battle) {  // the second one loads the module again
    startBattle(BattleKind::PRACTICE);
    ASSERT_TRUE(waitForBattle(device));
    EXPECT_EQ(device.application->frameRate, battleFrameRate);
    device.application->stage.pressKey(runtime::keyBack);  // opens the question whether to retreat
    client.battles.stop();
    EXPECT_TRUE(lobbyIsShown());
    EXPECT_TRUE(waitUntil([&] { return !battleModuleIsLoaded(); }));
    EXPECT_EQ(device.application->frameRate, lobbyFrameRate);
  }
  EXPECT_THAT(reportedEnds, testing::IsEmpty()) << "a stopped battle doesn't report its end";
}

// The player starts the game a second time during a battle.
TEST_F(BattlesTest, battleEndsWhenAnotherLoginEndsTheSession) {
  startBattle(BattleKind::PRACTICE);
  ASSERT_TRUE(waitForBattle(device));
  startGame("anna");
  EXPECT_TRUE(waitUntil([&] { return lobbyIsShown(); }));
  const auto& sessionEndNotice = client.dialogs.get<Dialog_FatalMsgBox>();
  EXPECT_TRUE(waitUntil([&] { return client.frame.modalDialog() == &sessionEndNotice; }));
  EXPECT_FALSE(client.battles.running());
}

// If the search finds nobody, a bot takes over after 22 seconds at most, even if the server was unavailable
// at that moment.
TEST_F(BattlesTest, duelAgainstABotBeginsIfNoOpponentIsFound) {
  client.matchmaking.search();
  wait(1s);
  stopServer();
  wait(23s);
  startServer();
  EXPECT_TRUE(waitUntil([&] { return client.battles.running(); }));
}

// One player's connection stalls for 12 s when the duel is found. The server only waits 10 s for both players
// to confirm it, then the search continues.
TEST_F(BattlesTest, duelBeginsEvenIfAConnectionStalls) {
  Device& other = startAndLogIn("boris");
  other.client->matchmaking.search();
  wait(1s);
  holdAnswersTo(other);
  client.matchmaking.search();
  wait(12s);
  resumeAnswers();
  EXPECT_TRUE(waitUntil([&] { return client.battles.running() && other.client->battles.running(); }));
}

// Right after one player has begun to search, the other one's connection breaks for 400 ms, as when a phone
// leaves the range of its Wi-Fi. The players still meet without a delay.
TEST_F(BattlesTest, duelBeginsEvenIfAConnectionBreaks) {
  Device& other = startAndLogIn("boris");
  other.client->matchmaking.search();
  wait(600ms);
  client.matchmaking.search();
  wait(20ms);
  loseAnswersTo(other);
  wait(400ms);
  resumeAnswers();
  wait(5s);
  EXPECT_TRUE(client.battles.running() && other.client->battles.running());
}

// The game pauses for two phone calls, one in each side's turn, and loses its connection in a long tunnel.
TEST_F(BattlesTest, duelAgainstABotWaitsWhileThePlayerIsAway) {
  const auto answerPhoneCall = [&] {  // for five minutes, in which only the server runs
    for (const double end = clock->milliseconds() + 300e3; clock->milliseconds() < end;) {
      clock->advance(250);
      server->turn(0);
    }
  };
  client.matchmaking.search();
  ASSERT_TRUE(waitForBattle(device));

  // The player taps at random until the duel ends.
  runtime::Random random;
  random.seed(7);
  for (int frame = 0; frame < 20000 && client.battles.running(); ++frame) {
    if (frame % 5 == 0) tap(device, host::randomTap(random, /*onlyCards=*/true));
    runFrame(20ms);
    if (frame == 1000 || frame == 1300) answerPhoneCall();
    const bool entersTunnel = frame == 1500;
    if (entersTunnel) pauseServer(40s);
  }
  const User& user = client.session->user;
  for (int i = 0; i < 6000 && user.stats.duels_played == 0; ++i) {
    runFrame();
    if (buttonIsShown(device, "GOT IT")) tap(device, "GOT IT");  // closes the notice that the result is late
  }
  ASSERT_EQ(user.stats.duels_played, 1);

  const Record duel = savedPlayer(device)["duel"],
               record = server->database.find(server::Database::Table::duels, duel["uuid"]).value();
  EXPECT_THAT(duel["answer"]["result"].get<std::string>(), Not(HasSubstr("GONE")))
      << "the player hasn't left the duel";
  std::vector<int> turns;  // the turn of each move in the server's log; each entry begins with it
  for (const std::string& move : runtime::split(record["log"].get<std::string>(), ";")) {
    if (!move.empty()) turns.push_back(std::stoi(move));
  }
  for (std::size_t i = 1; i < turns.size(); ++i) {
    EXPECT_LE(turns[i] - turns[i - 1], 1) << "the server has missed a move: " << record["log"];
  }
  EXPECT_GT(turns.size(), 2) << "the duel should have several moves";
}

// The player wins while the server doesn't answer, and closes the game before it could report the victory.
TEST_F(BattlesTest, victoryOverABotCountsEvenIfTheGameIsClosed) {
  client.tutorial.skip();
  wait(1s);
  client.matchmaking.search();
  ASSERT_TRUE(waitForBattle(device));
  pauseServer();
  runtime::Random random;
  random.seed(7);
  for (int frame = 0; frame < 1000; ++frame) {
    if (frame % 5 == 0) tap(device, host::randomTap(random, /*onlyCards=*/true));
    runFrame(20ms);
  }
  ASSERT_TRUE(client.battles.running());
  // A long duel has many moves to report, but the server limits the size of requests.
  for (int turn = 0; turn < 100; ++turn) {
    runtime::Record move = {{"command", "turn"}, {"turn", turn}};
    for (int field = 0; field < 10; ++field) move[std::to_string(field)] = field;
    client.requests.report("duel.commands", std::move(move));
  }
  client.battles.end({.victory = true, .extra = runtime::share({{"result", "victory"}})});
  wait(5s);
  closeGame(device);
  resumeServer();

  // The next start reports the victory, and shows the results.
  Device& restarted = startAndLogIn("anna");
  auto& results = restarted.client->dialogs.get<Dialog_DuelResults>();
  EXPECT_TRUE(waitUntil([&] { return restarted.client->frame.isOpen(results); }));
  EXPECT_EQ(restarted.user().stats.duel_victories, 1);
  wait(2s);
  tap(restarted, results.btn_close);
  EXPECT_TRUE(waitUntil([&] { return restarted.client->requests.trySync(); }));
  wait(2s);
  EXPECT_FALSE(restarted.client->frame.isOpen(results)) << "the results should only be shown once";
  EXPECT_EQ(restarted.user().stats.duel_victories, 1) << "the victory should only count once";
}

TEST_F(BattlesTest, searchStopsWhenAPhoneGoesToTheBackground) {
  Device &computer = device, &phone = startAndLogIn("boris", "Android");
  for (Device* player : {&computer, &phone}) {
    OpponentWait& search = player->client->opponent_wait;
    player->client->matchmaking.search();
    ASSERT_TRUE(waitUntil([&] { return search.running(); }));
    player->goToBackground();
    const bool shouldContinue = player == &computer;
    EXPECT_EQ(search.running(), shouldContinue) << "only phones stop the search";
    search.cancel();
  }
  EXPECT_TRUE(waitForText(phone, "The search has stopped: keep the game open while it runs."));
}

// The server has lost the boards on which players of the lowest league fight.
TEST_F(BattlesTest, noDuelBeginsWithoutABoardForTheLeague) {
  constexpr unsigned lowestLeague = 0;
  restartServerWith([&](const Record&) {
    for (const std::string_view board : platform::StaticConfig::battlefieldsByLeague(lowestLeague)) {
      std::filesystem::remove(folder / "assets/maps" / (std::string(board) + ".xml"));
    }
  });
  wait(2s);
  client.options.agressive_lfg = false;  // otherwise the search includes the next league's boards
  client.matchmaking.search();
  EXPECT_FALSE(waitUntil([&] { return client.battles.running(); }));
}

// The server's referee plays each duel, too. It would judge wrongly if its battle began differently.
TEST_F(BattlesTest, playersAndRefereeStartWithTheSameBoard) {
  const std::string ownId = client.session->user.qvuid();
  const auto playerWith = [&](const char* card, int hp) -> Record {
    return {
        {"deck", client.session->user.currentDeck().serialize() + ";sp_red_smash:1;" + card + ":2"},
        {"grinds", {{card, 2}, {"c_yellow_imp", 3}, {"w_red_hatchet", 1}}},  // levels of the cards
        {"hand", {card, "c_yellow_imp", "c_yellow_imp", "c_blue_sprite", "w_red_hatchet", "sp_red_smash"}},
        {"hp", hp},
        {"skilled_units", {card}}};  // units that have a skill
  };
  const Record duel = {{"session_uuid", "duel"},
                       {"players", {ownId, "se@boris"}},
                       {ownId, playerWith("c_red_monk", 3)},
                       {"se@boris", playerWith("d_red_arrow", 4)},
                       {"snapshot_id", "l1_morv_5x5"},
                       {"snapshot_setting", "fire"},
                       {"turn_timeout", 40},
                       {"seed", 4000000000},  // too large for a signed number of 32 bits
                       {"first_turn_player_index", 0}};
  runtime::PRNG chance(7);
  // What the battle module gets from the lobby and from the server
  const bridge::Session playersBattle =
                            readDuel(duel).moduleInput(*client.session, chance, /*onSteam=*/false),
                        refereesBattle = server::sessionOf(*rules, duel);

  const auto boardAndPlayers = [](const bridge::Session& session) {
    return std::tie(session.map_filename, session.map_setting, session.initial_seed, session.turn_timeout,
                    session.first_turn_is_mine, session.my_hp, session.enemy_hp, session.my_grinds,
                    session.enemy_grinds, session.my_skilled_units, session.enemy_skilled_units,
                    session.my_hand, session.enemy_hand);
  };
  EXPECT_EQ(boardAndPlayers(refereesBattle), boardAndPlayers(playersBattle));
  const auto cardsInDecks = [](const bridge::Session& session) {
    std::vector<std::pair<std::string, int>> cards;
    for (const auto* deck : {&session.my_cards, &session.enemy_cards}) {
      for (const auto& kind : *deck) {
        for (const bridge::CardCount& card : kind) cards.emplace_back(card.id, card.count);
      }
    }
    return cards;
  };
  EXPECT_EQ(cardsInDecks(refereesBattle), cardsInDecks(playersBattle));
}

TEST_F(BattlesTest, practiceTurnLastsHalfAnHour) {
  runtime::PRNG chance(7);
  const BattleData practice = battleAgainstComputer(BattleKind::PRACTICE, *client.session);
  EXPECT_EQ(practice.moduleInput(*client.session, chance, /*onSteam=*/false).turn_timeout, 30 * 60u);
}

// Two players, whose duel has just begun
struct DuelsTest : BattlesTest {
  Device& other = startGame("boris");
  runtime::Random random;

  DuelsTest() {
    EXPECT_TRUE(waitForLogin(other));
    client.matchmaking.search();
    other.client->matchmaking.search();
    EXPECT_TRUE(waitUntil([&] { return !lobbyIsShown() && !LobbyFixture::lobbyIsShown(other); }));
  }
  // Pauses one device for this time, while everything else continues.
  void pauseDevice(const Device& paused, Milliseconds duration) {
    for (const double end = clock->milliseconds() + duration.count(); clock->milliseconds() < end;) {
      clock->advance(30);
      for (const auto& player : devices) {
        if (player.get() != &paused) player->application->turn();
      }
      server->turn(0);
      awaitSentPackets();
    }
  }
  // Both players tap at random on their cards and the board.
  void playAtRandom(Milliseconds duration) {
    for (const double end = clock->milliseconds() + duration.count(); clock->milliseconds() < end;) {
      for (Device* player : {&device, &other}) {
        if (player->client->battles.running()) {
          tap(*player, host::randomTap(random, /*onlyCards=*/true));
        }
      }
      wait(100ms, /*frame=*/20ms);
    }
  }
  Milliseconds randomTime(Milliseconds shortest, Milliseconds longest) {
    return shortest + (longest - shortest) * random.next();
  }
  bool duelIsRunning() const { return client.battles.running() || other.client->battles.running(); }
  static bool hasResult(const Device& player) { return player.user().stats.duels_played > 0; }
  bool bothHaveResults() const { return hasResult(device) && hasResult(other); }
  void awaitResults() {
    for (Device* player : {&device, &other}) {
      EXPECT_TRUE(waitUntil([&] {
        // If the result is late, a notice says so, and has to be closed.
        if (buttonIsShown(*player, "GOT IT")) tap(*player, "GOT IT");
        return hasResult(*player);
      }));
    }
  }
  // Waits until the duel ends by itself, since neither player makes a move.
  void awaitDuelEnd() {
    for (int i = 0; i < 20000 && client.session->user.stats.duels_played == 0; ++i) runFrame(30ms);
    EXPECT_FALSE(client.battles.running());
    EXPECT_TRUE(lobbyIsShown());
    EXPECT_EQ(client.session->user.stats.duels_played, 1);
  }
  // Expects that the server hasn't skipped a turn, found different boards, or counted a player as gone.
  void expectUndisturbedDuelInServerLog() const {
    for (const char* fault : {"took too long", "boards differ", "GONE"})
      EXPECT_THAT(serverLog, Not(testing::Contains(HasSubstr(fault))));
  }
};

// Some answers get lost: the confirmation that both players have loaded the duel, and those to some moves.
TEST_F(DuelsTest, duelHasTheSameResultForBothPlayers) {
  loseNextAnswersWith(commandAnswer, 3);
  random.seed(3);
  wait(1s);
  for (int i = 0; i < 1200 && !bothHaveResults(); ++i) playAtRandom(1s);
  ASSERT_TRUE(bothHaveResults());
  for (const char* earlyEnd : {"GONE", "RETREAT"}) {
    EXPECT_THAT(serverLog.back(), Not(HasSubstr(earlyEnd))) << "the duel should be played to its end";
  }

  const User &anna = client.session->user, &boris = other.user();
  EXPECT_LE(anna.stats.duel_victories + boris.stats.duel_victories, 1) << "only one player can win";
  EXPECT_TRUE(anna.stats.duel_victories == 0 || anna.rating() >= boris.rating())
      << "the winner's rating should rise";
  EXPECT_TRUE(boris.stats.duel_victories == 0 || boris.rating() >= anna.rating())
      << "the winner's rating should rise";
  for (const Device* player : {&device, &other}) {
    auto& results = player->client->dialogs.get<Dialog_DuelResults>();
    EXPECT_TRUE(waitUntil([&] { return player->client->frame.isOpen(results); }));
    const bool hasWon = player->user().stats.duel_victories == 1;
    EXPECT_EQ(results.displayObject("wg_emeralds").visible, hasWon)
        << "the day's first victory brings emeralds, but a defeat doesn't";
    EXPECT_THAT(player->log, testing::IsEmpty());
  }
}

// The pauses are like those caused by a phone call, a closed lid, a stalled connection or a busy server.
TEST_F(DuelsTest, duelContinuesAfterAnyPause) {
  constexpr Milliseconds longestPause = 29900ms;  // the server ends sessions that are silent for 30 s
  random.seed(static_cast<std::uint64_t>(5 + testing::UnitTest::GetInstance()->random_seed()));
  int pauses = 0;
  for (; duelIsRunning() && pauses < 100; ++pauses) {
    // Before the pause, both players play, or they think until their time has almost run out. A long pause is
    // worst then.
    const bool bothThink = random.next() < 0.5;
    const Milliseconds time = randomTime(5s, 20s);
    if (bothThink) {  // for 30 to 45 s; a turn may take 40 s
      for (const double end = clock->milliseconds() + 25000 + time.count(); clock->milliseconds() < end;)
        runFrame(20ms);
    } else {
      playAtRandom(time);
    }

    // The players pause alternately, since two pauses of the same player would exceed the server's timeout.
    const Device& away = pauses % 2 ? device : other;
    const Milliseconds pause = longestPause * (bothThink ? 1 - 0.2 * random.next() : random.next());
    const double cause = random.next();
    const bool deviceSleeps = cause < 0.4, connectionStalls = !deviceSleeps && cause < 0.8;
    if (deviceSleeps) {
      pauseDevice(away, pause);
    } else if (connectionStalls) {
      holdAnswersTo(away);
      playAtRandom(pause);
      resumeAnswers();
    } else {  // the server is busy, for 10 s at most
      pauseServer(pause / 3);
      playAtRandom(pause / 3);
    }
  }
  RecordProperty("pauses", pauses);
  EXPECT_GT(pauses, 0);
  EXPECT_LT(pauses, 100) << "the duel should come to an end";
  awaitResults();
  expectUndisturbedDuelInServerLog();
  for (const Device* player : {&device, &other}) EXPECT_THAT(player->log, testing::IsEmpty());
}

// Neither player makes a move. The first one to skip three turns loses.
TEST_F(DuelsTest, skippingThreeTurnsLosesTheDuel) {
  client.session->user.setBonusHP();
  awaitDuelEnd();
  EXPECT_FALSE(client.session->user.hasBonusHP()) << "the bonus health is only for one duel";
  EXPECT_TRUE(waitUntil([&] { return other.user().stats.duels_played == 1; }));
  EXPECT_EQ(client.session->user.stats.duel_victories + other.user().stats.duel_victories, 1)
      << "one of the players should win";
}

// Another program has locked the server's database while the player retreats.
TEST_F(DuelsTest, retreatCountsEvenIfTheServerIsBusy) {
  wait(10s);
  lockDatabaseWhile([&] {
    retreat(device);
    wait(2s);
  });
  tap(device, "GOT IT");  // closes the notice that the result is late
  EXPECT_TRUE(waitUntil([&] { return hasResult(device); }));
  EXPECT_THAT(serverLog, testing::Contains(HasSubstr("RETREAT")));
}

// The result is shown in the lobby, and another one, which arrives in the meantime, after it.
TEST_F(DuelsTest, duelIsWonWhenTheOpponentLeaves) {
  const std::uint32_t coins = client.session->user.softCurrency();
  wait(5s);  // a duel only begins when both players have loaded it
  closeGame(other);
  awaitDuelEnd();
  EXPECT_EQ(client.session->user.stats.duel_victories, 1);
  EXPECT_EQ(client.session->user.softCurrency(), coins) << "no reward without a move";

  // A result that arrives while another result is open is shown after it.
  const Record duel = savedPlayer(device)["duel"];
  auto& results = client.dialogs.get<Dialog_DuelResults>();
  const auto resultIsShown = [&] { return client.frame.isOpen(results); };
  ASSERT_TRUE(waitUntil(resultIsShown));
  client.duels.showUnseenResults("another", runtime::share(duel["answer"]));
  client.tutorial.skip();  // a running lesson would block the taps
  for (const char* shown : {"first result", "second result"}) {
    wait(2s);
    EXPECT_TRUE(resultIsShown()) << shown;
    tap(device, results.btn_close);
  }
  EXPECT_TRUE(waitUntil([&] { return !resultIsShown(); }));
}

// The old server may have received moves that it couldn't forward before it stopped.
TEST_F(DuelsTest, duelContinuesAfterServerRestarts) {
  random.seed(static_cast<std::uint64_t>(5 + testing::UnitTest::GetInstance()->random_seed()));
  wait(1s);
  int restarts = 0;
  for (; duelIsRunning() && restarts < 100; ++restarts) {
    playAtRandom(randomTime(5s, 20s));
    resumeAnswers();  // ends the loss of handshakes after the previous restart
    const bool losesLastAnswers = random.next() < 0.7;
    if (losesLastAnswers) {
      holdAnswersTo(restarts % 2 ? device : other);
      playAtRandom(randomTime(0s, 10s));
    }
    held.clear();  // the delayed answers are lost with the old server
    stopServer();
    playAtRandom(randomTime(0s, 30s));
    startServer();
    // Both players reconnect at once. The first two attempts get no answer, so they have to be repeated.
    loseNextAnswersWith("/meta/handshake", 2);
    playAtRandom(randomTime(0s, 10s));  // the server may restart again before both players are back
  }
  RecordProperty("restarts", restarts);
  EXPECT_GT(restarts, 0);
  EXPECT_LT(restarts, 100) << "the duel should come to an end";
  awaitResults();
  expectUndisturbedDuelInServerLog();
  EXPECT_LE(client.session->user.stats.duel_victories + other.user().stats.duel_victories, 1)
      << "only one player can win";
}

// The opponent may have left because of the server's failure, so there is no winner.
TEST_F(DuelsTest, duelIsCalledOffIfTheOpponentLeavesDuringAServerFailure) {
  const std::uint32_t coins = client.session->user.softCurrency();
  wait(5s);
  stopServer();
  wait(2s);
  closeGame(other);
  startServer();
  wait(60s);
  EXPECT_TRUE(waitUntil([&] { return lobbyIsShown(); }));
  EXPECT_TRUE(waitForText(device, "The duel didn't take place: nobody has won or lost."));
  EXPECT_EQ(device.user().stats.duels_played, 0u);
  EXPECT_EQ(device.user().softCurrency(), coins);
}

// The server's disk was full, so the latest moves weren't saved when it restarts.
TEST_F(DuelsTest, nobodyLosesIfTheServerForgetsMoves) {
  using Table = server::Database::Table;
  wait(1s);
  playAtRandom(8s);
  const std::string duelId = server->database.idsAfter(Table::runningDuels, "", 1).at(0);
  const Record earlierState = server->database.find(Table::runningDuels, duelId).value();
  playAtRandom(10s);
  stopServer();
  server::Database(databaseFile()).save(Table::runningDuels, duelId, earlierState);
  startServer();
  for (int i = 0; i < 300 && duelIsRunning(); ++i) playAtRandom(1s);
  expectUndisturbedDuelInServerLog();
  for (const Device* player : {&device, &other}) {
    EXPECT_FALSE(player->client->battles.running()) << "the duel should come to an end";
  }
}

// Retreating from a challenge of the portal loses it and uses up its seal, however late the server's answer
// arrives.
TEST_F(BattlesTest, portalChallengeUsesUpItsSeal) {
  ASSERT_TRUE(client.session->user.whitePortalSealReady());
  client.tutorial.skip();
  client.navigator.showPortal();
  wait(1s);  // the screen slides in first

  // A battle that ends while it is loading doesn't use up the seal.
  tap(device, "CHALLENGE\nOF LUCK");
  client.battles.end({.retreat = true});
  wait(1s);
  EXPECT_TRUE(client.session->user.whitePortalSealReady());

  // The player retreats from the next challenge, but the server's answer gets lost.
  tap(device, "CHALLENGE\nOF LUCK");
  ASSERT_TRUE(waitForBattle(device));
  loseNextAnswersWith(commandAnswer, std::numeric_limits<int>::max());
  retreat(device);
  ASSERT_TRUE(waitForButton(device, "GOT IT"));
  resumeAnswers();
  EXPECT_TRUE(client.session->user.whitePortalSealReady()) << "the game doesn't know the answer yet";

  // Another challenge can't begin before the retreat is reported again. This time the answer arrives, and
  // uses up the seal.
  tap(device, "GOT IT");
  tap(device, "CHALLENGE\nOF LUCK");
  EXPECT_TRUE(waitUntil([&] { return !client.session->user.whitePortalSealReady(); }));
  EXPECT_TRUE(lobbyIsShown());
  EXPECT_TRUE(waitForButton(device, "OK"));  // closes the dialog that shows the defeat
}

// The attempt is used up even though the lobby reports no result of an abandoned raid.
TEST_F(BattlesTest, abandonedRaidUsesUpAnAttempt) {
  client.tutorial.skip();
  const std::uint32_t attempts = client.session->user.raidTrials();
  client.navigator.searchRaid();
  wait(2s);
  const gui::Button& secondVictim = client.screens.get<Screen_Raid>().wg_slots[1].btn_select;
  tap(device, secondVictim);
  ASSERT_TRUE(waitForBattle(device));
  retreat(device);
  wait(2s);
  EXPECT_EQ(client.session->user.raidTrials(), attempts - 1);
  EXPECT_EQ(client.session->user.stats.raids_made, 0u);
  EXPECT_FALSE(client.frame.isOpen(client.screens.get<Screen_Raid>())) << "the choice of victims is closed";
}

TEST_F(BattlesTest, emeraldsRenewRaidAttemptsAtOnce) {
  client.tutorial.skip();

  // The player has used up all attempts, as the game and the server know.
  User& user = client.session->user;
  while (user.raidTrials() > 0) user.consumeRaidTrial();
  using Table = server::Database::Table;
  Record player = savedPlayer(device);
  player["user"]["raid_trials"] = 0;
  player["user"]["raid_trials_reset_ms"] = user.raidRenewalEndTime() * 1000;
  server->database.save(Table::players, user.qvuid(), player);

  const std::uint32_t emeralds = user.hardCurrency(), price = user.raidRenewalPrice();
  client.navigator.searchRaid();
  wait(2s);
  const gui::Button& firstVictim = client.screens.get<Screen_Raid>().wg_slots[0].btn_select;
  tap(device, firstVictim);
  wait(1s);
  EXPECT_FALSE(client.battles.running()) << "no attempt is left";
  tap(device, "OK");
  wait(1s);
  tap(device, "SPEED UP");
  EXPECT_TRUE(waitUntil([&] { return user.raidPossible(); }));
  EXPECT_EQ(user.hardCurrency(), emeralds - price);
}

// Two rich players in the arena, where players offer duels for a bet
struct ArenaTest : DelayedAnswers {
  Device *anna, *boris;
  static constexpr std::uint32_t lowestBet = 10000;  // coins; the arena proposes it for new offers

  ArenaTest() {
    hasDailyBonus = false;
    restartServerWith([](Record& settings) { settings["players"]["new"] = settings["players"]["rich"]; });
    anna = &startGame("anna");
    boris = &startGame("boris");
    EXPECT_TRUE(waitUntil([&] { return anna->isLoggedIn() && boris->isLoggedIn(); }));
    for (const auto& device : devices) device->client->navigator.showArena();
    wait(1s);
  }
  // Returns whether the player sees at least this number of offers.
  static bool offersAreShown(const Device& player, int count) {
    const std::string lastOffer = "wg_slot" + std::to_string(count);
    return player.client->screens.get<Screen_Arena>().displayObject(lastOffer).visible;
  }
  void acceptFirstOffer(Device& player) {
    tap(player, player.client->screens.get<Screen_Arena>().button("wg_slot1.btn_accept"));
  }
};

TEST_F(ArenaTest, acceptedArenaOfferLeadsToADuelForTheBet) {
  const std::uint32_t coins = anna->user().softCurrency();
  tap(*anna, "CREATE");
  wait(1s);
  EXPECT_TRUE(textIsShown(*boris, "ARENA: NEW OFFER!"));
  EXPECT_FALSE(textIsShown(*anna, "ARENA: NEW OFFER!")) << "players aren't notified of their own offer";

  acceptFirstOffer(*boris);
  const auto fights = [](const Device* device) { return !lobbyIsShown(*device); };
  ASSERT_TRUE(waitUntil([&] { return fights(anna) && fights(boris); }));
  wait(2s);
  restartServer();
  EXPECT_EQ(server->game().duels.betOf(anna->user().qvuid()), lowestBet)
      << "the bet is still reserved after a restart";

  // Both players had the same number of coins. The loser's bet goes to the winner.
  wait(5s);
  retreat(*boris);
  EXPECT_TRUE(waitUntil([&] { return anna->user().softCurrency() == coins + lowestBet; }));
  EXPECT_TRUE(waitUntil([&] { return boris->user().softCurrency() == coins - lowestBet; }));
}

TEST_F(ArenaTest, incompleteMatchmakerMessageStartsNoDuel) {
  tap(*anna, "CREATE");
  wait(1s);
  const auto sendToAnna = [&](const Record& message) {
    server->sessions.push(anna->user().qvuid(), message);
    wait(1s);
  };

  // Both players are said to be ready, but no opponent was found before.
  sendToAnna({{"__cmd", "matchmaker.able_to_bootstrap"}});
  EXPECT_FALSE(anna->client->battles.running());
  EXPECT_TRUE(anna->client->opponent_wait.running());

  // An opponent was found, but the message doesn't contain the players.
  sendToAnna(
      {{"__cmd", "matchmaker.group_has_complete"}, {"session_uuid", "cut"}, {"snapshot_id", "mode_arena"}});
  EXPECT_FALSE(anna->client->battles.running());
  EXPECT_FALSE(anna->client->opponent_wait.running());
  EXPECT_THAT(anna->log, testing::Contains(testing::HasSubstr("\"players\" is missing")));
}

// The server answers too late: when it stores the offer, the player is no longer waiting for an opponent.
TEST_F(ArenaTest, arenaOfferEndsWhenItsPlayerStopsWaiting) {
  tap(*anna, "CREATE");
  pauseServer();
  wait(7500ms);
  resumeServer();
  tap(*anna, "GOT IT");  // closes the notice that the server doesn't answer
  wait(1s);
  EXPECT_FALSE(anna->client->opponent_wait.running());
  EXPECT_TRUE(textIsShown(*boris, "ARENA: NEW OFFER!")) << "the server has stored the offer";
  EXPECT_FALSE(offersAreShown(*boris, 1)) << "the offer should be withdrawn";
}

// The server cancels the offers of players who lose their connection. So the game must stop waiting for an
// opponent.
TEST_F(ArenaTest, lostConnectionCancelsTheArenaOffer) {
  tap(*anna, "CREATE");
  wait(1s);
  EXPECT_TRUE(anna->client->opponent_wait.running());
  stopServer();
  wait(2s);
  startServer();
  EXPECT_TRUE(waitUntil([&] { return !anna->client->opponent_wait.running(); }));
  wait(1s);
  EXPECT_EQ(anna->client->frame.modalDialog(), nullptr);

  tap(*boris, "CREATE");
  EXPECT_TRUE(waitUntil([&] { return offersAreShown(*anna, 1); }))
      << "the arena should show new offers again after the connection was lost";
  EXPECT_FALSE(offersAreShown(*anna, 2)) << "only the new offer is left";
}

// A player who doesn't confirm a duel in time loses the offer and stops waiting. The opponent's offer is then
// open again.
TEST_F(ArenaTest, stalledConnectionCancelsTheArenaOffer) {
  tap(*anna, "CREATE");
  wait(1s);
  holdAnswersTo(*anna);
  acceptFirstOffer(*boris);
  wait(12s);  // the server waits 10 s for the confirmation
  EXPECT_TRUE(anna->client->opponent_wait.running()) << "the game can't know yet that the offer is lost";
  resumeAnswers();
  EXPECT_TRUE(waitUntil([&] { return !anna->client->opponent_wait.running(); }));
  wait(1s);
  EXPECT_TRUE(boris->client->opponent_wait.running());
  EXPECT_TRUE(offersAreShown(*anna, 1)) << "the opponent's offer should be open";
}

TEST_F(LobbyFixture, battleWithAnIncompleteDeckTellsHowManyCardsItNeeds) {
  Client& client = *startAndLogIn("anna").client;
  client.tutorial.skip();
  DeckPreset& deck = client.session->user.currentDeck();
  const DeckPreset saved_deck = deck;
  deck.reinit("c_red_musketer:2;w_red_hatchet:1");
  client.local_battles.launchPractice();
  deck = saved_deck;
  wait(1s);
  EXPECT_FALSE(client.battles.running());
  EXPECT_EQ(client.dialogs.get<Dialog_ConfirmationMsgBox>().textField("lbl_message").text(),
            "You need a deck of 32 cards to fight, and have only 3. Open the Deck Editor?");
}

// The text with the rules of a kind of battle has up to nine lines.
TEST_F(LobbyFixture, helpTextOfEveryKindOfBattleFitsAboveItsButton) {
  for (const char* spoken : {"en", "ru"}) {
    language = spoken;
    Device& device = startAndLogIn(spoken);
    Client& client = *device.client;
    client.tutorial.skip();
    client.navigator.showGameModeSelection();
    wait(1s);
    auto& screen = client.screens.get<Screen_MatchMaking>();
    auto& notice = client.dialogs.get<Dialog_NoticeMsgBox>();
    for (gui::Button* help : {&screen.btn_duel_info, &screen.btn_arena_info, &screen.btn_worldmap_info,
                              &screen.btn_raid_info, &screen.btn_contest_info, &screen.btn_practice_info}) {
      tap(device, *help);
      ASSERT_TRUE(waitUntil([&] { return client.frame.isOpen(notice); }));
      wait(800ms);
      const runtime::Rectangle text = notice.displayObject("lbl_message").globalBounds();
      EXPECT_LT(text.y + text.height, notice.btn_close.globalBounds().y) << spoken << help->name;
      tap(device, notice.btn_close);
      wait(800ms);
    }
  }
}

TEST_F(LobbyFixture, dungeonRunOffersAHeroOfTheClansElement) {
  newPlayersAre = "rich";
  restartServer();
  Client& client = *startAndLogIn("ruth").client;
  const DungeonEntry entry({{"boss_encounter_room", 4}, {"target_recipe", "c_red_ifrit"}, {"difficulty", 1}});
  const Record configuration = *dungeonRun(*client.session, entry).dungeon_config;
  EXPECT_EQ(configuration["heroes"][0], CardElementType::names[client.session->user_clan()->faction].en);
  EXPECT_EQ(configuration["boss"], "c_red_ifrit") << "the boss guards the recipe of its own card";
  EXPECT_GT(configuration["hp"].get<double>(), 0);
}

// The bosses of the dungeon guard these recipes.
TEST_F(LobbyFixture, recipeOfEveryFusedCardCanBeShown) {
  newPlayersAre = "rich";
  restartServer();
  Device& device = startAndLogIn("ruth");
  Client& client = *device.client;
  for (const std::string& card : client.items.fuse2_cards) {
    client.navigator.showRecipe(*client.items.find(card), {});
    EXPECT_TRUE(waitForText(device, "RECIPE")) << card;
    tap(device, "OK");
    wait(200ms);
  }
}

TEST_F(LobbyFixture, dungeonRunIsPaidAndAsDifficultAsTheHeroIsStrong) {
  restartServerForPlayersLike("rich");
  Device& device = startAndLogIn("ruth");
  Client& client = *device.client;
  const double heroHealth =  // as the lobby calculates it from the player's units
      (*dungeonRun(*client.session, DungeonEntry(Record::object())).dungeon_config)["hp"];
  const std::uint32_t emeralds = device.user().hardCurrency(),
                      price = client.session->server_vars.DUNGEON_PRICE;

  client.navigator.enterDungeon();
  EXPECT_TRUE(waitForBattle(device));
  EXPECT_EQ(device.user().hardCurrency(), emeralds - price);
  const Record run = savedPlayer(device)["dungeon"];
  // The player's strongest hero is that of air.
  const double difficultyOfAir = runtime::toNumber(rules->value("rules.dungeon.difficulty.air"));
  const double growth = 0.45;  // below 1: the difficulty grows more slowly than the hero's health
  EXPECT_NEAR(run["difficulty"], difficultyOfAir * std::pow(heroHealth, growth), 1e-9)
      << "server and lobby should calculate with the same units";
}

// The loot is shown once the server answers again.
TEST_F(LobbyFixture, dungeonLootSurvivesALostConnection) {
  newPlayersAre = "rich";
  hasDailyBonus = false;
  restartServerWith([](Record& settings) {
    settings["rules"]["dungeon"]["least_difficulty"] = 300;  // makes the run short
  });
  Device& device = startAndLogIn("ruth");
  Client& client = *device.client;
  client.navigator.enterDungeon();
  ASSERT_TRUE(waitUntil([&] { return client.battles.running() && !lobbyIsShown(device); }));

  // The connection is lost, and the player taps at random until the run ends.
  stopServer();
  runtime::Random random;
  random.seed(5);
  for (int frame = 0; frame < 60000 && client.battles.running(); ++frame) {
    if (frame % 5 == 0) tap(device, runtime::Point{200 + 900 * random.next(), 30 + 600 * random.next()});
    runFrame(20ms);
  }
  ASSERT_FALSE(client.battles.running());
  const gui::Button& gotIt = client.dialogs.get<Dialog_Process>().btn_close;
  ASSERT_TRUE(waitUntil([&] { return gotIt.stage() && gotIt.visible; }));
  tap(device, "GOT IT");

  startServer();
  auto& loot = client.dialogs.get<Dialog_DungeonResult>();
  ASSERT_TRUE(waitUntil([&] { return client.frame.isOpen(loot); }));
  wait(800ms);  // the dialog slides in first, and then ignores taps for 500 ms
  const auto lootIsClosed = [&] { return !client.frame.isOpen(loot); };
  tap(device, loot.btn_close);
  wait(800ms);
  EXPECT_FALSE(lootIsClosed()) << "a tap right after the opening is ignored";
  tap(device, loot.btn_close);
  wait(800ms);
  EXPECT_TRUE(lootIsClosed());
}

// Replays print their moves in the console, so it must also be visible in battles.
TEST_F(LobbyFixture, developerConsoleIsAvailableInBattles) {
  newPlayersAre = "keeper";  // a superuser, who has the console
  restartServer();
  Device& device = startAndLogIn("kate");
  Client& client = *device.client;
  client.local_battles.launchPractice();
  ASSERT_TRUE(waitForBattle(device));
  device.application->stage.pressKey('`');  // opens the console
  wait(100ms);
  client.frame.dev_console->info("a move");
  EXPECT_TRUE(textIsShown(device, "a move"));
  EXPECT_TRUE(client.frame.dev_console->visible && client.frame.dev_console->parent()->visible);

  client.battles.stop();
  EXPECT_FALSE(client.frame.dev_console->visible);
  EXPECT_TRUE(client.gui.displayList.has(*client.frame.dev_console)) << "the console is in the lobby again";
}

// The player must get back to the lobby, whatever prevents the battle.
TEST_F(BattlesTest, battleThatCantBeginCountsAsARetreat) {
  startBattle(BattleKind::BOSSDUEL);  // a boss duel needs a board, which `startBattle` doesn't choose
  ASSERT_TRUE(waitUntil([&] { return !reportedEnds.empty(); }));
  EXPECT_TRUE(reportedEnds[0].retreat);
  EXPECT_FALSE(reportedEnds[0].has_loaded);
  EXPECT_TRUE(lobbyIsShown());
  EXPECT_FALSE(client.battles.running());
}

}  // namespace
}  // namespace lobby
