#include <map>

#include "core/duel_signature.h"
#include "game_fixture.h"
#include "runtime/bytes.h"

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

TEST(DuelSignature, DuelSignatureIsAKnownDigestOfTheJoinedFields) {
  const char* md5OfDuel1Salt = "8B655374FAC1C24A16CA0D219D62D8F2";
  EXPECT_EQ(core::calcSignature({"duel1", "salt"}), md5OfDuel1Salt);
  EXPECT_EQ(core::calcSignature({"d", 7, -1, true, nullptr, "s"}), core::calcSignature({"d7-1truenulls"}));
}

// Anna and Otto, who can meet in a duel. Their clients only send requests: no board is computed, except by
// the server's referee, which decides if the clients' reports differ.
struct DuelTest : GameFixture {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  Record battle;  // the server's message that began the latest duel
  std::string salt;

  static constexpr auto readyTimeout = 10.5s;  // clients have 10 s to report that they are ready
  static constexpr auto loadingTimeout = 61s;  // and then 60 s to load the battle
  static constexpr auto turnTimeout = 101s;    // a turn has 40 s, and the server waits for another 60 s
  static constexpr auto shortestBattle = 15s;  // nobody can win faster, so shorter duels earn nothing
  static constexpr char calledOff[] = "NOT_STARTED";  // the result of duels that nobody wins or loses

  // Players in the order of the duel's record, where results call them P1 and P2
  Client& playerAt(int index) { return battle["players"][index] == "se@anna" ? anna : otto; }
  Client& firstPlayer() { return playerAt(battle["first_turn_player_index"]); }  // makes the first move
  Client& secondPlayer() { return playerAt(1 - battle["first_turn_player_index"].get<int>()); }
  // Such as "P1_RETREAT" if this player has retreated, or "P1_VICTORY"
  std::string resultCode(const Client& player, const std::string& end) {
    return (&player == &playerAt(0) ? "P1_" : "P2_") + end;
  }

  // Before the first move

  Record enqueue(Client& client) { return requestOpponent(client, /*bot=*/false); }
  Record requestBot(Client& client) { return requestOpponent(client, /*bot=*/true); }
  Record requestOpponent(Client& client, bool bot) {
    return client.request("matchmaker.enqueue", {{"v", 20}, {"maps_list", {"l1_morv_4x4"}}, {"bot", bot}});
  }
  // Leaves the last duel, if there is one, and begins another against a bot.
  void meetNewBot() {
    enqueue(anna);
    requestBot(anna);
    awaitBattle(anna);
  }
  // Waits until the server has found an opponent for this player.
  void awaitBattle(Client& client) {
    ASSERT_TRUE(
        runUntil([&] { return !(battle = client.takeMessage("matchmaker.group_has_complete")).is_null(); }));
    readSalt();
  }
  void readSalt() { salt = runtime::inflate(runtime::fromBase64(battle["salt"].get<std::string>())); }
  void matchPlayers() {
    enqueue(anna);
    enqueue(otto);
    awaitBattle(anna);
    ASSERT_TRUE(runUntil([&] { return !otto.messages.empty(); }));
    EXPECT_EQ(otto.takeMessage("matchmaker.group_has_complete"), battle);
  }
  void reportReady(Client& client) { sendCommand(client, "able_to_bootstrap"); }
  Record reportLoaded(Client& client) { return sendCommand(client, "bootstrap_finished"); }
  // Both players are ready, and their clients begin to load the battle.
  void beginLoading() {
    for (Client* client : {&anna, &otto}) reportReady(*client);
    EXPECT_TRUE(runUntil([&] { return !anna.messages.empty() && !otto.messages.empty(); }));
    EXPECT_FALSE(anna.takeMessage("matchmaker.able_to_bootstrap").is_null());
    EXPECT_FALSE(otto.takeMessage("matchmaker.able_to_bootstrap").is_null());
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
  std::string cardInHand(Client& client, std::size_t number) {
    return battle[&client == &anna ? "se@anna" : "se@otto"]["hand"][number];
  }
  std::string unitInHand(Client& client, std::size_t number = 0) { return cardInHand(client, number); }
  std::string supportInHand(Client& client) { return cardInHand(client, 5); }

  struct Move {
    int finishedTurns;  // of both players, including the one that this move ends
    bool endsTurn = true;
    Record drawnCard = nullptr;
    int cell = 5;
  };
  static Fields moveFields(const Record& card, const Move& move) {
    return {{"turn", move.finishedTurns},
            {"card_id", card},
            {"card_index", 2},
            {"cell_id", move.cell},
            {"my_hp", 3},
            {"enemy_hp", 3},
            {"my_turn_is_over", move.endsTurn},
            {"fetched_card_id", move.drawnCard}};
  }
  Record place(Client& client, const Record& card, const Move& move) {
    return sendCommand(client, "turn", moveFields(card, move));
  }
  static bool isRejectedMove(const Record& answer) { return answer.contains("__gameplay_error"); }

  // The end of a duel

  struct FinalHealth {
    int own, opponents;
  };
  // Reports that the battle has ended on this client's board, or that it can't play the opponent's move.
  Record reportEnd(Client& client, const FinalHealth& health) {
    return sendCommand(client, "endgame_check", {{"my_hp", health.own}, {"enemy_hp", health.opponents}});
  }
  // Waits for the message that ends the duel, and returns its result code.
  std::string awaitResult(Client& client) {
    Record end;
    runUntil([&] { return !(end = client.takeMessage("endgame")).is_null(); });
    return runtime::toText(member(end, "type"));
  }
  Record fetchResults(Client& client) { return sendCommand(client, "fetch_results"); }

  // Plays a duel with two moves. Then the server restarts with the state after the first one, as after a
  // power failure.
  void finishDuelThatServerForgets() {
    using Table = server::Database::Table;
    beginDuel();
    Client &first = firstPlayer(), &second = secondPlayer();
    sendCommand(first, "skip_turn");
    const std::string duelsKey = battle["players"][0];
    const Record stateAfterFirstMove = server->database.find(Table::runningDuels, duelsKey).value();
    sendCommand(second, "skip_turn");
    reportEnd(second, {.own = 2, .opponents = 0});
    reportEnd(first, {.own = 0, .opponents = 2});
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
  // Against bots, only the player's client knows the result, such as "victory", and reports it.
  Record reportBotDuel(Client& client, const std::string& result) {
    Record extra;
    if (!result.empty()) extra = {{"result", result}};
    return client.request("duel: fetch_results", {{"uuid", battle["session_uuid"]}, {"extra", extra}});
  }
  // The duel as saved for replays; null if it wasn't saved
  Record savedDuel() {
    return server->database.find(server::Database::Table::duels, battle["session_uuid"]).value_or(Record());
  }
  void discardMessages() {
    for (Client* client : {&anna, &otto}) client->messages.clear();
  }

  // Anna wins a duel in which both have placed a unit, after 20 s.
  void letAnnaWin() {
    beginDuel();
    place(firstPlayer(), unitInHand(firstPlayer()), {.finishedTurns = 1});
    place(secondPlayer(), unitInHand(secondPlayer()), {.finishedTurns = 2, .cell = 0});
    letTimePass(20s);
    reportEnd(anna, {.own = 2, .opponents = 0});
    reportEnd(otto, {.own = 0, .opponents = 2});
    awaitResult(anna);
  }
  // The first player places a unit, and wins since the second one retreats after this time.
  void winByRetreat(Milliseconds duration) {
    beginDuel();
    place(firstPlayer(), unitInHand(firstPlayer(), 2), {.finishedTurns = 1});
    letTimePass(duration);
    sendCommand(secondPlayer(), "retreat");
  }
  // In her first turn, Anna places a unit, and then each of these cards as soon as she has drawn it.
  void placeDrawnCards(std::vector<std::string> cards) {
    if (&firstPlayer() != &anna) sendCommand(otto, "skip_turn");
    const int finishedTurns = runtime::toInteger(member(anna.takeMessage("enemy_skip"), "turn"));
    cards.push_back("c_blue_sprite");  // is only drawn
    std::string card = unitInHand(anna);
    for (const std::string& drawn : cards) {
      const Move move{.finishedTurns = finishedTurns, .endsTurn = false, .drawnCard = drawn};
      EXPECT_FALSE(isRejectedMove(place(anna, card, move))) << card;
      card = drawn;
    }
  }
  // Lets a long time pass in steps of 10 s, which are short enough to keep the players logged in.
  void passQuickly(Milliseconds time) {
    for (; time > 0ms; time -= 10s) {
      skipTime(10s);
      deliverMessages();
    }
  }
};

TEST_F(DuelTest, DuelIsCompletedAlthoughAnswersGetLost) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  EXPECT_EQ(battle["se@anna"]["hand"].size(), 6u);
  EXPECT_EQ(battle["se@anna"]["hp"], 3) << "the health in the lowest league";

  // Clients get the opponent's moves by polls. Of every four answers to a player's polls, one gets lost and
  // one is empty.
  std::map<std::string, int> polls;
  server->sessions.sendAnswer = [&](const auto& exchange, std::string answer) {
    const bool isPoll = exchange->path.ends_with("/connect");
    const int fate = isPoll ? ++polls[exchange->header("Cookie")] % 4 : 0;
    const bool isLost = fate == 1, isEmptied = fate == 3;
    if (isLost) return;
    exchange->answer(isEmptied ? "" : std::move(answer));
  };
  const auto awaitOpponentsMove = [&](Client& client) {
    Record move;
    for (int i = 0; i < 200 && (move = client.takeMessage("enemy_turn")).is_null(); ++i) letTimePass(250ms);
    return move;
  };
  const auto placeWithoutAnswer = [&](Client& client, const std::string& card, const Move& move) {
    const Record data = signedData(moveFields(card, move));
    while (!client.send("duel: turn", data, [](const auto&) {}).sent()) letTimePass(250ms);
  };
  const std::string drawn = "c_blue_sprite";
  placeWithoutAnswer(first, unitInHand(first, 0),
                     {.finishedTurns = 0, .endsTurn = false, .drawnCard = drawn, .cell = 5});
  Record received = awaitOpponentsMove(second);
  EXPECT_EQ(received["card_id"], unitInHand(first, 0));
  EXPECT_EQ(received["turn_is_over"], false);
  placeWithoutAnswer(first, unitInHand(first, 1), {.finishedTurns = 1, .drawnCard = drawn, .cell = 5});
  received = awaitOpponentsMove(second);
  EXPECT_EQ(received["turn"], 1);
  EXPECT_EQ(received["cell_id"], 5);
  EXPECT_EQ(received["fetched_card_id"], drawn);
  placeWithoutAnswer(second, unitInHand(second, 0), {.finishedTurns = 2, .drawnCard = drawn, .cell = 5});
  EXPECT_EQ(awaitOpponentsMove(first)["card_id"], unitInHand(second, 0));

  // From now on, all answers arrive.
  server->sessions.sendAnswer = [](const auto& exchange, std::string answer) {
    exchange->answer(std::move(answer));
  };
  letTimePass(30s);  // a client waits 25 seconds for a lost answer
  EXPECT_THAT(first.messages, IsEmpty()) << "no move should arrive twice";
  EXPECT_THAT(second.messages, IsEmpty()) << "no move should arrive twice";

  EXPECT_FALSE(isRejected(reportEnd(first, {.own = 2, .opponents = 0})));
  EXPECT_FALSE(isRejected(reportEnd(second, {.own = 0, .opponents = 2})));
  const std::string victoryOfFirst = resultCode(first, "VICTORY");
  EXPECT_EQ(awaitResult(first), victoryOfFirst);
  EXPECT_EQ(awaitResult(second), victoryOfFirst);
  sendCommand(first, "anim_done");  // as a client does that was offline at the end
  EXPECT_EQ(awaitResult(first), victoryOfFirst) << "a player who was offline is told afterwards";

  // Clients send the number of finished turns after a move, but the log has the number before it.
  const auto logEntry = [&](int turnsBefore, Client& player, const std::string& card) {
    const std::string side = &player == &playerAt(0) ? "0" : "1", indexInHand = "2", cell = "5";
    return std::to_string(turnsBefore) + "," + side + ",turn," + card + "," + indexInHand + "," + cell + "," +
           drawn + ";";
  };
  EXPECT_EQ(savedDuel()["log"], logEntry(0, first, unitInHand(first, 0)) +
                                    logEntry(0, first, unitInHand(first, 1)) +
                                    logEntry(1, second, unitInHand(second, 0)));
}

TEST_F(DuelTest, DuelIsPaidOnceBeforeItsResultsAreFetched) {
  letAnnaWin();
  EXPECT_EQ(savedPlayer("anna")["session"]["last_duel_uuid"], battle["session_uuid"])
      << "the login record names the duel until its results are fetched";
  const Record paid = savedUser("anna");
  const Record won = fetchResults(anna), lost = fetchResults(otto);
  EXPECT_EQ(savedUser("anna"), paid) << "everything was paid before the results were fetched";
  EXPECT_EQ(won["result"], resultCode(anna, "VICTORY"));
  EXPECT_EQ(lost["result"], resultCode(anna, "VICTORY")) << "both results name the winner";
  EXPECT_EQ(won["total_turns"], lost["total_turns"]);
  EXPECT_GT(won["rating_gain"], 0);
  EXPECT_EQ(won["rating_elo_gain"], 32 / 2) << "half of the highest gain, since both had the same rating";
  EXPECT_GT(won["softcurrency_gain"], lost["softcurrency_gain"]);
  EXPECT_EQ(fetchResults(anna)["softcurrency"], won["softcurrency"])
      << "fetching the results again pays nothing";
  EXPECT_FALSE(savedPlayer("anna")["session"].contains("last_duel_uuid"));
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

// The answer to an invalid move contains an error. Other invalid requests are answered with null.
TEST_F(DuelTest, InvalidDuelRequestsAreRejected) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const std::string card = unitInHand(first);
  const Move validMove{.finishedTurns = 1};
  EXPECT_TRUE(isRejectedMove(place(second, unitInHand(second), validMove))) << "it is the opponent's move";
  EXPECT_TRUE(isRejectedMove(place(first, card, {.finishedTurns = 2}))) << "the wrong turn number";
  EXPECT_TRUE(isRejectedMove(place(first, "c_red,0;1", validMove))) << "not a valid card";
  EXPECT_TRUE(isRejectedMove(place(first, nullptr, validMove))) << "not a valid card";
  EXPECT_TRUE(isRejectedMove(place(first, "c_green_hulk", validMove))) << "the card isn't in the hand";
  EXPECT_TRUE(isRejectedMove(place(first, card, {.finishedTurns = 1, .drawnCard = "c_blue_titan"})))
      << "the drawn card isn't in the deck";
  for (const int cell : {-1, 21}) {
    EXPECT_TRUE(isRejectedMove(place(first, card, {.finishedTurns = 1, .cell = cell})))
        << cell << ": the map has the cells 0 to 20";
  }
  EXPECT_TRUE(isRejectedMove(sendCommand(first, "turn",
                                         {{"turn", 0},
                                          {"my_turn_is_over", false},
                                          {"pass_card_id", card},
                                          {"card_index", 0},
                                          {"fetched_card_id", nullptr}})))
      << "a pass must end the turn";
  const std::string rightSalt = std::exchange(salt, "guessed");
  EXPECT_TRUE(isRejectedMove(place(first, card, validMove))) << "the signature is wrong";
  salt = rightSalt;
  EXPECT_TRUE(isRejected(sendCommand(second, "skip_turn")))
      << "it is the opponent's turn, and any answer but null would confirm the skip";
  EXPECT_TRUE(isRejected(sendCommand(logIn("eve"), "skip_turn"))) << "the player isn't in this duel";
  deliverMessages();
  EXPECT_THAT(second.messages, IsEmpty()) << "the opponent should get no rejected move";

  EXPECT_FALSE(isRejectedMove(place(first, card, validMove))) << "the rejected moves should change nothing";
  EXPECT_FALSE(sendCommand(second, "pass").is_object())
      << "there is no such command: passes are sent as \"turn\"";
}

// Some cards return others from the board to the player's hand, or even to the opponent's. The server doesn't
// know the board, so both players can play and draw all cards that were on it and, since skills may create
// spells, all spells. `finishedTurns` includes the turn that a move ends.
TEST_F(DuelTest, CardsFromTheBoardCanBePlayedAgain) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const auto isAccepted = [](const Record& answer) { return !isRejectedMove(answer); };
  const std::string foreignSpell = "d_blue_comet", playedUnit = unitInHand(first);  // the spell is in no deck
  EXPECT_FALSE(isAccepted(place(first, foreignSpell, {.finishedTurns = 0, .endsTurn = false})))
      << "no card has been played that could have created the spell";
  EXPECT_TRUE(isAccepted(place(first, playedUnit, {.finishedTurns = 1})));
  EXPECT_TRUE(isAccepted(place(second, foreignSpell, {.finishedTurns = 1, .endsTurn = false})))
      << "a skill may have created the spell";
  EXPECT_TRUE(isAccepted(place(second, playedUnit, {.finishedTurns = 2, .drawnCard = playedUnit})))
      << "the opponent's unit may have returned to this player's hand";
}

// If the opponent got a different move, the boards of both clients and of a referee would differ.
TEST_F(DuelTest, OpponentGetsExactlyTheLoggedMove) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  // The player passes. The signature only covers the fields of a pass, so a cheater can add a card to place.
  const std::string discardedCard = cardInHand(first, 0);
  sendCommand(first, "turn",
              {{"turn", 1},
               {"my_turn_is_over", true},
               {"pass_card_id", discardedCard},
               {"card_index", 0},
               {"fetched_card_id", nullptr}},
              {{"card_id", cardInHand(first, 1)}, {"cell_id", 5}});
  Record received;
  ASSERT_TRUE(runUntil([&] { return !(received = second.takeMessage("enemy_turn")).is_null(); }));
  EXPECT_EQ(received["pass_card_id"], discardedCard);
  EXPECT_FALSE(received.contains("card_id")) << "the opponent would see a move";
}

// Clients repeat requests if they get no answer.
TEST_F(DuelTest, RepeatedMovesAreAppliedOnce) {
  beginDuel();
  Client &first = firstPlayer(), &second = secondPlayer();
  const auto placeUnit = [&] {
    return place(first, unitInHand(first),
                 {.finishedTurns = 0, .endsTurn = false, .drawnCard = "c_blue_sprite"});
  };
  EXPECT_EQ(isRejectedMove(placeUnit()), false);
  EXPECT_EQ(isRejectedMove(placeUnit()), false) << "a repeated move should be answered like the first one";

  // Clients number their skips, so that the server recognises repetitions.
  const auto skipTurn = [&](Client& client, int number) {
    return sendCommand(client, "skip_turn", {}, {{"skips", number}});
  };
  for (const int number : {1, 1}) EXPECT_FALSE(isRejected(skipTurn(first, number)));
  EXPECT_FALSE(isRejected(skipTurn(second, 1)));
  EXPECT_FALSE(isRejected(skipTurn(first, 1))) << "a late repetition is answered but ignored";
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
    for (int i = 0; i < 30; ++i) sendCommand(second, "chat", {{"smile_id", i % 6}});
    deliverMessages();
  };
  sendThirtyEmotes();
  EXPECT_EQ(std::exchange(first.messages, {}).size(), mostEmotes);
  sendCommand(first, "skip_turn");
  sendThirtyEmotes();
  EXPECT_EQ(std::exchange(first.messages, {}).size(), mostEmotes)
      << "after a move, emotes are possible again";
}

// Both clients compute the board, and report when it has ended. If their reports differ, the server's referee
// plays the moves again.
TEST_F(DuelTest, DuelResultFollowsTheReportsOfBothSides) {
  struct Case {
    const char* what;
    std::function<void(Client& first, Client& second)> play;  // `first` makes the first move
    std::string result;
  };
  constexpr FinalHealth victory{.own = 1, .opponents = 0}, defeat{.own = 0, .opponents = 2},
      draw{.own = 1, .opponents = 1}, cantPlayMove{.own = 2, .opponents = 2};
  const Case cases[] = {
      {"the loser reports the end", [&](Client&, Client& second) { reportEnd(second, defeat); },
       "first_VICTORY"},
      {"both see a draw",
       [&](Client& first, Client& second) {
         reportEnd(first, draw);
         reportEnd(second, draw);
       },
       "DRAW"},
      {"both see a victory",
       [&](Client& first, Client& second) {
         reportEnd(first, victory);
         reportEnd(second, victory);
       },
       "DRAW"},
      {"the second player makes up an end, and the first one plays on",
       [&](Client& first, Client& second) {
         reportEnd(second, victory);
         place(first, unitInHand(first), {.finishedTurns = 1});
       },
       "first_VICTORY"},
      {"the second player doesn't confirm the end",
       [&](Client& first, Client&) {
         reportEnd(first, victory);
         letTimePass(turnTimeout);
       },
       "second_GONE"},
      {"the first player repeatedly claims an end instead of moving",
       [&](Client& first, Client& second) {
         for (Client* client : {&first, &second}) sendCommand(*client, "anim_done");  // their boards continue
         for (int i = 0; i < 3; ++i) {
           reportEnd(first, {.own = 5, .opponents = 0});
           letTimePass(33s);
         }
         letTimePass(turnTimeout - 3 * 33s);
       },
       "second_VICTORY"},
      {"the first player makes up an end, and the second one's board continues",
       [&](Client& first, Client& second) {
         sendCommand(second, "anim_done");  // reports that the board continues
         reportEnd(first, {.own = 5, .opponents = 0});
         letTimePass(turnTimeout);
       },
       "second_VICTORY"},
      {"the first player ends the turn with a support, which is impossible",
       [&](Client& first, Client& second) {
         place(first, supportInHand(first), {.finishedTurns = 1});
         reportEnd(second, cantPlayMove);
       },
       "second_VICTORY"},
      {"the second player claims that a valid move can't be played",
       [&](Client& first, Client& second) {
         place(first, unitInHand(first, 2), {.finishedTurns = 1});
         reportEnd(second, cantPlayMove);
       },
       "first_VICTORY"},
      {"nobody moves, so the first player is the first to miss three turns",
       [&](Client&, Client&) { letTimePass(5 * turnTimeout); }, "first_AFK"},
      {"the second player retreats", [&](Client&, Client& second) { sendCommand(second, "retreat"); },
       "second_RETREAT"},
      {"the first player fetches the results too early", [&](Client& first, Client&) { fetchResults(first); },
       "first_GONE"},
      {"the first player skips three turns",
       [&](Client& first, Client& second) {
         for (int i = 0; i < 3; ++i) {
           sendCommand(first, "skip_turn");
           if (i < 2) sendCommand(second, "skip_turn");
         }
       },
       "first_AFK"},
  };
  for (const Case& example : cases) {
    beginDuel();
    Client &first = firstPlayer(), &second = secondPlayer();
    example.play(first, second);
    std::string code = example.result;
    if (code.starts_with("first_")) code = resultCode(first, code.substr(6));
    if (code.starts_with("second_")) code = resultCode(second, code.substr(7));
    EXPECT_EQ(awaitResult(first), code) << example.what;
    EXPECT_EQ(awaitResult(second), code) << example.what;
    for (Client* client : {&first, &second}) {
      const Record results = fetchResults(*client);
      EXPECT_EQ(results["result"], code) << example.what;
      EXPECT_EQ(results["softcurrency_gain"], 0)
          << "players who haven't fought earn nothing: " << example.what;
    }
    discardMessages();
  }
  EXPECT_THAT(serverLog, testing::Contains(HasSubstr("boards differ")));
}

TEST_F(DuelTest, RankAndVipIncreaseTheCoinsOfADuel) {
  server::Game& game = server->game();
  game.runTransaction([&] {
    for (const char* id : {"se@anna", "se@otto"}) {
      server::Player& player = game.player(id);
      player.user()["inv_items"]["items"]["mrank"] = {{"N", 5}};  // the fifth military rank
      player.session()["vip_ends_ms"] = 1e15;
    }
  });
  letAnnaWin();
  constexpr double coinsForVictory = 120, rankBonus = 0.10, vipBonus = 0.20;
  const int coins = static_cast<int>(std::ceil(coinsForVictory * (1 + rankBonus) * (1 + vipBonus)));
  EXPECT_EQ(fetchResults(anna)["softcurrency_gain"], coins);
}

TEST_F(DuelTest, VictoryOverAWeakerPlayerHardlyRaisesTheEloRating) {
  server::Game& game = server->game();
  game.runTransaction([&] {
    game.player("se@anna").user()["rating_elo"] = 1400;
    game.player("se@otto").user()["rating_elo"] = 1000;
  });
  letAnnaWin();
  // With 400 points more, Anna is expected to win 10 of 11 duels.
  EXPECT_EQ(fetchResults(anna)["rating_elo_gain"], std::lround(32 * (1 - 10 / 11.)));
}

// While the end can't be saved, nobody loses the duel. Afterwards it is counted only once.
TEST_F(DuelTest, EndOfADuelIsRetriedUntilItIsSaved) {
  beginDuel();
  server::Game& game = server->game();
  const auto leaveWithFullDisk = [&] {
    game.duels.leave("se@otto");
    throw std::runtime_error("the disk is full");
  };
  for (int i = 0; i < 3; ++i) EXPECT_THROW(game.runTransaction(leaveWithFullDisk), std::runtime_error);
  EXPECT_TRUE(savedDuel().is_null());
  letTimePass(1.5s);  // the server tries again after 1 s, and the disk isn't full any more
  EXPECT_EQ(awaitResult(anna), resultCode(otto, "GONE"));
  EXPECT_EQ(fetchResults(anna)["result"], resultCode(otto, "GONE"));
  EXPECT_EQ(savedUser("otto")["stats"]["duels_played"], 1) << "the defeat should be counted once";

  // Saving is also retried if the player leaves before the duel has begun.
  matchPlayers();
  beginLoading();
  reportLoaded(anna);
  EXPECT_THROW(game.runTransaction(leaveWithFullDisk), std::runtime_error);
  letTimePass(1.5s);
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
  static constexpr int lowestRatingOfLeague1 = 500;
  const Record emeralds = savedEmeralds("anna");
  for (const Milliseconds duration : {Milliseconds(0), Milliseconds(shortestBattle)}) {
    const bool haveFought = duration >= shortestBattle;
    for (const char* name : {"anna", "otto"}) {
      editPlayer(name, [](Record& player) {
        player["user"]["rating"] = lowestRatingOfLeague1;
        player["user"]["league"] = 1;
        player["user"]["next_first_victory_ms"] = 2e9;  // today's first victory has been paid
        player["user"]["bonus_hp"] = 1;
      });
    }

    winByRetreat(duration);
    Client &winner = firstPlayer(), &loser = secondPlayer();
    const Record won = fetchResults(winner), lost = fetchResults(loser);
    EXPECT_EQ(won["rating_gain"] > 0, haveFought);
    EXPECT_EQ(won["softcurrency_gain"] > 0, haveFought);

    // The rest doesn't depend on the duration.
    EXPECT_LT(lost["rating_gain"], 0);
    EXPECT_EQ(lost["softcurrency_gain"], 0) << "players who retreat earn nothing";
    for (const char* name : {"anna", "otto"}) {
      EXPECT_EQ(savedUser(name)["league"], 1) << "nobody falls back to a lower league";
      EXPECT_EQ(savedEmeralds(name), emeralds) << "it wasn't the first victory of the day";
      EXPECT_EQ(savedUser(name)["bonus_hp"], 0) << "bonus health lasts for one duel";
    }
    EXPECT_EQ(savedDuel().is_null(), !haveFought) << "very short duels aren't saved";
    discardMessages();
    sendCommand(winner, "anim_done");  // as a client does that was offline at the end
    EXPECT_EQ(awaitResult(winner), resultCode(loser, "RETREAT"))
        << "a player who was offline can ask for the result";
  }
}

// The emeralds for this victory are paid when the duel ends. The results only report them.
TEST_F(DuelTest, DuelResultsReportTheFirstVictoryOfTheDay) {
  for (const char* name : {"anna", "otto"}) {
    editPlayer(name, [](Record& player) { player["user"].erase("next_first_victory_ms"); });
  }
  winByRetreat(shortestBattle);
  const Record won = fetchResults(firstPlayer());
  constexpr int emeraldsForFirstVictory = 5;
  EXPECT_EQ(won["first_victory_emeralds"], emeraldsForFirstVictory);
  EXPECT_GT(won["next_first_victory_ms"], 0);
  EXPECT_EQ(won["fights_too_often"], false) << "the daily limit of paid fights isn't reached";
}

TEST_F(DuelTest, PlayersWhoFightTooOftenEarnNothing) {
  static constexpr int mostPaidFightsADay = 150;
  for (const char* name : {"anna", "otto"}) {
    editPlayer(name, [&](Record& player) {
      const double now = clock->unixTime() - player["user"]["reg_date"].get<double>();
      player["fights"]["day"] = {{now, mostPaidFightsADay}};
      player["user"].erase("next_first_victory_ms");
    });
  }
  winByRetreat(shortestBattle);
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
  EXPECT_TRUE(isRejectedMove(place(first, unitInHand(first), {.finishedTurns = 1})))
      << "the first player's turn is over";
  EXPECT_FALSE(isRejectedMove(place(second, unitInHand(second), {.finishedTurns = 2})));
}

TEST_F(DuelTest, PlayersWithDifferentRulesAreNotMatched) {
  constexpr int olderVersion = 19;  // Anna's client has version 20
  otto.request("matchmaker.enqueue", {{"v", olderVersion}, {"maps_list", {"l1_morv_4x4"}}});
  enqueue(anna);
  deliverMessages();
  EXPECT_THAT(anna.messages, IsEmpty());
}

// Otto doesn't respond when an opponent is found, and loses his place in the queue. Anna keeps hers.
TEST_F(DuelTest, OnlyPlayersWhoWereReadyStayInTheQueue) {
  matchPlayers();
  reportReady(anna);
  letTimePass(readyTimeout);
  Client& third = logIn("third");
  enqueue(third);
  awaitBattle(third);
  EXPECT_EQ(battle["players"], Record::array({"se@anna", "se@third"}));
  EXPECT_FALSE(anna.takeMessage("matchmaker.group_has_complete").is_null());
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
  bool haveMet = false;
  // Anna and Otto look for opponents. If they meet, only Anna responds.
  const auto lookForOpponents = [&] {
    battle = nullptr;
    enqueue(anna);
    EXPECT_EQ(enqueue(otto)["result"], "success");
    deliverMessages();
    for (Record next; !(next = anna.takeMessage("matchmaker.group_has_complete")).is_null();) battle = next;
    haveMet = !battle.is_null();
    if (!haveMet) return;
    readSalt();
    reportReady(anna);
  };
  for (const int minutesWithBots : {1, 2, 4}) {
    // Anna leaves the first duel before it begins.
    lookForOpponents();
    EXPECT_TRUE(haveMet);
    anna.request("matchmaker.leave_queue");
    lookForOpponents();
    EXPECT_TRUE(haveMet) << "leaving properly isn't punished";

    // In the second one, Otto doesn't respond.
    letTimePass(readyTimeout);
    EXPECT_FALSE(savedPlayer("anna").contains("shunned")) << "the player who was ready isn't punished";
    lookForOpponents();
    EXPECT_FALSE(haveMet) << "Otto hasn't responded";

    otto.messages.clear();
    requestBot(otto);
    awaitBattle(otto);
    EXPECT_EQ(battle["bot_match"], true) << "he can still play against bots";
    letTimePass(minutesWithBots * 1min - 5s);
    lookForOpponents();
    EXPECT_FALSE(haveMet) << "5 s before " << minutesWithBots << " min are over";
    letTimePass(10s);
  }
  passQuickly(3700s);  // after more than an hour, the last time is forgotten
  lookForOpponents();
  EXPECT_TRUE(haveMet);
  letTimePass(readyTimeout);
  constexpr double minute = 60e3;
  EXPECT_EQ(savedPlayer("otto")["shunned"]["time"], minute) << "it starts with the shortest time again";
}

// Players don't wait a whole minute for such an opponent: they click "Exit".
TEST_F(DuelTest, PlayerWhoNeverFinishesLoadingOnlyMeetsBots) {
  const auto onlyMeetsBots = [&](const std::string& name) { return savedPlayer(name).contains("shunned"); };
  const auto leaveWhileOttoIsLoading = [&] {
    matchPlayers();
    beginLoading();
    reportLoaded(anna);
    letTimePass(31s);  // after 30 s, the opponent is to blame
    sendCommand(anna, "retreat");
    EXPECT_EQ(awaitResult(anna), calledOff);
  };
  for (int i = 0; i < 5; ++i) leaveWhileOttoIsLoading();
  EXPECT_FALSE(onlyMeetsBots("otto")) << "slow devices are tolerated a few times";
  leaveWhileOttoIsLoading();
  EXPECT_TRUE(onlyMeetsBots("otto")) << "this was the sixth time within an hour";
  EXPECT_FALSE(onlyMeetsBots("anna"));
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
    sendCommand(anna, "retreat");
  }
  EXPECT_TRUE(savedPlayer("anna").contains("shunned")) << "she never gives her opponents enough time";
}

TEST_F(DuelTest, RewardsForDuelsAgainstBotsAreLimited) {
  constexpr int mostPaidAnHour = 40;
  const auto fightBot = [&](const char* result) {
    requestBot(anna);
    awaitBattle(anna);
    for (int turn = 1; turn <= 2; ++turn) place(anna, unitInHand(anna), {.finishedTurns = turn});
    skipTime(shortestBattle);
    return reportBotDuel(anna, result);
  };
  const auto countPaidFights = [&](int fights) {
    int paid = 0;
    for (int i = 0; i < fights; ++i) paid += fightBot(i % 2 ? "victory" : "defeat")["softcurrency_gain"] > 0;
    return paid;
  };
  EXPECT_EQ(countPaidFights(1), 1);
  passQuickly(55min);
  EXPECT_EQ(countPaidFights(12), 12);
  passQuickly(6min);  // now the first fight was more than an hour ago, unlike the other twelve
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
  awaitBattle(anna);
  EXPECT_EQ(battle["bot_match"], true);
  EXPECT_THAT(anna.messages, IsEmpty()) << "the bot comes without another search";
  const Record botDuel = battle;
  requestBot(anna);
  awaitBattle(anna);
  EXPECT_EQ(battle, botDuel) << "a repeated request gets the same duel";
  reportReady(otto);  // far too late, but the server still has to answer
}

// Players who leave a duel against a bot
struct BotDuelTest : DuelTest {
  // Clients that are on standby, and haven't logged out
  std::vector<std::deque<std::unique_ptr<Client>>> clientsOnStandby;

  // Anna logs in, and begins a duel against a bot. The bot places the first of these cards, and she the
  // second.
  Client& beginBotDuel(const std::vector<const char*>& cards = {"c_yellow_imp"}) {
    Client& player = logIn("anna");
    requestBot(player);
    awaitBattle(player);
    for (const char* card : cards) place(player, card, {.finishedTurns = 1});
    return player;
  }
  bool isDuelRunning() { return server->game().duels.fights("se@anna"); }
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
    player.request("users.fetch_own_data");
    EXPECT_FALSE(isDuelRunning());
    EXPECT_EQ(savedPlayer("anna")["session"]["last_duel_uuid"], battle["session_uuid"])
        << "the login record names the duel";
    const Record results = fetchResults(player);
    EXPECT_FALSE(savedPlayer("anna")["session"].contains("last_duel_uuid"))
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
    if (!logsOut) clientsOnStandby.push_back(std::exchange(clients, {}));
    closeAllClients();
    letTimePass(60s);
    passHoursOffline(hoursOffline);
    requestBot(logIn("eve"));  // any player who leaves triggers a check of old duels
    closeAllClients();
    letTimePass(60s);
    EXPECT_EQ(isDuelRunning(), continues) << hoursOffline << " hours";

    // The player returns. With "given_up", this request shows that the client wasn't restarted.
    logIn("anna").request("users.fetch_own_data", {{"given_up", Record::array()}});
    EXPECT_EQ(isDuelRunning(), continues) << hoursOffline << " hours";
    restartGame();
  }
}

// The server can't know whether the phone closed the game, or the player to avoid a defeat. So two duels a
// day are called off, and cost neither golden cards nor bonus health.
TEST_F(BotDuelTest, ThirdDuelLeftInADayIsADefeat) {
  const char* goldenCard = "sp_red_smash";
  constexpr int goldenCopies = 3;
  editPlayer("anna", [&](Record& player) {
    player["user"]["inv_items"]["items"][goldenCard] = {{"N", goldenCopies}, {"L", 0}};
    player["user"]["bonus_hp"] = 1;
  });
  const auto isPaid = [&](const Record& results) { return results.contains("rating_gain"); };
  for (const bool isLast : {false, true}) {
    beginBotDuel({"c_yellow_imp", goldenCard});
    passHoursOffline(0.1);
    const Record results = restartGame(), userAfterDuel = savedUser("anna");
    EXPECT_EQ(results["result"], calledOff);
    EXPECT_EQ(results["is_last"], isLast) << "the client warns that the next one will be a defeat";
    EXPECT_EQ(savedCopies("anna", goldenCard), goldenCopies);
    EXPECT_EQ(userAfterDuel["bonus_hp"], 1);

    // The duel has already ended, but a different device has continued it and reports a victory.
    Client& otherDevice = *clients.back();
    EXPECT_FALSE(isPaid(reportBotDuel(otherDevice, "victory")));
    EXPECT_EQ(savedUser("anna"), userAfterDuel);
    sendCommand(otherDevice, "anim_done");  // asks for the result, since the duel has ended
    EXPECT_EQ(awaitResult(otherDevice), calledOff) << "the result of the other device doesn't count";
  }

  // The third duel
  beginBotDuel({"c_yellow_imp", goldenCard});
  passHoursOffline(0.1);
  const Record lost = restartGame();
  EXPECT_EQ(lost["result"], "P1_GONE") << "the player, who is P1, has lost by leaving";
  EXPECT_EQ(lost["special_cards_used"], goldenCard);
  EXPECT_EQ(savedCopies("anna", goldenCard), goldenCopies - 1);

  passHoursOffline(25);
  beginBotDuel();
  EXPECT_EQ(restartGame()["result"], calledOff) << "the limit is per day";
}

// The player continues the duel while the server is down.
TEST_F(BotDuelTest, VictoryCountsIfTheServerWasDownDuringTheDuel) {
  const std::filesystem::path folder = testing::TempDir() + "morvane_duels_" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  const server::GameServer::Options options{.port = 0, .database = (folder / "server.db").string()};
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
  std::filesystem::remove_all(folder);
}

TEST_F(DuelTest, PlayersWithIncompleteDecksAreNotMatched) {
  const Record completeDeck = savedUser("anna")["deck1"];
  enqueue(anna);
  anna.request("deck.save", {{"deck_preset1", ""}});
  enqueue(otto);
  deliverMessages();
  EXPECT_THAT(otto.messages, IsEmpty()) << "Anna's deck is empty";
  anna.request("deck.save", {{"deck_preset1", completeDeck}});
  enqueue(anna);
  awaitBattle(anna);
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
  const auto enqueueFor = [](Client& client, bool acceptsNextLeague) {
    const Record maps = {"l1_morv_4x4", "l1_morv_5x5"};
    client.request("matchmaker.enqueue",
                   {{"v", 20}, {"maps_list", maps}, {"agressive_mode", acceptsNextLeague}});
  };
  for (const auto& [annasLeague, ottosLeague, annaAcceptsNext, ottoAcceptsNext, meet] : cases) {
    server->game().runTransaction([&] {
      server->game().player("se@anna").user()["league"] = annasLeague;
      server->game().player("se@otto").user()["league"] = ottosLeague;
    });
    enqueueFor(anna, annaAcceptsNext);
    enqueueFor(otto, ottoAcceptsNext);
    deliverMessages();
    battle = anna.takeMessage("matchmaker.group_has_complete");
    EXPECT_EQ(!battle.is_null(), meet) << "leagues " << annasLeague << " and " << ottosLeague;
    if (meet) {
      EXPECT_EQ(battle["snapshot_id"], "l1_morv_5x5")
          << "the fairer map: on the other one, whoever begins loses";
    }
    for (Client* client : {&anna, &otto}) {
      client->request("matchmaker.leave_queue");
      deliverMessages();
      client->messages.clear();
    }
  }
}

TEST_F(DuelTest, BotsHaveCardsAsStrongAsThePlayers) {
  // Anna has 16 units of tier 1, three of tier 2 with level 3, and one of tier 3 with a skill.
  constexpr int levelOfTier2 = 3;
  server->game().runTransaction([&] {
    Record& user = server->game().player("se@anna").user();
    user["league"] = 2;
    user["bonus_hp"] = 1;
    // "N" is the number of copies, "L" the level, and "S" the skill.
    Record& items = user["inv_items"]["items"];
    items["c_red_duelist"] = {{"N", 1}, {"L", levelOfTier2}};
    items["c_red_general"] = {{"N", 1}, {"S", 1}};
    items["d_red_arrow"] = {{"N", 1}, {"L", 2}};
    user["deck1"] =
        "c_red_duelist:3;c_red_general:1;"                                  // tiers 2 and 3
        "c_red_musketer:5;c_blue_sprite:5;c_green_driad:5;c_yellow_imp:1;"  // tier 1
        "d_red_arrow:4;d_blue_cascade:4;w_red_hatchet:4";                   // no units
  });
  for (int i = 0; i < 12; ++i) {
    meetNewBot();
    const Record& bot = battle["ai"];
    lobby::DeckPreset deck(rules().items);
    deck.deserialize(bot["deck"].get<std::string>());
    EXPECT_TRUE(deck.complete()) << bot["deck"];
    std::map<std::uint32_t, std::uint32_t> unitsByTier;
    for (const auto& [id, copies] : deck.allIds()) {
      const std::uint32_t tier = rules().items.find<lobby::InventoryCardSKU>(id)->tier;
      const int level = runtime::toInteger(member(bot["grinds"], id));
      const bool isUnit = id.starts_with("c_");
      if (!isUnit) continue;
      unitsByTier[tier] += copies;
      EXPECT_EQ(level, tier == 2 ? levelOfTier2 : 0) << id;
    }
    EXPECT_THAT(unitsByTier, ElementsAre(testing::Pair(1, 16), testing::Pair(2, 3), testing::Pair(3, 1)));
    for (const Record& id : bot["skilled_units"]) {
      EXPECT_EQ(rules().items.find<lobby::InventoryCardSKU>(id.get<std::string>())->tier, 3u)
          << id << ": only the player's general has a skill";
    }
    EXPECT_EQ(battle["se@anna"]["hp"], bot["hp"].get<int>() + 1) << "only the player gets the bonus health";
  }
}

TEST_F(DuelTest, BotsHaveOtherNamesThanTheLastThree) {
  std::vector<std::string> formerNames;
  for (int i = 0; i < 12; ++i) {
    meetNewBot();
    EXPECT_NE(battle["ai"]["avatar"], battle["se@anna"]["avatar"]);
    const std::string name = battle["ai"]["name"];
    const auto lastThree = formerNames.end() - std::min<std::ptrdiff_t>(std::ssize(formerNames), 3);
    EXPECT_THAT(std::vector(lastThree, formerNames.end()), testing::Not(testing::Contains(name)));
    formerNames.push_back(name);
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
  awaitBattle(anna);
  anna.request("matchmaker.leave_queue");
  EXPECT_FALSE(savedPlayer("anna")["session"].contains("last_duel_uuid"));
}

// Duels without a move or of a second can't be won, and are called off.
TEST_F(DuelTest, ClientReportsTheResultOfADuelAgainstABot) {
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
    const auto fightBot = [&](bool placesCards, Milliseconds duration) {
      meetNewBot();
      EXPECT_EQ(battle["bot_match"], true);
      const std::string name = battle["ai"]["name"];  // a bot with a saved record, and a picture of its own
      const auto savedBot = server->database.find(server::Database::Table::players, "se@~" + name);
      EXPECT_EQ(battle["ai"]["rating"], savedBot.value()["user"]["rating"]);
      for (int turn = 1; placesCards && turn <= 2; ++turn)  // by both sides
        place(anna, unitInHand(anna), {.finishedTurns = turn});
      reportEnd(anna, {.own = 2, .opponents = 2});  // ignored; only `fetch_results` ends duels against bots
      letTimePass(duration);
      return reportBotDuel(anna, reported);
    };
    const Record results = fightBot(/*placesCards=*/true, 60s);
    EXPECT_EQ(results["result"], result) << reported;
    // A victory over an equal player would bring 16.
    EXPECT_LE(results["rating_elo_gain"], 11) << "bots count as weaker than the player";
    const bool isDefeat = result == std::string("P2_VICTORY") || result == std::string("P1_RETREAT");
    if (isDefeat) continue;
    EXPECT_EQ(fightBot(/*placesCards=*/false, 60s)["result"], calledOff) << reported << " without a move";
    EXPECT_EQ(fightBot(/*placesCards=*/true, 1s)["result"], calledOff) << reported << " in a second";
  }
  EXPECT_EQ(savedUser("anna")["stats"]["duels_played"], std::size(cases));
  EXPECT_EQ(savedUser("anna")["stats"]["duel_victories"], victories);
}

// Special cards are golden at level 0, and black at level 1. Black ones aren't used up.
TEST_F(DuelTest, DuelUsesUpPlayedGoldenCards) {
  const std::string golden = "sp_red_smash", black = "sp_blue_clone";
  editPlayer("anna", [&](Record& player) {
    Record& user = player["user"];
    user["inv_items"]["items"][golden] = {{"N", 1}, {"L", 0}};
    user["inv_items"]["items"][black] = {{"N", 1}, {"L", 1}};
    user["deck1"] = user["deck1"].get<std::string>() + ";" + golden + ":1;" + black + ":1";
    user["deck2"] = golden + ":1";
  });
  beginDuel();
  placeDrawnCards({golden, black});
  EXPECT_TRUE(isRejected(anna.request("card.dissipate", {{"card_id", golden}}))) << "the card is in a duel";
  letTimePass(shortestBattle);
  sendCommand(anna, "retreat");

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
  editPlayer("anna", [](Record& player) {
    std::string deck = player["user"]["deck1"];
    const std::string fiveSprites = "c_blue_sprite:5";
    deck.replace(deck.find(fiveSprites), fiveSprites.size(), "c_blue_sprite:4;c_blue_miner:1");
    player["user"]["deck1"] = deck;
  });
  const int catalysts = savedUser("anna")["catalysts"];
  beginDuel();
  placeDrawnCards({"c_blue_miner", "c_blue_miner"});
  letTimePass(shortestBattle);
  sendCommand(anna, "retreat");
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
    editPlayer(name, [&](Record& player) {
      player["user"]["free_soft_currency"] = coins;
      player["user"]["league"] = 4;
    });
  }
  Record offer(Client& client, int coins = bet) {
    Record request = maps;
    request["bet"] = coins;
    return client.request("arena: createoffer", request);
  }
  Record accept(Client& client, const Record& key) {
    Record request = maps;
    request["key_lock"] = key;
    return client.request("arena: acceptoffer", request);
  }
  Record savedRoom() { return runtime::parse(server->game().arena.room()); }
  // The initials of the players in Otto's lobby, such as "a-" for Anna's offer and an empty place
  std::string initialsInLobby() {
    letTimePass(500ms);
    std::string initials;
    for (const Record& place : room)
      initials += place.is_null() ? "-" : place[playerId].get<std::string>().substr(3, 1);  // of "se@anna"
    return initials;
  }
  // Otto accepts Anna's offer, and the battle begins.
  void beginArenaDuel(int coins = bet) {
    EXPECT_EQ(offer(anna, coins)["result"], "success");
    letTimePass(500ms);
    ASSERT_TRUE(room.is_array() && !room[0].is_null());
    EXPECT_EQ(accept(otto, room[0][offerKey])["result"], "success");
    for (Client* client : {&anna, &otto}) awaitBattle(*client);
    EXPECT_EQ(battle["snapshot_id"], "mode_arena");
    beginLoading();
    for (Client* client : {&anna, &otto}) reportLoaded(*client);
  }
};

TEST_F(ArenaTest, WinnerGetsTheBetOfTheLoser) {
  const Record earned = savedUser("anna")["stats"]["softcurrency_earned"];
  beginArenaDuel();
  EXPECT_TRUE(isRejected(offer(anna))) << "the coins are in a bet";
  EXPECT_TRUE(isRejected(anna.request("shop.purchase", {{"sku_id", "bld_goldmine"}})))
      << "coins in a bet can't be spent";
  sendCommand(otto, "retreat");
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
  const auto refillCoins = [&] {
    for (const char* name : {"anna", "otto"}) enterTopLeague(name, highestBet);
  };
  refillCoins();
  // Seven victories and a defeat, so Anna has won six bets, which is the limit.
  for (const bool annaWins : {true, true, true, true, true, false, true, true}) {
    beginArenaDuel(highestBet);
    sendCommand(annaWins ? otto : anna, "retreat");
    deliverMessages();
    discardMessages();
    refillCoins();
  }
  const Record annasOffer = offer(anna);
  EXPECT_EQ(annasOffer["result"], "won_enough");
  EXPECT_EQ(annasOffer["won_a_day"], mostWonADay);
  EXPECT_EQ(offer(otto)["result"], "success") << "Otto has lost coins";
  const Record ottosKey = savedRoom()[0][offerKey];
  EXPECT_EQ(accept(anna, ottosKey)["result"], "won_enough") << "Anna can't accept offers either";
}

// Otherwise players could create accounts and win their coins.
TEST_F(ArenaTest, ArenaRejectsLowerLeagues) {
  offer(otto);
  Client& eve = logIn("eve");
  editPlayer("eve", [](Record& player) { player["user"]["free_soft_currency"] = 60000; });
  EXPECT_EQ(accept(eve, savedRoom()[0][offerKey])["result"], "other_league");
  EXPECT_EQ(offer(eve)["result"], "other_league");
}

// Lobbies show only the first six offers of the room. Every 30 s, the first hidden offer replaces the one
// that has been visible longest, which becomes the last hidden one.
TEST_F(ArenaTest, HiddenArenaOffersReplaceVisibleOnesInTurn) {
  std::vector<Client*> players{&anna};
  for (const char* name : {"b", "c", "d", "e", "f", "g", "h"}) {
    players.push_back(&logIn(name));
    enterTopLeague(name, bet);
  }
  for (Client* player : players) {
    EXPECT_EQ(offer(*player)["result"], "success");
    skipTime(10ms);
  }
  const auto initialsInRoom = [&] {
    std::string initials;
    for (const Record& place : savedRoom())
      initials += place[playerId].get<std::string>()[3];  // such as "se@anna"
    return initials;
  };
  EXPECT_EQ(initialsInRoom(), "abcdefgh");
  letTimePass(30.5s);
  EXPECT_EQ(initialsInRoom(), "gbcdefha") << "g should replace a";
  letTimePass(30s);
  EXPECT_EQ(initialsInRoom(), "ghcdefab") << "h should replace b";
  Client &b = *players[1], &d = *players[3];
  d.request("arena: deleteoffer");
  EXPECT_EQ(initialsInRoom(), "ghcaefb") << "the first hidden offer should replace the deleted one";
  b.request("arena: deleteoffer");
  letTimePass(60s);
  EXPECT_EQ(initialsInRoom(), "ghcaef") << "all offers are shown";
}

// Lobbies show only six offers, so six invalid ones would hide all others.
TEST_F(ArenaTest, ArenaOffersThatNobodyCanAcceptAreRejected) {
  const struct {
    int version;
    Record maps;
  } cases[] = {{.version = 19, .maps = {"mode_arena"}},    // outdated rules
               {.version = 20, .maps = {"l1_morv_4x4"}}};  // not the arena's map
  for (const auto& [version, otherMaps] : cases) {
    const Record answer =
        otto.request("arena: createoffer", {{"v", version}, {"maps_list", otherMaps}, {"bet", bet}});
    EXPECT_TRUE(answer.is_object() && answer["result"] != "success") << answer;
  }
}

TEST_F(ArenaTest, PlayersWhoDoNotRespondCannotOfferArenaDuels) {
  offer(anna);
  accept(otto, savedRoom()[0][offerKey]);
  letTimePass(readyTimeout);  // neither player reports to be ready
  EXPECT_EQ(server->game().arena.room(), "[null]") << "Anna's offer should not return to the room";
  EXPECT_EQ(offer(otto)["result"], "shunned");
}

TEST_F(ArenaTest, NobodyLosesTheBetIfAnArenaDuelIsDrawn) {
  beginArenaDuel();
  for (Client* client : {&anna, &otto}) reportEnd(*client, {.own = 1, .opponents = 1});
  EXPECT_EQ(fetchResults(anna)["softcurrency_gain"], 0);
  EXPECT_EQ(savedCoins("anna"), bet + otherCoins);
  EXPECT_EQ(savedCoins("otto"), bet + otherCoins);
}

TEST_F(ArenaTest, InvalidArenaBetsAndOpponentsAreRejected) {
  EXPECT_TRUE(isRejected(offer(anna, bet + 1))) << "no such bet";
  EXPECT_TRUE(isRejected(offer(anna, 30000))) << "more coins than the player has";
  offer(anna);
  const Record annasKey = savedRoom()[0][offerKey];
  EXPECT_TRUE(isRejected(accept(anna, annasKey))) << "players can't accept their own offer";
  EXPECT_TRUE(isRejected(
      otto.request("arena: acceptoffer", {{"v", 20}, {"maps_list", {"elsewhere"}}, {"key_lock", annasKey}})))
      << "no such map";
}

TEST_F(ArenaTest, ArenaShowsOneOfferForEachPlayer) {
  Client& eve = logIn("eve");
  enterTopLeague("eve", bet);
  offer(anna);
  offer(eve);
  EXPECT_EQ(initialsInLobby(), "ae");
  offer(eve);
  EXPECT_EQ(initialsInLobby(), "ae") << "Eve's second offer should replace the first one";
  anna.request("arena: deleteoffer");
  EXPECT_EQ(initialsInLobby(), "-e");
}

// Otto accepts Eve's offer, but she doesn't respond. He was ready, so the arena now offers his bet.
TEST_F(ArenaTest, ReadyPlayerGetsAnArenaOfferIfTheOpponentDoesNotRespond) {
  Client& eve = logIn("eve");
  enterTopLeague("eve", bet);
  offer(anna);
  offer(eve);
  anna.request("arena: deleteoffer");  // leaves the first place empty
  EXPECT_EQ(initialsInLobby(), "-e") << "Eve's offer is in the second place";
  const Record evesKey = room[1][offerKey];
  EXPECT_EQ(accept(otto, evesKey)["result"], "success");
  EXPECT_EQ(initialsInLobby(), "--");
  EXPECT_EQ(accept(anna, evesKey)["result"], "gone");
  awaitBattle(otto);
  reportReady(otto);
  letTimePass(readyTimeout);
  EXPECT_EQ(initialsInLobby(), "o-") << "Otto's offer should be in the first place";
}

TEST_F(ArenaTest, ArenaOffersEndWhenTheirPlayersLeave) {
  offer(anna);
  offer(otto);
  anna.request("arena: deleteoffer");
  logIn("otto");  // on another device, which ends the session with the offer
  Record answeredRoom;
  anna.link.serverPublish("/arena/command", {{"cmd", "fetchroom"}},
                          [&](const auto& answer) { answeredRoom = answer ? *answer : Record(); });
  EXPECT_TRUE(runUntil([&] { return !answeredRoom.is_null(); }));
  EXPECT_EQ(answeredRoom, "[null,null]") << "neither offer is left";
}
