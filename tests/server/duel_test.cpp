#include <map>

#include "bridge/battle_checksum.h"
#include "core/duel_signature.h"
#include "game_fixture.h"
#include "runtime/text.h"

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

TEST(DuelSignature, DuelSignatureIsAKnownDigestOfTheJoinedFields) {
  const char* md5OfDuel1Salt = "8B655374FAC1C24A16CA0D219D62D8F2";
  EXPECT_EQ(core::calcSignature({"duel1", "salt"}), md5OfDuel1Salt);
  EXPECT_EQ(core::calcSignature({"d", 7, -1, true, nullptr, "s"}), core::calcSignature({"d7-1truenulls"}))
      << "other values should be joined as texts, too";
}

// How a player places a card
struct DuelMove {
  bool endsTurn = true;
  Record drawnCard = nullptr;  // replaces the placed one in the hand
  int cell = 5;
  // How many turns of both players are finished after this move, as the client claims. By default, the client
  // sends the correct number.
  std::optional<int> finishedTurns = {};
};

// Anna and Otto, who can meet in a duel. Their clients only send requests: no board is computed, except by
// the server's referee, which decides if the clients' reports differ.
struct DuelTest : GameFixture {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  // The server's message that began the latest duel. The data of each player is in a field with the player's
  // id, and that of a bot in "ai".
  Record battle;
  std::string salt;       // a secret of this duel, with which clients sign their requests
  int finishedTurns = 0;  // of both players in this duel
  int checksum = 0;       // of the cards and rules in both clients; 0 for older clients, which send none

  static constexpr auto readyTimeout = 10.5s;  // clients have 10 s to report that they are ready
  static constexpr auto loadingTimeout = 61s;  // and then 60 s to load the battle
  static constexpr auto turnTimeout = 101s;    // a turn has 40 s, and the server waits for another 60 s
  static constexpr auto shortestBattle = 15s;  // nobody can win faster, so shorter duels earn nothing
  static constexpr char calledOff[] = "NOT_STARTED";  // the result of duels that nobody wins or loses

  // Messages of the server
  static constexpr char opponentFound[] = "matchmaker.group_has_complete";
  static constexpr char bothAreReady[] = "matchmaker.able_to_bootstrap";

  // Players in the order of the duel's record, where results call them P1 and P2
  Client& playerAt(int index) { return battle["players"][index] == anna.playerId() ? anna : otto; }
  Client& firstPlayer() { return playerAt(battle["first_turn_player_index"]); }  // makes the first move
  Client& secondPlayer() { return playerAt(1 - battle["first_turn_player_index"].get<int>()); }
  // Such as "P1_RETREAT" if this player has retreated, or "P1_VICTORY"
  std::string resultCode(const Client& player, const std::string& end) {
    return (&player == &playerAt(0) ? "P1_" : "P2_") + end;
  }

  // Before the first move

  // Requests an opponent. `otherFields` replace or extend the usual fields: the version and the checksum of
  // the client's rules, and the maps that it accepts.
  Record searchOpponent(Client& client, const Record& otherFields = Record::object()) {
    Record request = {{"v", 20}, {"checksum", checksum}, {"maps_list", {"l1_morv_4x4"}}};
    request.update(otherFields);
    return client.request("matchmaker.enqueue", request);
  }
  Record requestBot(Client& client) { return searchOpponent(client, {{"bot", true}}); }
  void stopSearching(Client& client) { client.request("matchmaker.leave_queue"); }
  // Leaves the last duel, if there is one, and begins another against a bot.
  void meetNewBot() {
    searchOpponent(anna);
    requestBot(anna);
    awaitOpponent(anna);
  }
  // Waits until the server has found an opponent for this player.
  void awaitOpponent(Client& client) {
    ASSERT_TRUE(runUntil([&] { return client.hasMessage(opponentFound); }));
    battle = client.takeMessage(opponentFound);
    salt = unpacked(battle["salt"]);
    finishedTurns = 0;
  }
  void matchPlayers() {
    searchOpponent(anna);
    searchOpponent(otto);
    awaitOpponent(anna);
    ASSERT_TRUE(runUntil([&] { return !otto.messages.empty(); }));
    EXPECT_EQ(otto.takeMessage(opponentFound), battle);
  }
  Record reportReady(Client& client) { return sendCommand(client, "able_to_bootstrap"); }
  Record reportLoaded(Client& client) { return sendCommand(client, "bootstrap_finished"); }
  // Both players are ready, and their clients begin to load the battle.
  void beginLoading() {
    for (Client* client : {&anna, &otto}) reportReady(*client);
    EXPECT_TRUE(runUntil([&] { return !anna.messages.empty() && !otto.messages.empty(); }));
    EXPECT_FALSE(anna.takeMessage(bothAreReady).is_null());
    EXPECT_FALSE(otto.takeMessage(bothAreReady).is_null());
  }
  // Begins a duel of Anna and Otto, up to the first move.
  void beginDuel() {
    matchPlayers();
    beginLoading();
    EXPECT_EQ(reportLoaded(otto)["opponent_bootstrapped"], false);
    EXPECT_EQ(reportLoaded(anna)["opponent_bootstrapped"], true);
    EXPECT_TRUE(runUntil([&] { return !otto.takeMessage("opponent_bootstrapped").is_null(); }));
  }

  // Commands of a duel

  using Fields = std::vector<std::pair<std::string, Record>>;  // in the order in which they are signed
  Record signedData(const Fields& fields) {
    Record data = signedDuelFields(battle["session_uuid"], salt, fields);
    data["uuid"] = battle["session_uuid"];
    return data;
  }
  Record sendCommand(Client& client, const std::string& command, const Fields& signedFields = {},
                     const Record& unsignedFields = Record::object()) {
    Record data = signedData(signedFields);
    data.update(unsignedFields);
    return client.request("duel: " + command, data);
  }

  // Each player begins with six cards: three or four units, then supports.
  std::string cardInHand(Client& client, std::size_t index) {
    return battle[client.playerId()]["hand"][index];
  }
  // Moves say that the placed card was the third one in the hand, which the referee checks.
  static constexpr int indexInMoves = 2;
  std::string unitInHand(Client& client) { return cardInHand(client, indexInMoves); }
  std::string supportInHand(Client& client) { return cardInHand(client, 5); }

  Fields moveFields(const Record& card, const DuelMove& move) const {
    const int correctNumber = move.endsTurn ? finishedTurns + 1 : finishedTurns;
    return {{"turn", move.finishedTurns.value_or(correctNumber)},
            {"card_id", card},
            {"card_index", indexInMoves},
            {"cell_id", move.cell},
            {"my_hp", 3},
            {"enemy_hp", 3},
            {"my_turn_is_over", move.endsTurn},
            {"fetched_card_id", move.drawnCard}};
  }
  Record placeCard(Client& client, const Record& card, const DuelMove& move = {}) {
    const Record answer = sendCommand(client, "turn", moveFields(card, move));
    if (move.endsTurn && !isRejectedMove(answer)) ++finishedTurns;
    return answer;
  }
  static bool isRejectedMove(const Record& answer) { return answer.contains("__gameplay_error"); }
  // Instead of placing a card, a player can pass, and discard the first card of the hand.
  Fields passFields(const std::string& discardedCard, bool endsTurn) const {
    return {{"turn", endsTurn ? finishedTurns + 1 : finishedTurns},
            {"my_turn_is_over", endsTurn},
            {"pass_card_id", discardedCard},
            {"card_index", 0},
            {"fetched_card_id", nullptr}};
  }
  // The player does nothing until the turn's time is up.
  Record skipTurn(Client& client) {
    const Record answer = sendCommand(client, "skip_turn");
    if (!isRejected(answer)) ++finishedTurns;
    return answer;
  }
  // Nobody does anything until the server skips the current turn.
  void letTurnTimeOut() {
    letTimePass(turnTimeout);
    ++finishedTurns;
  }
  Record retreat(Client& client) { return sendCommand(client, "retreat"); }
  // Reports that the client's board continues after the last move. If the duel has already ended, the server
  // sends the result again.
  Record reportThatBoardContinues(Client& client) { return sendCommand(client, "anim_done"); }

  // The end of a duel

  struct FinalHealth {
    int ownHealth, opponentsHealth;
  };
  // Reports that the battle has ended on this client's board, or that it can't play the opponent's move.
  Record reportEnd(Client& client, const FinalHealth& health) {
    return sendCommand(client, "endgame_check",
                       {{"my_hp", health.ownHealth}, {"enemy_hp", health.opponentsHealth}});
  }
  // Waits for the message that ends the duel, and returns its result code.
  std::string awaitResult(Client& client) {
    runUntil([&] { return client.hasMessage("endgame"); });
    return runtime::toText(member(client.takeMessage("endgame"), "type"));
  }
  // A client that was offline at the end asks for the result when it is back.
  std::string resultAfterReconnecting(Client& client) {
    reportThatBoardContinues(client);
    return awaitResult(client);
  }
  // Clients fetch the results after the end. If the duel is still running, the player leaves it.
  Record fetchResults(Client& client) { return sendCommand(client, "fetch_results"); }

  // Both players skip a turn, and the second one wins. Then the server restarts with the state after the
  // first turn, as after a power failure.
  void finishDuelThatServerForgets() {
    using Table = server::Database::Table;
    beginDuel();
    Client &first = firstPlayer(), &second = secondPlayer();
    skipTurn(first);
    const std::string duelsKey = battle["players"][0];
    const Record stateAfterFirstMove = server->database().find(Table::runningDuels, duelsKey).value();
    skipTurn(second);
    reportEnd(second, {.ownHealth = 2, .opponentsHealth = 0});
    reportEnd(first, {.ownHealth = 0, .opponentsHealth = 2});
    EXPECT_THAT(awaitResult(second), HasSubstr("_VICTORY"));

    server->database().save(Table::runningDuels, duelsKey, stateAfterFirstMove);
    for (const char* name : {"anna", "otto"}) editPlayer(name, [](Record& player) { player.erase("duel"); });
    server->game().runningDuels.resumeAfterRestart();
    discardMessages();
  }
  // Clients that reconnect after a restart of the server report how many of the opponent's turns they have
  // received.
  void reconnect(Client& client, int opponentsTurns) {
    sendCommand(client, "anim_done", /*signedFields=*/{}, {{"heard", opponentsTurns}});
  }
  // Each client has received the opponent's only turn. The server has forgotten the second player's.
  void reconnectBothClients() {
    reconnect(firstPlayer(), /*opponentsTurns=*/1);
    reconnect(secondPlayer(), /*opponentsTurns=*/1);
  }
  // Against bots, only the player's client knows the result, such as "victory". Reporting it ends the duel.
  Record reportBotDuel(Client& client, const std::string& result) {
    Record extra;
    if (!result.empty()) extra = {{"result", result}};
    return client.request("duel: fetch_results", {{"uuid", battle["session_uuid"]}, {"extra", extra}});
  }
  // The duel as saved for replays; null if it wasn't saved
  Record savedDuel() {
    return server->database().find(server::Database::Table::duels, battle["session_uuid"]).value_or(Record());
  }
  // Against bots, the player's client also reports the moves of the bot.
  void placeCardsOfBothSides(Client& client) {
    for (int i = 0; i < 2; ++i) placeCard(client, unitInHand(client));
  }
  // Whether the player only meets bots for a while, because others have waited for the player in vain
  bool onlyMeetsBots(const std::string& name) { return savedPlayer(name).contains("shunned"); }
  void discardMessages() {
    for (Client* client : {&anna, &otto}) client->messages.clear();
  }

  // Anna wins a duel in which both have placed a unit, after 20 s.
  void letAnnaWin() {
    beginDuel();
    placeCard(firstPlayer(), unitInHand(firstPlayer()));
    placeCard(secondPlayer(), unitInHand(secondPlayer()), {.cell = 0});
    letTimePass(20s);
    reportEnd(anna, {.ownHealth = 2, .opponentsHealth = 0});
    reportEnd(otto, {.ownHealth = 0, .opponentsHealth = 2});
    awaitResult(anna);
  }
  // Both players place a unit, and the first one wins since the second one retreats after this time.
  void letSecondPlayerRetreatAfter(Milliseconds duration) {
    beginDuel();
    placeCard(firstPlayer(), unitInHand(firstPlayer()));
    placeCard(secondPlayer(), unitInHand(secondPlayer()), {.cell = 0});
    letTimePass(duration);
    retreat(secondPlayer());
  }
  void giveVip(const std::string& name) {
    constexpr double farFuture = 1e15;
    editPlayer(name, [&](Record& player) { player["session"]["vip_ends_ms"] = farFuture; });
  }
  // Replaces one of the units in Anna's deck by a miner. Otto has none.
  void addMinerToAnnasDeck() {
    std::string deck = savedUser("anna")["deck1"];
    const std::string fiveSprites = "c_blue_sprite:5";
    deck.replace(deck.find(fiveSprites), fiveSprites.size(), "c_blue_sprite:4;c_blue_miner:1");
    editUser("anna", {{"deck1", deck}});
  }
  // In her first turn, Anna places a unit. Then she draws each of these cards, and places it at once.
  void letAnnaDrawAndPlace(std::vector<std::string> cards) {
    if (&firstPlayer() != &anna) skipTurn(otto);
    cards.push_back("c_blue_sprite");  // is only drawn
    std::string card = unitInHand(anna);
    for (const std::string& drawn : cards) {
      const Record answer = placeCard(anna, card, {.endsTurn = false, .drawnCard = drawn});
      EXPECT_FALSE(isRejectedMove(answer)) << card;
      card = drawn;
    }
  }
  // Lets this time pass while the players' devices are on standby.
  void letOnlyServerRun(Milliseconds time) {
    for (; time > 0ms; time -= 250ms) {
      skipTime(250ms);
      server->turn(0);
    }
  }
  // Like `letTimePass`, but takes much less time for the test. The players stay logged in.
  void letLongTimePass(Milliseconds time) {
    for (; time > 0ms; time -= 10s) {
      skipTime(10s);
      deliverMessages();
    }
  }
};

TEST_F(DuelTest, PlayersBeginWithSixCardsAndTheHealthOfTheirLeague) {
  beginDuel();
  EXPECT_EQ(battle["se@anna"]["hand"].size(), 6u);
  EXPECT_EQ(battle["se@anna"]["hp"], 3) << "the health in the lowest league";
}

TEST_F(DuelTest, UpgradedCardsKeepTheirLevelsAndSkillsInDuels) {
  giveItem("anna", "c_blue_sprite", {.level = 2});
  giveItem("anna", "c_red_musketer", {.hasSkill = true});
  const std::string golden = "sp_red_smash", black = "sp_blue_clone";
  giveItem("anna", golden, {.level = 0});
  giveItem("anna", black, {.level = 1});
  const std::string deck = savedUser("anna")["deck1"];
  editUser("anna", {{"deck1", deck + ";" + golden + ":1;" + black + ":1"}});
  matchPlayers();
  EXPECT_EQ(battle["se@anna"]["grinds"], Record({{"c_blue_sprite", 2}, {black, 1}}));
  EXPECT_EQ(battle["se@anna"]["skilled_units"], Record::array({"c_red_musketer"}));
}

// Clients poll the server for the opponent's moves. Here, some answers to these polls get lost.
struct BadConnectionTest : DuelTest {
  std::map<std::string, int> polls;  // how often each client has polled, by its cookies

  // Of every four answers to a client's polls, one gets lost and one arrives empty.
  void loseAnswersToPolls() {
    server->sessions().sendAnswer = [&](const auto& exchange, std::string answer) {
      const bool isPoll = exchange->path.ends_with("/connect");
      if (!isPoll) return exchange->answer(std::move(answer));

      int& pollsOfClient = polls[exchange->header("Cookie")];
      ++pollsOfClient;
      const bool isLost = pollsOfClient % 4 == 1;
      const bool isEmptied = pollsOfClient % 4 == 3;
      if (isLost) return;
      exchange->answer(isEmptied ? "" : std::move(answer));
    };
  }
  void stopLosingAnswers() {
    server->sessions().sendAnswer = [](const auto& exchange, std::string answer) {
      exchange->answer(std::move(answer));
    };
  }
  // Like `placeCard`, but doesn't wait for the answer. While the client reconnects, it can't send anything.
  void sendMove(Client& client, const std::string& card, const DuelMove& move) {
    const Record data = signedData(moveFields(card, move));
    while (!client.send("duel: turn", data, [](const auto&) {}).sent()) letTimePass(250ms);
    if (move.endsTurn) ++finishedTurns;
  }
  Record awaitOpponentsMove(Client& client) {
    for (int i = 0; i < 200 && !client.hasMessage("enemy_turn"); ++i) letTimePass(250ms);
    return client.takeMessage("enemy_turn");
  }
};

// Clients get the opponent's moves in the answers to their polls. Here, every other answer gets lost or
// arrives empty.
TEST_F(BadConnectionTest, MovesArriveOnceAlthoughAnswersGetLost) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const std::string unit = unitInHand(first), opponentsUnit = unitInHand(second);
  const std::string drawnUnit = "c_blue_sprite";  // is in every new player's deck
  loseAnswersToPolls();

  sendMove(first, unit, {.endsTurn = false, .drawnCard = drawnUnit, .cell = 3});
  const Record firstMove = awaitOpponentsMove(second);
  EXPECT_EQ(firstMove["card_id"], unit);
  EXPECT_EQ(firstMove["fetched_card_id"], drawnUnit);
  EXPECT_EQ(firstMove["turn_is_over"], false);

  sendMove(first, drawnUnit, {.cell = 4});
  const Record secondMove = awaitOpponentsMove(second);
  EXPECT_EQ(secondMove["card_id"], drawnUnit);
  EXPECT_EQ(secondMove["cell_id"], 4);
  EXPECT_EQ(secondMove["turn"], 1) << "one turn is finished";

  sendMove(second, opponentsUnit, {.cell = 5});
  EXPECT_EQ(awaitOpponentsMove(first)["card_id"], opponentsUnit);

  stopLosingAnswers();
  letTimePass(30s);  // a client waits 25 seconds for a lost answer
  EXPECT_THAT(first.messages, IsEmpty()) << "no move should arrive twice";
  EXPECT_THAT(second.messages, IsEmpty()) << "no move should arrive twice";

  // The players can still complete the duel.
  reportEnd(first, {.ownHealth = 2, .opponentsHealth = 0});
  reportEnd(second, {.ownHealth = 0, .opponentsHealth = 2});
  EXPECT_EQ(awaitResult(first), resultCode(first, "VICTORY"));
  EXPECT_EQ(awaitResult(second), resultCode(first, "VICTORY"));
  const std::string log = savedDuel()["log"];
  EXPECT_EQ(std::ranges::count(log, ';'), 3) << "each move should be saved once: " << log;
}

// An entry has the number of turns that were finished before the move, the player's side, "turn", the placed
// card, its index in the hand (here always 2), the cell, and the drawn card.
TEST_F(DuelTest, SavedDuelHasALogOfAllMoves) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const std::string unit = unitInHand(first), drawnUnit = "c_blue_sprite", opponentsUnit = unitInHand(second);
  placeCard(first, unit, {.endsTurn = false, .drawnCard = drawnUnit, .cell = 3});
  placeCard(first, drawnUnit, {.cell = 4});
  placeCard(second, opponentsUnit, {.cell = 5});
  letTimePass(shortestBattle);  // shorter duels aren't saved
  retreat(second);

  const std::string firstSide = &first == &playerAt(0) ? "0" : "1";
  const std::string secondSide = firstSide == "0" ? "1" : "0";
  const std::string firstMove = "0," + firstSide + ",turn," + unit + ",2,3," + drawnUnit + ";";
  const std::string secondMove = "0," + firstSide + ",turn," + drawnUnit + ",2,4,;";
  const std::string opponentsMove = "1," + secondSide + ",turn," + opponentsUnit + ",2,5,;";
  EXPECT_EQ(savedDuel()["log"], firstMove + secondMove + opponentsMove);
}

TEST_F(DuelTest, SavedDuelHasTheFirstHandsOfBothPlayers) {
  letSecondPlayerRetreatAfter(shortestBattle);
  const auto firstHandOf = [&](Client& client) {  // such as "c_red_monk,c_blue_sprite,d_red_arrow"
    const Record& cards = battle[client.playerId()]["hand"];
    return runtime::join(cards.get<std::vector<std::string>>(), ",");
  };
  EXPECT_EQ(savedDuel()["p1_init_hand"], firstHandOf(playerAt(0)));
  EXPECT_EQ(savedDuel()["p2_init_hand"], firstHandOf(playerAt(1)));
}

TEST_F(DuelTest, DuelIsPaidOnceBeforeItsResultsAreFetched) {
  const int coins = savedCoins("anna");
  constexpr int coinsForVictory = 120;
  letAnnaWin();
  EXPECT_EQ(savedCoins("anna"), coins + coinsForVictory);

  const Record userBeforeFetching = savedUser("anna");
  for (const char* attempt : {"first", "second"}) {
    EXPECT_EQ(fetchResults(anna)["softcurrency"], coins + coinsForVictory) << attempt << " attempt";
    EXPECT_EQ(savedUser("anna"), userBeforeFetching) << "fetching the results should pay nothing";
  }
}

TEST_F(DuelTest, LoginRecordNamesADuelUntilItsResultsAreFetched) {
  letAnnaWin();
  EXPECT_EQ(savedSession("anna")["last_duel_uuid"], battle["session_uuid"]);
  fetchResults(anna);
  EXPECT_FALSE(savedSession("anna").contains("last_duel_uuid"));
}

TEST_F(DuelTest, WinnersGetMoreThanLosers) {
  letAnnaWin();
  const Record won = fetchResults(anna), lost = fetchResults(otto);
  EXPECT_EQ(won["result"], resultCode(anna, "VICTORY"));
  EXPECT_EQ(lost["result"], resultCode(anna, "VICTORY")) << "both results name the winner";
  EXPECT_EQ(won["total_turns"], lost["total_turns"]);

  EXPECT_GT(won["softcurrency_gain"], lost["softcurrency_gain"]) << "victories earn more coins";
  EXPECT_GT(won["rating_gain"], 0);
  EXPECT_EQ(won["rating_elo_gain"], 32 / 2) << "half of the highest gain, since both had the same rating";
}

// The progress is a list with three values for each quest: its name, how often it was done today, and the end
// of the day.
TEST_F(DuelTest, DuelResultsContainTheProgressOfDailyQuests) {
  constexpr int name = 0, progress = 1, endOfDay = 2, nameOfNext = 3, progressOfNext = 4;
  letAnnaWin();
  const Record quests = fetchResults(anna)["quest_update"];
  EXPECT_EQ(quests[name], "daily_duels");
  EXPECT_EQ(quests[progress], 1);
  EXPECT_EQ(quests[nameOfNext], "daily_duel_victories");
  EXPECT_EQ(quests[progressOfNext], 1) << "the duel was also a victory";

  skipTime(24h);
  const Record questsOfNextDay = fetchResults(anna)["quest_update"];
  EXPECT_EQ(questsOfNextDay[progress], 0) << "quests should begin again on a new day";
  EXPECT_GT(questsOfNextDay[endOfDay], quests[endOfDay]);
}

// The answer to an invalid move contains an error.
TEST_F(DuelTest, InvalidMovesAreRejected) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const std::string card = unitInHand(first);
  EXPECT_TRUE(isRejectedMove(placeCard(second, unitInHand(second)))) << "it is the opponent's move";
  EXPECT_TRUE(isRejectedMove(placeCard(first, card, {.finishedTurns = 2}))) << "the wrong turn number";
  EXPECT_TRUE(isRejectedMove(placeCard(first, "c_red,0;1"))) << "not a valid card";
  EXPECT_TRUE(isRejectedMove(placeCard(first, nullptr))) << "not a valid card";
  EXPECT_TRUE(isRejectedMove(placeCard(first, "c_green_hulk"))) << "the card isn't in the hand";
  EXPECT_TRUE(isRejectedMove(placeCard(first, card, {.drawnCard = "c_blue_titan"})))
      << "the drawn card isn't in the deck";
  for (const int cell : {-1, 21}) {
    EXPECT_TRUE(isRejectedMove(placeCard(first, card, {.cell = cell})))
        << cell << ": the map has the cells 0 to 20";
  }
  EXPECT_TRUE(
      isRejectedMove(sendCommand(first, "turn", passFields(cardInHand(first, 0), /*endsTurn=*/false))))
      << "a pass must end the turn";

  const std::string rightSalt = salt;
  salt = "guessed";
  EXPECT_TRUE(isRejectedMove(placeCard(first, card))) << "the signature is wrong";
  salt = rightSalt;

  deliverMessages();
  EXPECT_THAT(second.messages, IsEmpty()) << "the opponent should get no rejected move";
  EXPECT_FALSE(isRejectedMove(placeCard(first, card))) << "the rejected moves should change nothing";
}

TEST_F(DuelTest, InvalidDuelRequestsAreRejected) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  EXPECT_TRUE(isRejected(skipTurn(second))) << "it is the opponent's turn";
  EXPECT_TRUE(isRejected(skipTurn(logIn("eve")))) << "the player isn't in this duel";
  EXPECT_TRUE(isRejected(sendCommand(first, "pass"))) << "passes are sent as \"turn\"";

  deliverMessages();
  EXPECT_THAT(first.messages, IsEmpty()) << "no turn should be skipped";
  EXPECT_THAT(second.messages, IsEmpty()) << "no turn should be skipped";
  EXPECT_FALSE(isRejectedMove(placeCard(first, unitInHand(first)))) << "it is still the first player's turn";
}

// Some cards return a unit from the board to a player's hand, even to the opponent's, and skills may create
// spells. The server doesn't know the board, so it accepts all units that were played before, and all spells.
TEST_F(DuelTest, CardsFromTheBoardCanBePlayedAgain) {
  const std::string spell = "d_blue_comet", unit = "c_blue_miner";  // Otto has neither
  addMinerToAnnasDeck();
  beginDuel();
  EXPECT_TRUE(isRejectedMove(placeCard(firstPlayer(), spell, {.endsTurn = false})))
      << "no card has been played that could have created the spell";
  letAnnaDrawAndPlace({unit});
  skipTurn(anna);

  EXPECT_FALSE(isRejectedMove(placeCard(otto, spell, {.endsTurn = false})))
      << "a skill may have created the spell";
  EXPECT_FALSE(isRejectedMove(placeCard(otto, unit, {.drawnCard = unit})))
      << "Anna's unit may have returned to Otto's hand";
}

// The signature of a pass only covers its own fields, so a cheater can add those of a placed card. If the
// opponent's client placed this card, the boards of both clients would differ.
TEST_F(DuelTest, OpponentDoesNotGetACardThatWasAddedToAPass) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const std::string discardedCard = cardInHand(first, 0), addedCard = cardInHand(first, 1);
  sendCommand(first, "turn", passFields(discardedCard, /*endsTurn=*/true),
              /*unsignedFields=*/{{"card_id", addedCard}, {"cell_id", 5}});

  ASSERT_TRUE(runUntil([&] { return second.hasMessage("enemy_turn"); }));
  const Record received = second.takeMessage("enemy_turn");
  EXPECT_EQ(received["pass_card_id"], discardedCard);
  EXPECT_FALSE(received.contains("card_id")) << "the opponent would see a placed card";
}

// Clients repeat requests if they get no answer.
TEST_F(DuelTest, RepeatedMoveIsAppliedOnce) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const Record move = signedData(moveFields(unitInHand(first), {.endsTurn = false}));

  EXPECT_FALSE(isRejectedMove(first.request("duel: turn", move)));
  EXPECT_FALSE(isRejectedMove(first.request("duel: turn", move)))
      << "the same request should be answered like the first time";

  deliverMessages();
  EXPECT_THAT(second.messages, testing::SizeIs(1)) << "the opponent should get the unit once";
}

// Clients number the turns that their player skips, so that the server recognises repeated requests.
TEST_F(DuelTest, RepeatedSkipIsAppliedOnce) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const auto reportFirstSkip = [&](Client& client) {
    return sendCommand(client, "skip_turn", /*signedFields=*/{}, /*unsignedFields=*/{{"skips", 1}});
  };
  EXPECT_FALSE(isRejected(reportFirstSkip(first)));
  EXPECT_FALSE(isRejected(reportFirstSkip(first))) << "a repetition should be answered, too";
  EXPECT_FALSE(isRejected(reportFirstSkip(second)));
  EXPECT_FALSE(isRejected(reportFirstSkip(first))) << "even a late repetition should be answered";

  deliverMessages();
  EXPECT_THAT(second.messages, testing::SizeIs(1)) << "the first player has skipped one turn";
  EXPECT_THAT(first.messages, testing::SizeIs(1)) << "the second player has skipped one turn";
}

// A player who sends emotes without end could otherwise disconnect the opponent, who would lose the duel.
TEST_F(DuelTest, EmotesAreLimitedBetweenMoves) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  constexpr int mostEmotes = 10;
  const auto sendThirtyEmotes = [&] {
    first.messages.clear();
    for (int i = 0; i < 30; ++i) sendCommand(second, "chat", {{"smile_id", i % 6}});
    deliverMessages();
  };
  sendThirtyEmotes();
  EXPECT_EQ(first.messages.size(), mostEmotes);

  skipTurn(first);
  sendThirtyEmotes();
  EXPECT_EQ(first.messages.size(), mostEmotes) << "after a move, emotes are possible again";
}

// Both clients compute the board, and report when it has ended. If their reports differ, the server's referee
// plays the moves again.
struct DuelResultTest : DuelTest {
  static constexpr FinalHealth victory{.ownHealth = 1, .opponentsHealth = 0},
      defeat{.ownHealth = 0, .opponentsHealth = 2}, draw{.ownHealth = 1, .opponentsHealth = 1};
  // Both are alive, so the battle can't have ended: this client can't play the opponent's move.
  static constexpr FinalHealth cantPlayMove{.ownHealth = 2, .opponentsHealth = 2};

  struct Case {
    const char* what;
    std::function<void(Client& first, Client& second)> play;  // `first` makes the first move
    std::string result;                                       // such as "first_VICTORY"
  };
  // Plays a duel for each case, and expects that both players get its result.
  void expectResults(const std::vector<Case>& cases) {
    for (const auto& [what, play, result] : cases) {
      beginDuel();
      Client &first = firstPlayer(), &second = secondPlayer();
      play(first, second);

      const std::string code = codeOf(result);
      EXPECT_EQ(awaitResult(first), code) << what;
      EXPECT_EQ(awaitResult(second), code) << what;
      for (Client* client : {&first, &second}) {
        const Record results = fetchResults(*client);
        EXPECT_EQ(results["result"], code) << what;
        EXPECT_EQ(results["softcurrency_gain"], 0) << "players who haven't fought earn nothing: " << what;
      }
      discardMessages();
    }
  }
  // Either player can make the first move, but result codes call them P1 and P2.
  std::string codeOf(const std::string& result) {
    const std::string end = result.substr(result.find('_') + 1);  // such as "VICTORY"
    if (result.starts_with("first_")) return resultCode(firstPlayer(), end);
    if (result.starts_with("second_")) return resultCode(secondPlayer(), end);
    return result;
  }
};

TEST_F(DuelResultTest, DuelEndsIfTheClientsAgreeOrTheLoserReportsIt) {
  expectResults({
      {"both see that the first player has won",
       [&](Client& first, Client& second) {
         EXPECT_FALSE(isRejected(reportEnd(first, victory)));
         EXPECT_FALSE(isRejected(reportEnd(second, defeat)));
       },
       "first_VICTORY"},
      {"only the loser reports the end", [&](Client&, Client& second) { reportEnd(second, defeat); },
       "first_VICTORY"},
      {"both see a draw",
       [&](Client& first, Client& second) {
         reportEnd(first, draw);
         reportEnd(second, draw);
       },
       "DRAW"},
  });
}

// The server's referee plays the moves again. In these battles, nobody has won on its board. So it looks for
// a cheater, who loses: a player with an impossible move, or the only one whose client has reported an end.
TEST_F(DuelResultTest, RefereeDecidesIfTheClientsReportsDiffer) {
  expectResults({
      {"both claim a victory, so either may have cheated",
       [&](Client& first, Client& second) {
         reportEnd(first, victory);
         reportEnd(second, victory);
       },
       "DRAW"},
      {"the second player makes up an end, and the first one plays on",
       [&](Client& first, Client& second) {
         reportEnd(second, victory);
         placeCard(first, unitInHand(first));
       },
       "first_VICTORY"},
      {"the first player ends the turn with a support, which is impossible, so the other client can't go on",
       [&](Client& first, Client& second) {
         placeCard(first, supportInHand(first));
         reportEnd(second, cantPlayMove);
       },
       "second_VICTORY"},
      {"the second player claims that a valid move can't be played",
       [&](Client& first, Client& second) {
         placeCard(first, unitInHand(first));
         reportEnd(second, cantPlayMove);
       },
       "first_VICTORY"},
  });
  EXPECT_THAT(serverLog, testing::Contains(HasSubstr("boards differ")))
      << "the server should log why the referee had to decide";
}

// With other cards, the referee's board would differ from those of the players.
TEST_F(DuelResultTest, RefereeOnlyDecidesIfThePlayersHaveTheServersCards) {
  const auto makeMoveThatServersCardsForbid = [&](Client& first, Client& second) {
    placeCard(first, supportInHand(first));
    server->game().runningDuels.resumeAfterRestart();  // from what the server has saved
    reconnect(first, /*opponentsTurns=*/0);
    reconnect(second, /*opponentsTurns=*/1);
    reportEnd(second, cantPlayMove);
  };
  checksum = bridge::battleChecksum();
  expectResults({{"the server's cards", makeMoveThatServersCardsForbid, "second_VICTORY"}});
  checksum = 7;
  expectResults({{"other cards", makeMoveThatServersCardsForbid, "DRAW"}});
}

// The first player should move, but claims a victory. The second player's client reports that the battle
// continues.
TEST_F(DuelResultTest, PlayerWhoClaimsAVictoryInsteadOfMovingLoses) {
  constexpr FinalHealth claimedVictory{.ownHealth = 5, .opponentsHealth = 0};
  expectResults({
      {"the victory is claimed once",
       [&](Client& first, Client& second) {
         reportThatBoardContinues(second);
         reportEnd(first, claimedVictory);
         letTimePass(turnTimeout);
       },
       "second_VICTORY"},
      {"both boards continue, and the victory is claimed three times, which doesn't extend the turn",
       [&](Client& first, Client& second) {
         for (Client* client : {&first, &second}) reportThatBoardContinues(*client);
         for (int i = 0; i < 3; ++i) {
           reportEnd(first, claimedVictory);
           letTimePass(Milliseconds(turnTimeout) / 3);
         }
       },
       "second_VICTORY"},
  });
}

TEST_F(DuelResultTest, PlayersWhoLeaveOrDoNothingLose) {
  expectResults({
      {"the second player doesn't confirm the end",
       [&](Client& first, Client&) {
         reportEnd(first, victory);
         letTimePass(turnTimeout);
       },
       "second_GONE"},
      {"nobody moves, so the first player is the first to miss three turns",
       [&](Client&, Client&) { letTimePass(5 * turnTimeout); }, "first_AFK"},
      {"the second player retreats", [&](Client&, Client& second) { retreat(second); }, "second_RETREAT"},
      {"the first player fetches the results too early", [&](Client& first, Client&) { fetchResults(first); },
       "first_GONE"},
      {"the first player skips three turns",
       [&](Client& first, Client& second) {
         skipTurn(first);
         skipTurn(second);
         skipTurn(first);
         skipTurn(second);
         skipTurn(first);
       },
       "first_AFK"},
      {"the first player skips three turns, and the server restarts before the last one",
       [&](Client& first, Client& second) {
         skipTurn(first);
         placeCard(second, unitInHand(second));
         skipTurn(first);
         server->game().runningDuels.resumeAfterRestart();
         reconnect(first, /*opponentsTurns=*/1);
         reconnect(second, /*opponentsTurns=*/2);
         skipTurn(second);
         skipTurn(first);
       },
       "first_AFK"},
  });
}

// Without cards, they could only continue to pass.
TEST_F(DuelResultTest, DuelIsADrawIfBothPlayersPassWithAnEmptyHand) {
  const auto passWithEmptyHand = [&](Client& client) {
    sendCommand(client, "turn", passFields(/*discardedCard=*/"", /*endsTurn=*/true));
    ++finishedTurns;
  };
  expectResults({{"one pass after the other",
                  [&](Client& first, Client& second) {
                    passWithEmptyHand(first);
                    passWithEmptyHand(second);
                  },
                  "DRAW"}});
}

TEST_F(DuelTest, RankAndVipIncreaseTheCoinsOfADuel) {
  giveItem("anna", "mrank", {.copies = 5});  // the fifth military rank
  giveVip("anna");
  letAnnaWin();
  constexpr double coinsForVictory = 120, rankBonus = 0.10, vipBonus = 0.20;
  const int coins = static_cast<int>(std::ceil(coinsForVictory * (1 + rankBonus) * (1 + vipBonus)));
  EXPECT_EQ(fetchResults(anna)["softcurrency_gain"], coins);
}

TEST_F(DuelTest, VipIncreasesWonRatingAndReducesLostRating) {
  for (const char* name : {"anna", "otto"}) {
    giveVip(name);
    editUser(name, {{"rating", 100}});
  }
  letAnnaWin();
  constexpr int wonRating = 25 + 5, lostRating = 15 - 3;  // VIP changes both by a fifth
  EXPECT_EQ(savedUser("anna")["rating"], 100 + wonRating);
  EXPECT_EQ(savedUser("otto")["rating"], 100 - lostRating);
}

TEST_F(DuelTest, VictoryCanRaiseAPlayerToTheNextLeague) {
  constexpr int lowestRatingOfLeague2 = 1000;
  for (const char* name : {"anna", "otto"}) {
    editUser(name, {{"league", 1}, {"rating", lowestRatingOfLeague2 - 10}});
  }
  letAnnaWin();
  const Record won = fetchResults(anna);
  EXPECT_EQ(won["new_league"], 2);
  EXPECT_EQ(savedUser("anna")["league"], 2);
  EXPECT_EQ(won["softcurrency_gain"], 250) << "as for other victories in league 1";
}

TEST_F(DuelTest, VictoryOverAWeakerPlayerHardlyChangesTheEloRatings) {
  editUser("anna", {{"rating_elo", 1400}});
  editUser("otto", {{"rating_elo", 1000}});
  letAnnaWin();
  constexpr double highestGain = 32;
  constexpr double expectedVictories = 10 / 11.;  // with a lead of 400 points, Anna should win 10 of 11 duels
  const long gain = std::lround(highestGain * (1 - expectedVictories));
  EXPECT_EQ(fetchResults(anna)["rating_elo_gain"], gain);
  EXPECT_EQ(savedUser("anna")["rating_elo"], 1400 + gain);
  EXPECT_EQ(savedUser("otto")["rating_elo"], 1000 - gain) << "he should lose what she gains";
}

// While the end of a duel can't be saved, nobody loses it.
struct FullDiskTest : DuelTest {
  static constexpr auto untilNextAttempt = 1.5s;  // the server tries again after 1 s

  // Otto leaves the duel, but the server can't save this.
  void letOttoLeaveWhileDiskIsFull() {
    server::Game& game = server->game();
    const auto leave = [&] {
      game.duels.leave("se@otto");
      throw std::runtime_error("the disk is full");
    };
    EXPECT_THROW(game.runTransaction(leave), std::runtime_error);
    deliverMessages();
  }
};

TEST_F(FullDiskTest, EndOfADuelIsRetriedUntilItIsSaved) {
  beginDuel();
  for (int i = 0; i < 3; ++i) letOttoLeaveWhileDiskIsFull();  // his client repeats the request
  EXPECT_TRUE(savedDuel().is_null());
  EXPECT_FALSE(anna.hasMessage("endgame")) << "Anna shouldn't get a result that isn't saved";

  letTimePass(untilNextAttempt);  // which succeeds
  EXPECT_EQ(awaitResult(anna), resultCode(otto, "GONE"));
  EXPECT_EQ(fetchResults(anna)["result"], resultCode(otto, "GONE"));
  EXPECT_EQ(savedUser("otto")["stats"]["duels_played"], 1) << "the defeat should be counted once";
}

// Otto leaves while his client is still loading the battle.
TEST_F(FullDiskTest, CallingOffADuelIsRetriedUntilItIsSaved) {
  matchPlayers();
  beginLoading();
  reportLoaded(anna);
  letOttoLeaveWhileDiskIsFull();
  EXPECT_FALSE(anna.hasMessage("endgame")) << "Anna shouldn't get a result that isn't saved";

  letTimePass(untilNextAttempt);  // which succeeds
  EXPECT_EQ(awaitResult(anna), calledOff) << "nobody loses a duel that hasn't begun";
}

// The server ends the session of a disconnected player after 30 to 45 s.
TEST_F(DuelTest, NobodyLosesIfBothPlayersAreDisconnected) {
  beginDuel();
  closeAllClients();
  letTimePass(1min);
  EXPECT_EQ(resultAfterReconnecting(logIn("anna")), calledOff);
}

// On phones, the game can't poll the server while the player uses another app.
TEST_F(DuelTest, DisconnectedPlayerLosesEvenIfTheOpponentIsAwayForSomeSeconds) {
  beginDuel();
  const std::string ottosDefeat = resultCode(otto, "GONE");
  closeClient(otto);
  for (int i = 0; i < 5; ++i) {
    server->sessions().push("se@anna", {{"__cmd", "any"}});  // answers the current poll
    letOnlyServerRun(10s);
    deliverMessages();  // Anna is back for a moment
  }
  EXPECT_EQ(awaitResult(anna), ottosDefeat);
}

// Otto's game is closed. When the server notices this, Anna has been using another app for more than 12 s. So
// the server can't know yet whether both are disconnected.
struct AbsentOpponentTest : DuelTest {
  std::string ottosDefeat;

  AbsentOpponentTest() {
    beginDuel();
    ottosDefeat = resultCode(otto, "GONE");
    deliverMessages();
    closeClient(otto);  // Otto's session ends after 45 s
    letTimePass(20s);
    server->sessions().push("se@anna", {{"__cmd", "any"}});  // answers her current poll
    letOnlyServerRun(28s);
    deliverMessages();  // Anna is back
    EXPECT_FALSE(anna.hasMessage("endgame")) << "the server should wait for both players";
  }
};

TEST_F(AbsentOpponentTest, DisconnectedPlayerLosesIfTheOpponentReturnsWithinHalfAMinute) {
  letTimePass(30s);
  EXPECT_EQ(awaitResult(anna), ottosDefeat);
}

TEST_F(AbsentOpponentTest, DuelIsCalledOffIfTheDisconnectedPlayerReturns) {
  letTimePass(10s);
  EXPECT_EQ(resultAfterReconnecting(logIn("otto")), calledOff);
  EXPECT_EQ(awaitResult(anna), calledOff);
}

TEST_F(AbsentOpponentTest, RetreatFromTheDisconnectedPlayerCallsOffTheDuel) {
  retreat(anna);
  EXPECT_EQ(awaitResult(anna), calledOff);
}

// A power failure has set the server back to the state after the first turn. It has forgotten that the second
// player has won.
TEST_F(DuelTest, NobodyLosesIfTheServerForgetsTheEndOfADuel) {
  finishDuelThatServerForgets();
  EXPECT_EQ(fetchResults(secondPlayer())["result"], calledOff);
  EXPECT_EQ(fetchResults(firstPlayer())["result"], calledOff);
}

// A power failure has set the server back to the state after the first turn. The first player's client has
// received the second turn, too, so the server notices that it has forgotten a turn.
TEST_F(DuelTest, DuelIsCalledOffIfAClientKnowsMoreMovesThanTheServer) {
  finishDuelThatServerForgets();
  reconnectBothClients();
  EXPECT_EQ(fetchResults(secondPlayer())["result"], calledOff);
  EXPECT_EQ(fetchResults(firstPlayer())["result"], calledOff);
}

// A power failure has set the server back to the state after the first turn. Both players reconnect, and the
// duel continues. Then the second one, who had won, loses the connection. Usually, this is a defeat.
TEST_F(DuelTest, LostConnectionIsNoDefeatIfTheServerHasForgottenMoves) {
  finishDuelThatServerForgets();
  reconnectBothClients();
  deliverMessages();
  Client& connected = firstPlayer();
  EXPECT_FALSE(connected.hasMessage("endgame")) << "the duel should continue";

  closeClient(secondPlayer());
  letTimePass(50s);  // until the server has noticed this, but less than the minute for reconnecting
  EXPECT_EQ(awaitResult(connected), calledOff);
}

// A power failure has set the server back to the state after the first turn. Both players reconnect, and the
// second one, who had won, retreats.
TEST_F(DuelTest, RetreatIsNoDefeatIfTheServerHasForgottenMoves) {
  finishDuelThatServerForgets();
  reconnectBothClients();
  retreat(secondPlayer());
  EXPECT_EQ(awaitResult(secondPlayer()), calledOff);
}

// Otherwise, two accounts could win hundreds of duels in seconds.
TEST_F(DuelTest, VictoryIsOnlyPaidAndSavedAfterAFight) {
  letSecondPlayerRetreatAfter(0s);
  const Record unpaid = fetchResults(firstPlayer());
  EXPECT_EQ(unpaid["rating_gain"], 0);
  EXPECT_EQ(unpaid["softcurrency_gain"], 0);
  EXPECT_TRUE(savedDuel().is_null()) << "very short duels aren't saved";

  discardMessages();
  letSecondPlayerRetreatAfter(shortestBattle);
  const Record paid = fetchResults(firstPlayer());
  EXPECT_GT(paid["rating_gain"], 0);
  EXPECT_GT(paid["softcurrency_gain"], 0);
  EXPECT_FALSE(savedDuel().is_null());
}

TEST_F(DuelTest, RetreatingCostsRatingButNeverALeague) {
  constexpr int lowestRatingOfLeague1 = 500;
  for (const Milliseconds duration : {Milliseconds(0), Milliseconds(shortestBattle)}) {
    for (const char* name : {"anna", "otto"}) {
      editUser(name, {{"league", 1}, {"rating", lowestRatingOfLeague1}, {"bonus_hp", 1}});
    }
    letSecondPlayerRetreatAfter(duration);

    const Record lost = fetchResults(secondPlayer());
    EXPECT_LT(lost["rating_gain"], 0);
    EXPECT_EQ(lost["softcurrency_gain"], 0) << "players who retreat earn nothing";
    for (const char* name : {"anna", "otto"}) {
      EXPECT_EQ(savedUser(name)["league"], 1) << "nobody falls back to a lower league";
      EXPECT_EQ(savedUser(name)["bonus_hp"], 0) << "bonus health lasts for one duel";
    }
    discardMessages();
  }
}

// The first of these duels is so short that it isn't saved for replays.
TEST_F(DuelTest, PlayersWhoWereOfflineAtTheEndCanAskForTheResult) {
  for (const Milliseconds duration : {Milliseconds(0), Milliseconds(shortestBattle)}) {
    letSecondPlayerRetreatAfter(duration);
    deliverMessages();
    discardMessages();  // as if they had got lost
    EXPECT_EQ(resultAfterReconnecting(firstPlayer()), resultCode(secondPlayer(), "RETREAT"));
    discardMessages();
  }
}

TEST_F(DuelTest, OnlyTheFirstVictoryOfTheDayBringsEmeralds) {
  const int emeralds = savedEmeralds("anna");
  constexpr int emeraldsForFirstVictory = 5;
  letAnnaWin();
  EXPECT_EQ(savedEmeralds("anna"), emeralds + emeraldsForFirstVictory);
  const Record firstVictory = fetchResults(anna);
  EXPECT_EQ(firstVictory["first_victory_emeralds"], emeraldsForFirstVictory);
  EXPECT_GT(firstVictory["next_first_victory_ms"], 0) << "lobbies show when there will be emeralds again";
  EXPECT_EQ(firstVictory["fights_too_often"], false) << "the daily limit of paid fights isn't reached";

  discardMessages();
  letAnnaWin();
  EXPECT_EQ(savedEmeralds("anna"), emeralds + emeraldsForFirstVictory) << "the second victory brings none";
  EXPECT_GT(fetchResults(anna)["next_first_victory_ms"], firstVictory["next_first_victory_ms"])
      << "each victory restarts the wait for emeralds";
}

TEST_F(DuelTest, PlayersWhoFightTooOftenEarnNothing) {
  constexpr int mostPaidFightsADay = 150;
  editPlayer("anna", [&](Record& player) {
    const double registration = player["user"]["reg_date"];
    const double sinceRegistration = clock->unixTime() - registration;
    const Record fightsJustNow = {sinceRegistration, mostPaidFightsADay};  // their time and number
    player["fights"]["day"] = Record::array({fightsJustNow});
  });
  letAnnaWin();
  const Record unpaid = fetchResults(anna);
  EXPECT_EQ(unpaid["fights_too_often"], true);
  EXPECT_EQ(unpaid["softcurrency_gain"], 0);
  EXPECT_FALSE(unpaid.contains("first_victory_emeralds"));
  EXPECT_TRUE(unpaid.at("next_first_victory_ms").is_null())
      << "an unpaid victory shouldn't count as the first one of the day";
}

// If a client doesn't end its turn, the opponent mustn't wait forever. Both clients are notified, since the
// slow player's device may only have been on standby.
TEST_F(DuelTest, OverdueTurnsAreSkipped) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  letTurnTimeOut();
  EXPECT_EQ(second.takeMessage("enemy_skip")["turn"], 1) << "one turn is finished";
  EXPECT_EQ(first.takeMessage("enemy_skip")["skips"], 1)
      << "the slow player gets the same message, with the number of turns that this player has skipped";

  EXPECT_TRUE(isRejectedMove(placeCard(first, unitInHand(first)))) << "the first player's turn is over";
  EXPECT_FALSE(isRejectedMove(placeCard(second, unitInHand(second)))) << "it is the second player's turn";
}

// Their boards would differ.
TEST_F(DuelTest, PlayersWithDifferentCardsOrRulesAreNotMatched) {
  constexpr int annasChecksum = 7, otherChecksum = 8, olderVersion = 19;  // Anna's client has version 20
  const std::pair<const char*, Record> cases[] = {
      {"an older version of the rules", {{"v", olderVersion}, {"checksum", annasChecksum}}},
      {"other cards", {{"checksum", otherChecksum}}},
      {"an older client, whose cards aren't known", Record::object()}};
  for (const auto& [what, ottosRules] : cases) {
    serverLog.clear();
    searchOpponent(otto, ottosRules);
    searchOpponent(anna, {{"checksum", annasChecksum}});
    deliverMessages();
    EXPECT_THAT(anna.messages, IsEmpty()) << what;
    EXPECT_THAT(serverLog, testing::Contains(HasSubstr("different cards or rules")))
        << "friends should find out why they don't meet: " << what;
  }
}

// Otto doesn't respond when an opponent is found, and loses his place in the queue. Anna keeps hers.
TEST_F(DuelTest, OnlyPlayersWhoWereReadyStayInTheQueue) {
  matchPlayers();
  reportReady(anna);
  letTimePass(readyTimeout);

  Client& third = logIn("third");
  searchOpponent(third);
  awaitOpponent(third);
  EXPECT_EQ(battle["players"], Record::array({"se@anna", "se@third"}));
  EXPECT_FALSE(anna.takeMessage(opponentFound).is_null());
  EXPECT_THAT(otto.messages, IsEmpty());
}

// Both begin to load the battle, but Otto's client takes too long.
TEST_F(DuelTest, PlayersLoseNothingIfADuelDoesNotBegin) {
  matchPlayers();
  beginLoading();
  reportLoaded(anna);
  letTimePass(loadingTimeout);
  EXPECT_EQ(awaitResult(anna), calledOff);

  reportLoaded(otto);
  EXPECT_EQ(awaitResult(otto), calledOff);
  EXPECT_FALSE(fetchResults(anna).contains("rating_gain"));
  EXPECT_TRUE(savedDuel().is_null());
}

// Otherwise, players who never respond could keep all others from meeting.
TEST_F(DuelTest, UnresponsivePlayerOnlyMeetsBots) {
  matchPlayers();
  reportReady(anna);
  letTimePass(readyTimeout);  // Otto doesn't respond
  EXPECT_FALSE(onlyMeetsBots("anna")) << "she was ready";

  searchOpponent(anna);
  EXPECT_EQ(searchOpponent(otto)["result"], "success") << "his client should go on searching";
  deliverMessages();
  EXPECT_FALSE(anna.hasMessage(opponentFound)) << "she shouldn't meet Otto again";

  requestBot(otto);
  awaitOpponent(otto);
  EXPECT_EQ(battle["bot_match"], true) << "he can still play against bots";
}

// Anna is ready each time, so she returns to the queue, where Otto could meet her again.
TEST_F(DuelTest, UnresponsivePlayerIsExcludedForTwiceAsLongEachTime) {
  matchPlayers();
  for (const int minutes : {1, 2, 4}) {
    reportReady(anna);
    letTimePass(readyTimeout);  // Otto doesn't respond

    requestBot(otto);  // a duel against a bot doesn't end his exclusion
    letTimePass(minutes * 1min - 5s);
    searchOpponent(otto);
    deliverMessages();
    EXPECT_FALSE(anna.hasMessage(opponentFound)) << "Otto is excluded for another 5 s";

    letTimePass(10s);
    searchOpponent(otto);
    awaitOpponent(anna);  // fails if Otto is still excluded after this number of minutes
  }
}

TEST_F(DuelTest, ExclusionOfAnUnresponsivePlayerIsForgottenAfterAnHour) {
  constexpr double minute = 60e3;  // milliseconds
  const auto excludeOtto = [&] {   // returns for how long
    matchPlayers();
    letTimePass(readyTimeout);  // nobody responds
    return savedPlayer("otto")["shunned"]["time"];
  };
  EXPECT_EQ(excludeOtto(), 1 * minute);
  letTimePass(1min);
  EXPECT_EQ(excludeOtto(), 2 * minute);

  letLongTimePass(2min + 1h);
  EXPECT_EQ(excludeOtto(), 1 * minute) << "it starts with the shortest time again";
}

TEST_F(DuelTest, LeavingBeforeADuelBeginsIsNotPunished) {
  matchPlayers();
  reportReady(anna);
  stopSearching(anna);  // leaves the duel
  EXPECT_FALSE(onlyMeetsBots("anna"));

  searchOpponent(anna);
  awaitOpponent(anna);
  EXPECT_EQ(battle["players"], Record::array({"se@otto", "se@anna"}))
      << "she should meet Otto again, who comes first because he has stayed in the queue";
}

// Clients have a minute to load the battle. After 30 s, the opponent can leave without disadvantages.
TEST_F(DuelTest, PlayerWhoNeverFinishesLoadingOnlyMeetsBots) {
  const auto leaveWhileOttoIsLoading = [&] {
    matchPlayers();
    beginLoading();
    reportLoaded(anna);
    letTimePass(31s);
    retreat(anna);
    EXPECT_EQ(awaitResult(anna), calledOff);
  };
  for (int i = 0; i < 5; ++i) leaveWhileOttoIsLoading();
  EXPECT_FALSE(onlyMeetsBots("otto")) << "slow devices are tolerated a few times";

  leaveWhileOttoIsLoading();
  EXPECT_TRUE(onlyMeetsBots("otto")) << "this was the sixth time within an hour";
  EXPECT_FALSE(onlyMeetsBots("anna"));
}

// Players should give their opponents 30 s to load the battle.
TEST_F(DuelTest, PlayerWhoNeverGivesOpponentsTimeToLoadOnlyMeetsBots) {
  const auto leaveTooEarly = [&] {
    matchPlayers();
    reportReady(otto);
    letTimePass(9s);    // doesn't count, since clients only load once both are ready
    reportReady(anna);  // now both clients begin to load
    reportLoaded(anna);
    letTimePass(25s);
    retreat(anna);
  };
  for (int i = 0; i < 5; ++i) leaveTooEarly();
  EXPECT_FALSE(onlyMeetsBots("anna")) << "this is tolerated five times within an hour";
  leaveTooEarly();
  EXPECT_TRUE(onlyMeetsBots("anna"));
}

// Opponents only earn something if they have placed a card and the duel has lasted for 15 s.
TEST_F(DuelTest, PlayerWhoseOpponentsOftenEarnNothingOnlyMeetsBots) {
  const auto letOttoRetreat = [&](Milliseconds duration, bool hasAnnaPlacedCard) {
    beginDuel();
    const bool isOttosTurn = &firstPlayer() == &otto;
    if (isOttosTurn) skipTurn(otto);
    if (hasAnnaPlacedCard) placeCard(anna, unitInHand(anna));
    letTimePass(duration);
    retreat(otto);
    deliverMessages();
    discardMessages();
  };
  for (int i = 0; i < 6; ++i) letOttoRetreat(shortestBattle, /*hasAnnaPlacedCard=*/true);
  for (int i = 0; i < 3; ++i) letOttoRetreat(10s, /*hasAnnaPlacedCard=*/true);
  for (int i = 0; i < 2; ++i) letOttoRetreat(shortestBattle, /*hasAnnaPlacedCard=*/false);
  EXPECT_FALSE(onlyMeetsBots("otto")) << "this is tolerated five times within an hour";
  letOttoRetreat(shortestBattle, /*hasAnnaPlacedCard=*/false);
  EXPECT_TRUE(onlyMeetsBots("otto"));
  EXPECT_FALSE(onlyMeetsBots("anna"));
}

TEST_F(DuelTest, RewardsForDuelsAgainstBotsAreLimited) {
  constexpr int mostPaidAnHour = 40;
  const auto fight = [&](int times) {  // returns how many of these fights were paid
    int paidFights = 0;
    for (int i = 0; i < times; ++i) {
      requestBot(anna);
      awaitOpponent(anna);
      placeCardsOfBothSides(anna);
      skipTime(shortestBattle);
      const bool wins = i % 2 == 0;  // defeats are paid, too
      const Record results = reportBotDuel(anna, wins ? "victory" : "defeat");
      if (results["softcurrency_gain"] > 0) ++paidFights;
    }
    return paidFights;
  };
  EXPECT_EQ(fight(/*times=*/1), 1);
  letLongTimePass(55min);
  EXPECT_EQ(fight(/*times=*/10), 10);

  letLongTimePass(6min);
  EXPECT_EQ(fight(/*times=*/35), mostPaidAnHour - 10)
      << "the ten fights count, but not the first one, which was more than an hour ago";
}

// Anna has been matched with Otto when she asks for a bot. She gets it after his time to respond.
TEST_F(DuelTest, BotReplacesAnOpponentWhoDoesNotRespond) {
  matchPlayers();
  reportReady(anna);
  EXPECT_EQ(requestBot(anna)["result"], "success");
  deliverMessages();
  EXPECT_THAT(anna.messages, IsEmpty()) << "Otto still has time to respond";

  letTimePass(readyTimeout);
  reportReady(anna);  // repeats her report about the duel with Otto, because of a slow connection
  awaitOpponent(anna);
  EXPECT_EQ(battle["bot_match"], true);
  EXPECT_THAT(anna.messages, IsEmpty()) << "the result of the other duel would interrupt this one";
}

TEST_F(DuelTest, RepeatedRequestForABotGetsTheSameDuel) {
  requestBot(anna);
  awaitOpponent(anna);
  const Record firstDuel = battle;

  requestBot(anna);
  awaitOpponent(anna);
  EXPECT_EQ(battle, firstDuel);
}

TEST_F(DuelTest, PlayerWhoRespondsTooLateIsToldThatTheDuelIsCalledOff) {
  matchPlayers();
  reportReady(anna);
  letTimePass(readyTimeout);

  reportReady(otto);
  EXPECT_EQ(awaitResult(otto), calledOff);
}

// Players who leave a duel against a bot
struct BotDuelTest : DuelTest {
  std::vector<std::deque<std::unique_ptr<Client>>> clientsOnStandby;

  // Anna logs in, and begins a duel against a bot. Both sides place a card: the bot first, and she this one.
  void beginBotDuel(const std::string& annasCard = "c_blue_sprite") {
    Client& client = logIn("anna");
    requestBot(client);
    awaitOpponent(client);
    placeCard(client, "c_yellow_imp");
    placeCard(client, annasCard);
  }
  bool isDuelRunning() { return server->game().runningDuels.fights("se@anna"); }
  // The devices of all players go to sleep, and the clients can't log out before.
  void suspendAllClients() {
    clientsOnStandby.push_back(std::move(clients));
    clients.clear();
  }
  void resumeSuspendedClients() {
    for (auto& client : clientsOnStandby.back()) clients.push_back(std::move(client));
    clientsOnStandby.pop_back();
  }
  // Lets hours pass after all clients were closed or suspended.
  void passHoursOffline(double hours) {
    letTimePass(60s);  // until the server has ended their sessions
    for (int minute = 0; minute < hours * 60; ++minute) {
      skipTime(60s);
      runLoopTurn();
    }
    deliverMessages();
  }
  // Each time that another player leaves a duel, the server checks some suspended duels, and ends those that
  // are too old.
  void letServerCheckOldDuels() {
    requestBot(logIn("eve"));
    closeAllClients();
    letTimePass(60s);  // until the server notices that Eve has left
  }
  // Anna's client has forgotten the duel after a restart, which ends it. Returns the duel's results.
  Record restartGame() {
    Client& client = logIn("anna");
    fetchDataAfterStart(client);
    EXPECT_FALSE(isDuelRunning());
    EXPECT_EQ(savedSession("anna")["last_duel_uuid"], battle["session_uuid"])
        << "the login record names the duel";
    const Record results = fetchResults(client);
    EXPECT_FALSE(savedSession("anna").contains("last_duel_uuid"))
        << "the login record names the duel only once";
    return results;
  }
  // Anna places this card in a duel against a bot. Then she closes the game, and starts it again after some
  // minutes. Returns the duel's results.
  Record leaveBotDuel(const std::string& annasCard = "c_blue_sprite") {
    beginBotDuel(annasCard);
    closeAllClients();
    passHoursOffline(0.1);
    return restartGame();
  }
};

// The player may be offline because of a phone call, a tunnel or sleep. Some clients log out before. When
// they return, they log in again, but still know the duel. Only restarted clients have forgotten it.
TEST_F(BotDuelTest, DuelContinuesIfItsPlayerReturnsWithinADay) {
  const struct {
    const char* absence;
    double hours;
    bool logsOut, continues;
  } cases[] = {{.absence = "half an hour on standby", .hours = 0.5, .logsOut = false, .continues = true},
               {.absence = "12 hours on standby", .hours = 12, .logsOut = false, .continues = true},
               {.absence = "12 hours after a logout", .hours = 12, .logsOut = true, .continues = true},
               {.absence = "25 hours on standby", .hours = 25, .logsOut = false, .continues = false}};
  for (const auto& [absence, hours, logsOut, continues] : cases) {
    beginBotDuel();
    if (logsOut) {
      closeAllClients();
    } else {
      suspendAllClients();
    }
    passHoursOffline(hours);
    letServerCheckOldDuels();
    EXPECT_EQ(isDuelRunning(), continues) << absence;

    refreshData(logIn("anna"));  // she returns; restarted clients would call `fetchDataAfterStart`
    EXPECT_EQ(isDuelRunning(), continues) << absence;
    restartGame();  // ends the duel before the next case
  }
}

// The server can't know whether the phone closed the game, or the player to avoid a defeat. So two duels a
// day are called off, and cost neither golden cards nor bonus health.
TEST_F(BotDuelTest, ThirdDuelLeftInADayIsADefeat) {
  const char* goldenCard = "sp_red_smash";
  giveItem("anna", goldenCard, {.copies = 3, .level = 0});
  editUser("anna", {{"bonus_hp", 1}});

  const Record firstResults = leaveBotDuel(goldenCard);
  EXPECT_EQ(firstResults["result"], calledOff);
  EXPECT_EQ(firstResults["is_last"], false);

  const Record secondResults = leaveBotDuel(goldenCard);
  EXPECT_EQ(secondResults["result"], calledOff);
  EXPECT_EQ(secondResults["is_last"], true) << "the client warns that the next one will be a defeat";
  EXPECT_EQ(savedCopies("anna", goldenCard), 3);
  EXPECT_EQ(savedUser("anna")["bonus_hp"], 1);

  const Record thirdResults = leaveBotDuel(goldenCard);
  EXPECT_EQ(thirdResults["result"], "P1_GONE") << "the player, who is P1, has lost by leaving";
  EXPECT_EQ(thirdResults["special_cards_used"], goldenCard);
  EXPECT_EQ(savedCopies("anna", goldenCard), 3 - 1);

  closeAllClients();
  passHoursOffline(25);
  EXPECT_EQ(leaveBotDuel()["result"], calledOff) << "the limit is per day";
}

// Anna has begun a duel on her phone, which is offline. When she starts the game on her tablet, the duel is
// called off. But she has won it on the phone, which reports this later.
TEST_F(BotDuelTest, VictoryDoesNotCountIfTheDuelWasCalledOffOnAnotherDevice) {
  beginBotDuel();
  suspendAllClients();
  restartGame();  // on the tablet

  Client& phone = logIn("anna");
  const Record userBeforeReport = savedUser("anna");
  EXPECT_FALSE(reportBotDuel(phone, "victory").contains("rating_gain"));
  EXPECT_EQ(savedUser("anna"), userBeforeReport) << "the victory should bring nothing";
  EXPECT_EQ(resultAfterReconnecting(phone), calledOff);
}

// Clients log in again by themselves after standby.
TEST_F(BotDuelTest, ResumedPhoneDoesNotInterruptADuelOnTheTablet) {
  Client& phone = anna;
  suspendAllClients();
  letTimePass(60s);  // until the phone's session has ended
  beginBotDuel();
  Client& tablet = *clients.back();

  resumeSuspendedClients();
  letTimePass(5s);
  EXPECT_TRUE(phone.hasMessage("session.conflict")) << "its login should be rejected";
  EXPECT_FALSE(tablet.hasMessage("session.conflict"));
}

// The player continues the duel while the server is down.
TEST_F(BotDuelTest, VictoryCountsIfTheServerWasDownDuringTheDuel) {
  const TemporaryFolder folder("duels");
  const server::GameServer::Options options{.port = 0, .database = (folder.path / "server.db").string()};
  closeAllClients();
  restartServer(options);
  beginBotDuel();
  closeAllClients();

  stopServer();
  skipTime(shortestBattle);  // victories in less time don't count
  restartServer(options);
  EXPECT_EQ(reportBotDuel(logIn("anna"), "victory")["result"], "P1_VICTORY");
  stopServer();  // before its database is deleted
}

TEST_F(DuelTest, PlayersWithIncompleteDecksAreNotMatched) {
  const Record completeDeck = savedUser("anna")["deck1"];
  const auto saveAnnasDeck = [&](const Record& deck) { anna.request("deck.save", {{"deck_preset1", deck}}); };
  searchOpponent(anna);
  saveAnnasDeck("");  // while she is in the queue
  searchOpponent(otto);
  deliverMessages();
  EXPECT_THAT(otto.messages, IsEmpty()) << "Anna's deck is empty";

  saveAnnasDeck(completeDeck);
  searchOpponent(anna);
  awaitOpponent(anna);
  EXPECT_EQ(battle["players"], Record::array({"se@otto", "se@anna"}))
      << "Otto should come first, since Anna has lost her place in the queue";
}

// Players of the lower league can choose whether they also meet those of the next one.
TEST_F(DuelTest, PlayersMeetOnlyInTheirOwnOrTheNextLeague) {
  struct Player {
    int league;
    bool acceptsNext = false;
  };
  constexpr bool meet = true, dontMeet = false;
  const struct {
    const char* what;
    Player anna, otto;
    bool expected;
  } cases[] = {
      {"nobody accepts the next league", {.league = 0}, {.league = 1}, dontMeet},
      {"the higher player accepts it", {.league = 0}, {.league = 1, .acceptsNext = true}, dontMeet},
      {"the lower player, Anna, accepts it", {.league = 0, .acceptsNext = true}, {.league = 1}, meet},
      {"the lower player, Otto, accepts it", {.league = 1}, {.league = 0, .acceptsNext = true}, meet},
      {"two leagues apart", {.league = 0, .acceptsNext = true}, {.league = 2, .acceptsNext = true}, dontMeet},
      {"the same league", {.league = 2}, {.league = 2}, meet}};
  for (const auto& example : cases) {
    editUser("anna", {{"league", example.anna.league}});
    editUser("otto", {{"league", example.otto.league}});
    searchOpponent(anna, {{"agressive_mode", example.anna.acceptsNext}});
    searchOpponent(otto, {{"agressive_mode", example.otto.acceptsNext}});
    deliverMessages();
    EXPECT_EQ(anna.hasMessage(opponentFound), example.expected) << example.what;

    for (Client* client : {&anna, &otto}) {
      stopSearching(*client);
      deliverMessages();
      client->messages.clear();
    }
  }
}

// On the server that ./run starts, friends can also meet if their leagues have no map in common.
TEST_F(DuelTest, FriendsMeetInAllLeagues) {
  const server::Rules friendsRules(applicationFolder() / "assets",
                                   applicationFolder() / "assets/data/home_server.json");
  closeAllClients();
  restartServer({.port = 0}, friendsRules);
  Client &novice = logIn("novice"), &veteran = logIn("veteran");
  editUser("veteran", {{"league", 4}});

  searchOpponent(veteran, {{"maps_list", {"l4_flower", "l5_swiss"}}});
  searchOpponent(novice, {{"maps_list", {"l1_morv_5x5"}}});
  awaitOpponent(novice);
  EXPECT_EQ(battle["players"], Record::array({"se@veteran", "se@novice"}));
  EXPECT_EQ(battle["snapshot_id"], "l1_morv_5x5") << "they should fight on a map of the lower league";
  stopServer();  // before its rules are destroyed
}

// On the smaller map, whoever begins loses.
TEST_F(DuelTest, PlayersGetTheFairerOfTwoMaps) {
  const Record bothMaps = {"l1_morv_4x4", "l1_morv_5x5"};
  // A random choice would sometimes be the smaller map. Each new search ends the last duel.
  for (int i = 0; i < 5; ++i) {
    for (Client* client : {&anna, &otto}) searchOpponent(*client, {{"maps_list", bothMaps}});
    awaitOpponent(anna);
    EXPECT_EQ(battle["snapshot_id"], "l1_morv_5x5");
  }
}

// Anna has a deck with some stronger units. Bots get other, random cards, so she meets twelve of them.
struct BotsCardsTest : DuelTest {
  static constexpr int tier2Level = 3;
  std::vector<Record> bots;  // what Anna's client gets about each of them

  BotsCardsTest() {
    const std::string sixteenOfTier1 = "c_red_musketer:5;c_blue_sprite:5;c_green_driad:5;c_yellow_imp:1;";
    const std::string threeOfTier2 = "c_red_duelist:3;", tierlessUnit = "c_red_general:1;";
    const std::string supports = "d_red_arrow:4;d_blue_cascade:4;w_red_hatchet:4";
    giveItem("anna", "c_red_duelist", {.copies = 1, .level = tier2Level});
    giveItem("anna", "c_red_general", {.copies = 1, .hasSkill = true});
    giveItem("anna", "d_red_arrow", {.copies = 1, .level = 2});  // shouldn't change the levels of units
    editUser("anna", {{"league", 2},
                      {"rating_elo", 1000},  // so high that bots have as many skills as the player
                      {"deck1", sixteenOfTier1 + threeOfTier2 + tierlessUnit + supports}});
    for (int i = 0; i < 12; ++i) {
      meetNewBot();
      bots.push_back(battle["ai"]);
    }
  }
  static std::uint32_t tierOf(const std::string& card) {
    return rules().items.find<lobby::InventoryCardSKU>(card)->tier;
  }
  static lobby::DeckPreset deckOf(const Record& bot) {
    lobby::DeckPreset deck(rules().items);
    deck.deserialize(bot["deck"].get<std::string>());
    return deck;
  }
  static bool isUnit(const std::string& card) { return card.starts_with("c_"); }
};

// Anna has 16 units of tier 1, three of tier 2, and one without a tier. Instead of the last one, bots get a
// unit of the highest tier in Anna's league, which is 3.
TEST_F(BotsCardsTest, BotsHaveAsManyUnitsOfEachTierAsThePlayer) {
  for (const Record& bot : bots) {
    const lobby::DeckPreset deck = deckOf(bot);
    EXPECT_TRUE(deck.complete()) << bot["deck"];
    std::map<std::uint32_t, std::uint32_t> unitsByTier;
    for (const auto& [card, copies] : deck.allIds()) {
      if (isUnit(card)) unitsByTier[tierOf(card)] += copies;
    }
    EXPECT_EQ(unitsByTier[1], 16u);
    EXPECT_EQ(unitsByTier[2], 3u);
    EXPECT_EQ(unitsByTier[3], 1u);
    EXPECT_EQ(unitsByTier.size(), 3u) << "there should be no other tiers";
  }
}

// Of Anna's units, only those of tier 2 have a level. Only the one without a tier has a skill. Instead of
// this unit, bots get one of tier 3.
TEST_F(BotsCardsTest, UnitsOfBotsHaveTheLevelsAndSkillsOfThePlayers) {
  for (const Record& bot : bots) {
    const Record& levels = bot["grinds"];  // by card; a missing level is 0
    const lobby::DeckPreset deck = deckOf(bot);
    for (const auto& [card, copies] : deck.allIds()) {
      if (!isUnit(card)) continue;
      const int expectedLevel = tierOf(card) == 2 ? tier2Level : 0;
      EXPECT_EQ(runtime::toInteger(member(levels, card)), expectedLevel) << card;
    }
    const Record& unitsWithSkill = bot["skilled_units"];
    ASSERT_EQ(unitsWithSkill.size(), 1u);
    EXPECT_EQ(tierOf(unitsWithSkill[0]), 3u) << unitsWithSkill[0];
  }
}

TEST_F(DuelTest, BotsDoNotGetThePlayersBonusHealth) {
  editUser("anna", {{"league", 2}, {"bonus_hp", 1}});
  meetNewBot();
  const int botsHealth = battle["ai"]["hp"];
  EXPECT_EQ(battle["se@anna"]["hp"], botsHealth + 1) << "bots have the health of the player's league";
}

TEST_F(DuelTest, BotsHaveOtherNamesThanTheLastThree) {
  std::deque<std::string> lastThreeNames;
  for (int i = 0; i < 12; ++i) {
    meetNewBot();
    EXPECT_NE(battle["ai"]["avatar"], battle["se@anna"]["avatar"]) << "bots shouldn't look like the player";
    const std::string name = battle["ai"]["name"];
    EXPECT_THAT(lastThreeNames, testing::Not(testing::Contains(name)));
    lastThreeNames.push_back(name);
    if (lastThreeNames.size() > 3) lastThreeNames.pop_front();
  }
}

TEST_F(DuelTest, BotBeginsOnTheMapWhereWhoeverBeginsLoses) {
  constexpr int botsSide = 1;
  for (int i = 0; i < 12; ++i) {  // on other maps, the side that begins is random
    meetNewBot();
    EXPECT_EQ(battle["snapshot_id"], "l1_morv_4x4") << "this test needs the map where whoever begins loses";
    EXPECT_EQ(battle["first_turn_player_index"], botsSide);
  }
}

TEST_F(DuelTest, BotsHaveTheNamesAndRatingsOfSavedBots) {
  for (int i = 0; i < 12; ++i) {
    meetNewBot();
    EXPECT_EQ(battle["bot_match"], true);
    const Record& bot = battle["ai"];
    const std::string id = "se@~" + bot["name"].get<std::string>();
    const Record savedBot = server->database().find(server::Database::Table::players, id).value();
    EXPECT_EQ(bot["rating"], savedBot["user"]["rating"]) << id;
  }
}

// A bot that was added to server.json later isn't in the database. In this test, no bot is.
TEST_F(DuelTest, BotDuelBeginsEvenIfNoBotIsSaved) {
  for (const auto& [tag, clan] : rules().value("clans").items()) {
    for (const auto& [name, ignored] : clan["members"].items()) {
      server->database().remove(server::Database::Table::players, "se@~" + name);
    }
  }
  requestBot(anna);
  awaitOpponent(anna);
  EXPECT_EQ(battle["bot_match"], true);
}

// The player gives up the search when the server has just begun a duel against a bot.
TEST_F(DuelTest, BotDuelThatThePlayerNeverSawHasNoResults) {
  requestBot(anna);
  awaitOpponent(anna);
  stopSearching(anna);
  EXPECT_FALSE(savedSession("anna").contains("last_duel_uuid"))
      << "this would make her client fetch the results at the next login";
}

TEST_F(DuelTest, ClientReportsTheResultOfADuelAgainstABot) {
  const struct {
    const char *reported, *result;  // P1 is Anna, and P2 the bot
    int turnsSkippedByAnna = 0;
  } cases[] = {{"victory", "P1_VICTORY"},
               {"defeat", "P2_VICTORY"},
               {"draw", "DRAW"},
               {"retreat", "P1_RETREAT"},
               {"boss_retreat", "P2_RETREAT"},
               {"skip_turn_limit", "P1_VICTORY"},  // of the bot, since Anna has skipped no turn
               {"skip_turn_limit", "P1_AFK", /*turnsSkippedByAnna=*/3},
               {"", "P2_VICTORY"}};  // a missing result counts as a defeat
  constexpr int victories = 3;       // "victory", "boss_retreat" and the first "skip_turn_limit"
  for (const auto& [reported, result, turnsSkippedByAnna] : cases) {
    meetNewBot();
    placeCardsOfBothSides(anna);
    for (int i = 0; i < turnsSkippedByAnna; ++i) skipTurn(anna);
    letTimePass(shortestBattle);
    EXPECT_EQ(reportBotDuel(anna, reported)["result"], result) << reported;
  }
  EXPECT_EQ(savedUser("anna")["stats"]["duels_played"], std::size(cases));
  EXPECT_EQ(savedUser("anna")["stats"]["duel_victories"], victories);
}

TEST_F(DuelTest, VictoryOverABotRaisesTheEloRatingLessThanOverAnEqualPlayer) {
  meetNewBot();
  placeCardsOfBothSides(anna);
  letTimePass(shortestBattle);
  constexpr double highestGain = 32;
  constexpr double expectedVictories = 2 / 3.;  // bots are weaker: players should win two of three duels
  EXPECT_EQ(reportBotDuel(anna, "victory")["rating_elo_gain"],
            std::lround(highestGain * (1 - expectedVictories)));
}

struct OtherRulesTest : DuelTest {
  // Restarts the server with some other rules. There, a player with VIP fights a bot, and reports this
  // result. Returns the server's answer.
  Record fightBotWith(const std::string& otherValues, const char* reported) {
    const server::Rules otherRules = rulesWith(otherValues);
    closeAllClients();
    restartServer({.port = 0}, otherRules);
    Client& client = logIn("anna");
    giveVip("anna");
    editUser("anna", {{"rating", 100}});  // so that a defeat can lower it
    requestBot(client);
    awaitOpponent(client);
    placeCardsOfBothSides(client);
    skipTime(shortestBattle);
    Record results = reportBotDuel(client, reported);
    stopServer();  // before its rules are destroyed
    return results;
  }
};

// Usually, only some victories bring a chest.
TEST_F(OtherRulesTest, VictoryCanBringATrophyChest) {
  const Record results = fightBotWith(R"({"rules": {"finds": {"duel": {"SMALL": 100}}}})", "victory");
  EXPECT_EQ(results["trophy_chest"]["size"], "SMALL");
}

// The lobby also rounds it up when it offers VIP.
TEST_F(OtherRulesTest, RatingWithVipIsRoundedUp) {
  const char* ratings = R"({"rules": {"duel": {"rating": {"victory": 12, "defeat": -12}}}})";
  EXPECT_EQ(fightBotWith(ratings, "victory")["rating_gain"], 15) << "12 and a fifth of that are 14.4";
  EXPECT_EQ(fightBotWith(ratings, "defeat")["rating_gain"], -9) << "-12 less a fifth of that is -9.6";
}

TEST_F(DuelTest, DuelAgainstABotIsCalledOffWithoutAMoveOrAfterASecond) {
  for (const char* reported : {"victory", "draw", "boss_retreat", "skip_turn_limit"}) {
    meetNewBot();
    letTimePass(60s);
    EXPECT_EQ(reportBotDuel(anna, reported)["result"], calledOff) << reported << " without a move";

    meetNewBot();
    placeCardsOfBothSides(anna);
    letTimePass(1s);
    EXPECT_EQ(reportBotDuel(anna, reported)["result"], calledOff) << reported << " in a second";
  }
  EXPECT_FALSE(savedUser("anna")["stats"].contains("duels_played")) << "such duels aren't counted";
}

// The client reports that the battle has ended, as in duels between players. Against a bot, the duel
// continues until the client fetches the results, since this request contains the result.
TEST_F(DuelTest, ReportedEndOfTheBattleDoesNotEndADuelAgainstABot) {
  meetNewBot();
  placeCardsOfBothSides(anna);
  reportEnd(anna, {.ownHealth = 0, .opponentsHealth = 2});
  EXPECT_TRUE(server->game().runningDuels.fights("se@anna"));

  letTimePass(shortestBattle);
  EXPECT_EQ(reportBotDuel(anna, "victory")["result"], "P1_VICTORY") << "only this result counts";
}

// Special cards are golden at level 0, and black at level 1. Black ones aren't used up. Decks list each card
// with its number of copies, such as "sp_red_smash:1".
TEST_F(DuelTest, DuelUsesUpPlayedGoldenCards) {
  const std::string golden = "sp_red_smash", black = "sp_blue_clone";
  giveItem("anna", golden, {.copies = 1, .level = 0});
  giveItem("anna", black, {.copies = 1, .level = 1});
  const std::string deck = savedUser("anna")["deck1"];
  editUser("anna", {{"deck1", deck + ";" + golden + ":1;" + black + ":1"}, {"deck2", golden + ":1"}});
  beginDuel();
  letAnnaDrawAndPlace({golden, black});
  retreat(anna);

  const Record results = fetchResults(anna);
  EXPECT_EQ(results["special_cards_used"], golden + ";" + black) << "the special cards that were placed";
  const std::string deckAfterDuel = results["adjusted_deck"];
  EXPECT_THAT(deckAfterDuel, testing::Not(HasSubstr(golden)));
  EXPECT_THAT(deckAfterDuel, HasSubstr(black + ":1"));
  const Record userAfterDuel = savedUser("anna");
  EXPECT_FALSE(userAfterDuel["inv_items"]["items"].contains(golden));
  EXPECT_EQ(userAfterDuel["deck2"], "") << "the golden card should also leave other decks";
}

// Otherwise, players could use a golden card twice, since the duel only takes it away at its end.
TEST_F(DuelTest, GoldenCardsCantBeTurnedIntoScrollsDuringADuel) {
  const std::string golden = "sp_red_smash";
  giveItem("anna", golden, {.copies = 1, .level = 0});
  const auto turnIntoScrolls = [&] { return anna.request("card.dissipate", {{"card_id", golden}}); };
  beginDuel();
  EXPECT_TRUE(isRejected(turnIntoScrolls()));
  retreat(anna);
  EXPECT_FALSE(isRejected(turnIntoScrolls()));
}

// A miner brings one catalyst when it is placed. Anna has one miner in her deck, but places it twice, since a
// card has returned it to her hand.
TEST_F(DuelTest, DuelPaysTheBonusOfAUnitOnceForEachCopy) {
  addMinerToAnnasDeck();
  const int catalysts = savedUser("anna")["catalysts"];

  beginDuel();
  letAnnaDrawAndPlace({"c_blue_miner", "c_blue_miner"});
  letTimePass(shortestBattle);  // shorter duels earn nothing
  retreat(anna);
  EXPECT_EQ(fetchResults(anna)["bonus_catalysts"], 1);
  EXPECT_EQ(savedUser("anna")["catalysts"], catalysts + 1);
}

// Duels for a bet of coins. Players offer them in a room that all lobbies show, and others accept them.
struct ArenaTest : DuelTest {
  static constexpr int bet = 10000, higherBet = 30000, highestBet = 50000;  // there are no others
  static constexpr int otherCoins = 500;  // Anna and Otto have these, and enough for the lowest bet
  const Record maps = {{"v", 20}, {"maps_list", {"mode_arena"}}};
  // The offers that Otto's lobby shows: lists with the player's id, ..., and a key for accepting the offer
  Record room;
  static constexpr int playerId = 0, offerKey = 5;
  net::Subscription updates = otto.link.subscribeChannel("/arena/room", [this](const Record& update) {
    EXPECT_EQ(update["type"], "roomupdate");
    room = runtime::parse(update["msg"].get<std::string>());
  });

  ArenaTest() {
    for (const char* name : {"anna", "otto"}) enterTopLeague(name, bet + otherCoins);
  }
  // Only players of the top league can enter the arena.
  void enterTopLeague(const std::string& name, int coins) {
    setCoins(name, coins);
    editUser(name, {{"league", 4}});
  }
  Record offer(Client& client, int coins = bet) {
    Record request = maps;
    request["bet"] = coins;
    return client.request("arena: createoffer", request);
  }
  void withdrawOffer(Client& client) { client.request("arena: deleteoffer"); }
  Record accept(Client& client, const Record& key) {
    Record request = maps;
    request["key_lock"] = key;
    return client.request("arena: acceptoffer", request);
  }
  // All offers, including those that lobbies don't show
  Record savedRoom() { return runtime::parse(server->game().arena.room()); }
  Record keyOfFirstOffer() { return savedRoom()[0][offerKey]; }
  // The offers that a lobby gets when it asks for them
  Record fetchRoom(Client& client) {
    Record offers;
    client.link.serverPublish("/arena/command", {{"cmd", "fetchroom"}},
                              [&](const runtime::RecordPtr& answer) {
                                if (answer) offers = runtime::parse(answer->get<std::string>());
                              });
    EXPECT_TRUE(runUntil([&] { return !offers.is_null(); }));
    return offers;
  }
  // The initials of the players who have made these offers, such as "a-" for Anna's and an empty place
  static std::string initialsOf(const Record& offers) {
    std::string initials;
    for (const Record& offer : offers) {
      const std::string player = offer.is_null() ? "se@-" : offer[playerId];
      initials += player[3];  // such as "a" in "se@anna"
    }
    return initials;
  }
  // Such as "abcdef, hidden: gh"
  std::string initialsInRoom() {
    std::string initials = initialsOf(savedRoom());
    constexpr std::size_t visiblePlaces = 6;
    if (initials.size() > visiblePlaces) initials.insert(visiblePlaces, ", hidden: ");
    return initials;
  }
  std::string initialsInLobby() {
    letTimePass(500ms);  // until the lobby has received the latest offers
    return initialsOf(room);
  }
  // Otto accepts Anna's offer, and the battle begins.
  void beginArenaDuel(int coins = bet) {
    EXPECT_EQ(offer(anna, coins)["result"], "success");
    letTimePass(500ms);
    ASSERT_TRUE(room.is_array() && !room[0].is_null());
    EXPECT_EQ(accept(otto, room[0][offerKey])["result"], "success");
    for (Client* client : {&anna, &otto}) awaitOpponent(*client);
    EXPECT_EQ(battle["snapshot_id"], "mode_arena");
    beginLoading();
    for (Client* client : {&anna, &otto}) reportLoaded(*client);
  }
};

TEST_F(ArenaTest, WinnerGetsTheBetOfTheLoser) {
  const Record earned = savedUser("anna")["stats"]["softcurrency_earned"];
  beginArenaDuel();
  EXPECT_TRUE(isRejected(offer(anna))) << "the coins are in a bet";
  EXPECT_TRUE(isRejected(buyInShop(anna, "bld_goldmine"))) << "coins in a bet can't be spent";

  retreat(otto);
  EXPECT_EQ(savedCoins("anna"), 2 * bet + otherCoins);
  EXPECT_EQ(savedCoins("otto"), otherCoins) << "the bet is paid before the results are fetched";

  const Record won = fetchResults(anna), lost = fetchResults(otto);
  EXPECT_EQ(won["arena"], true);
  EXPECT_EQ(won["softcurrency_gain"], bet);
  EXPECT_EQ(won["softcurrency"], 2 * bet + otherCoins);
  EXPECT_EQ(lost["softcurrency_gain"], -bet);
  EXPECT_EQ(lost["softcurrency"], otherCoins);
  EXPECT_EQ(won["rating_gain"], 0) << "arena duels don't change the rating";
  EXPECT_EQ(savedUser("anna")["stats"]["duel_victories"], 1);
  EXPECT_EQ(savedUser("anna")["stats"]["softcurrency_earned"], earned) << "bets aren't counted as income";
}

TEST_F(ArenaTest, CoinsInAnArenaOfferCantBeSpent) {
  offer(anna);
  EXPECT_TRUE(isRejected(buyInShop(anna, "bld_goldmine")));
  withdrawOffer(anna);
  EXPECT_FALSE(isRejected(buyInShop(anna, "bld_goldmine")));
}

TEST_F(ArenaTest, NewsAboutAnArenaDuelNamesTheWinnerAndTheLoser) {
  beginArenaDuel();
  letTimePass(shortestBattle);  // shorter duels aren't in the news
  retreat(otto);

  const Record allNews = server->database().find(server::Database::Table::chats, "events").value();
  const Record& latest = allNews.back();
  constexpr std::size_t winner = 1, loser = 5;  // indexes of their ids
  EXPECT_EQ(latest[winner], "se@anna");
  EXPECT_EQ(latest[loser], "se@otto");
}

// Otherwise, players could register many accounts, and win the coins that new players have.
TEST_F(ArenaTest, ArenaLimitsDailyWinnings) {
  constexpr int mostWonADay = 6 * highestBet;
  const auto fight = [&](Client& loser) {
    for (const char* name : {"anna", "otto"}) setCoins(name, highestBet);
    beginArenaDuel(highestBet);
    retreat(loser);
    deliverMessages();
    discardMessages();
  };
  fight(/*loser=*/anna);  // who may win another bet for this one
  for (int i = 0; i < 7; ++i) fight(/*loser=*/otto);
  for (const char* name : {"anna", "otto"}) setCoins(name, highestBet);

  const Record annasOffer = offer(anna);
  EXPECT_EQ(annasOffer["result"], "won_enough");
  EXPECT_EQ(annasOffer["won_a_day"], mostWonADay);
  EXPECT_EQ(offer(otto)["result"], "success")
      << "Otto has lost coins, and isn't excluded for his retreats, since he paid the bets";
  EXPECT_EQ(accept(anna, keyOfFirstOffer())["result"], "won_enough") << "Anna can't accept offers either";
}

// Otherwise, players could register many accounts, and win the coins that new players have.
TEST_F(ArenaTest, ArenaRejectsLowerLeagues) {
  offer(otto);
  Client& eve = logIn("eve");  // new players are in the lowest league
  setCoins("eve", highestBet);
  EXPECT_EQ(accept(eve, keyOfFirstOffer())["result"], "other_league");
  EXPECT_EQ(offer(eve)["result"], "other_league");
}

// Lobbies show only the first six offers of the room. Every 30 s, the first hidden offer replaces the one
// that has been visible longest, which becomes the last hidden one.
TEST_F(ArenaTest, HiddenArenaOffersReplaceVisibleOnesInTurn) {
  std::map<std::string, Client*> players = {{"anna", &anna}};
  for (const char* name : {"b", "c", "d", "e", "f", "g", "h"}) {
    players[name] = &logIn(name);
    enterTopLeague(name, bet);
  }
  for (const auto& [name, player] : players) {
    EXPECT_EQ(offer(*player)["result"], "success");
    skipTime(10ms);  // so that a's offer is the oldest one
  }
  EXPECT_EQ(initialsInRoom(), "abcdef, hidden: gh");
  letTimePass(30s);
  EXPECT_EQ(initialsInRoom(), "gbcdef, hidden: ha") << "g should replace a";
  letTimePass(30s);
  EXPECT_EQ(initialsInRoom(), "ghcdef, hidden: ab") << "h should replace b";

  withdrawOffer(*players["d"]);
  EXPECT_EQ(initialsInRoom(), "ghcaef, hidden: b") << "the first hidden offer should replace the deleted one";
  withdrawOffer(*players["b"]);
  letTimePass(60s);
  EXPECT_EQ(initialsInRoom(), "ghcaef") << "all offers are shown";
}

TEST_F(ArenaTest, ArenaOffersCantBeAcceptedWithOtherCards) {
  offer(anna);
  const Record request = {
      {"v", 20}, {"checksum", 7}, {"maps_list", {"mode_arena"}}, {"key_lock", keyOfFirstOffer()}};
  EXPECT_EQ(otto.request("arena: acceptoffer", request)["result"], "other_cards");
  EXPECT_EQ(accept(otto, keyOfFirstOffer())["result"], "success") << "the offer should still be open";
}

// Lobbies show only six offers, so six invalid ones would hide all others.
TEST_F(ArenaTest, ArenaOffersThatNobodyCanAcceptAreRejected) {
  const struct {
    const char* what;
    int version;
    const char *map, *result;
  } cases[] = {{"outdated rules", 19, "mode_arena", "other_version"},
               {"not the arena's map", 20, "l1_morv_4x4", "other_board"}};
  for (const auto& [what, version, map, result] : cases) {
    const Record request = {{"v", version}, {"maps_list", Record::array({map})}, {"bet", bet}};
    EXPECT_EQ(otto.request("arena: createoffer", request)["result"], result) << what;
  }
}

TEST_F(ArenaTest, PlayersWhoDoNotRespondCannotOfferArenaDuels) {
  offer(anna);
  accept(otto, keyOfFirstOffer());
  letTimePass(readyTimeout);  // neither player reports to be ready
  EXPECT_EQ(initialsOf(savedRoom()), "-") << "the place of Anna's offer should stay empty";
  EXPECT_EQ(offer(anna)["result"], "shunned");
  EXPECT_EQ(offer(otto)["result"], "shunned");
}

TEST_F(ArenaTest, NobodyLosesTheBetIfAnArenaDuelIsDrawn) {
  beginArenaDuel();
  for (Client* client : {&anna, &otto}) reportEnd(*client, {.ownHealth = 1, .opponentsHealth = 1});
  EXPECT_EQ(fetchResults(anna)["softcurrency_gain"], 0);
  EXPECT_EQ(savedCoins("anna"), bet + otherCoins);
  EXPECT_EQ(savedCoins("otto"), bet + otherCoins);
}

TEST_F(ArenaTest, InvalidArenaBetsAndOpponentsAreRejected) {
  EXPECT_TRUE(isRejected(offer(anna, bet + 1))) << "no such bet";
  EXPECT_TRUE(isRejected(offer(anna, higherBet))) << "she only has enough coins for the lowest bet";

  offer(anna);
  EXPECT_TRUE(isRejected(accept(anna, keyOfFirstOffer()))) << "players can't accept their own offer";
  const Record unknownMap = {{"v", 20}, {"maps_list", {"elsewhere"}}, {"key_lock", keyOfFirstOffer()}};
  EXPECT_TRUE(isRejected(otto.request("arena: acceptoffer", unknownMap))) << "no such map";

  setCoins("otto", bet - 1);
  EXPECT_TRUE(isRejected(accept(otto, keyOfFirstOffer()))) << "he has too few coins for this bet";
}

TEST_F(ArenaTest, ArenaOfferCantBeAcceptedIfItsPlayersDeckHasBecomeIncomplete) {
  const char* incompleteDeck = "c_blue_sprite:5;d_red_arrow:4";
  offer(anna);
  anna.request("deck.save", {{"deck_preset1", incompleteDeck}});
  EXPECT_EQ(accept(otto, keyOfFirstOffer())["result"], "gone");
}

TEST_F(ArenaTest, ArenaShowsOneOfferForEachPlayer) {
  Client& eve = logIn("eve");
  enterTopLeague("eve", bet);
  offer(anna);
  offer(eve);
  EXPECT_EQ(initialsInLobby(), "ae");
  offer(eve);
  EXPECT_EQ(initialsInLobby(), "ae") << "Eve's second offer should replace the first one";
  withdrawOffer(anna);
  EXPECT_EQ(initialsInLobby(), "-e") << "Eve's offer should stay in its place";
}

// Otto accepts Eve's offer, but she doesn't respond. He was ready, so the arena now offers his bet.
TEST_F(ArenaTest, ReadyPlayerGetsAnArenaOfferIfTheOpponentDoesNotRespond) {
  Client& eve = logIn("eve");
  enterTopLeague("eve", bet);
  offer(anna);
  offer(eve);
  withdrawOffer(anna);
  EXPECT_EQ(initialsInLobby(), "-e") << "Anna's place should be empty";
  const Record evesKey = room[1][offerKey];
  EXPECT_EQ(accept(otto, evesKey)["result"], "success");
  EXPECT_EQ(initialsInLobby(), "--") << "Eve's offer should be removed";
  EXPECT_EQ(accept(anna, evesKey)["result"], "gone") << "Otto has already accepted this offer";

  awaitOpponent(otto);
  reportReady(otto);
  letTimePass(readyTimeout);
  EXPECT_EQ(initialsInLobby(), "o-") << "the arena should show Otto's offer in the first empty place";
}

TEST_F(ArenaTest, ArenaOffersEndWhenTheirPlayersLeave) {
  offer(anna);
  offer(otto);
  withdrawOffer(anna);
  logIn("otto");  // on another device, which ends the session with the offer

  EXPECT_EQ(initialsOf(fetchRoom(anna)), "--") << "both places should be empty";
}
