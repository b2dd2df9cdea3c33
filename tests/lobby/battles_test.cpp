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

// Can delay the server's answers to a player.
struct DelayedAnswers : LobbyFixture {
  // Delays all answers to this player until `releaseAnswers` is called.
  void holdAnswersTo(const Device& player) {
    server->sessions.sendAnswer = [this, id = player.user().qvuid()](const auto& exchange,
                                                                     std::string answer) {
      if (server->sessions.askerOf(*exchange) != id) return exchange->answer(std::move(answer));
      held.emplace_back(exchange, std::move(answer));
    };
  }
  void releaseAnswers() {
    server->sessions.sendAnswer = [](const auto& exchange, std::string answer) {
      exchange->answer(std::move(answer));
    };
    for (auto& [exchange, answer] : std::exchange(held, {})) exchange->answer(std::move(answer));
  }
  std::vector<std::pair<server::HttpServer::ExchangePtr, std::string>> held;
};

struct BattlesTest : DelayedAnswers {
  Device& device = startGame("anna");
  Client& client = *device.client;
  std::vector<BattleEnd> ends;

  BattlesTest() {
    EXPECT_TRUE(waitUntil([&] { return device.isLoggedIn(); }));
  }
  void play(BattleKind kind) {
    BattleData data = battleAgainstComputer(kind, *client.session);
    runtime::PRNG chance(7);
    addOwnDeck(data, *client.session, chance);
    auto& [me, computer] = data.players;
    me.hp = computer.hp = 3;
    computer.deck = me.deck;
    computer.hand = me.hand;
    client.battles.bootstrapGameplayModule(std::move(data),
                                           [&](const BattleEnd& end) { ends.push_back(end); });
  }
  bool lobbyIsShown() const { return LobbyFixture::lobbyIsShown(client); }
  static bool moduleIsOpen() {
    void* library = dlopen((applicationFolder() / "libbattle.so").c_str(), RTLD_LAZY | RTLD_NOLOAD);
    if (library) dlclose(library);
    return library != nullptr;
  }
};

TEST_F(BattlesTest, stoppedBattleReturnsToTheLobbyAndUnloadsItsModule) {
  for (int i = 0; i < 2; ++i) {
    play(BattleKind::PRACTICE);
    ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(); })) << "the battle is shown";
    EXPECT_EQ(device.application->frameRate, 60);
    device.application->stage.pressKey(runtime::keyBack);  // opens the question whether to retreat
    client.battles.stop();
    EXPECT_TRUE(lobbyIsShown());
    EXPECT_TRUE(waitUntil([&] { return !moduleIsOpen(); }));
    EXPECT_EQ(device.application->frameRate, 30);
  }
  EXPECT_THAT(ends, testing::IsEmpty()) << "a stopped battle doesn't report its end";
}

TEST_F(BattlesTest, battleEndsWhenAnotherLoginEndsTheSession) {
  play(BattleKind::PRACTICE);
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(); }));
  startGame("anna");
  EXPECT_TRUE(waitUntil([&] { return lobbyIsShown(); }));
  EXPECT_TRUE(
      waitUntil([&] { return client.frame.modalDialog() == &client.dialogs.get<Dialog_FatalMsgBox>(); }));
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

// The connection stalls while the server waits for both players to confirm, which it does for 10 s.
TEST_F(BattlesTest, duelBeginsEvenIfAConnectionStalls) {
  Device& other = startAndLogIn("boris");
  other.client->matchmaking.search();
  wait(1s);
  holdAnswersTo(other);
  client.matchmaking.search();
  wait(12s);
  releaseAnswers();
  EXPECT_TRUE(waitUntil([&] { return client.battles.running() && other.client->battles.running(); }));
}

// One player's connection breaks, as when a phone leaves the range of its Wi-Fi. The players still meet
// without a delay.
TEST_F(BattlesTest, duelBeginsEvenIfAConnectionBreaks) {
  Device& other = startAndLogIn("boris");
  other.client->matchmaking.search();
  wait(600ms);
  client.matchmaking.search();
  wait(20ms);
  server->sessions.sendAnswer = [&, id = other.user().qvuid()](const auto& exchange, std::string answer) {
    exchange->answer(server->sessions.askerOf(*exchange) == id ? "" : std::move(answer));
  };
  wait(400ms);
  releaseAnswers();
  wait(5s);
  EXPECT_TRUE(client.battles.running() && other.client->battles.running());
}

// The game pauses for two phone calls, one in each side's turn, and loses its connection in a long tunnel.
TEST_F(BattlesTest, duelAgainstABotWaitsWhileThePlayerIsAway) {
  constexpr double longPause = 300e3;  // in milliseconds
  runtime::Random random;
  random.seed(7);
  client.matchmaking.search();
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(); }));
  for (int i = 0; i < 20000 && client.battles.running(); ++i) {
    if (i % 5 == 0) tap(device, host::randomTap(random, true));
    runFrame(20ms);
    if (i == 1000 || i == 1300) {
      for (const double end = clock->milliseconds() + longPause; clock->milliseconds() < end;) {
        clock->advance(250);
        server->turn(0);
      }
    }
    if (i == 1500) pauseServer(40s);
  }
  const User& user = client.session->user;
  for (int i = 0; i < 6000 && user.stats.duels_played == 0; ++i) {
    runFrame();
    if (buttonIsShown(device, "GOT IT")) tap(device, "GOT IT");
  }
  ASSERT_EQ(user.stats.duels_played, 1);
  const Record duel = recordOnServer(device)["duel"],
               record = server->database.find(server::Database::Table::duels, duel["uuid"]).value();
  EXPECT_THAT(duel["answer"]["result"].get<std::string>(), Not(HasSubstr("GONE")));
  std::vector<int> turns;  // the number of each move's turn; a gap means that the server has missed a move
  for (const std::string& move : runtime::split(record["log"].get<std::string>(), ";")) {
    if (!move.empty()) turns.push_back(std::stoi(move));
  }
  for (std::size_t i = 1; i < turns.size(); ++i) EXPECT_LE(turns[i] - turns[i - 1], 1) << record["log"];
  EXPECT_GT(turns.size(), 2);
}

// The player wins while the server doesn't answer, and closes the game before it could report the victory.
TEST_F(BattlesTest, victoryOverABotCountsEvenIfTheGameIsClosed) {
  runtime::Random random;
  random.seed(7);
  client.tutorial.skip();
  wait(1s);
  client.matchmaking.search();
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(); }));
  pauseServer();
  for (int i = 0; i < 1000; ++i) {
    if (i % 5 == 0) tap(device, host::randomTap(random, true));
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
  device.client.reset();
  devices.clear();
  resumeServer();

  Device& next = startAndLogIn("anna");
  auto& results = next.client->dialogs.get<Dialog_DuelResults>();
  EXPECT_TRUE(waitUntil([&] { return next.client->frame.isOpen(results); }));
  EXPECT_EQ(next.user().stats.duel_victories, 1);
  wait(2s);
  tap(next, results.btn_close);
  EXPECT_TRUE(waitUntil([&] { return next.client->requests.trySync(); }));
  wait(2s);
  EXPECT_FALSE(next.client->frame.isOpen(results)) << "once";
  EXPECT_EQ(next.user().stats.duel_victories, 1);
}

TEST_F(BattlesTest, searchStopsWhenAPhoneGoesToTheBackground) {
  Device& phone = startAndLogIn("boris", "Android");
  for (Device* player : {&device, &phone}) {
    OpponentWait& search = player->client->opponent_wait;
    player->client->matchmaking.search();
    ASSERT_TRUE(waitUntil([&] { return search.running(); }));
    player->application->stage.setActive(false);
    EXPECT_EQ(search.running(), player == &device) << "only phones stop the search";
    search.cancel();
  }
  EXPECT_TRUE(waitForText(phone, "The search has stopped: keep the game open while it runs."));

  // Without boards for the player's league, no battle begins either.
  restartServerWith([&](const Record&) {
    for (const std::string_view board : platform::StaticConfig::battlefieldsByLeague(0)) {
      std::filesystem::remove(folder / "assets/maps" / (std::string(board) + ".xml"));
    }
  });
  wait(2s);
  client.options.agressive_lfg = false;
  client.matchmaking.search();
  EXPECT_FALSE(waitUntil([&] { return client.battles.running(); }));
}

// The referee, which checks duels on the server, would judge wrongly if it had a different board.
TEST_F(BattlesTest, playersAndRefereeStartWithTheSameBoard) {
  const std::string own = client.session->user.qvuid();
  const auto player = [&](const char* card, int hp) -> Record {
    return {
        {"deck", client.session->user.currentDeck().serialize() + ";sp_red_smash:1;" + card + ":2"},
        {"grinds", {{card, 2}, {"c_yellow_imp", 3}, {"w_red_hatchet", 1}}},
        {"hand", {card, "c_yellow_imp", "c_yellow_imp", "c_blue_sprite", "w_red_hatchet", "sp_red_smash"}},
        {"hp", hp},
        {"skilled_units", {card}}};
  };
  const Record battle = {{"session_uuid", "duel"},       {"players", {own, "se@boris"}},
                         {own, player("c_red_monk", 3)}, {"se@boris", player("d_red_arrow", 4)},
                         {"snapshot_id", "l1_morv_5x5"}, {"snapshot_setting", "fire"},
                         {"turn_timeout", 40},           {"seed", 4000000000},
                         {"first_turn_player_index", 0}};
  runtime::PRNG chance(7);
  const bridge::Session players = readDuel(battle).moduleInput(*client.session, chance, false),
                        referees = server::sessionOf(*rules, battle);
  const auto start = [](const bridge::Session& session) {
    return std::tie(session.map_filename, session.map_setting, session.initial_seed, session.turn_timeout,
                    session.first_turn_is_mine, session.my_hp, session.enemy_hp, session.my_grinds,
                    session.enemy_grinds, session.my_skilled_units, session.enemy_skilled_units,
                    session.my_hand, session.enemy_hand);
  };
  EXPECT_EQ(start(referees), start(players));
  const auto decks = [](const bridge::Session& session) {
    std::vector<std::pair<std::string, int>> cards;
    for (const auto* deck : {&session.my_cards, &session.enemy_cards}) {
      for (const auto& kind : *deck) {
        for (const bridge::CardCount& card : kind) cards.emplace_back(card.id, card.count);
      }
    }
    return cards;
  };
  EXPECT_EQ(decks(referees), decks(players));

  BattleData practice = battleAgainstComputer(BattleKind::PRACTICE, *client.session);
  EXPECT_EQ(practice.moduleInput(*client.session, chance, false).turn_timeout, 1800u)
      << "a practice turn lasts half an hour";
}

// A duel of two players
struct DuelsTest : BattlesTest {
  Device& other = startGame("boris");

  DuelsTest() {
    EXPECT_TRUE(waitUntil([&] { return other.isLoggedIn(); }));
    client.matchmaking.search();
    other.client->matchmaking.search();
    EXPECT_TRUE(
        waitUntil([&] { return !lobbyIsShown() && !other.client->gui.displayList.container().visible; }));
  }
  // Pauses one device for this time, while everything else continues.
  void standStill(const Device& away, double milliseconds) {
    for (const double end = clock->milliseconds() + milliseconds; clock->milliseconds() < end;) {
      clock->advance(30);
      for (const auto& player : devices) {
        if (player.get() != &away) player->application->turn();
      }
      server->turn(0);
      awaitSentPackets();
    }
  }
  // Both players tap at random on their cards and the board.
  void play(double milliseconds) {
    for (const double end = clock->milliseconds() + milliseconds; clock->milliseconds() < end;) {
      for (Device* player : {&device, &other}) {
        if (player->client->battles.running()) tap(*player, host::randomTap(random, true));
      }
      wait(100ms, /*frame=*/20ms);
    }
  }
  static bool isOver(const Device& player) { return player.user().stats.duels_played > 0; }
  bool areOver() const { return isOver(device) && isOver(other); }
  void awaitResults() {
    for (Device* player : {&device, &other}) {
      EXPECT_TRUE(waitUntil([&] {
        // If the result is late, a notice says so, and has to be closed.
        if (buttonIsShown(*player, "GOT IT")) tap(*player, "GOT IT");
        return isOver(*player);
      }));
    }
  }
  runtime::Random random;

  // Waits until the duel ends by itself, since neither player makes a move.
  void awaitDuelEnd() {
    for (int i = 0; i < 20000 && client.session->user.stats.duels_played == 0; ++i) runFrame(30ms);
    EXPECT_FALSE(client.battles.running());
    EXPECT_TRUE(lobbyIsShown());
    EXPECT_EQ(client.session->user.stats.duels_played, 1);
  }
};

// Some answers are lost: the confirmation that both players have loaded the duel, and those to some moves.
TEST_F(DuelsTest, duelHasTheSameResultForBothPlayers) {
  server->sessions.sendAnswer = [lost = 0](const auto& exchange, std::string answer) mutable {
    const bool isLost = answer.find("__cbid") != std::string::npos && lost < 3;
    lost += isLost;
    exchange->answer(isLost ? "" : std::move(answer));
  };
  random.seed(3);
  wait(1s);
  for (int i = 0; i < 1200 && !areOver(); ++i) play(1000);
  ASSERT_TRUE(areOver());
  for (const char* fault : {"GONE", "RETREAT"}) EXPECT_THAT(serverLog.back(), Not(HasSubstr(fault)));
  const User &one = client.session->user, &two = other.user();
  EXPECT_LE(one.stats.duel_victories + two.stats.duel_victories, 1);
  EXPECT_TRUE(one.stats.duel_victories == 0 || one.rating() >= two.rating());
  EXPECT_TRUE(two.stats.duel_victories == 0 || two.rating() >= one.rating());
  for (const Device* player : {&device, &other}) {
    auto& results = player->client->dialogs.get<Dialog_DuelResults>();
    EXPECT_TRUE(waitUntil([&] { return player->client->frame.isOpen(results); }));
    EXPECT_EQ(results.displayObject("wg_emeralds").visible, player->user().stats.duel_victories == 1)
        << "only the day's first victory brings emeralds";
    EXPECT_THAT(player->log, testing::IsEmpty());
  }
}

// The pauses are like those caused by a phone call, a closed lid, a stalled connection or a busy server.
TEST_F(DuelsTest, duelContinuesAfterAnyPause) {
  constexpr double longest = 29900;  // in milliseconds; the server ends sessions that are silent for longer
  random.seed(static_cast<std::uint64_t>(5 + testing::UnitTest::GetInstance()->random_seed()));
  int pauses = 0;
  for (; (client.battles.running() || other.client->battles.running()) && pauses < 100; ++pauses) {
    // Before the pause, both players play, or they think until their time has almost run out. A long pause is
    // worst then.
    const bool bothThink = random.next() < 0.5;
    const double time = 5000 + 15000 * random.next();
    if (bothThink) {
      for (const double end = clock->milliseconds() + 25000 + time; clock->milliseconds() < end;)
        runFrame(20ms);
    } else {
      play(time);
    }
    // The players pause alternately, since two pauses of the same player would exceed the server's timeout.
    const Device& away = pauses % 2 ? device : other;
    const double pause = longest * (bothThink ? 1 - 0.2 * random.next() : random.next());
    const double kind = random.next();
    if (kind < 0.4) {
      standStill(away, pause);
    } else if (kind < 0.8) {
      holdAnswersTo(away);
      play(pause);
      releaseAnswers();
    } else {
      pauseServer(pause / 3 * 1ms);
      play(pause / 3);
    }
  }
  RecordProperty("pauses", pauses);
  EXPECT_GT(pauses, 0);
  EXPECT_LT(pauses, 100);
  awaitResults();
  for (const char* fault : {"took too long", "boards differ", "GONE"})
    EXPECT_THAT(serverLog, Not(testing::Contains(HasSubstr(fault))));
  for (const Device* player : {&device, &other}) EXPECT_THAT(player->log, testing::IsEmpty());
}

TEST_F(DuelsTest, skippingThreeTurnsLosesTheDuel) {
  client.session->user.setBonusHP();
  awaitDuelEnd();
  EXPECT_FALSE(client.session->user.hasBonusHP()) << "the bonus health is only for one duel";
  EXPECT_TRUE(waitUntil([&] { return other.user().stats.duels_played == 1; }));
  EXPECT_EQ(client.session->user.stats.duel_victories + other.user().stats.duel_victories, 1);
}

TEST_F(DuelsTest, retreatCountsEvenIfTheServerIsBusy) {
  wait(10s);
  server->database.setBusyTimeout(0);
  server::Database((folder / "server.db").string()).change([&] {
    retreat(device);
    wait(2s);
  });
  tap(device, "GOT IT");  // closes the notice that the result is late
  EXPECT_TRUE(waitUntil([&] { return isOver(device); }));
  EXPECT_THAT(serverLog, testing::Contains(HasSubstr("RETREAT")));
}

TEST_F(DuelsTest, duelIsWonWhenTheOpponentLeaves) {
  const std::uint32_t coins = client.session->user.softCurrency();
  wait(5s);  // a duel only begins when both players have loaded it
  other.client.reset();
  std::erase_if(devices, [&](const auto& device) { return device.get() == &other; });
  awaitDuelEnd();
  EXPECT_EQ(client.session->user.stats.duel_victories, 1);
  EXPECT_EQ(client.session->user.softCurrency(), coins) << "no reward without a move";

  // A result that arrives while another result is open is shown after it.
  const Record duel = recordOnServer(device)["duel"];
  auto& results = client.dialogs.get<Dialog_DuelResults>();
  const auto isOpen = [&] { return client.frame.isOpen(results); };
  ASSERT_TRUE(waitUntil(isOpen));
  client.duels.showUnseenResults("another", runtime::share(duel["answer"]));
  client.tutorial.skip();
  for (int i = 0; i < 2; ++i) {
    wait(2s);
    EXPECT_TRUE(isOpen()) << i;
    tap(device, results.btn_close);
  }
  EXPECT_TRUE(waitUntil([&] { return !isOpen(); }));
}

// The old server may have received moves that it couldn't forward before it stopped.
TEST_F(DuelsTest, duelContinuesAfterServerRestarts) {
  random.seed(static_cast<std::uint64_t>(5 + testing::UnitTest::GetInstance()->random_seed()));
  wait(1s);
  int restarts = 0;
  for (; (client.battles.running() || other.client->battles.running()) && restarts < 100; ++restarts) {
    play(5000 + 15000 * random.next());
    releaseAnswers();
    if (random.next() < 0.7) {
      holdAnswersTo(restarts % 2 ? device : other);
      play(10000 * random.next());
    }
    held.clear();
    stopServer();
    play(30000 * random.next());
    startServer();
    // Both players reconnect at once. The first two attempts get no answer, so they have to be repeated.
    server->sessions.sendAnswer = [lost = 0](const auto& exchange, std::string answer) mutable {
      const bool isLost = answer.find("/meta/handshake") != std::string::npos && lost++ < 2;
      exchange->answer(isLost ? "" : std::move(answer));
    };
    play(10000 * random.next());  // the server may restart again before both players are back
  }
  RecordProperty("restarts", restarts);
  EXPECT_GT(restarts, 0);
  EXPECT_LT(restarts, 100);
  awaitResults();
  for (const char* fault : {"took too long", "boards differ", "GONE"})
    EXPECT_THAT(serverLog, Not(testing::Contains(HasSubstr(fault))));
  const User &one = client.session->user, &two = other.user();
  EXPECT_LE(one.stats.duel_victories + two.stats.duel_victories, 1);
}

// The opponent may have left because of the server's failure, so there is no winner.
TEST_F(DuelsTest, duelIsCalledOffIfTheOpponentLeavesDuringAServerFailure) {
  const std::uint32_t coins = client.session->user.softCurrency();
  wait(5s);
  stopServer();
  wait(2s);
  other.client.reset();
  std::erase_if(devices, [&](const auto& device) { return device.get() == &other; });
  startServer();
  wait(60s);
  for (const auto& device : devices) {
    EXPECT_TRUE(waitUntil([&] { return LobbyFixture::lobbyIsShown(*device->client); }));
    EXPECT_TRUE(waitForText(*device, "The duel didn't take place: nobody has won or lost."))
        << "the player is notified";
    EXPECT_EQ(device->user().stats.duels_played, 0u);
    EXPECT_EQ(device->user().softCurrency(), coins);
  }
}

// The server's disk was full, so the latest moves weren't saved.
TEST_F(DuelsTest, nobodyLosesIfTheServerForgetsMoves) {
  using Table = server::Database::Table;
  wait(1s);
  play(8000);
  const std::string first = server->database.idsAfter(Table::runningDuels, "", 1).at(0);
  const Record known = server->database.find(Table::runningDuels, first).value();
  play(10000);
  stopServer();
  server::Database((folder / "server.db").string()).save(Table::runningDuels, first, known);
  startServer();
  for (int i = 0; i < 300 && (client.battles.running() || other.client->battles.running()); ++i) play(1000);
  for (const char* fault : {"took too long", "boards differ", "GONE"})
    EXPECT_THAT(serverLog, Not(testing::Contains(HasSubstr(fault))));
  for (const Device* player : {&device, &other}) EXPECT_FALSE(player->client->battles.running());
}

// Retreating from a challenge of the portal loses it and uses up its seal, however late the server's answer
// arrives.
TEST_F(BattlesTest, portalChallengeUsesUpItsSeal) {
  ASSERT_TRUE(client.session->user.whitePortalSealReady());
  client.tutorial.skip();
  client.navigator.showPortal();
  wait(1s);  // the screen slides in first
  tap(device, "CHALLENGE\nOF LUCK");
  client.battles.end({.retreat = true});
  wait(1s);
  EXPECT_TRUE(client.session->user.whitePortalSealReady()) << "the battle hadn't begun";
  tap(device, "CHALLENGE\nOF LUCK");
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(); }));
  server->sessions.sendAnswer = [&](const auto& exchange, std::string answer) {
    exchange->answer(answer.find("__cbid") == std::string::npos ? std::move(answer) : "");
  };
  retreat(device);
  ASSERT_TRUE(waitForButton(device, "GOT IT"));
  server->sessions.sendAnswer = [](const auto& exchange, std::string answer) {
    exchange->answer(std::move(answer));
  };
  EXPECT_TRUE(client.session->user.whitePortalSealReady());
  tap(device, "GOT IT");
  tap(device, "CHALLENGE\nOF LUCK");  // the seal isn't ready for another challenge
  EXPECT_TRUE(waitUntil([&] { return !client.session->user.whitePortalSealReady(); }));
  EXPECT_TRUE(lobbyIsShown());
  EXPECT_TRUE(waitForButton(device, "OK"));
}

// The attempt is used up even though the lobby reports no result of an abandoned raid.
TEST_F(BattlesTest, abandonedRaidUsesUpAnAttempt) {
  client.tutorial.skip();
  const std::uint32_t attempts = client.session->user.raidTrials();
  client.navigator.searchRaid();
  wait(2s);
  gui::Button& raid = client.screens.get<Screen_Raid>().wg_slots[1].btn_select;
  tap(device, raid);
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(); }));
  retreat(device);
  wait(2s);
  EXPECT_EQ(client.session->user.raidTrials(), attempts - 1);
  EXPECT_EQ(client.session->user.stats.raids_made, 0u);
  EXPECT_FALSE(client.frame.isOpen(client.screens.get<Screen_Raid>()));
}

TEST_F(BattlesTest, emeraldsRenewRaidAttemptsAtOnce) {
  client.tutorial.skip();
  User& user = client.session->user;
  while (user.raidTrials() > 0) user.consumeRaidTrial();
  using Table = server::Database::Table;
  Record player = recordOnServer(device);
  player["user"]["raid_trials"] = 0;
  player["user"]["raid_trials_reset_ms"] = user.raidRenewalEndTime() * 1000;
  server->database.save(Table::players, user.qvuid(), player);

  const std::uint32_t emeralds = user.hardCurrency(), price = user.raidRenewalPrice();
  client.navigator.searchRaid();
  wait(2s);
  tap(device, client.screens.get<Screen_Raid>().wg_slots[0].btn_select);
  wait(1s);
  EXPECT_FALSE(client.battles.running());
  tap(device, "OK");
  wait(1s);
  tap(device, "SPEED UP");
  EXPECT_TRUE(waitUntil([&] { return user.raidPossible(); }));
  EXPECT_EQ(user.hardCurrency(), emeralds - price);
}

// Two rich players who can bet the same amount
struct ArenaTest : DelayedAnswers {
  Device *anna, *boris;

  ArenaTest() {
    hasDailyBonus = false;
    restartServerWith([](Record& settings) { settings["players"]["new"] = settings["players"]["rich"]; });
    anna = &startGame("anna");
    boris = &startGame("boris");
    EXPECT_TRUE(waitUntil([&] { return anna->isLoggedIn() && boris->isLoggedIn(); }));
    for (const auto& device : devices) device->client->navigator.showArena();
    wait(1s);
  }
};

TEST_F(ArenaTest, acceptedArenaOfferLeadsToADuelForTheBet) {
  const std::uint32_t coins = anna->user().softCurrency();
  tap(*anna, "CREATE");
  wait(1s);
  EXPECT_TRUE(textIsShown(*boris, "ARENA: NEW OFFER!"));
  EXPECT_FALSE(textIsShown(*anna, "ARENA: NEW OFFER!")) << "players aren't notified of their own offer";
  tap(*boris, boris->client->screens.get<Screen_Arena>().button("wg_slot1.btn_accept"));
  const auto fights = [](const Device* device) { return !lobbyIsShown(*device->client); };
  ASSERT_TRUE(waitUntil([&] { return fights(anna) && fights(boris); }));
  wait(2s);
  restartServer();
  EXPECT_EQ(server->game().duels.betOf(anna->user().qvuid()), 10000u)
      << "the bet is still reserved after a restart";
  wait(5s);
  retreat(*boris);
  EXPECT_TRUE(waitUntil([&] { return anna->user().softCurrency() == coins + 10000; }));
  EXPECT_TRUE(waitUntil([&] { return boris->user().softCurrency() == coins - 10000; }));
}

TEST_F(ArenaTest, incompleteMatchmakerMessageStartsNoDuel) {
  tap(*anna, "CREATE");
  wait(1s);
  const auto push = [&](const Record& data) {
    server->sessions.push(anna->user().qvuid(), data);
    wait(1s);
    EXPECT_FALSE(anna->client->battles.running());
  };
  push({{"__cmd", "matchmaker.able_to_bootstrap"}});
  EXPECT_TRUE(anna->client->opponent_wait.running());
  push({{"__cmd", "matchmaker.group_has_complete"}, {"session_uuid", "cut"}, {"snapshot_id", "mode_arena"}});
  EXPECT_FALSE(anna->client->opponent_wait.running());
  EXPECT_THAT(anna->log, testing::Contains(testing::HasSubstr("\"players\" is missing")));
}

// The server answers too late: when it stores the offer, the player is no longer waiting for an opponent.
TEST_F(ArenaTest, arenaOfferEndsWhenItsPlayerStopsWaiting) {
  tap(*anna, "CREATE");
  std::unique_ptr<server::GameServer> silent = std::move(server);
  wait(7500ms);
  server = std::move(silent);
  tap(*anna, "GOT IT");
  wait(1s);
  EXPECT_FALSE(anna->client->opponent_wait.running());
  EXPECT_TRUE(textIsShown(*boris, "ARENA: NEW OFFER!"));
  EXPECT_FALSE(boris->client->screens.get<Screen_Arena>().displayObject("wg_slot1").visible);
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
  EXPECT_TRUE(waitUntil([&] {
    return anna->client->screens.get<Screen_Arena>().displayObject("wg_slot1").visible;
  })) << "the room is subscribed again";
  EXPECT_FALSE(anna->client->screens.get<Screen_Arena>().displayObject("wg_slot2").visible);
}

// A player who doesn't confirm a duel in time loses the offer and stops waiting. The opponent's offer is then
// open again.
TEST_F(ArenaTest, stalledConnectionCancelsTheArenaOffer) {
  tap(*anna, "CREATE");
  wait(1s);
  holdAnswersTo(*anna);
  const auto& screen = boris->client->screens.get<Screen_Arena>();
  tap(*boris, screen.button("wg_slot1.btn_accept"));
  wait(12s);
  EXPECT_TRUE(anna->client->opponent_wait.running());
  releaseAnswers();
  EXPECT_TRUE(waitUntil([&] { return !anna->client->opponent_wait.running(); }));
  wait(1s);
  EXPECT_TRUE(boris->client->opponent_wait.running());
  EXPECT_TRUE(anna->client->screens.get<Screen_Arena>().displayObject("wg_slot1").visible);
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

TEST_F(LobbyFixture, dungeonRunIsPaidAndOffersAHeroOfTheClansElement) {
  newPlayersAre = "rich";
  restartServer();
  Device& device = startAndLogIn("ruth");
  Client& client = *device.client;
  const User& user = client.session->user;
  const DungeonEntry entry({{"boss_encounter_room", 4}, {"target_recipe", "c_red_ifrit"}, {"difficulty", 1}});
  const Record configuration = *dungeonRun(*client.session, entry).dungeon_config;
  EXPECT_EQ(configuration["heroes"][0], CardElementType::names[client.session->user_clan()->faction].en);
  EXPECT_EQ(configuration["boss"], "c_red_ifrit");
  const double health = configuration["hp"];
  EXPECT_GT(health, 0);

  for (const std::string& prize : client.items.fuse2_cards) {
    client.navigator.showRecipe(*client.items.find(prize), {});
    EXPECT_TRUE(waitForText(device, "RECIPE")) << prize;
    tap(device, "OK");
    wait(200ms);
  }

  const std::uint32_t emeralds = user.hardCurrency();
  client.navigator.enterDungeon();
  EXPECT_TRUE(waitUntil([&] { return !client.gui.displayList.container().visible; }));
  EXPECT_EQ(user.hardCurrency(), emeralds - client.session->server_vars.DUNGEON_PRICE);
  const Record run = recordOnServer(device)["dungeon"];
  // The difficulty is that of air, the element of the hired hero.
  const double factor = runtime::toNumber(rules->value("rules.dungeon.difficulty.air"));
  EXPECT_NEAR(run["difficulty"], factor * std::pow(health, 0.45), 1e-9)
      << "server and lobby calculate with the same units";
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
  ASSERT_TRUE(waitUntil([&] { return client.battles.running() && !lobbyIsShown(client); }));
  stopServer();
  runtime::Random random;
  random.seed(5);
  for (int i = 0; i < 60000 && client.battles.running(); ++i) {
    if (i % 5 == 0) tap(device, runtime::Point{200 + 900 * random.next(), 30 + 600 * random.next()});
    runFrame(20ms);
  }
  ASSERT_FALSE(client.battles.running());
  const gui::Button& gotIt = client.dialogs.get<Dialog_Process>().btn_close;
  ASSERT_TRUE(waitUntil([&] { return gotIt.stage() && gotIt.visible; }));
  tap(device, "GOT IT");
  startServer();
  auto& loot = client.dialogs.get<Dialog_DungeonResult>();
  ASSERT_TRUE(waitUntil([&] { return client.frame.isOpen(loot); }));
  wait(800ms);  // the dialog slides in first
  const auto close = [&] {
    tap(device, loot.btn_close);
    wait(800ms);
    return !client.frame.isOpen(loot);
  };
  EXPECT_FALSE(close()) << "a tap right after the opening is ignored";
  EXPECT_TRUE(close());
}

// Replays print their moves in the console, so it must also be visible in battles.
TEST_F(LobbyFixture, developerConsoleIsAvailableInBattles) {
  newPlayersAre = "keeper";
  restartServer();
  Device& device = startAndLogIn("kate");
  Client& client = *device.client;
  client.local_battles.launchPractice();
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(client); }));
  device.application->stage.pressKey('`');
  wait(100ms);
  client.frame.dev_console->info("a move");
  EXPECT_TRUE(textIsShown(device, "a move"));
  EXPECT_TRUE(client.frame.dev_console->visible && client.frame.dev_console->parent()->visible);
  client.battles.stop();
  EXPECT_FALSE(client.frame.dev_console->visible);
  EXPECT_TRUE(client.gui.displayList.has(*client.frame.dev_console));
}

// The player must get back to the lobby, whatever prevents the battle.
TEST_F(BattlesTest, battleThatCantBeginCountsAsARetreat) {
  play(BattleKind::BOSSDUEL);  // a boss duel needs a board, which `play` doesn't choose
  ASSERT_TRUE(waitUntil([&] { return !ends.empty(); }));
  EXPECT_TRUE(ends[0].retreat);
  EXPECT_FALSE(ends[0].has_loaded);
  EXPECT_TRUE(lobbyIsShown());
  EXPECT_FALSE(client.battles.running());
}

}  // namespace
}  // namespace lobby
