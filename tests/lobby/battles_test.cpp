// Battles that begin and end in the lobby.
#include <dlfcn.h>

#include "bridge/battle_checksum.h"
#include "bridge/battle_kinds.h"
#include "gui/developer_console.h"
#include "lobby/battles/battle_cards.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/battle_portraits.h"
#include "lobby/battles/deck_check.h"
#include "lobby/battles/duels.h"
#include "lobby/battles/dungeon_run.h"
#include "lobby/battles/local_battles.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/battles/opponent_wait.h"
#include "lobby/dialogs/dialog_boss_results.h"
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/dialogs/dialog_duel_results.h"
#include "lobby/dialogs/dialog_dungeon_result.h"
#include "lobby/dialogs/dialog_lfg_progress.h"
#include "lobby/dialogs/dialog_map_loading.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_practice_victory.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_rate.h"
#include "lobby/dialogs/dialog_recipe.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/dialogs/dialog_specials_recycle.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_arena.h"
#include "lobby/screens/screen_matchmaking.h"
#include "lobby/screens/screen_raid.h"
#include "runtime/lists.h"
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
  void delayAnswersTo(const Device& player) {
    server->sessions().sendAnswer = [this, id = player.user().qvuid()](const auto& exchange,
                                                                       std::string answer) {
      const bool isForPlayer = server->sessions().askerOf(*exchange) == id;
      if (isForPlayer) {
        delayedAnswers.emplace_back(exchange, std::move(answer));
      } else {
        exchange->answer(std::move(answer));
      }
    };
  }
  // The server carries out this player's requests, but its answers get lost until `resumeAnswers` is called.
  void loseAnswersTo(const Device& player) {
    server->sessions().sendAnswer = [this, id = player.user().qvuid()](const auto& exchange,
                                                                       std::string answer) {
      const bool isForPlayer = server->sessions().askerOf(*exchange) == id;
      exchange->answer(isForPlayer ? "" : std::move(answer));
    };
  }
  // The server carries out the next commands, such as the moves of a duel, but its answers get lost,
  // whichever player they are for.
  void loseNextAnswersToCommands(int count) { loseNextAnswersWith("__cbid", count); }
  // The same for the requests with which clients begin a connection
  void loseNextAnswersToHandshakes(int count) { loseNextAnswersWith("/meta/handshake", count); }
  // Sends the delayed answers, and all later ones at once.
  void resumeAnswers() {
    server->sessions().sendAnswer = [](const auto& exchange, std::string answer) {
      exchange->answer(std::move(answer));
    };
    for (auto& [exchange, answer] : std::exchange(delayedAnswers, {})) exchange->answer(std::move(answer));
  }
  std::vector<std::pair<server::HttpServer::ExchangePtr, std::string>> delayedAnswers;

  static void searchForOpponent(Device& player) { player.client->matchmaking.search(); }
  static bool isWaitingForOpponent(const Device& player) { return player.client->opponent_wait.running(); }
  // Whether a battle is running, or being loaded
  static bool isInBattle(const Device& player) { return player.client->battles.running(); }

 private:
  void loseNextAnswersWith(const std::string& text, int count) {
    server->sessions().sendAnswer = [text, count](const auto& exchange, std::string answer) mutable {
      const bool isLost = count > 0 && answer.find(text) != std::string::npos;
      if (isLost) --count;
      exchange->answer(isLost ? "" : std::move(answer));
    };
  }
};

struct BattlesTest : DelayedAnswers {
  Device& anna = startGame("anna");
  std::vector<BattleEnd> reportedEnds;  // of battles that `startBattle` has started

  BattlesTest() { EXPECT_TRUE(waitForLogin(anna)); }

  // Anna starts a battle against the computer, which has the same deck.
  void startBattle(BattleKind kind) {
    GameSession& session = *anna.client->session;
    BattleData data = battleAgainstComputer(kind, session);
    runtime::PRNG chance(/*seed=*/7);
    addOwnDeck(data, session, chance);
    auto& [player, computer] = data.players;
    player.hp = computer.hp = 3;
    computer.deck = player.deck;
    computer.hand = player.hand;
    anna.client->battles.bootstrapGameplayModule(std::move(data),
                                                 [&](const BattleEnd& end) { reportedEnds.push_back(end); });
  }
  // Reports more moves than the next login can send in one request. Their contents don't matter.
  void reportMovesOfALongDuel() {
    for (int turn = 0; turn < 100; ++turn) {
      Record move = {{"command", "turn"}, {"turn", turn}};
      for (int field = 0; field < 10; ++field) move[std::to_string(field)] = field;  // makes it longer
      anna.client->requests.report("duel.commands", std::move(move));
    }
  }
  // Ends the duel against a bot that Anna is playing. Only the battle knows its result, and reports it.
  void winAgainstBot() {
    const Record result = {{"result", "victory"}};
    anna.client->battles.end({.victory = true, .extra = runtime::share(Record(result))});
  }
  static bool battleModuleIsLoaded() {
    void* library = dlopen((applicationFolder() / "libbattle.so").c_str(), RTLD_LAZY | RTLD_NOLOAD);
    if (library) dlclose(library);
    return library != nullptr;
  }
  void restartServerWithoutBoardsOf(unsigned league) {
    const auto removeBoards = [&](const Record&) {
      for (const std::string_view board : platform::StaticConfig::battlefieldsByLeague(league)) {
        std::filesystem::remove(folder / "assets/maps" / (std::string(board) + ".xml"));
      }
    };
    restartServerWith(removeBoards);  // calls this after copying the server's files, but before its start
  }

  // Duels
  static int playedDuels(const Device& player) { return static_cast<int>(player.user().stats.duels_played); }
  static int wonDuels(const Device& player) { return static_cast<int>(player.user().stats.duel_victories); }
  // Waits until the player knows the result of the first duel. If it is late, a notice says so, which the
  // player closes. Returns false if there is no result within the limit.
  bool waitForResult(Device& player, Milliseconds limit = 30s) {
    const double end = clock->milliseconds() + limit.count();
    while (playedDuels(player) == 0 && clock->milliseconds() < end) {
      runFrame();
      if (buttonIsShown(player, "GOT IT")) tap(player, "GOT IT");
    }
    return playedDuels(player) > 0;
  }
  // Expects that the server has received the moves of all turns in Anna's last duel. Each turn has at least
  // one move, so the numbers of the recorded turns have no gap.
  void expectMovesOfAllTurnsOnServer() {
    const std::vector<int> turns = turnsOfRecordedMoves();
    EXPECT_GT(turns.size(), 2) << "the duel should have several moves";
    for (std::size_t i = 1; i < turns.size(); ++i) {
      const int turnsSinceLastMove = turns[i] - turns[i - 1];  // 0 for another move in the same turn
      EXPECT_LE(turnsSinceLastMove, 1) << "a turn is missing in " << testing::PrintToString(turns);
    }
  }
  // Returns the moves in Anna's last duel, as the server has recorded them, such as
  // "0,0,turn,c_red_monk,0,5,w_red_hatchet;1,1,skip;".
  std::string logOfLastDuel() {
    const std::string duelId = savedPlayer(anna)["duel"]["uuid"];
    const Record duel = server->database().find(server::Database::Table::duels, duelId).value();
    return duel["log"];
  }
  // Returns the turn of each of these moves, such as 0, 1, 1, 2.
  std::vector<int> turnsOfRecordedMoves() {
    std::vector<int> turns;
    for (const std::string& move : runtime::split(logOfLastDuel(), ";")) {
      if (!move.empty()) turns.push_back(std::stoi(move));  // the number before the first comma
    }
    return turns;
  }
};

// A battle is stopped when its player's session ends. This can happen at any time, such as while the battle
// asks whether to retreat.
TEST_F(BattlesTest, stoppedBattleReturnsToTheLobbyAndUnloadsItsModule) {
  constexpr int battleFrameRate = 60, lobbyFrameRate = 30;
  for (const char* battle : {"first battle", "second battle, which loads the module again"}) {
    SCOPED_TRACE(battle);
    startBattle(BattleKind::PRACTICE);
    ASSERT_TRUE(waitForBattle(anna));
    EXPECT_EQ(anna.application->frameRate, battleFrameRate);

    anna.application->stage.pressKey(runtime::keyBack);  // opens the question whether to retreat
    anna.client->battles.stop();
    EXPECT_TRUE(lobbyIsShown(anna));
    EXPECT_TRUE(waitUntil([&] { return !battleModuleIsLoaded(); }));
    EXPECT_EQ(anna.application->frameRate, lobbyFrameRate);
  }
  EXPECT_THAT(reportedEnds, testing::IsEmpty()) << "a stopped battle doesn't report its end";
}

TEST_F(BattlesTest, battleEndsWhenAnotherLoginEndsTheSession) {
  startBattle(BattleKind::PRACTICE);
  ASSERT_TRUE(waitForBattle(anna));

  startGame("anna");  // in a second window
  EXPECT_TRUE(waitUntil([&] { return lobbyIsShown(anna); }));
  const auto& sessionEndNotice = anna.client->dialogs.get<Dialog_FatalMsgBox>();
  EXPECT_TRUE(waitUntil([&] { return anna.client->frame.modalDialog() == &sessionEndNotice; }));
  EXPECT_FALSE(isInBattle(anna));
}

// Battles begin with default avatars if those of the players take longer than four seconds to load.
TEST_F(BattlesTest, timeOnStandbyDoesNotCountAsWaitingForAvatars) {
  const Connection stalledConnection(port.number);  // carries nothing unless `forwardData` is called
  BattleData battle = battleAgainstComputer(BattleKind::PRACTICE, *anna.client->session);
  battle.players[1].avatar = stalledConnection.address() + "/avatar.png";
  bridge::Session moduleInput;
  BattlePortraits portraits(*anna.client, battle, moduleInput);
  bool areReady = false;
  portraits.loadAvatars(/*on_ready=*/[&] { areReady = true; });

  anna.startStandby();
  runFrame(10s);
  anna.endStandby();
  wait(1s);
  EXPECT_FALSE(areReady) << "the avatar may still arrive";

  wait(4s);
  EXPECT_TRUE(areReady) << "the default avatar should be used";
}

// If the search finds nobody, the game asks the server for a bot after 22 seconds at most. Here, the server
// is unavailable at that moment.
TEST_F(BattlesTest, duelAgainstABotBeginsIfNoOpponentIsFound) {
  searchForOpponent(anna);
  wait(1s);
  stopServer();
  wait(23s);
  startServer();
  EXPECT_TRUE(waitUntil([&] { return isInBattle(anna); })) << "the game should ask for a bot again";
}

// Boris's connection stalls for 12 s when the duel is found. The server only waits 10 s for both players to
// confirm it, then the search continues.
TEST_F(BattlesTest, duelBeginsEvenIfAConnectionStalls) {
  Device& boris = startAndLogIn("boris");
  searchForOpponent(boris);
  wait(1s);
  delayAnswersTo(boris);
  searchForOpponent(anna);
  wait(12s);
  resumeAnswers();
  EXPECT_TRUE(waitUntil([&] { return isInBattle(anna) && isInBattle(boris); }));
}

// Right after Anna has begun to search, Boris's connection breaks for 400 ms, as when a phone leaves the
// range of its Wi-Fi. The players still meet at once. If Boris's game had missed the message about the duel,
// the server would only search again after 10 s.
TEST_F(BattlesTest, duelBeginsEvenIfAConnectionBreaks) {
  Device& boris = startAndLogIn("boris");
  searchForOpponent(boris);
  wait(600ms);
  searchForOpponent(anna);
  wait(20ms);
  loseAnswersTo(boris);
  wait(400ms);
  resumeAnswers();

  wait(5s);  // less than 10 s
  EXPECT_TRUE(isInBattle(anna));
  EXPECT_TRUE(isInBattle(boris));
}

// The game pauses for two phone calls, and loses its connection in a long tunnel. Anna's duel then continues
// where it was, and the server gets all of its moves.
TEST_F(BattlesTest, duelAgainstABotWaitsWhileThePlayerIsAway) {
  const auto answerPhoneCall = [&] {  // only the server runs for five minutes
    ASSERT_TRUE(isInBattle(anna)) << "the duel should still be running when the phone rings";
    anna.isStopped = true;
    wait(5min, /*frame=*/250ms);
    anna.isStopped = false;
  };
  searchForOpponent(anna);
  ASSERT_TRUE(waitForBattle(anna));

  runtime::Random random(/*seed=*/7);
  playAtRandom(anna, random, /*taps=*/100);
  answerPhoneCall();
  playAtRandom(anna, random, /*taps=*/60);
  answerPhoneCall();
  playAtRandom(anna, random, /*taps=*/40);
  ASSERT_TRUE(isInBattle(anna)) << "the duel should still be running when the tunnel begins";
  pauseServer(40s);  // in the tunnel, the phone gets no answers
  for (int taps = 0; taps < 4000 && isInBattle(anna); ++taps) playAtRandom(anna, random, /*taps=*/1);
  ASSERT_TRUE(waitForResult(anna, /*limit=*/60s)) << "by then, the phone is out of the tunnel";
  EXPECT_EQ(playedDuels(anna), 1);

  const std::string result = savedPlayer(anna)["duel"]["answer"]["result"];  // such as "P1_VICTORY"
  EXPECT_THAT(result, Not(HasSubstr("GONE"))) << "a player who was away hasn't left the duel";
  expectMovesOfAllTurnsOnServer();
}

// Anna wins a long duel while the server can't be reached, and closes the game. The next start sends the
// server the reports of this duel, but only as many as fit into one request. The victory must be among them.
TEST_F(BattlesTest, victoryOverABotCountsEvenIfTheGameIsClosed) {
  skipLesson(anna);
  wait(1s);
  searchForOpponent(anna);
  ASSERT_TRUE(waitForBattle(anna)) << "nobody else is searching, so a bot should play against her";
  stopServer();
  runtime::Random random(/*seed=*/7);
  playAtRandom(anna, random, /*taps=*/200);  // the victory only counts if she has played a card
  ASSERT_TRUE(isInBattle(anna));

  reportMovesOfALongDuel();
  winAgainstBot();
  wait(5s);
  closeGame(anna);
  startServer();

  Device& restarted = startAndLogIn("anna");
  EXPECT_TRUE(waitForDialog<Dialog_DuelResults>(restarted));
  EXPECT_EQ(wonDuels(restarted), 1);
  wait(2s);
  tap(restarted, restarted.client->dialogs.get<Dialog_DuelResults>().btn_close);
  EXPECT_TRUE(waitForSync(restarted)) << "the server should answer all reports";
  wait(2s);
  EXPECT_FALSE(dialogIsOpen<Dialog_DuelResults>(restarted)) << "the results should only be shown once";
  EXPECT_EQ(wonDuels(restarted), 1) << "the victory should only count once";
}

TEST_F(BattlesTest, resultsOfTwoDuelsAreShownOneAfterTheOther) {
  skipLesson(anna);  // it would block the taps
  const auto receiveResult = [&](const char* duel, const char* result) {
    const Record answer = {{"result", result}, {"my_index", 0}};  // 0: Anna is the first player, P1
    anna.client->duels.showUnseenResults(duel, runtime::share(Record(answer)));
  };
  receiveResult("first duel", "DRAW");
  ASSERT_TRUE(waitForDialog<Dialog_DuelResults>(anna));
  receiveResult("second duel", "P2_VICTORY");  // while the first result is open

  const gui::Button& closeButton = anna.client->dialogs.get<Dialog_DuelResults>().btn_close;
  wait(2s);
  EXPECT_TRUE(textIsShown(anna, "A draw"));
  tap(anna, closeButton);
  wait(2s);
  EXPECT_TRUE(textIsShown(anna, "Better luck next time!")) << "the defeat should be shown after the draw";
  tap(anna, closeButton);
  EXPECT_TRUE(waitUntil([&] { return !dialogIsOpen<Dialog_DuelResults>(anna); }));
}

// The test sends Boris's search itself, since his game has the same cards as Anna's.
TEST_F(BattlesTest, searchOnlyFindsPlayersWithTheSameCards) {
  const Device& boris = startAndLogIn("boris");
  const auto searchForBoris = [&](int checksum) {
    const Record request = {{"v", 20}, {"checksum", checksum}, {"maps_list", {"l1_morv_5x5"}}};
    server->game().runTransaction([&] { server->game().duels.enqueue(boris.user().qvuid(), request); });
  };
  const auto isAnnasDuelFound = [&] { return server->game().runningDuels.fights(anna.user().qvuid()); };
  searchForOpponent(anna);
  wait(1s);
  searchForBoris(bridge::battleChecksum() + 1);
  EXPECT_FALSE(isAnnasDuelFound());
  searchForBoris(bridge::battleChecksum());
  EXPECT_TRUE(isAnnasDuelFound());
}

TEST_F(BattlesTest, searchStopsWhenAPhoneGoesToTheBackground) {
  Device &computer = anna, &phone = startAndLogIn("boris", "Android");
  const auto searchAndGoToBackground = [&](Device& device) {
    searchForOpponent(device);
    ASSERT_TRUE(waitUntil([&] { return isWaitingForOpponent(device); }));
    device.goToBackground();
  };
  searchAndGoToBackground(computer);
  EXPECT_TRUE(isWaitingForOpponent(computer)) << "only phones stop the search";
  computer.client->opponent_wait.cancel();  // otherwise it would find the other player

  searchAndGoToBackground(phone);
  EXPECT_FALSE(isWaitingForOpponent(phone));
  EXPECT_TRUE(waitForText(phone, "The search has stopped: keep the game open while it runs."));

  phone.returnToForeground();
  closeDialogs(phone);
  phone.goToBackground();
  EXPECT_EQ(phone.client->frame.modalDialog(), nullptr) << "the notice is only for players who are searching";
}

// The server has lost the boards on which players of the lowest league fight.
TEST_F(BattlesTest, noDuelBeginsWithoutABoardForTheLeague) {
  restartServerWithoutBoardsOf(/*league=*/0);  // the lowest league, to which new players belong
  wait(2s);                                    // the game connects again
  anna.client->options.agressive_lfg = false;  // otherwise the search includes the next league's boards
  searchForOpponent(anna);
  EXPECT_FALSE(waitUntil([&] { return isInBattle(anna); }));
}

// Returns the cards of a deck with their numbers.
std::vector<std::pair<std::string, int>> cardsIn(const bridge::CardCounts& deck) {
  std::vector<std::pair<std::string, int>> cards;
  for (const auto& cardsOfOneKind : deck) {
    for (const bridge::CardCount& card : cardsOfOneKind) cards.emplace_back(card.id, card.count);
  }
  return cards;
}

// If the players' boards differ, a referee on the server plays the duel again. It would judge wrongly if its
// battle began differently. So the server must read the same from its message about the duel as the players.
TEST_F(BattlesTest, playersAndRefereeStartWithTheSameBoard) {
  // The players differ in one card and in their health. Otherwise it wouldn't be noticed if they were
  // swapped.
  const auto playerWith = [&](const std::string& card, int hp) -> Record {
    const std::string moreCards = "sp_red_smash:1;" + card + ":2";  // the numbers of these cards in the deck
    return {
        {"deck", anna.user().currentDeck().serialize() + ";" + moreCards},
        {"grinds", {{card, 2}, {"c_yellow_imp", 3}, {"w_red_hatchet", 1}}},  // levels of the cards
        {"hand", {card, "c_yellow_imp", "c_yellow_imp", "c_blue_sprite", "w_red_hatchet", "sp_red_smash"}},
        {"hp", hp},
        {"skilled_units", {card}}};  // units that have a skill
  };
  // What the server sends to the players. Apart from the seed, these are usual values.
  const std::string annasId = anna.user().qvuid(), borisId = "se@boris";
  const Record duel = {{"session_uuid", "duel"},
                       {"players", {annasId, borisId}},
                       {annasId, playerWith("c_red_monk", /*hp=*/3)},
                       {borisId, playerWith("d_red_arrow", /*hp=*/4)},
                       {"snapshot_id", "l1_morv_5x5"},
                       {"snapshot_setting", "fire"},
                       {"turn_timeout", 40},
                       {"seed", 4000000000},  // too large for a signed number of 32 bits
                       {"first_turn_player_index", 0}};

  // What the battle module gets from Anna's lobby, and from the server. For both, "my" is Anna's side, and
  // "enemy" is Boris's.
  runtime::PRNG chance(/*seed=*/7);  // chooses what the message leaves open, which is nothing here
  const bridge::Session annasBattle =
      readDuel(duel).moduleInput(*anna.client->session, chance, /*onSteam=*/false);
  const bridge::Session refereesBattle = server::sessionOf(*rules, duel);

  EXPECT_EQ(refereesBattle.map_filename, annasBattle.map_filename);
  EXPECT_EQ(refereesBattle.map_setting, annasBattle.map_setting);
  EXPECT_EQ(refereesBattle.initial_seed, annasBattle.initial_seed);
  EXPECT_EQ(refereesBattle.turn_timeout, annasBattle.turn_timeout);
  EXPECT_EQ(refereesBattle.first_turn_is_mine, annasBattle.first_turn_is_mine);

  EXPECT_EQ(refereesBattle.my_hp, annasBattle.my_hp);
  EXPECT_EQ(refereesBattle.my_grinds, annasBattle.my_grinds);
  EXPECT_EQ(refereesBattle.my_skilled_units, annasBattle.my_skilled_units);
  EXPECT_EQ(refereesBattle.my_hand, annasBattle.my_hand);
  EXPECT_EQ(cardsIn(refereesBattle.my_cards), cardsIn(annasBattle.my_cards));

  EXPECT_EQ(refereesBattle.enemy_hp, annasBattle.enemy_hp);
  EXPECT_EQ(refereesBattle.enemy_grinds, annasBattle.enemy_grinds);
  EXPECT_EQ(refereesBattle.enemy_skilled_units, annasBattle.enemy_skilled_units);
  EXPECT_EQ(refereesBattle.enemy_hand, annasBattle.enemy_hand);
  EXPECT_EQ(cardsIn(refereesBattle.enemy_cards), cardsIn(annasBattle.enemy_cards));
}

// Otherwise, they would look like golden cards, which are used up.
TEST_F(BattlesTest, blackCardsHaveLevelOneInBattles) {
  GameSession& session = *anna.client->session;
  const char* card = "sp_red_smash";
  session.user.putInventorySpecialCard(*session.items.find<InventorySpecialCardSKU>(card), /*is_black=*/true);
  checksNextLogin = false;  // the server doesn't know this card
  DeckPreset deck(session.items);
  deck.setCardsNumber(card, 1);
  EXPECT_EQ(extract_server_grinds(session, deck), CardLevels({{card, 1}}));
}

TEST_F(BattlesTest, practiceTurnLastsHalfAnHour) {
  constexpr std::uint32_t halfAnHour = 30 * 60;  // seconds
  const GameSession& session = *anna.client->session;
  const BattleData practice = battleAgainstComputer(BattleKind::PRACTICE, session);
  runtime::PRNG chance(/*seed=*/7);
  EXPECT_EQ(practice.moduleInput(session, chance, /*onSteam=*/false).turn_timeout, halfAnHour);
}

// Anna and Boris, whose duel has just begun
struct DuelsTest : BattlesTest {
  Device& boris = startGame("boris");
  runtime::Random random;

  DuelsTest() {
    EXPECT_TRUE(waitForLogin(boris));
    searchForOpponent(anna);
    searchForOpponent(boris);
    EXPECT_TRUE(waitUntil([&] { return !lobbyIsShown(anna) && !lobbyIsShown(boris); }));
  }
  std::array<Device*, 2> players() { return {&anna, &boris}; }

  // Both players tap at random on their cards and the board.
  void bothPlay(Milliseconds duration) {
    const double end = clock->milliseconds() + duration.count();
    while (clock->milliseconds() < end) {
      for (Device* player : players()) {
        if (isInBattle(*player)) tap(*player, host::randomTap(random, /*onlyCards=*/true));
      }
      wait(100ms, /*frame=*/20ms);
    }
  }
  // Returns another number each time the tests run, unless --gtest_random_seed sets it.
  static std::uint64_t seedOfThisRun() {
    return static_cast<std::uint64_t>(testing::UnitTest::GetInstance()->random_seed());
  }
  Milliseconds randomTime(Milliseconds shortest, Milliseconds longest) {
    return shortest + (longest - shortest) * random.next();
  }

  // Pauses

  // The player can't play for this time, for one of three reasons. The opponent goes on playing.
  void interruptAtRandom(const Device& player, Milliseconds pause) {
    const double cause = random.next();
    if (cause < 0.4) {  // a phone call, or a closed lid
      stopDevice(player, pause);
    } else if (cause < 0.8) {  // the connection stalls
      delayAnswersTo(player);
      bothPlay(pause);
      resumeAnswers();
    } else {  // the server is busy, for 10 s at most
      pauseServer(pause / 3);
      bothPlay(pause / 3);
    }
  }
  // The device runs none of the game's code for this time, while everything else continues.
  void stopDevice(const Device& stopped, Milliseconds duration) {
    const double end = clock->milliseconds() + duration.count();
    while (clock->milliseconds() < end) {
      clock->advance(30);
      for (const auto& device : devices) {
        if (device.get() != &stopped) device->application->turn();
      }
      server->turn(0);
      awaitSentPackets();
    }
  }

  // The end of the duel
  bool duelIsRunning() const { return isInBattle(anna) || isInBattle(boris); }
  bool bothHaveResults() const { return playedDuels(anna) > 0 && playedDuels(boris) > 0; }
  // Neither player makes a move, so the duel ends by itself.
  void expectDuelToEndByItself() {
    for (int frame = 0; frame < 20000 && playedDuels(anna) == 0; ++frame) runFrame(30ms);
    EXPECT_FALSE(isInBattle(anna));
    EXPECT_TRUE(lobbyIsShown(anna));
    EXPECT_EQ(playedDuels(anna), 1);
  }
  // Expects that the server hasn't skipped a turn, found different boards, or counted a player as gone.
  void expectNoFaultOfPlayersInServerLog() const {
    for (const char* fault : {"took too long", "boards differ", "GONE"})
      EXPECT_THAT(serverLog, Not(testing::Contains(HasSubstr(fault))));
  }
};

// Some answers get lost, so that the clients have to ask again.
TEST_F(DuelsTest, duelHasTheSameResultForBothPlayers) {
  loseNextAnswersToCommands(2);  // the confirmations that the opponent has loaded the duel
  wait(5s);
  loseNextAnswersToCommands(5);  // the confirmations of the first moves
  random.seed(3);
  for (int seconds = 0; seconds < 1200 && !bothHaveResults(); ++seconds) bothPlay(1s);
  ASSERT_TRUE(bothHaveResults());
  const std::string& loggedResult = serverLog.back();  // such as "Duel UUID of se@anna and se@boris: DRAW"
  EXPECT_THAT(loggedResult, Not(HasSubstr("GONE"))) << "no player should have lost the connection";
  EXPECT_THAT(loggedResult, Not(HasSubstr("RETREAT"))) << "no player should have given up";

  const bool isDraw = loggedResult.ends_with("DRAW");
  const int victories = wonDuels(anna) + wonDuels(boris);  // as each player's own game counts them
  EXPECT_EQ(victories, isDraw ? 0 : 1) << "both games should know the same result";
  if (!isDraw) {
    const bool hasAnnaWon = wonDuels(anna) == 1;
    const Device &winner = hasAnnaWon ? anna : boris, &loser = hasAnnaWon ? boris : anna;
    EXPECT_GT(winner.user().rating(), loser.user().rating()) << "both began with the same rating";
  }

  for (const Device* player : players()) {
    EXPECT_TRUE(waitForDialog<Dialog_DuelResults>(*player));
    const auto& results = player->client->dialogs.get<Dialog_DuelResults>();
    const bool hasWon = wonDuels(*player) == 1;
    EXPECT_EQ(results.displayObject("wg_emeralds").visible, hasWon)
        << "the day's first victory brings emeralds, but a defeat doesn't";
    EXPECT_THAT(player->log, testing::IsEmpty());
  }
}

// The pauses are like those caused by a phone call, a closed lid, a stalled connection or a busy server.
TEST_F(DuelsTest, duelContinuesAfterAnyPause) {
  constexpr Milliseconds longestPause = 29900ms;  // the server ends sessions that are silent for 30 s
  random.seed(seedOfThisRun());                   // other pauses each time the tests run
  int pauses = 0;
  for (; duelIsRunning() && pauses < 100; ++pauses) {
    // The players pause alternately. The server waits 100 s for a turn: that is enough for the 40 s that a
    // player has, and for one pause, but not always for two pauses of the same player.
    const Device& interruptedPlayer = pauses % 2 == 0 ? boris : anna;
    const bool playersThinkLong = random.next() < 0.5;
    if (playersThinkLong) {
      // The players make no move until the 40 s for a turn are about to end, or have just ended. This is the
      // worst moment for a long pause.
      wait(randomTime(30s, 45s), /*frame=*/20ms);
      interruptAtRandom(interruptedPlayer, randomTime(0.8 * longestPause, longestPause));
    } else {
      bothPlay(randomTime(5s, 20s));
      interruptAtRandom(interruptedPlayer, randomTime(0s, longestPause));
    }
  }
  RecordProperty("pauses", pauses);
  EXPECT_GT(pauses, 0);
  EXPECT_LT(pauses, 100) << "the duel should come to an end";

  EXPECT_TRUE(waitForResult(anna));
  EXPECT_TRUE(waitForResult(boris));
  expectNoFaultOfPlayersInServerLog();
  EXPECT_THAT(anna.log, testing::IsEmpty());
  EXPECT_THAT(boris.log, testing::IsEmpty());
}

// Neither player makes a move. The first one to skip three turns loses.
TEST_F(DuelsTest, skippingThreeTurnsLosesTheDuel) {
  expectDuelToEndByItself();
  EXPECT_TRUE(waitUntil([&] { return playedDuels(boris) == 1; }));
  EXPECT_EQ(wonDuels(anna) + wonDuels(boris), 1) << "one of the players should win";
}

TEST_F(DuelsTest, bonusHealthIsOnlyForOneDuel) {
  anna.user().setBonusHP();
  wait(5s);  // a duel only begins when both players have loaded it
  retreat(anna);
  ASSERT_TRUE(waitForResult(anna));
  ASSERT_TRUE(waitForResult(boris));
  EXPECT_FALSE(anna.user().hasBonusHP());
}

TEST_F(DuelsTest, retreatCountsEvenIfTheServerIsBusy) {
  wait(10s);  // by then, the duel has begun
  lockDatabaseWhile([&] {
    retreat(anna);
    wait(2s);
  });
  tap(anna, "GOT IT");  // closes the notice that the result is late
  EXPECT_TRUE(waitUntil([&] { return playedDuels(anna) == 1; }))
      << "the result should arrive without another notice";
  EXPECT_TRUE(waitForResult(boris));
  EXPECT_THAT(serverLog, testing::Contains(HasSubstr("RETREAT")));
}

TEST_F(DuelsTest, duelIsWonWhenTheOpponentLeaves) {
  const std::uint32_t coins = anna.coins();
  wait(5s);  // a duel only begins when both players have loaded it
  closeGame(boris);
  expectDuelToEndByItself();
  EXPECT_EQ(wonDuels(anna), 1);
  EXPECT_EQ(anna.coins(), coins) << "no reward without a move";
  EXPECT_TRUE(waitForDialog<Dialog_DuelResults>(anna));
}

TEST_F(DuelsTest, duelContinuesAfterServerRestarts) {
  random.seed(seedOfThisRun());  // other times between the restarts each time the tests run
  wait(1s);
  int restarts = 0;
  for (; duelIsRunning() && restarts < 100; ++restarts) {
    bothPlay(randomTime(5s, 20s));

    // Often, the server stops before it has forwarded the last moves to one of the players.
    const bool losesLastMoves = random.next() < 0.7;
    if (losesLastMoves) {
      delayAnswersTo(restarts % 2 == 0 ? boris : anna);  // until the server stops
      bothPlay(randomTime(0s, 10s));
      delayedAnswers.clear();  // so that they are never sent
    }
    stopServer();
    bothPlay(randomTime(0s, 30s));
    startServer();
    // Both players reconnect at once. The first two of all their attempts get no answer, and are repeated.
    loseNextAnswersToHandshakes(2);
    bothPlay(randomTime(0s, 10s));  // the server may restart again before both players are back
  }
  RecordProperty("restarts", restarts);
  EXPECT_GT(restarts, 0);
  EXPECT_LT(restarts, 100) << "the duel should come to an end";

  EXPECT_TRUE(waitForResult(anna));
  EXPECT_TRUE(waitForResult(boris));
  expectNoFaultOfPlayersInServerLog();
  EXPECT_LE(wonDuels(anna) + wonDuels(boris), 1) << "only one player can win, and nobody after a draw";
}

// After two turns of their own, players can pass, which replaces a card in their hand. If the opponent's game
// didn't learn the new card, it would reject the move that plays it.
TEST_F(DuelsTest, opponentLearnsOfEmotesAndPasses) {
  const runtime::Point emotesButton{790, 670}, greeting{420, 285}, passButton{890, 670};
  wait(10s);  // by then, the duel has begun
  tap(anna, emotesButton);
  wait(1s);
  tap(anna, greeting);
  wait(1s);
  const runtime::TextField* emote = findText(boris.application->stage, "GOOD LUCK. HAVE FUN!");
  ASSERT_TRUE(emote);
  const double middleOfScreen = 640;
  EXPECT_GT(emote->globalBounds().x, middleOfScreen) << "the other player's avatar is on the right";

  random.seed(3);
  for (int taps = 0; taps < 5000 && duelIsRunning(); ++taps) {
    for (Device* player : players()) tap(*player, passButton);  // does nothing while the player can't pass
    bothPlay(100ms);
  }
  EXPECT_TRUE(waitForResult(anna));
  EXPECT_TRUE(waitForResult(boris));
  EXPECT_THAT(logOfLastDuel(), HasSubstr(",pass,"));
  expectNoFaultOfPlayersInServerLog();
  EXPECT_THAT(anna.log, testing::IsEmpty());
  EXPECT_THAT(boris.log, testing::IsEmpty());
}

// The opponent may have left because of the server's failure, so there is no winner.
TEST_F(DuelsTest, duelIsCalledOffIfTheOpponentLeavesDuringAServerFailure) {
  const std::uint32_t coins = anna.coins();
  wait(5s);  // a duel only begins when both players have loaded it
  stopServer();
  wait(2s);
  closeGame(boris);
  startServer();
  wait(60s);  // the time in which players can reconnect
  EXPECT_TRUE(waitUntil([&] { return lobbyIsShown(anna); }));
  EXPECT_TRUE(waitForText(anna, "The duel has been called off: nobody has won or lost."));
  EXPECT_EQ(playedDuels(anna), 0);
  EXPECT_EQ(anna.coins(), coins);
}

// The server's disk was full, so the latest moves weren't saved when it restarts. It shouldn't take that for
// a fault of the players, such as a lost connection.
TEST_F(DuelsTest, nobodyIsToBlameIfTheServerForgetsMoves) {
  using Table = server::Database::Table;
  wait(1s);
  bothPlay(8s);
  const std::string duelId =  // of the only running duel
      server->database().idsAfter(Table::runningDuels, /*id=*/"", /*amount=*/1).at(0);
  const Record earlierState = server->database().find(Table::runningDuels, duelId).value();
  bothPlay(10s);
  stopServer();
  server::Database(databaseFile()).save(Table::runningDuels, duelId, earlierState);
  startServer();

  for (int seconds = 0; seconds < 300 && duelIsRunning(); ++seconds) bothPlay(1s);
  expectNoFaultOfPlayersInServerLog();
  EXPECT_FALSE(isInBattle(anna)) << "the duel should come to an end";
  EXPECT_FALSE(isInBattle(boris)) << "the duel should come to an end";
}

// The portal, in which a complete seal opens a challenge. Each attempt uses up the seal.
struct PortalTest : BattlesTest {
  PortalTest() {
    skipLesson(anna);
    anna.client->navigator.showPortal();
    wait(1s);  // the screen slides in first
  }
  void startChallenge() { tap(anna, "CHALLENGE\nOF LUCK"); }
  bool hasSeal() const { return anna.user().whitePortalSealReady(); }  // for this challenge
};

// Four pieces make up a seal.
TEST_F(PortalTest, wonPortalChallengeBringsAPieceOfTheNextSeal) {
  constexpr std::uint32_t nextSeal = 1;  // counted from 0
  startChallenge();
  ASSERT_TRUE(waitForBattle(anna));
  anna.client->battles.end({.victory = true});
  wait(1s);
  EXPECT_EQ(anna.user().getPortalSealProgress(nextSeal), 1u);
}

// Anna needs a complete seal for the challenge, and each attempt uses it up. But a battle that ends before it
// has been loaded doesn't count as an attempt.
TEST_F(PortalTest, portalChallengeThatEndsWhileLoadingKeepsItsSeal) {
  startChallenge();
  EXPECT_TRUE(lobbyIsShown(anna)) << "the battle should still be loading";
  anna.client->battles.end({.retreat = true});
  wait(1s);
  EXPECT_TRUE(hasSeal());
  startChallenge();
  EXPECT_TRUE(waitForBattle(anna)) << "the player should be able to try again";
}

// A retreat loses the challenge and uses up its seal. The server's answer to the report of the retreat gets
// lost, so the game repeats the report. Until it is answered, Anna can't start another challenge.
TEST_F(PortalTest, retreatFromAPortalChallengeUsesUpItsSeal) {
  startChallenge();
  ASSERT_TRUE(waitForBattle(anna));
  loseNextAnswersToCommands(std::numeric_limits<int>::max());
  retreat(anna);
  ASSERT_TRUE(waitForButton(anna, "GOT IT")) << "the player should be told that there is no answer";
  EXPECT_TRUE(hasSeal()) << "the game can't know yet that the server has used up the seal";

  resumeAnswers();
  tap(anna, "GOT IT");
  startChallenge();  // this tap only makes the game wait for the answer about the retreat
  EXPECT_TRUE(waitUntil([&] { return !hasSeal(); })) << "the retreat should use up the seal";
  EXPECT_TRUE(lobbyIsShown(anna)) << "another challenge shouldn't begin without a seal";
  EXPECT_TRUE(waitForButton(anna, "OK")) << "a dialog should show the defeat";
}

// Players who beat all twenty enemies of the last challenge get a complete card.
TEST_F(PortalTest, wonPortalCardIsDescribedAsThePlayersOwn) {
  checksNextLogin = false;  // only the server keeps the shards of the complete card
  editPlayerOnServer(anna.user().qvuid(), [](server::Player& player) {
    itemsOf(player)["seal3"] = {{"N", 4}};  // all pieces of the seal for this challenge
  });
  anna.client->requests.renewSession();
  ASSERT_TRUE(waitForSync(anna));
  tap(anna, "CHALLENGE\nOF POWER");
  ASSERT_TRUE(waitForBattle(anna));
  const Record afterAllEnemies = {{"progress", 21}};
  anna.client->battles.end({.victory = true, .extra = runtime::share(Record(afterAllEnemies))});
  ASSERT_TRUE(waitForDialog<Dialog_BossResults>(anna));
  wait(1s);

  const Dialog_CardInfo& description = anna.client->dialogs.get<Dialog_CardInfo>();
  const auto expectDescriptionOfOwnCard = [&] {
    ASSERT_TRUE(waitForDialog<Dialog_CardInfo>(anna));
    wait(1s);
    EXPECT_FALSE(description.btn_obtain_info.visible) << "the button HOW TO OBTAIN? is for missing cards";
    tap(anna, description.btn_close);
    wait(1s);
  };
  const Dialog_BossResults& results = anna.client->dialogs.get<Dialog_BossResults>();
  const runtime::DisplayObject& card = results.displayObject("wg_win.wg_bonus_frame");
  tap(anna, card);
  expectDescriptionOfOwnCard();
  tap(anna, results.btn_close);  // the new card is shown once more
  expectDescriptionOfOwnCard();
}

TEST_F(BattlesTest, practiceVictoryLeadsToARaid) {
  skipLesson(anna);
  anna.client->local_battles.launchPractice();
  ASSERT_TRUE(waitForBattle(anna));
  anna.client->battles.end({.victory = true});
  ASSERT_TRUE(waitForDialog<Dialog_PracticeVictory>(anna));
  wait(1s);
  tap(anna, anna.client->dialogs.get<Dialog_PracticeVictory>().btn_raid);
  EXPECT_TRUE(waitForScreen<Screen_Raid>(anna));
}

// The attempt is used up even though the lobby reports no result of an abandoned raid.
TEST_F(BattlesTest, abandonedRaidUsesUpAnAttempt) {
  skipLesson(anna);
  const std::uint32_t attempts = anna.user().raidTrials();
  anna.client->navigator.searchRaid();
  wait(2s);
  const gui::Button& secondVictim = anna.client->screens.get<Screen_Raid>().wg_slots[1].btn_select;
  tap(anna, secondVictim);
  ASSERT_TRUE(waitForBattle(anna));
  retreat(anna);
  wait(2s);
  EXPECT_EQ(anna.user().raidTrials(), attempts - 1);
  EXPECT_EQ(anna.user().stats.raids_made, 0u);
  EXPECT_FALSE(anna.client->frame.isOpen(anna.client->screens.get<Screen_Raid>()))
      << "the choice of victims should be closed";
}

TEST_F(BattlesTest, emeraldsRenewRaidAttemptsAtOnce) {
  skipLesson(anna);

  // The player has used up all attempts, and has to wait until they are renewed. Both the game and the server
  // know this.
  User& user = anna.user();
  while (user.raidTrials() > 0) user.consumeRaidTrial();
  const double renewalTime = user.raidRenewalEndTime();  // seconds
  editPlayerOnServer(user.qvuid(), [&](server::Player& player) {
    player.user()["raid_trials"] = 0;
    player.user()["raid_trials_reset_ms"] = renewalTime * 1000;
  });

  const std::uint32_t emeralds = anna.emeralds(), price = user.raidRenewalPrice();
  anna.client->navigator.searchRaid();
  wait(2s);
  const gui::Button& firstVictim = anna.client->screens.get<Screen_Raid>().wg_slots[0].btn_select;
  tap(anna, firstVictim);
  wait(1s);
  EXPECT_FALSE(isInBattle(anna)) << "no attempt is left";

  tap(anna, "OK");  // closes the notice that no attempt is left
  wait(1s);
  tap(anna, "SPEED UP");  // pays for new attempts
  EXPECT_TRUE(waitUntil([&] { return user.raidPossible(); }));
  EXPECT_EQ(anna.emeralds(), emeralds - price);
}

// Two rich players in the arena, where players offer duels for a bet
struct ArenaTest : DelayedAnswers {
  static constexpr std::uint32_t lowestBet = 10000;  // coins; the arena proposes it for new offers
  Device *anna, *boris;

  ArenaTest() {
    hasDailyBonus = false;
    restartServerWith([](Record& settings) { settings["players"]["new"] = settings["players"]["rich"]; });
    anna = &startGame("anna");
    boris = &startGame("boris");
    EXPECT_TRUE(waitUntil([&] { return anna->isLoggedIn() && boris->isLoggedIn(); }));
    anna->client->navigator.showArena();
    boris->client->navigator.showArena();
    wait(1s);
  }
  // Offers a duel for the lowest bet, and waits for an opponent.
  void createOffer(Device& player) { tap(player, "CREATE"); }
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
  const std::uint32_t coins = anna->coins();  // Boris has the same number
  createOffer(*anna);
  wait(1s);
  EXPECT_TRUE(textIsShown(*boris, "ARENA: NEW OFFER!"));
  EXPECT_FALSE(textIsShown(*anna, "ARENA: NEW OFFER!")) << "players aren't notified of their own offer";

  acceptFirstOffer(*boris);
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*anna) && !lobbyIsShown(*boris); }));
  wait(2s);
  restartServer();
  EXPECT_EQ(server->game().runningDuels.betOf(anna->user().qvuid()), lowestBet)
      << "the bet is still reserved after a restart";

  wait(5s);
  retreat(*boris);
  EXPECT_TRUE(waitUntil([&] { return anna->coins() == coins + lowestBet; }))
      << "the winner gets the loser's bet";
  EXPECT_TRUE(waitUntil([&] { return boris->coins() == coins - lowestBet; }));
}

// The arena is locked for players with a rating below 2500, even though they stay in the top league.
TEST_F(ArenaTest, offerIsNotAnnouncedToPlayersWhoseArenaIsLocked) {
  const std::uint32_t rating = boris->user().rating();
  boris->user().adjustRating(2499);
  createOffer(*anna);
  ASSERT_TRUE(waitUntil([&] { return offersAreShown(*boris, /*count=*/1); }));
  wait(1s);
  EXPECT_FALSE(textIsShown(*boris, "ARENA: NEW OFFER!"));
  boris->user().adjustRating(rating);  // as on the server, with which the fixture compares the player
}

// Everybody can watch the duel again, since the chat reports who has won.
TEST_F(ArenaTest, arenaDuelCanBeWatchedFromTheChat) {
  createOffer(*anna);
  wait(1s);
  acceptFirstOffer(*boris);
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*anna) && !lobbyIsShown(*boris); }));
  wait(20s);  // the chat doesn't report shorter duels
  retreat(*boris);
  ASSERT_TRUE(waitForDialog<Dialog_DuelResults>(*boris));
  closeDialogs(*boris);

  const Record events = server->database().find(server::Database::Table::chats, "events").value();
  const Record& checksum = events.back().back();  // of the latest event
  EXPECT_EQ(checksum, bridge::battleChecksum()) << "the duel can only be watched with the same cards";

  boris->client->navigator.showChat();
  wait(2s);
  tap(*boris, "EVENTS");
  tap(*boris, "watch");
  EXPECT_TRUE(waitForBattle(*boris));
  EXPECT_TRUE(waitForText(*boris, "PLAYER MARTA RETREATS. EXIT?")) << "this is the name of both players";
}

// With other cards, the duel would take another course.
TEST_F(ArenaTest, arenaDuelWithOtherCardsCantBeWatched) {
  server->game().runTransaction([&] {
    const server::Player& winner = server->game().player(anna->user().qvuid());
    const int otherChecksum = bridge::battleChecksum() + 1;
    server->game().chat.publishNews(winner, ChatMessage::TYPE_ARENAVICTORY,
                                    {"se@ben", "Ben", /*version=*/20, "duel's id", otherChecksum});
  });
  boris->client->navigator.showChat();
  wait(2s);
  tap(*boris, "EVENTS");
  EXPECT_TRUE(textIsShown(*boris, "Marta beats Ben in the arena!"));
  EXPECT_FALSE(findButton(boris->application->stage, "watch")->visible);
}

TEST_F(ArenaTest, betAboveTheDailyLimitIsExplained) {
  restartServerWith([](Record& settings) { settings["rules"]["arena"]["won_a_day"] = lowestBet - 1; });
  wait(2s);  // the game connects again
  createOffer(*anna);
  EXPECT_TRUE(waitForText(
      *anna,
      "Bets bring at most 9 999 coins a day, and with this one you could win more. Come back tomorrow!"));
  EXPECT_FALSE(isWaitingForOpponent(*anna));
}

TEST_F(ArenaTest, betOfAnOpponentWithOtherCardsCantBeAccepted) {
  const int otherChecksum = bridge::battleChecksum() + 1;
  server->game().runTransaction([&] {
    server->game().arena.offer({.player = anna->user().qvuid(),
                                .version = 20,
                                .checksum = otherChecksum,
                                .maps = {"mode_arena"},
                                .bet = lowestBet});
  });
  wait(1s);
  acceptFirstOffer(*boris);
  EXPECT_TRUE(waitForText(*boris, "Your opponent's game has other cards, or is another version."));
}

TEST_F(ArenaTest, incompleteMatchmakerMessageStartsNoDuel) {
  createOffer(*anna);
  wait(1s);
  const auto sendToAnna = [&](const Record& message) {
    server->sessions().push(anna->user().qvuid(), message);
    wait(1s);
  };

  // This message says that both players are ready, but no opponent was found before.
  sendToAnna({{"__cmd", "matchmaker.able_to_bootstrap"}});
  EXPECT_FALSE(isInBattle(*anna));
  EXPECT_TRUE(isWaitingForOpponent(*anna)) << "the message should be ignored";

  // An opponent was found, but the message doesn't contain the players.
  sendToAnna(
      {{"__cmd", "matchmaker.group_has_complete"}, {"session_uuid", "cut"}, {"snapshot_id", "mode_arena"}});
  EXPECT_FALSE(isInBattle(*anna));
  EXPECT_FALSE(isWaitingForOpponent(*anna)) << "the server no longer searches, so the game shouldn't wait";
  EXPECT_FALSE(dialogIsOpen<Dialog_ArenaLFGProgress>(*anna));
  EXPECT_THAT(anna->log, testing::Contains(testing::HasSubstr("\"players\" is missing")));
}

// The server answers too late: when it stores Anna's offer, she is no longer waiting for an opponent.
TEST_F(ArenaTest, arenaOfferEndsWhenItsPlayerStopsWaiting) {
  createOffer(*anna);
  pauseServer();
  wait(7500ms);  // after 7 s, a notice says that the server doesn't answer
  resumeServer();
  tap(*anna, "GOT IT");
  wait(1s);
  EXPECT_FALSE(isWaitingForOpponent(*anna));
  EXPECT_TRUE(textIsShown(*boris, "ARENA: NEW OFFER!")) << "the server has stored the offer";
  EXPECT_FALSE(offersAreShown(*boris, /*count=*/1)) << "the offer should be withdrawn";
}

// The server cancels the offers of players who lose their connection. So the game must stop waiting for an
// opponent.
TEST_F(ArenaTest, lostConnectionCancelsTheArenaOffer) {
  createOffer(*anna);
  wait(1s);
  EXPECT_TRUE(isWaitingForOpponent(*anna));
  stopServer();
  wait(2s);
  startServer();
  EXPECT_TRUE(waitUntil([&] { return !isWaitingForOpponent(*anna); }));
  wait(1s);
  EXPECT_EQ(anna->client->frame.modalDialog(), nullptr) << "no dialog should be open";

  createOffer(*boris);
  EXPECT_TRUE(waitUntil([&] { return offersAreShown(*anna, /*count=*/1); }))
      << "the arena should show new offers again after the connection was lost";
  EXPECT_FALSE(offersAreShown(*anna, /*count=*/2)) << "only the new offer is left";
}

// Boris accepts Anna's offer, but she doesn't confirm the duel in time. So she loses her offer, and stops
// waiting. Boris still wants to fight for this bet, so the server now offers it in his name.
TEST_F(ArenaTest, stalledConnectionCancelsTheArenaOffer) {
  createOffer(*anna);
  wait(1s);
  delayAnswersTo(*anna);
  acceptFirstOffer(*boris);
  wait(12s);  // the server waits 10 s for the confirmation
  EXPECT_TRUE(isWaitingForOpponent(*anna)) << "the game can't know yet that the offer is lost";
  resumeAnswers();
  EXPECT_TRUE(waitUntil([&] { return !isWaitingForOpponent(*anna); }));
  wait(1s);
  EXPECT_TRUE(isWaitingForOpponent(*boris));
  EXPECT_TRUE(offersAreShown(*anna, /*count=*/1)) << "Anna should see Boris's offer";
}

TEST_F(LobbyFixture, battleWithAnIncompleteDeckTellsWhichCardsItNeeds) {
  Device& anna = startAndLogIn("anna");
  skipLesson(anna);
  DeckPreset& deck = anna.user().currentDeck();
  const DeckPreset completeDeck = deck;
  const std::pair<const char*, const char*> questions[] = {
      {"c_red_musketer:2;w_red_hatchet:1",
       "Deck 1 has only 3 of the 32 cards that a battle takes. Open the Deck Editor?"},
      {"c_red_musketer:18;w_red_hatchet:13",  // 31 cards, but two units too few
       "Deck 1 has only 18 of the 20 unit cards that a battle takes. Open the Deck Editor?"}};
  for (const auto& [cards, text] : questions) {
    deck.reinit(cards);
    anna.client->local_battles.launchPractice();
    deck = completeDeck;  // as on the server, with which the fixture compares the player at the end
    wait(1s);
    EXPECT_FALSE(anna.client->battles.running());
    const auto& question = anna.client->dialogs.get<Dialog_ConfirmationMsgBox>();
    EXPECT_EQ(question.textField("lbl_message").text(), text);
    closeDialogs(anna);
  }
}

// The world map has to close before the deck editor opens.
TEST_F(LobbyFixture, callerCanOpenTheDeckEditorIfOnlyUnitsAreMissing) {
  Device& anna = startAndLogIn("anna");
  skipLesson(anna);
  DeckPreset& deck = anna.user().currentDeck();
  const DeckPreset completeDeck = deck;
  deck.reinit("c_red_musketer:19;w_red_hatchet:13");
  bool isCallerAsked = false;
  checkMyDeckCompletenessAndShowWarning(*anna.client, /*open_editor=*/[&] { isCallerAsked = true; });
  deck = completeDeck;  // as on the server
  wait(1s);
  tap(anna, "YES");
  wait(1s);
  EXPECT_TRUE(isCallerAsked);
}

// Anna owns golden cards, but none of them is in her deck. Before a duel, the game offers to add some. She
// can make four units now: three with a copy of a golden card, and one with a black card.
TEST_F(LobbyFixture, acceptedGoldenCardsAreAddedToTheDeckUnlessFusingNeedsThem) {
  restartServerForPlayersLike("new", [](Record& settings) {
    constexpr int golden = 0, black = 1;
    Record& items = settings["players"]["new"]["user"]["inv_items"]["items"];
    items["bld_alchemylab"] = {{"N", 1}, {"L", 0}, {"U", 0}};
    items["sp_red_smash"] = {{"N", 1}, {"L", golden}};
    items["sp_yellow_cloack"] = {{"N", 1}, {"L", golden}};
    items["sp_blue_mirror"] = {{"N", 2}, {"L", golden}};    // one copy is left for fusing
    items["sp_green_offering"] = {{"N", 1}, {"L", black}};  // isn't used up
    items["sp_green_toxin"] = {{"N", 1}, {"L", golden}};    // for recipes that she can't use yet
  });
  Device& anna = startAndLogIn("anna");
  skipLesson(anna);
  anna.client->matchmaking.search();
  ASSERT_TRUE(waitForDialog<Dialog_SpecialsRecycle>(anna));
  wait(1s);
  tap(anna, anna.client->dialogs.get<Dialog_SpecialsRecycle>().btn_yes);
  wait(2s);
  EXPECT_THAT(anna.user().currentDeck().allSpecialCardIds(),
              testing::ElementsAre("sp_blue_mirror", "sp_green_offering", "sp_green_toxin"));
}

// Golden cards are used up when they are played, but black ones aren't. In her last duel, Anna has played one
// of each, and a skill has brought her two catalysts. She has also reached the next league. Her game doesn't
// know the results yet.
TEST_F(LobbyFixture, resultsOfADuelUpdateCardsCatalystsAndLeague) {
  constexpr int mythrilLeague = 3;
  restartServerForPlayersLike(
      "rich", [](Record& settings) { settings["players"]["rich"]["user"]["league"] = mythrilLeague - 1; });
  Device& anna = startAndLogIn("anna");
  const std::string black = "sp_blue_clone", golden = "sp_red_smash";
  const std::uint32_t goldenBefore = anna.user().inventoryCard(golden)->amount;
  const std::uint32_t catalystsBefore = anna.user().catalysts();
  editPlayerOnServer(anna.user().qvuid(), [&](server::Player& player) {
    player.removeItem(golden);
    player.gain("catalysts", 2);
    player.user()["league"] = mythrilLeague;
    const Record results = {{"result", "DRAW"},
                            {"rating_gain", 0},
                            {"new_league", mythrilLeague},
                            {"bonus_catalysts", 2},
                            {"special_cards_used", black + ";" + golden}};
    player.record["duel"] = {{"uuid", "last duel"}, {"answer", results}};
  });

  anna.client->duels.queryAndShowDuelResults("last duel", /*on_close=*/[] {});
  wait(1s);
  EXPECT_EQ(anna.user().inventoryCard(golden)->amount, goldenBefore - 1);
  EXPECT_TRUE(anna.user().inventoryCard(black));
  EXPECT_EQ(anna.user().catalysts(), catalystsBefore + 2);
  EXPECT_TRUE(
      textIsShown(anna, "You have reached the Mythril League! New cards are available in the Deck Editor."));
}

// After a victory, the game asks for a rating. Players who choose the best one are sent to their store.
struct RatingTest : LobbyFixture {
  const std::string storeOpens = "simulated: the game's page in the store opens";  // in the device's log

  RatingTest() { restartServerForPlayersLike("rich"); }
  // Shows the player the results of a won duel, and closes them.
  void showVictory(Device& device) {
    const Record results = {{"result", "P1_VICTORY"}, {"my_index", 0}};  // 0: the player is P1
    device.client->duels.showUnseenResults("duel", runtime::share(Record(results)));
    ASSERT_TRUE(waitForDialog<Dialog_DuelResults>(device));
    wait(2s);
    tap(device, device.client->dialogs.get<Dialog_DuelResults>().btn_close);
    wait(2s);
  }
  static bool isAskedToRate(const Device& device) { return dialogIsOpen<Dialog_RateProposal>(device); }
  void chooseBestRating(Device& device) {
    tap(device, *device.client->dialogs.get<Dialog_RateProposal>().wg_stars.back());
    wait(1s);
  }
};

TEST_F(RatingTest, bestRatingLeadsToTheStore) {
  const std::pair<std::string, std::string> phones[] = {{"Android", storeOpens},
                                                        {"iOS", "simulated: the store asks for a rating"}};
  for (const auto& [system, whatHappens] : phones) {
    Device& phone = startAndLogIn(/*name=*/system, system);
    showVictory(phone);
    ASSERT_TRUE(isAskedToRate(phone));
    chooseBestRating(phone);
    EXPECT_THAT(phone.log, testing::ElementsAre(whatHappens));
  }
}

// On Steam, the game asks for a review, but at most every three days.
TEST_F(RatingTest, playersAreAskedForAReviewUntilTheyAgree) {
  const auto winThreeDaysLater = [&]() -> Device& {
    clock->advance(3 * 24 * 3600e3);
    Device& device = startAndLogIn("anna", "Linux", answersOfDevice("steam_anna"));
    showVictory(device);
    return device;
  };
  for (const bool agrees : {false, true}) {
    Device& device = winThreeDaysLater();
    ASSERT_TRUE(isAskedToRate(device));
    chooseBestRating(device);
    tap(device, agrees ? "YES" : "NO");
    wait(1s);
    EXPECT_EQ(runtime::holds(device.log, storeOpens), agrees);
    closeGame(device);
  }
  EXPECT_FALSE(isAskedToRate(winThreeDaysLater()));
}

// The text with the rules of a kind of battle has up to nine lines.
TEST_F(LobbyFixture, helpTextOfEveryKindOfBattleFitsAboveItsButton) {
  for (const char* testedLanguage : {"en", "ru"}) {
    language = testedLanguage;
    Device& device = startAndLogIn(/*name=*/testedLanguage);
    skipLesson(device);
    device.client->navigator.showGameModeSelection();
    wait(1s);
    auto& screen = device.client->screens.get<Screen_MatchMaking>();
    auto& notice = device.client->dialogs.get<Dialog_NoticeMsgBox>();
    for (gui::Button* help : {&screen.btn_duel_info, &screen.btn_arena_info, &screen.btn_worldmap_info,
                              &screen.btn_raid_info, &screen.btn_contest_info, &screen.btn_practice_info}) {
      tap(device, *help);
      ASSERT_TRUE(waitForDialog<Dialog_NoticeMsgBox>(device));
      wait(800ms);
      const runtime::Rectangle text = notice.displayObject("lbl_message").globalBounds();
      const double bottomOfText = text.y + text.height, topOfButton = notice.btn_close.globalBounds().y;
      EXPECT_LT(bottomOfText, topOfButton) << help->name << ", language: " << testedLanguage;
      tap(device, notice.btn_close);
      wait(800ms);
    }
  }
}

// Ruth, who is a member of a clan, and has emeralds and many cards, some of them only for higher leagues
struct DungeonTest : LobbyFixture {
  Device* ruth = nullptr;

  DungeonTest() {
    restartServerForPlayersLike("rich", [](Record& settings) {
      settings["players"]["rich"]["user"].update({{"rating", 1000}, {"league", 2}});
      settings["rules"]["dungeon"].update({{"boss_chance", 100}, {"chest_chance", 100}});  // percent
    });
    ruth = &startAndLogIn("ruth");
  }
  // Returns what the lobby tells the battle module about a run. `entry`: the server's answer to the player
  // who enters the dungeon
  Record configurationOfRun(const Record& entry = Record::object()) const {
    return *dungeonRun(*ruth->client->session, DungeonEntry(entry)).dungeon_config;
  }
  // Ends Ruth's run with this report, such as {{"boss_defeated", true}}, and taps the button for her loot.
  void endRunAndOpenLoot(const Record& report) {
    wait(20s, /*frame=*/100ms);  // there is no treasure if a run takes less than 15 s
    ruth->client->battles.end({.victory = true, .extra = runtime::share(Record(report))});
    ASSERT_TRUE(waitForDialog<Dialog_DungeonResult>(*ruth));
    wait(2s);  // the dialog ignores early taps
    tap(*ruth, ruth->client->dialogs.get<Dialog_DungeonResult>().btn_get_loot);
  }
};

// Each clan belongs to an element, such as fire. Heroes are named after theirs.
TEST_F(DungeonTest, heroOfTheClansElementIsOfferedFirst) {
  const Clan& clan = *ruth->client->session->user_clan();
  const std::string_view clansElement = CardElementType::names[clan.faction].en;
  const Record heroes = configurationOfRun()["heroes"];
  EXPECT_EQ(heroes[0], clansElement);
}

TEST_F(DungeonTest, dungeonBossGuardsTheRecipeOfItsOwnCard) {
  Record run = configurationOfRun(
      {{"boss_encounter_room", 4}, {"chest_encounter_room", 6}, {"target_recipe", "c_red_ifrit"}});
  EXPECT_EQ(run["boss"], "c_red_ifrit");
  EXPECT_EQ(run["chest_encounter_room"], 6) << "otherwise the run has no treasure room";
}

// Such cards are made from other cards. The game can only show how if the server's settings contain a recipe.
TEST_F(LobbyFixture, recipeOfEveryTwiceFusedCardCanBeShown) {
  newPlayersAre = "rich";  // these players have passed the first lessons, which would block the taps
  restartServer();
  Device& ruth = startAndLogIn("ruth");
  const AllItemsDatabase& items = ruth.client->items;
  for (const std::string& card : items.fuse2_cards) {
    ruth.client->navigator.showRecipe(*items.find(card), {});
    EXPECT_TRUE(waitForText(ruth, "RECIPE")) << card;
    tap(ruth, "OK");
    wait(200ms);
  }
}

TEST_F(DungeonTest, dungeonRunIsPaidWithEmeralds) {
  const std::uint32_t emeralds = ruth->emeralds();
  const std::uint32_t price = ruth->client->session->server_vars.DUNGEON_PRICE;
  ruth->client->navigator.enterDungeon();
  EXPECT_TRUE(waitForBattle(*ruth));
  EXPECT_EQ(ruth->emeralds(), emeralds - price);
}

// The server calculates the difficulty by this rule: factor of the player's best hero * health ^ 0.45. The
// health is the total power of the player's units. The lobby calculates it, too, for the hero in the battle,
// so both must count the same units.
TEST_F(DungeonTest, dungeonRunIsAsDifficultAsTheHeroIsStrong) {
  const double heroHealth = configurationOfRun()["hp"];
  EXPECT_GT(heroHealth, 0);
  ruth->client->navigator.enterDungeon();
  ASSERT_TRUE(waitForBattle(*ruth));

  // Ruth has the heroes of fire and air, of which the latter is stronger.
  const double factorOfRuthsBestHero = runtime::toNumber(rules->value("rules.dungeon.difficulty.air"));
  const double difficulty = factorOfRuthsBestHero * std::pow(heroHealth, 0.45);
  EXPECT_NEAR(savedPlayer(*ruth)["dungeon"]["difficulty"], difficulty, 1e-9);
}

TEST_F(DungeonTest, defeatedBossLeavesItsRecipe) {
  ruth->client->navigator.enterDungeon();
  ASSERT_TRUE(waitForBattle(*ruth));
  const std::string recipe = savedPlayer(*ruth)["dungeon"]["target_recipe"];
  endRunAndOpenLoot({{"boss_defeated", true}});
  EXPECT_THAT(ruth->user().knownFuse2Recipes(), testing::Contains(recipe));

  ASSERT_TRUE(waitForText(*ruth, "NEW RECIPE"));
  wait(1s);
  tap(*ruth, "YES");
  EXPECT_TRUE(waitForDialog<Dialog_Recipe>(*ruth));
}

TEST_F(DungeonTest, chestFromTheDungeonContainsScrolls) {
  const std::uint32_t scrolls = ruth->user().scrolls(), scrollsInChest = 15;
  ruth->client->navigator.enterDungeon();
  ASSERT_TRUE(waitForBattle(*ruth));
  endRunAndOpenLoot({{"chest_found", true}});
  EXPECT_THAT(playingSounds(*ruth), testing::Contains(HasSubstr("chest_opening")));

  ASSERT_TRUE(waitForDialog<Dialog_CollectedResources>(*ruth));
  const auto& content = ruth->client->dialogs.get<Dialog_CollectedResources>();
  EXPECT_EQ(content.textField("lbl_amount").text(), std::to_string(scrollsInChest));
  EXPECT_EQ(ruth->user().scrolls(), scrolls + scrollsInChest);
}

// The connection is lost during the run. The results are shown once the server answers again.
TEST_F(LobbyFixture, dungeonResultsAreShownAfterALostConnection) {
  newPlayersAre = "rich";
  hasDailyBonus = false;
  restartServerWith([](Record& settings) {
    settings["rules"]["dungeon"]["least_difficulty"] = 300;  // strong enemies end the run soon
  });
  Device& ruth = startAndLogIn("ruth");
  const auto runIsOver = [&] { return !ruth.client->battles.running(); };
  ruth.client->navigator.enterDungeon();
  ASSERT_TRUE(waitForBattle(ruth));
  ASSERT_FALSE(runIsOver());

  stopServer();
  runtime::Random random(/*seed=*/5);
  for (int taps = 0; taps < 12000 && !runIsOver(); ++taps) {
    const runtime::Point anywhereInTheRoom{200 + 900 * random.next(), 30 + 600 * random.next()};
    tap(ruth, anywhereInTheRoom);
    wait(100ms, /*frame=*/20ms);
  }
  ASSERT_TRUE(runIsOver());
  closeFailureNotice(ruth);

  startServer();
  EXPECT_TRUE(waitForDialog<Dialog_DungeonResult>(ruth));
}

// Players still tap quickly when the run ends. Such a tap mustn't close the results before they are read.
TEST_F(DungeonTest, dungeonResultsIgnoreEarlyTaps) {
  ruth->client->navigator.enterDungeon();
  ASSERT_TRUE(waitForBattle(*ruth));
  ruth->client->battles.end({.victory = true});
  ASSERT_TRUE(waitForDialog<Dialog_DungeonResult>(*ruth));
  const gui::Button& closeButton = ruth->client->dialogs.get<Dialog_DungeonResult>().btn_close;

  wait(800ms);  // the dialog slides in for 700 ms, and then ignores taps for another 500 ms
  tap(*ruth, closeButton);
  wait(800ms);
  EXPECT_TRUE(dialogIsOpen<Dialog_DungeonResult>(*ruth)) << "the first tap was too early";
  tap(*ruth, closeButton);
  wait(800ms);
  EXPECT_FALSE(dialogIsOpen<Dialog_DungeonResult>(*ruth));
}

// Replays print their moves in the console, so it must also be visible in battles.
TEST_F(LobbyFixture, developerConsoleIsAvailableInBattles) {
  newPlayersAre = "keeper";  // a superuser, who has the console
  restartServer();
  Device& kate = startAndLogIn("kate");
  kate.client->local_battles.launchPractice();
  ASSERT_TRUE(waitForBattle(kate));
  kate.application->stage.pressKey('`');  // opens the console
  wait(100ms);
  gui::DeveloperConsole& console = *kate.client->frame.dev_console;
  console.info("a move");
  EXPECT_TRUE(textIsShown(kate, "a move"));
  EXPECT_TRUE(console.visible);
  EXPECT_TRUE(console.parent()->visible) << "the console shouldn't be a part of the hidden lobby";

  kate.client->battles.stop();
  EXPECT_FALSE(console.visible) << "the battle's end should close the console";
  const gui::DisplayPriorityList& lobbyViews = kate.client->gui.displayList;
  EXPECT_TRUE(lobbyViews.has(console)) << "the player should be able to open it in the lobby again";
}

// The player must get back to the lobby, whatever prevents the battle.
TEST_F(BattlesTest, battleThatCantBeginCountsAsARetreat) {
  startBattle(BattleKind::BOSSDUEL);  // a boss duel needs a board, which `startBattle` doesn't choose
  ASSERT_TRUE(waitUntil([&] { return !reportedEnds.empty(); }));
  EXPECT_TRUE(reportedEnds[0].retreat);
  EXPECT_FALSE(reportedEnds[0].has_loaded);
  EXPECT_TRUE(lobbyIsShown(anna));
  EXPECT_FALSE(isInBattle(anna));
}

}  // namespace
}  // namespace lobby
