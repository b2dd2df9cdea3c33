#include <map>

#include "core/duel_signature.h"
#include "game_fixture.h"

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

  Record searchOpponent(Client& client) { return requestOpponent(client, /*bot=*/false); }
  Record requestBot(Client& client) { return requestOpponent(client, /*bot=*/true); }
  Record requestOpponent(Client& client, bool bot) {
    return client.request("matchmaker.enqueue", {{"v", 20}, {"maps_list", {"l1_morv_4x4"}}, {"bot", bot}});
  }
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
    prepareDuel(client.takeMessage(opponentFound));
  }
  void prepareDuel(const Record& message) {
    battle = message;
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
  void reportReady(Client& client) { sendCommand(client, "able_to_bootstrap"); }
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
  // Instead of placing a card, a player can pass, and exchange the first card of the hand.
  Fields passFields(Client& client, bool endsTurn) {
    return {{"turn", endsTurn ? finishedTurns + 1 : finishedTurns},
            {"my_turn_is_over", endsTurn},
            {"pass_card_id", cardInHand(client, 0)},
            {"card_index", 0},
            {"fetched_card_id", nullptr}};
  }
  // The player does nothing until the turn's time is up.
  Record skipTurn(Client& client) {
    const Record answer = sendCommand(client, "skip_turn");
    if (!isRejected(answer)) ++finishedTurns;
    return answer;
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

  // Plays a duel with two moves. Then the server restarts with the state after the first one, as after a
  // power failure.
  void finishDuelThatServerForgets() {
    using Table = server::Database::Table;
    beginDuel();
    Client &first = firstPlayer(), &second = secondPlayer();
    skipTurn(first);
    const std::string duelsKey = battle["players"][0];
    const Record stateAfterFirstMove = server->database.find(Table::runningDuels, duelsKey).value();
    skipTurn(second);
    reportEnd(second, {.ownHealth = 2, .opponentsHealth = 0});
    reportEnd(first, {.ownHealth = 0, .opponentsHealth = 2});
    EXPECT_THAT(awaitResult(second), HasSubstr("_VICTORY"));

    server->database.save(Table::runningDuels, duelsKey, stateAfterFirstMove);
    for (const char* name : {"anna", "otto"}) editPlayer(name, [](Record& player) { player.erase("duel"); });
    server->game().duels.resume();
  }
  // After that duel, each client reports that it has received one move. The server has forgotten the one that
  // the first player received.
  void reconnectWithOneReceivedMove() {
    for (Client* client : {&anna, &otto}) sendCommand(*client, "anim_done", {}, {{"heard", 1}});
  }
  // Against bots, only the player's client knows the result, such as "victory". Reporting it ends the duel.
  Record reportBotDuel(Client& client, const std::string& result) {
    Record extra;
    if (!result.empty()) extra = {{"result", result}};
    return client.request("duel: fetch_results", {{"uuid", battle["session_uuid"]}, {"extra", extra}});
  }
  // The duel as saved for replays; null if it wasn't saved
  Record savedDuel() {
    return server->database.find(server::Database::Table::duels, battle["session_uuid"]).value_or(Record());
  }
  // Whether others have waited for this player in vain. Such players only meet bots for a while.
  bool wasExcluded(const std::string& name) { return savedPlayer(name).contains("shunned"); }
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
  // The first player places a unit, and wins since the second one retreats after this time.
  void letSecondPlayerRetreatAfter(Milliseconds duration) {
    beginDuel();
    placeCard(firstPlayer(), unitInHand(firstPlayer()));
    letTimePass(duration);
    retreat(secondPlayer());
  }
  // In her first turn, Anna places a unit, and then each of these cards as soon as she has drawn it.
  void placeDrawnCards(std::vector<std::string> cards) {
    if (&firstPlayer() != &anna) skipTurn(otto);
    cards.push_back("c_blue_sprite");  // is only drawn
    std::string card = unitInHand(anna);
    for (const std::string& drawn : cards) {
      const Record answer = placeCard(anna, card, {.endsTurn = false, .drawnCard = drawn});
      EXPECT_FALSE(isRejectedMove(answer)) << card;
      card = drawn;
    }
  }
  // Lets a long time pass in steps of 10 s, which are short enough to keep the players logged in.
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

// Clients poll the server for the opponent's moves. Here, some answers to these polls get lost.
struct BadConnectionTest : DuelTest {
  std::map<std::string, int> polls;  // how often each client has polled, by its cookies

  // Of every four answers to a client's polls, one gets lost and one arrives empty.
  void loseAnswersToPolls() {
    server->sessions.sendAnswer = [&](const auto& exchange, std::string answer) {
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
  void deliverAllAnswers() {
    server->sessions.sendAnswer = [](const auto& exchange, std::string answer) {
      exchange->answer(std::move(answer));
    };
  }
  // Like `placeCard`, but doesn't wait for the answer. While the client reconnects, it can't send anything.
  void placeCardWithoutAnswer(Client& client, const std::string& card, const DuelMove& move) {
    const Record data = signedData(moveFields(card, move));
    while (!client.send("duel: turn", data, [](const auto&) {}).sent()) letTimePass(250ms);
    if (move.endsTurn) ++finishedTurns;
  }
  Record awaitOpponentsMove(Client& client) {
    for (int i = 0; i < 200 && !client.hasMessage("enemy_turn"); ++i) letTimePass(250ms);
    return client.takeMessage("enemy_turn");
  }
};

TEST_F(BadConnectionTest, DuelIsCompletedAlthoughAnswersGetLost) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const std::string firstUnit = cardInHand(first, 0), secondUnit = cardInHand(first, 1);
  const std::string opponentsUnit = cardInHand(second, 0), drawnCard = "c_blue_sprite";
  loseAnswersToPolls();

  // The first player places two units, and the opponent one.
  placeCardWithoutAnswer(first, firstUnit, {.endsTurn = false, .drawnCard = drawnCard, .cell = 5});
  Record received = awaitOpponentsMove(second);
  EXPECT_EQ(received["card_id"], firstUnit);
  EXPECT_EQ(received["turn_is_over"], false);

  placeCardWithoutAnswer(first, secondUnit, {.drawnCard = drawnCard, .cell = 5});
  received = awaitOpponentsMove(second);
  EXPECT_EQ(received["turn"], 1) << "one turn is finished";
  EXPECT_EQ(received["cell_id"], 5);
  EXPECT_EQ(received["fetched_card_id"], drawnCard);

  placeCardWithoutAnswer(second, opponentsUnit, {.drawnCard = drawnCard, .cell = 5});
  EXPECT_EQ(awaitOpponentsMove(first)["card_id"], opponentsUnit);

  deliverAllAnswers();
  letTimePass(30s);  // a client waits 25 seconds for a lost answer
  EXPECT_THAT(first.messages, IsEmpty()) << "no move should arrive twice";
  EXPECT_THAT(second.messages, IsEmpty()) << "no move should arrive twice";

  // The first player wins.
  EXPECT_FALSE(isRejected(reportEnd(first, {.ownHealth = 2, .opponentsHealth = 0})));
  EXPECT_FALSE(isRejected(reportEnd(second, {.ownHealth = 0, .opponentsHealth = 2})));
  const std::string victoryOfFirst = resultCode(first, "VICTORY");
  EXPECT_EQ(awaitResult(first), victoryOfFirst);
  EXPECT_EQ(awaitResult(second), victoryOfFirst);
  EXPECT_EQ(resultAfterReconnecting(first), victoryOfFirst) << "a player who was offline is told afterwards";

  // An entry of the saved log has the number of turns that were finished before the move, the player's side,
  // the placed card with its index in the hand, the cell, and the drawn card.
  const auto logEntry = [&](const std::string& turnsBefore, Client& player, const std::string& card) {
    const std::string side = &player == &playerAt(0) ? "0" : "1";
    return turnsBefore + "," + side + ",turn," + card + ",2,5," + drawnCard + ";";
  };
  const std::string firstMove = logEntry("0", first, firstUnit);
  const std::string secondMove = logEntry("0", first, secondUnit);
  const std::string opponentsMove = logEntry("1", second, opponentsUnit);
  EXPECT_EQ(savedDuel()["log"], firstMove + secondMove + opponentsMove);
}

TEST_F(DuelTest, DuelIsPaidOnceBeforeItsResultsAreFetched) {
  letAnnaWin();
  EXPECT_EQ(savedSession("anna")["last_duel_uuid"], battle["session_uuid"])
      << "the login record names the duel until its results are fetched";

  const Record paid = savedUser("anna");
  const Record won = fetchResults(anna), lost = fetchResults(otto);
  EXPECT_EQ(savedUser("anna"), paid) << "everything was paid before the results were fetched";
  EXPECT_EQ(won["result"], resultCode(anna, "VICTORY"));
  EXPECT_EQ(lost["result"], resultCode(anna, "VICTORY")) << "both results name the winner";
  EXPECT_EQ(won["total_turns"], lost["total_turns"]);
  EXPECT_GT(won["rating_gain"], 0);
  EXPECT_EQ(won["rating_elo_gain"], 32 / 2) << "half of the highest gain, since both had the same rating";
  EXPECT_GT(won["softcurrency_gain"], lost["softcurrency_gain"]) << "victories earn more coins";

  EXPECT_EQ(fetchResults(anna)["softcurrency"], won["softcurrency"])
      << "fetching the results again pays nothing";
  EXPECT_FALSE(savedSession("anna").contains("last_duel_uuid"));
}

TEST_F(DuelTest, DuelResultsContainTheProgressOfDailyQuests) {
  // The progress is a list with three values for each quest.
  constexpr int firstQuest = 0, firstProgress = 1, endOfDay = 2, secondQuest = 3;
  letAnnaWin();
  const Record progress = fetchResults(anna)["quest_update"];
  EXPECT_EQ(progress[firstQuest], "daily_duels");
  EXPECT_EQ(progress[secondQuest], "daily_duel_victories") << "progress of a hidden quest counts, too";

  skipTime(24h);
  const Record progressOfNextDay = fetchResults(anna)["quest_update"];
  EXPECT_EQ(progressOfNextDay[firstProgress], 0) << "quests should begin again on a new day";
  EXPECT_GT(progressOfNextDay[endOfDay], progress[endOfDay]);
}

// The answer to an invalid move contains an error.
TEST_F(DuelTest, InvalidMovesAreRejected) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const std::string card = unitInHand(first);
  EXPECT_TRUE(isRejectedMove(placeCard(second, unitInHand(second), {.finishedTurns = 1})))
      << "it is the opponent's move";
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
  EXPECT_TRUE(isRejectedMove(sendCommand(first, "turn", passFields(first, /*endsTurn=*/false))))
      << "a pass must end the turn";

  const std::string rightSalt = salt;
  salt = "guessed";
  EXPECT_TRUE(isRejectedMove(placeCard(first, card))) << "the signature is wrong";
  salt = rightSalt;

  deliverMessages();
  EXPECT_THAT(second.messages, IsEmpty()) << "the opponent should get no rejected move";
  EXPECT_FALSE(isRejectedMove(placeCard(first, card))) << "the rejected moves should change nothing";
}

// Only moves are answered with an error. Other invalid requests are answered with null.
TEST_F(DuelTest, InvalidDuelRequestsAreRejected) {
  beginDuel();
  Client& second = secondPlayer();
  EXPECT_TRUE(isRejected(skipTurn(second)))
      << "it is the opponent's turn, and any answer but null would confirm the skip";
  EXPECT_TRUE(isRejected(skipTurn(logIn("eve")))) << "the player isn't in this duel";
  deliverMessages();
  EXPECT_THAT(second.messages, IsEmpty()) << "no turn should be skipped";
  EXPECT_FALSE(sendCommand(second, "pass").is_object())
      << "there is no such command: passes are sent as \"turn\"";
}

// Some cards return others from the board to the player's hand, or even to the opponent's. The server doesn't
// know the board, so both players can play and draw all cards that were on it and, since skills may create
// spells, all spells.
TEST_F(DuelTest, CardsFromTheBoardCanBePlayedAgain) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const std::string playedUnit = unitInHand(first);
  const std::string foreignSpell = "d_blue_comet";  // is in neither deck
  EXPECT_TRUE(isRejectedMove(placeCard(first, foreignSpell, {.endsTurn = false})))
      << "no card has been played that could have created the spell";
  EXPECT_FALSE(isRejectedMove(placeCard(first, playedUnit)));

  EXPECT_FALSE(isRejectedMove(placeCard(second, foreignSpell, {.endsTurn = false})))
      << "a skill may have created the spell";
  EXPECT_FALSE(isRejectedMove(placeCard(second, playedUnit, {.drawnCard = playedUnit})))
      << "the opponent's unit may have returned to this player's hand";
}

// If the opponent got a different move, the boards of both clients and of a referee would differ. Here, the
// first player passes. The signature only covers the fields of a pass, so a cheater can add a card to place.
TEST_F(DuelTest, OpponentGetsExactlyTheLoggedMove) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const Record addedFields = {{"card_id", cardInHand(first, 1)}, {"cell_id", 5}};
  sendCommand(first, "turn", passFields(first, /*endsTurn=*/true), addedFields);

  ASSERT_TRUE(runUntil([&] { return second.hasMessage("enemy_turn"); }));
  const Record received = second.takeMessage("enemy_turn");
  EXPECT_EQ(received["pass_card_id"], cardInHand(first, 0)) << "the card that the player has exchanged";
  EXPECT_FALSE(received.contains("card_id")) << "the opponent would see a placed card";
}

// Clients repeat requests if they get no answer.
TEST_F(DuelTest, RepeatedMovesAreAppliedOnce) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const auto placeUnit = [&] {
    return placeCard(first, unitInHand(first), {.endsTurn = false, .drawnCard = "c_blue_sprite"});
  };
  EXPECT_EQ(isRejectedMove(placeUnit()), false);
  EXPECT_EQ(isRejectedMove(placeUnit()), false) << "a repeated move should be answered like the first one";

  // Clients number their skips, so that the server recognises repetitions.
  const auto skipWithNumber = [&](Client& client, int number) {
    return sendCommand(client, "skip_turn", {}, {{"skips", number}});
  };
  EXPECT_FALSE(isRejected(skipWithNumber(first, 1)));
  EXPECT_FALSE(isRejected(skipWithNumber(first, 1))) << "a repetition should be answered, too";
  EXPECT_FALSE(isRejected(skipWithNumber(second, 1)));
  EXPECT_FALSE(isRejected(skipWithNumber(first, 1))) << "a late repetition is answered but ignored";

  deliverMessages();
  EXPECT_THAT(second.messages, testing::SizeIs(2)) << "the opponent's unit and skipped turn";
  EXPECT_THAT(first.messages, testing::SizeIs(1)) << "the opponent's skipped turn";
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
      {"the loser reports the end", [&](Client&, Client& second) { reportEnd(second, defeat); },
       "first_VICTORY"},
      {"both see a draw",
       [&](Client& first, Client& second) {
         reportEnd(first, draw);
         reportEnd(second, draw);
       },
       "DRAW"},
  });
}

TEST_F(DuelResultTest, RefereeDecidesIfTheClientsReportsDiffer) {
  expectResults({
      {"both see a victory",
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
      {"the first player repeatedly claims an end instead of moving",
       [&](Client& first, Client& second) {
         reportThatBoardContinues(first);
         reportThatBoardContinues(second);
         for (int i = 0; i < 3; ++i) {
           reportEnd(first, {.ownHealth = 5, .opponentsHealth = 0});
           letTimePass(33s);
         }
         letTimePass(turnTimeout - 3 * 33s);  // the rest of the turn
       },
       "second_VICTORY"},
      {"the first player makes up an end, and the second one's board continues",
       [&](Client& first, Client& second) {
         reportThatBoardContinues(second);
         reportEnd(first, {.ownHealth = 5, .opponentsHealth = 0});
         letTimePass(turnTimeout);
       },
       "second_VICTORY"},
      {"the first player ends the turn with a support, which is impossible",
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
  EXPECT_THAT(serverLog, testing::Contains(HasSubstr("boards differ")));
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
  });
}

TEST_F(DuelTest, RankAndVipIncreaseTheCoinsOfADuel) {
  constexpr double farFuture = 1e15;
  for (const char* name : {"anna", "otto"}) {
    giveItem(name, "mrank", {.copies = 5});  // the fifth military rank
    editPlayer(name, [&](Record& player) { player["session"]["vip_ends_ms"] = farFuture; });
  }
  letAnnaWin();
  constexpr double coinsForVictory = 120, rankBonus = 0.10, vipBonus = 0.20;
  const int coins = static_cast<int>(std::ceil(coinsForVictory * (1 + rankBonus) * (1 + vipBonus)));
  EXPECT_EQ(fetchResults(anna)["softcurrency_gain"], coins);
}

TEST_F(DuelTest, VictoryOverAWeakerPlayerHardlyRaisesTheEloRating) {
  editUser("anna", {{"rating_elo", 1400}});
  editUser("otto", {{"rating_elo", 1000}});
  letAnnaWin();
  constexpr double highestGain = 32;
  constexpr double expectedVictories = 10 / 11.;  // with a lead of 400 points, Anna should win 10 of 11 duels
  EXPECT_EQ(fetchResults(anna)["rating_elo_gain"], std::lround(highestGain * (1 - expectedVictories)));
}

// While the end of a duel can't be saved, nobody loses it.
struct FullDiskTest : DuelTest {
  static constexpr auto untilNextAttempt = 1.5s;  // the server tries again after 1 s

  // Otto leaves the duel, but the server can't save this.
  void leaveWithFullDisk() {
    server::Game& game = server->game();
    const auto leave = [&] {
      game.duels.leave("se@otto");
      throw std::runtime_error("the disk is full");
    };
    EXPECT_THROW(game.runTransaction(leave), std::runtime_error);
  }
};

TEST_F(FullDiskTest, EndOfADuelIsRetriedUntilItIsSaved) {
  beginDuel();
  for (int i = 0; i < 3; ++i) leaveWithFullDisk();
  EXPECT_TRUE(savedDuel().is_null());

  letTimePass(untilNextAttempt);  // the disk isn't full any more
  EXPECT_EQ(awaitResult(anna), resultCode(otto, "GONE"));
  EXPECT_EQ(fetchResults(anna)["result"], resultCode(otto, "GONE"));
  EXPECT_EQ(savedUser("otto")["stats"]["duels_played"], 1) << "the defeat should be counted once";
}

TEST_F(FullDiskTest, LeavingBeforeTheDuelHasBegunIsRetriedUntilItIsSaved) {
  matchPlayers();
  beginLoading();
  reportLoaded(anna);
  leaveWithFullDisk();
  letTimePass(untilNextAttempt);
  EXPECT_EQ(awaitResult(anna), calledOff);
}

// Both clients have seen the end of a duel, but the server has forgotten it and the last move.
TEST_F(DuelTest, NobodyLosesIfTheServerForgetsTheEndOfADuel) {
  for (const bool clientsReconnect : {false, true}) {
    finishDuelThatServerForgets();
    if (clientsReconnect) reconnectWithOneReceivedMove();
    EXPECT_EQ(fetchResults(secondPlayer())["result"], calledOff);
    EXPECT_EQ(fetchResults(firstPlayer())["result"], calledOff);
    discardMessages();
  }
}

TEST_F(DuelTest, LostConnectionIsNoDefeatIfTheServerHasForgottenMoves) {
  finishDuelThatServerForgets();
  reconnectWithOneReceivedMove();
  discardMessages();
  Client& connected = firstPlayer();
  closeClient(secondPlayer());
  letTimePass(15s + sessionTimeout);  // the client may have been polling, which takes up to 15 s
  EXPECT_EQ(awaitResult(connected), calledOff);
}

// If players were paid without fighting, two accounts could win hundreds of duels in seconds.
TEST_F(DuelTest, OnlyPlayersWhoHaveFoughtArePaid) {
  constexpr int lowestRatingOfLeague1 = 500;
  const Record emeralds = savedEmeralds("anna");
  for (const Milliseconds duration : {Milliseconds(0), Milliseconds(shortestBattle)}) {
    const bool haveFought = duration >= shortestBattle;
    for (const char* name : {"anna", "otto"}) {
      editUser(name, {{"rating", lowestRatingOfLeague1},
                      {"league", 1},
                      {"next_first_victory_ms", 2e9},  // today's first victory has been paid
                      {"bonus_hp", 1}});
    }

    letSecondPlayerRetreatAfter(duration);
    Client &winner = firstPlayer(), &loser = secondPlayer();
    const Record won = fetchResults(winner), lost = fetchResults(loser);
    EXPECT_EQ(won["rating_gain"] > 0, haveFought);
    EXPECT_EQ(won["softcurrency_gain"] > 0, haveFought);
    EXPECT_EQ(savedDuel().is_null(), !haveFought) << "very short duels aren't saved";

    // The rest doesn't depend on the duration.
    EXPECT_LT(lost["rating_gain"], 0);
    EXPECT_EQ(lost["softcurrency_gain"], 0) << "players who retreat earn nothing";
    for (const char* name : {"anna", "otto"}) {
      EXPECT_EQ(savedUser(name)["league"], 1) << "nobody falls back to a lower league";
      EXPECT_EQ(savedEmeralds(name), emeralds) << "it wasn't the first victory of the day";
      EXPECT_EQ(savedUser(name)["bonus_hp"], 0) << "bonus health lasts for one duel";
    }
    discardMessages();
    EXPECT_EQ(resultAfterReconnecting(winner), resultCode(loser, "RETREAT"))
        << "a player who was offline can ask for the result";
  }
}

// The emeralds for this victory are paid when the duel ends. The results only report them.
TEST_F(DuelTest, DuelResultsReportTheFirstVictoryOfTheDay) {
  for (const char* name : {"anna", "otto"}) {
    editPlayer(name, [](Record& player) { player["user"].erase("next_first_victory_ms"); });
  }
  letSecondPlayerRetreatAfter(shortestBattle);
  const Record won = fetchResults(firstPlayer());
  constexpr int emeraldsForFirstVictory = 5;
  EXPECT_EQ(won["first_victory_emeralds"], emeraldsForFirstVictory);
  EXPECT_GT(won["next_first_victory_ms"], 0);
  EXPECT_EQ(won["fights_too_often"], false) << "the daily limit of paid fights isn't reached";
}

TEST_F(DuelTest, PlayersWhoFightTooOftenEarnNothing) {
  constexpr int mostPaidFightsADay = 150;
  for (const char* name : {"anna", "otto"}) {
    editPlayer(name, [&](Record& player) {
      const double registration = player["user"]["reg_date"];
      const double now = clock->unixTime() - registration;  // saved times count from the registration
      player["fights"]["day"] = {{now, mostPaidFightsADay}};
      player["user"].erase("next_first_victory_ms");
    });
  }
  letSecondPlayerRetreatAfter(shortestBattle);
  const Record unpaid = fetchResults(firstPlayer());
  EXPECT_EQ(unpaid["fights_too_often"], true);
  EXPECT_EQ(unpaid["softcurrency_gain"], 0);
  EXPECT_FALSE(unpaid.contains("first_victory_emeralds"));
  EXPECT_TRUE(unpaid.at("next_first_victory_ms").is_null()) << "the day's first victory is still to come";
}

// If a client doesn't end its turn, the opponent mustn't wait forever. Both clients are notified. The slow
// player's message also has the number of turns that this player has skipped: "skips".
TEST_F(DuelTest, OverdueTurnsAreSkipped) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  letTimePass(turnTimeout);
  EXPECT_EQ(second.takeMessage("enemy_skip")["turn"], 1);
  EXPECT_EQ(first.takeMessage("enemy_skip")["skips"], 1) << "the client may have been on standby";

  EXPECT_TRUE(isRejectedMove(placeCard(first, unitInHand(first)))) << "the first player's turn is over";
  finishedTurns = 1;
  EXPECT_FALSE(isRejectedMove(placeCard(second, unitInHand(second)))) << "it is the second player's turn";
}

TEST_F(DuelTest, PlayersWithDifferentRulesAreNotMatched) {
  constexpr int olderVersion = 19;  // Anna's client has version 20
  otto.request("matchmaker.enqueue", {{"v", olderVersion}, {"maps_list", {"l1_morv_4x4"}}});
  searchOpponent(anna);
  deliverMessages();
  EXPECT_THAT(anna.messages, IsEmpty());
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

// Thirty players who never respond could otherwise keep all others from meeting. Each time that Otto doesn't
// respond, he only meets bots for twice as long as the last time.
TEST_F(DuelTest, UnresponsivePlayerOnlyMeetsBots) {
  // Anna and Otto search for an opponent. If they meet, only Anna responds. Returns whether they have met.
  const auto searchAndMeet = [&] {
    searchOpponent(anna);
    EXPECT_EQ(searchOpponent(otto)["result"], "success");
    deliverMessages();
    const bool haveMet = anna.hasMessage(opponentFound);
    // If Anna was matched twice, the last duel counts, since Otto has left the first one by his search.
    while (anna.hasMessage(opponentFound)) prepareDuel(anna.takeMessage(opponentFound));
    if (haveMet) reportReady(anna);
    return haveMet;
  };
  for (const int minutesWithBots : {1, 2, 4}) {
    EXPECT_TRUE(searchAndMeet());
    stopSearching(anna);  // before the duel has begun
    EXPECT_TRUE(searchAndMeet()) << "leaving properly isn't punished";

    letTimePass(readyTimeout);
    EXPECT_FALSE(wasExcluded("anna")) << "the player who was ready isn't punished";
    EXPECT_FALSE(searchAndMeet()) << "Otto hasn't responded";

    otto.messages.clear();
    requestBot(otto);
    awaitOpponent(otto);
    EXPECT_EQ(battle["bot_match"], true) << "he can still play against bots";

    letTimePass(minutesWithBots * 1min - 5s);
    EXPECT_FALSE(searchAndMeet()) << "5 s before " << minutesWithBots << " min are over";
    letTimePass(10s);  // until 5 s after that
  }

  letLongTimePass(3700s);  // after more than an hour, the last time is forgotten
  EXPECT_TRUE(searchAndMeet());
  letTimePass(readyTimeout);
  constexpr double minute = 60e3;
  EXPECT_EQ(savedPlayer("otto")["shunned"]["time"], minute) << "it starts with the shortest time again";
}

// Players don't wait a whole minute for such an opponent: they click "Exit".
TEST_F(DuelTest, PlayerWhoNeverFinishesLoadingOnlyMeetsBots) {
  const auto leaveWhileOttoIsLoading = [&] {
    matchPlayers();
    beginLoading();
    reportLoaded(anna);
    letTimePass(31s);  // after 30 s, the opponent is to blame
    retreat(anna);
    EXPECT_EQ(awaitResult(anna), calledOff);
  };
  for (int i = 0; i < 5; ++i) leaveWhileOttoIsLoading();
  EXPECT_FALSE(wasExcluded("otto")) << "slow devices are tolerated a few times";

  leaveWhileOttoIsLoading();
  EXPECT_TRUE(wasExcluded("otto")) << "this was the sixth time within an hour";
  EXPECT_FALSE(wasExcluded("anna"));
}

// Anna always leaves 34 s after the players were matched, when Otto's client has only had 25 s for loading.
TEST_F(DuelTest, PlayerWhoNeverGivesOpponentsTimeToLoadOnlyMeetsBots) {
  for (int i = 0; i < 6; ++i) {
    matchPlayers();
    reportReady(otto);
    letTimePass(9s);  // just before the time to get ready is up
    reportReady(anna);
    reportLoaded(anna);
    letTimePass(25s);
    retreat(anna);
  }
  EXPECT_TRUE(wasExcluded("anna")) << "she never gives her opponents enough time";
}

TEST_F(DuelTest, RewardsForDuelsAgainstBotsAreLimited) {
  constexpr int mostPaidAnHour = 40;
  const auto fightBot = [&](const char* result) {
    requestBot(anna);
    awaitOpponent(anna);
    for (int i = 0; i < 2; ++i) placeCard(anna, unitInHand(anna));  // the bot's move and Anna's
    skipTime(shortestBattle);
    return reportBotDuel(anna, result);
  };
  const auto countPaidFights = [&](int fights) {
    int paid = 0;
    for (int i = 0; i < fights; ++i) {
      const bool wins = i % 2 == 1;
      const Record results = fightBot(wins ? "victory" : "defeat");
      if (results["softcurrency_gain"] > 0) ++paid;
    }
    return paid;
  };
  EXPECT_EQ(countPaidFights(1), 1);
  letLongTimePass(55min);
  EXPECT_EQ(countPaidFights(12), 12);
  letLongTimePass(6min);  // now the first fight was more than an hour ago, unlike the other twelve
  EXPECT_EQ(countPaidFights(35), mostPaidAnHour - 12) << "the limit is for the last 60 minutes";
}

// Anna has been matched with Otto when she asks for a bot. She gets it after his time to respond.
TEST_F(DuelTest, BotReplacesAnOpponentWhoDoesNotRespond) {
  matchPlayers();
  reportReady(anna);
  EXPECT_EQ(requestBot(anna)["result"], "success");
  deliverMessages();
  EXPECT_THAT(anna.messages, IsEmpty()) << "Otto still has time to respond";

  letTimePass(readyTimeout);
  reportReady(anna);  // a late repetition, because of a slow connection
  awaitOpponent(anna);
  EXPECT_EQ(battle["bot_match"], true);
  EXPECT_THAT(anna.messages, IsEmpty()) << "the bot comes without another search";

  const Record botDuel = battle;
  requestBot(anna);
  awaitOpponent(anna);
  EXPECT_EQ(battle, botDuel) << "a repeated request gets the same duel";
  reportReady(otto);  // far too late, but the server still has to answer
}

// Players who leave a duel against a bot
struct BotDuelTest : DuelTest {
  std::vector<std::deque<std::unique_ptr<Client>>> clientsOnStandby;

  // Anna logs in, and begins a duel against a bot. The bot places the first of these cards, and she the
  // second.
  Client& beginBotDuel(const std::vector<const char*>& cards = {"c_yellow_imp"}) {
    Client& player = logIn("anna");
    requestBot(player);
    awaitOpponent(player);
    for (const char* card : cards) placeCard(player, card);
    return player;
  }
  bool isDuelRunning() { return server->game().duels.fights("se@anna"); }
  // The devices of all players go to sleep, and the clients can't log out before.
  void suspendAllClients() {
    clientsOnStandby.push_back(std::move(clients));
    clients.clear();
  }
  // Lets hours pass in steps of a minute, which are too long for players to stay logged in.
  void passHoursOffline(double hours) {
    for (int minute = 0; minute < hours * 60; ++minute) {
      skipTime(60s);
      runLoopTurn();
    }
    deliverMessages();
  }
  // Anna's client has forgotten the duel after a restart, which ends it. Returns the duel's results.
  Record restartGame() {
    Client& player = logIn("anna");
    fetchDataAfterStart(player);
    EXPECT_FALSE(isDuelRunning());
    EXPECT_EQ(savedSession("anna")["last_duel_uuid"], battle["session_uuid"])
        << "the login record names the duel";
    const Record results = fetchResults(player);
    EXPECT_FALSE(savedSession("anna").contains("last_duel_uuid"))
        << "the login record names the duel only once";
    return results;
  }
};

// The player may be offline because of a phone call, a tunnel or sleep, with or without a logout. Only a
// client that was restarted has forgotten the duel, which then ends.
TEST_F(BotDuelTest, DuelContinuesIfItsPlayerReturnsWithinADay) {
  const struct {
    double hoursOffline;
    bool logsOut, continues;
  } cases[] = {{.hoursOffline = 0.5, .logsOut = false, .continues = true},
               {.hoursOffline = 12, .logsOut = false, .continues = true},
               {.hoursOffline = 12, .logsOut = true, .continues = true},
               {.hoursOffline = 25, .logsOut = false, .continues = false}};
  for (const auto& [hoursOffline, logsOut, continues] : cases) {
    beginBotDuel();
    if (logsOut) {
      closeAllClients();
    } else {
      suspendAllClients();
    }
    letTimePass(60s);
    passHoursOffline(hoursOffline);

    // Any player who leaves triggers a check of old duels.
    requestBot(logIn("eve"));
    closeAllClients();
    letTimePass(60s);
    EXPECT_EQ(isDuelRunning(), continues) << hoursOffline << " hours";

    // The player returns, and the client wasn't restarted.
    refreshData(logIn("anna"));
    EXPECT_EQ(isDuelRunning(), continues) << hoursOffline << " hours";
    restartGame();  // ends the duel before the next case
  }
}

// The server can't know whether the phone closed the game, or the player to avoid a defeat. So two duels a
// day are called off, and cost neither golden cards nor bonus health.
TEST_F(BotDuelTest, ThirdDuelLeftInADayIsADefeat) {
  const char* goldenCard = "sp_red_smash";
  constexpr int goldenCopies = 3;
  giveItem("anna", goldenCard, {.copies = goldenCopies, .level = 0});
  editUser("anna", {{"bonus_hp", 1}});
  const auto leaveDuel = [&] {  // returns its results
    beginBotDuel({"c_yellow_imp", goldenCard});
    passHoursOffline(0.1);
    return restartGame();
  };
  const auto isPaid = [&](const Record& results) { return results.contains("rating_gain"); };
  for (const bool isLast : {false, true}) {
    const Record results = leaveDuel(), userAfterDuel = savedUser("anna");
    EXPECT_EQ(results["result"], calledOff);
    EXPECT_EQ(results["is_last"], isLast) << "the client warns that the next one will be a defeat";
    EXPECT_EQ(savedCopies("anna", goldenCard), goldenCopies);
    EXPECT_EQ(userAfterDuel["bonus_hp"], 1);

    // The duel has already ended, but a different device has continued it and reports a victory.
    Client& otherDevice = *clients.back();  // any client that is logged in as Anna
    EXPECT_FALSE(isPaid(reportBotDuel(otherDevice, "victory")));
    EXPECT_EQ(savedUser("anna"), userAfterDuel);
    EXPECT_EQ(resultAfterReconnecting(otherDevice), calledOff)
        << "the result of the other device doesn't count";
  }

  const Record thirdResults = leaveDuel();
  EXPECT_EQ(thirdResults["result"], "P1_GONE") << "the player, who is P1, has lost by leaving";
  EXPECT_EQ(thirdResults["special_cards_used"], goldenCard);
  EXPECT_EQ(savedCopies("anna", goldenCard), goldenCopies - 1);

  passHoursOffline(25);
  beginBotDuel();
  EXPECT_EQ(restartGame()["result"], calledOff) << "the limit is per day";
}

// The player continues the duel while the server is down.
TEST_F(BotDuelTest, VictoryCountsIfTheServerWasDownDuringTheDuel) {
  const TemporaryFolder folder("duels");
  const server::GameServer::Options options{.port = 0, .database = (folder.path / "server.db").string()};
  closeAllClients();
  restartServer(options);
  beginBotDuel({"c_yellow_imp", "c_blue_sprite"});
  letTimePass(2s);
  closeAllClients();

  stopServer();
  skipTime(40s);
  restartServer(options);
  EXPECT_EQ(reportBotDuel(logIn("anna"), "victory")["result"], "P1_VICTORY");
  closeAllClients();
  stopServer();
}

TEST_F(DuelTest, PlayersWithIncompleteDecksAreNotMatched) {
  const Record completeDeck = savedUser("anna")["deck1"];
  const auto saveAnnasDeck = [&](const Record& deck) { anna.request("deck.save", {{"deck_preset1", deck}}); };
  searchOpponent(anna);
  saveAnnasDeck("");
  searchOpponent(otto);
  deliverMessages();
  EXPECT_THAT(otto.messages, IsEmpty()) << "Anna's deck is empty";

  saveAnnasDeck(completeDeck);
  searchOpponent(anna);
  awaitOpponent(anna);
  EXPECT_EQ(battle["players"], Record::array({"se@otto", "se@anna"}))
      << "Otto was in the queue before Anna returned";
}

// Players of the lower league can choose whether they also meet those of the next one.
TEST_F(DuelTest, PlayersMeetOnlyInTheirOwnOrTheNextLeague) {
  struct Case {
    int annasLeague, ottosLeague;
    bool annaAcceptsNext = false, ottoAcceptsNext = false, meet = false;
  };
  constexpr Case cases[] = {
      {.annasLeague = 0, .ottosLeague = 1},
      {.annasLeague = 0, .ottosLeague = 1, .ottoAcceptsNext = true},
      {.annasLeague = 0, .ottosLeague = 1, .annaAcceptsNext = true, .meet = true},
      {.annasLeague = 1, .ottosLeague = 0, .ottoAcceptsNext = true, .meet = true},
      {.annasLeague = 0, .ottosLeague = 2, .annaAcceptsNext = true, .ottoAcceptsNext = true},
      {.annasLeague = 2, .ottosLeague = 2, .meet = true}};
  const auto search = [](Client& client, bool acceptsNextLeague) {
    const Record maps = {"l1_morv_4x4", "l1_morv_5x5"};
    client.request("matchmaker.enqueue",
                   {{"v", 20}, {"maps_list", maps}, {"agressive_mode", acceptsNextLeague}});
  };
  for (const auto& [annasLeague, ottosLeague, annaAcceptsNext, ottoAcceptsNext, meet] : cases) {
    editUser("anna", {{"league", annasLeague}});
    editUser("otto", {{"league", ottosLeague}});
    search(anna, annaAcceptsNext);
    search(otto, ottoAcceptsNext);
    deliverMessages();
    const Record duel = anna.takeMessage(opponentFound);
    EXPECT_EQ(!duel.is_null(), meet) << "leagues " << annasLeague << " and " << ottosLeague;
    if (meet) {
      EXPECT_EQ(duel["snapshot_id"], "l1_morv_5x5")
          << "the fairer map: on the other one, whoever begins loses";
    }

    for (Client* client : {&anna, &otto}) {
      stopSearching(*client);
      deliverMessages();
      client->messages.clear();
    }
  }
}

// Anna has 16 units of tier 1, three of tier 2 with level 3, and one of tier 3 with a skill.
TEST_F(DuelTest, BotsHaveCardsAsStrongAsThePlayers) {
  constexpr int levelOfTier2 = 3;
  giveItem("anna", "c_red_duelist", {.copies = 1, .level = levelOfTier2});
  giveItem("anna", "c_red_general", {.copies = 1, .hasSkill = true});
  giveItem("anna", "d_red_arrow", {.copies = 1, .level = 2});
  const char* tiers2And3 = "c_red_duelist:3;c_red_general:1;";
  const char* tier1 = "c_red_musketer:5;c_blue_sprite:5;c_green_driad:5;c_yellow_imp:1;";
  const char* supports = "d_red_arrow:4;d_blue_cascade:4;w_red_hatchet:4";
  editUser("anna", {{"league", 2}, {"bonus_hp", 1}, {"deck1", std::string(tiers2And3) + tier1 + supports}});

  const auto tierOf = [&](const std::string& card) {
    return rules().items.find<lobby::InventoryCardSKU>(card)->tier;
  };
  for (int i = 0; i < 12; ++i) {
    meetNewBot();
    const Record& bot = battle["ai"];
    lobby::DeckPreset deck(rules().items);
    deck.deserialize(bot["deck"].get<std::string>());
    EXPECT_TRUE(deck.complete()) << bot["deck"];

    std::map<std::uint32_t, std::uint32_t> unitsByTier;
    for (const auto& [card, copies] : deck.allIds()) {
      const bool isUnit = card.starts_with("c_");
      if (!isUnit) continue;
      const std::uint32_t tier = tierOf(card);
      const int level = runtime::toInteger(member(bot["grinds"], card));
      unitsByTier[tier] += copies;
      EXPECT_EQ(level, tier == 2 ? levelOfTier2 : 0) << card;
    }
    EXPECT_THAT(unitsByTier, ElementsAre(testing::Pair(1, 16), testing::Pair(2, 3), testing::Pair(3, 1)))
        << "the bot should have as many units of each tier as Anna";

    for (const Record& card : bot["skilled_units"]) {
      EXPECT_EQ(tierOf(card), 3u) << card << ": only the player's general has a skill";
    }
    EXPECT_EQ(battle["se@anna"]["hp"], bot["hp"].get<int>() + 1) << "only the player gets the bonus health";
  }
}

TEST_F(DuelTest, BotsHaveOtherNamesThanTheLastThree) {
  std::deque<std::string> lastThreeNames;
  for (int i = 0; i < 12; ++i) {
    meetNewBot();
    EXPECT_NE(battle["ai"]["avatar"], battle["se@anna"]["avatar"]);
    const std::string name = battle["ai"]["name"];
    EXPECT_THAT(lastThreeNames, testing::Not(testing::Contains(name)));
    lastThreeNames.push_back(name);
    if (lastThreeNames.size() > 3) lastThreeNames.pop_front();
  }
}

TEST_F(DuelTest, BotBeginsOnTheMapWhereWhoeverBeginsLoses) {
  constexpr int botsSide = 1;
  std::set<int> sidesThatBegan;
  for (int i = 0; i < 12; ++i) {
    meetNewBot();
    sidesThatBegan.insert(battle["first_turn_player_index"].get<int>());
  }
  EXPECT_THAT(sidesThatBegan, ElementsAre(botsSide));
}

// The player gives up the search when the server has just begun a duel against a bot.
TEST_F(DuelTest, BotDuelThatThePlayerNeverSawHasNoResults) {
  requestBot(anna);
  awaitOpponent(anna);
  stopSearching(anna);
  EXPECT_FALSE(savedSession("anna").contains("last_duel_uuid"));
}

// Duels whose result the client reports
struct ReportedBotDuelTest : DuelTest {
  int savedDuelsPlayed() { return runtime::toInteger(member(savedUser("anna")["stats"], "duels_played")); }
  // Meets a new bot. Its name is that of a bot with a saved record.
  void beginBotDuel() {
    meetNewBot();
    EXPECT_EQ(battle["bot_match"], true);
    const std::string botsId = "se@~" + battle["ai"]["name"].get<std::string>();
    const Record savedBot = server->database.find(server::Database::Table::players, botsId).value();
    EXPECT_EQ(battle["ai"]["rating"], savedBot["user"]["rating"]);
  }
  void placeCardsOfBothSides() {  // Anna's client reports the bot's moves, too
    for (int i = 0; i < 2; ++i) placeCard(anna, unitInHand(anna));
  }
};

TEST_F(ReportedBotDuelTest, ClientReportsTheResultOfADuelAgainstABot) {
  const struct {
    const char *reported, *result;  // P1 is the player
  } cases[] = {{"victory", "P1_VICTORY"},
               {"defeat", "P2_VICTORY"},
               {"draw", "DRAW"},
               {"retreat", "P1_RETREAT"},
               {"boss_retreat", "P2_RETREAT"},
               {"skip_turn_limit", "P1_VICTORY"},  // of the bot, since the player hasn't skipped any
               {"", "P2_VICTORY"}};
  constexpr int victories = 3;  // "victory", "boss_retreat" and "skip_turn_limit"
  for (const auto& [reported, result] : cases) {
    beginBotDuel();
    placeCardsOfBothSides();
    // This is ignored: only `fetch_results` ends duels against bots.
    reportEnd(anna, {.ownHealth = 2, .opponentsHealth = 2});
    letTimePass(60s);
    const Record results = reportBotDuel(anna, reported);
    EXPECT_EQ(results["result"], result) << reported;
    // A victory over an equal player would bring 16.
    EXPECT_LE(results["rating_elo_gain"], 11) << "bots count as weaker than the player";
  }
  EXPECT_EQ(savedDuelsPlayed(), std::size(cases));
  EXPECT_EQ(savedUser("anna")["stats"]["duel_victories"], victories);
}

// Only defeats count without a fight.
TEST_F(ReportedBotDuelTest, DuelAgainstABotIsCalledOffWithoutAMoveOrAfterASecond) {
  for (const char* reported : {"victory", "draw", "boss_retreat", "skip_turn_limit"}) {
    beginBotDuel();
    reportEnd(anna, {.ownHealth = 2, .opponentsHealth = 2});
    letTimePass(60s);
    EXPECT_EQ(reportBotDuel(anna, reported)["result"], calledOff) << reported << " without a move";

    beginBotDuel();
    placeCardsOfBothSides();
    reportEnd(anna, {.ownHealth = 2, .opponentsHealth = 2});
    letTimePass(1s);
    EXPECT_EQ(reportBotDuel(anna, reported)["result"], calledOff) << reported << " in a second";
  }
  EXPECT_EQ(savedDuelsPlayed(), 0) << "duels that are called off aren't counted";
}

// Special cards are golden at level 0, and black at level 1. Black ones aren't used up.
TEST_F(DuelTest, DuelUsesUpPlayedGoldenCards) {
  const std::string golden = "sp_red_smash", black = "sp_blue_clone";
  giveItem("anna", golden, {.copies = 1, .level = 0});
  giveItem("anna", black, {.copies = 1, .level = 1});
  const std::string deck = savedUser("anna")["deck1"];
  editUser("anna", {{"deck1", deck + ";" + golden + ":1;" + black + ":1"}, {"deck2", golden + ":1"}});
  beginDuel();
  placeDrawnCards({golden, black});
  EXPECT_TRUE(isRejected(anna.request("card.dissipate", {{"card_id", golden}}))) << "the card is in a duel";
  letTimePass(shortestBattle);
  retreat(anna);

  const Record results = fetchResults(anna);
  EXPECT_EQ(results["special_cards_used"], golden + ";" + black);
  EXPECT_THAT(results["adjusted_deck"], testing::Not(HasSubstr(golden)));
  EXPECT_THAT(results["adjusted_deck"].get<std::string>(), HasSubstr(black + ":1"));
  const Record userAfterDuel = savedUser("anna");
  EXPECT_FALSE(userAfterDuel["inv_items"]["items"].contains(golden));
  EXPECT_EQ(userAfterDuel["deck2"], "") << "the golden card should also leave other decks";
}

// A miner brings one catalyst when it is placed. Anna has one in her deck, which returns to her hand once.
TEST_F(DuelTest, DuelPaysTheBonusOfAUnitOnceForEachCopy) {
  std::string deck = savedUser("anna")["deck1"];
  const std::string fiveSprites = "c_blue_sprite:5";
  deck.replace(deck.find(fiveSprites), fiveSprites.size(), "c_blue_sprite:4;c_blue_miner:1");
  editUser("anna", {{"deck1", deck}});
  const int catalysts = savedUser("anna")["catalysts"];

  beginDuel();
  placeDrawnCards({"c_blue_miner", "c_blue_miner"});
  letTimePass(shortestBattle);
  retreat(anna);
  EXPECT_EQ(fetchResults(anna)["bonus_catalysts"], 1);
  EXPECT_EQ(savedUser("anna")["catalysts"], catalysts + 1);
}

// Duels for a bet of coins. Players offer them in a room that all lobbies show, and others accept them.
struct ArenaTest : DuelTest {
  static constexpr int bet = 10000;       // the lowest possible bet
  static constexpr int otherCoins = 500;  // that Anna and Otto have besides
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
  // The initials of the players who have made these offers, such as "a-" for Anna's and an empty place
  static std::string initialsOf(const Record& offers) {
    std::string initials;
    for (const Record& offer : offers) {
      const std::string player = offer.is_null() ? "se@-" : offer[playerId];
      initials += player[3];  // such as "a" in "se@anna"
    }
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

// Without this limit, players could create accounts and win their coins.
TEST_F(ArenaTest, ArenaLimitsDailyWinnings) {
  constexpr int highestBet = 50000, mostWonADay = 300000;
  const auto fight = [&](Client& loser) {
    for (const char* name : {"anna", "otto"}) setCoins(name, highestBet);
    beginArenaDuel(highestBet);
    retreat(loser);
    deliverMessages();
    discardMessages();
  };
  for (int i = 0; i < 5; ++i) fight(/*loser=*/otto);
  fight(/*loser=*/anna);
  for (int i = 0; i < 2; ++i) fight(/*loser=*/otto);
  for (const char* name : {"anna", "otto"}) setCoins(name, highestBet);

  // With seven victories and a defeat, Anna has won six bets, which is the limit.
  const Record annasOffer = offer(anna);
  EXPECT_EQ(annasOffer["result"], "won_enough");
  EXPECT_EQ(annasOffer["won_a_day"], mostWonADay);
  EXPECT_EQ(offer(otto)["result"], "success") << "Otto has lost coins";
  EXPECT_EQ(accept(anna, keyOfFirstOffer())["result"], "won_enough") << "Anna can't accept offers either";
}

// Otherwise players could create accounts and win their coins.
TEST_F(ArenaTest, ArenaRejectsLowerLeagues) {
  offer(otto);
  Client& eve = logIn("eve");  // new players are in the lowest league
  setCoins("eve", 60000);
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
    skipTime(10ms);
  }
  EXPECT_EQ(initialsOf(savedRoom()), "abcdefgh");
  letTimePass(30.5s);
  EXPECT_EQ(initialsOf(savedRoom()), "gbcdefha") << "g should replace a";
  letTimePass(30s);
  EXPECT_EQ(initialsOf(savedRoom()), "ghcdefab") << "h should replace b";

  withdrawOffer(*players["d"]);
  EXPECT_EQ(initialsOf(savedRoom()), "ghcaefb") << "the first hidden offer should replace the deleted one";
  withdrawOffer(*players["b"]);
  letTimePass(60s);
  EXPECT_EQ(initialsOf(savedRoom()), "ghcaef") << "all offers are shown";
}

// Lobbies show only six offers, so six invalid ones would hide all others.
TEST_F(ArenaTest, ArenaOffersThatNobodyCanAcceptAreRejected) {
  const struct {
    int version;
    Record maps;
    const char* reason;
  } cases[] = {{.version = 19, .maps = {"mode_arena"}, .reason = "outdated rules"},
               {.version = 20, .maps = {"l1_morv_4x4"}, .reason = "not the arena's map"}};
  for (const auto& [version, otherMaps, reason] : cases) {
    const Record answer =
        otto.request("arena: createoffer", {{"v", version}, {"maps_list", otherMaps}, {"bet", bet}});
    EXPECT_TRUE(answer.is_object() && answer["result"] != "success") << reason << ": " << answer;
  }
}

TEST_F(ArenaTest, PlayersWhoDoNotRespondCannotOfferArenaDuels) {
  offer(anna);
  accept(otto, keyOfFirstOffer());
  letTimePass(readyTimeout);  // neither player reports to be ready
  EXPECT_EQ(server->game().arena.room(), "[null]") << "Anna's offer should not return to the room";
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
  EXPECT_TRUE(isRejected(offer(anna, 30000))) << "more coins than the player has";

  offer(anna);
  EXPECT_TRUE(isRejected(accept(anna, keyOfFirstOffer()))) << "players can't accept their own offer";
  const Record unknownMap = {{"v", 20}, {"maps_list", {"elsewhere"}}, {"key_lock", keyOfFirstOffer()}};
  EXPECT_TRUE(isRejected(otto.request("arena: acceptoffer", unknownMap))) << "no such map";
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
  withdrawOffer(anna);  // leaves the first place empty
  EXPECT_EQ(initialsInLobby(), "-e") << "Eve's offer is in the second place";

  const Record evesKey = room[1][offerKey];
  EXPECT_EQ(accept(otto, evesKey)["result"], "success");
  EXPECT_EQ(initialsInLobby(), "--");
  EXPECT_EQ(accept(anna, evesKey)["result"], "gone");

  awaitOpponent(otto);
  reportReady(otto);
  letTimePass(readyTimeout);
  EXPECT_EQ(initialsInLobby(), "o-") << "Otto's offer should be in the first place";
}

TEST_F(ArenaTest, ArenaOffersEndWhenTheirPlayersLeave) {
  offer(anna);
  offer(otto);
  withdrawOffer(anna);
  logIn("otto");  // on another device, which ends the session with the offer

  Record answeredRoom;
  anna.link.serverPublish("/arena/command", {{"cmd", "fetchroom"}},
                          [&](const auto& answer) { answeredRoom = answer ? *answer : Record(); });
  EXPECT_TRUE(runUntil([&] { return !answeredRoom.is_null(); }));
  EXPECT_EQ(answeredRoom, "[null,null]") << "neither offer is left";
}
