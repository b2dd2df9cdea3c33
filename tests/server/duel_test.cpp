#include <map>

#include "core/duel_signature.h"
#include "game_fixture.h"
#include "runtime/bytes.h"

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

TEST(DuelSignature, DuelSignatureIsAKnownDigestOfTheJoinedFields) {
  EXPECT_EQ(core::calcSignature({"duel1", "salt"}), "8B655374FAC1C24A16CA0D219D62D8F2");
  EXPECT_EQ(core::calcSignature({"d", 7, -1, true, nullptr, "s"}), core::calcSignature({"d7-1truenulls"}));
}

struct DuelTest : GameFixture {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  Record battle;
  std::string salt;

  Client& side(int index) { return battle["players"][index] == "se@anna" ? anna : otto; }
  int first() { return battle["first_turn_player_index"]; }

  Record enqueue(Client& client, bool bot = false) {
    return client.request("matchmaker.enqueue", {{"v", 20}, {"maps_list", {"l1_morv_4x4"}}, {"bot", bot}});
  }
  void takeBattle(Client& client) {
    ASSERT_TRUE(
        runUntil([&] { return !(battle = client.takeMessage("matchmaker.group_has_complete")).is_null(); }));
    salt = runtime::inflate(runtime::fromBase64(battle["salt"].get<std::string>()));
  }
  void meet() {
    enqueue(anna);
    enqueue(otto);
    takeBattle(anna);
    ASSERT_TRUE(runUntil([&] { return !otto.messages.empty(); }));
    EXPECT_EQ(otto.takeMessage("matchmaker.group_has_complete"), battle);
  }
  void load() {
    for (Client* client : {&anna, &otto}) duel(*client, "able_to_bootstrap");
    EXPECT_TRUE(runUntil([&] { return !anna.messages.empty() && !otto.messages.empty(); }));
    EXPECT_FALSE(anna.takeMessage("matchmaker.able_to_bootstrap").is_null());
    EXPECT_FALSE(otto.takeMessage("matchmaker.able_to_bootstrap").is_null());
  }
  void begin() {
    meet();
    load();
    EXPECT_EQ(duel(otto, "bootstrap_finished")["opponent_bootstrapped"], false);
    EXPECT_EQ(duel(anna, "bootstrap_finished")["opponent_bootstrapped"], true);
    EXPECT_TRUE(runUntil([&] { return !otto.takeMessage("opponent_bootstrapped").is_null(); }));
  }

  // The fields must be in the order in which they are signed.
  Record duel(Client& client, const std::string& command,
              const std::vector<std::pair<std::string, Record>>& fields = {}) {
    Record data = signedDuelFields(battle["session_uuid"], salt, fields);
    data["uuid"] = battle["session_uuid"];
    return client.request("duel: " + command, data);
  }
  std::string dealt(Client& client, std::size_t number = 0) {
    return battle[&client == &anna ? "se@anna" : "se@otto"]["hand"][number];
  }
  Record place(Client& client, int turn, const Record& card, bool isOver, const Record& drawn = nullptr,
               int cell = 5) {
    return duel(client, "turn",
                {{"turn", turn},
                 {"card_id", card},
                 {"card_index", 2},
                 {"cell_id", cell},
                 {"my_hp", 3},
                 {"enemy_hp", 3},
                 {"my_turn_is_over", isOver},
                 {"fetched_card_id", drawn}});
  }
  Record reportEnd(Client& client, int mine, int theirs) {
    return duel(client, "endgame_check", {{"my_hp", mine}, {"enemy_hp", theirs}});
  }
  std::string endOf(Client& client) {
    Record end;
    runUntil([&] { return !(end = client.takeMessage("endgame")).is_null(); });
    return runtime::toText(member(end, "type"));
  }
  Record record() {
    return server->database.find(server::Database::Table::duels, battle["session_uuid"]).value_or(Record());
  }
};

TEST_F(DuelTest, DuelIsCompletedAlthoughAnswersGetLost) {
  begin();
  Client &one = side(first()), &two = side(1 - first());
  EXPECT_EQ(battle["se@anna"]["hand"].size(), 6u);
  EXPECT_EQ(battle["se@anna"]["hp"], 3);

  // Of every four answers to a player's polls, one gets lost and one is empty.
  std::map<std::string, int> polls;
  server->sessions.sendAnswer = [&](const auto& exchange, std::string answer) {
    const int fate = exchange->path.ends_with("/connect") ? ++polls[exchange->header("Cookie")] % 4 : 0;
    if (fate == 1) return;
    exchange->answer(fate == 3 ? "" : std::move(answer));
  };
  const auto hear = [&](Client& client) {
    Record move;
    for (int i = 0; i < 200 && (move = client.takeMessage("enemy_turn")).is_null(); ++i) pass(250ms);
    return move;
  };
  const auto move = [&](Client& client, int turn, const std::string& card, bool isOver) {
    Record data = {{"uuid", battle["session_uuid"]},
                   {"command", "turn"},
                   {"turn", turn},
                   {"card_id", card},
                   {"card_index", 2},
                   {"cell_id", 5},
                   {"my_hp", 3},
                   {"enemy_hp", 3},
                   {"my_turn_is_over", isOver},
                   {"fetched_card_id", "c_blue_sprite"}};
    data["signature"] =
        core::calcSignature({battle["session_uuid"], turn, card, 2, 5, 3, 3, isOver, "c_blue_sprite", salt});
    while (!client.link.enqueueRequest("duel.commands", data, [](const auto&) {}).sent()) pass(250ms);
  };
  move(one, 0, dealt(one, 0), false);
  Record heard = hear(two);
  EXPECT_EQ(heard["card_id"], dealt(one, 0));
  EXPECT_EQ(heard["turn_is_over"], false);
  move(one, 1, dealt(one, 1), true);
  heard = hear(two);
  EXPECT_EQ(heard["turn"], 1);
  EXPECT_EQ(heard["cell_id"], 5);
  EXPECT_EQ(heard["fetched_card_id"], "c_blue_sprite");
  move(two, 2, dealt(two, 0), true);
  EXPECT_EQ(hear(one)["card_id"], dealt(two, 0));
  server->sessions.sendAnswer = [](const auto& exchange, std::string answer) {
    exchange->answer(std::move(answer));
  };
  pass(30s);  // a client waits 25 seconds for a lost answer
  EXPECT_THAT(one.messages, IsEmpty());
  EXPECT_THAT(two.messages, IsEmpty());

  EXPECT_FALSE(isRejected(reportEnd(one, 2, 0)));
  EXPECT_FALSE(isRejected(reportEnd(two, 0, 2)));
  const std::string code = first() == 0 ? "P1_VICTORY" : "P2_VICTORY";
  EXPECT_EQ(endOf(one), code);
  EXPECT_EQ(endOf(two), code);
  duel(one, "anim_done");
  EXPECT_EQ(endOf(one), code) << "a player who was offline is told afterwards";
  const std::string a = std::to_string(first()), b = std::to_string(1 - first());
  const std::string cell = ",2,5,c_blue_sprite;";
  EXPECT_EQ(record()["log"], "0," + a + ",turn," + dealt(one, 0) + cell + "0," + a + ",turn," +
                                 dealt(one, 1) + cell + "1," + b + ",turn," + dealt(two, 0) + cell);

  EXPECT_EQ(savedPlayer("anna")["session"]["last_duel_uuid"], battle["session_uuid"]);
  const Record paid = savedUser("anna");
  const Record won = duel(one, "fetch_results"), lost = duel(two, "fetch_results");
  EXPECT_EQ(savedUser("anna"), paid) << "everything was paid before the results were fetched";
  EXPECT_EQ(won["result"], code);
  EXPECT_EQ(lost["result"], code);
  EXPECT_EQ(won["total_turns"], lost["total_turns"]);
  EXPECT_GT(won["rating_gain"], 0);
  EXPECT_EQ(won["rating_elo_gain"], 16);
  EXPECT_GT(won["softcurrency_gain"], lost["softcurrency_gain"]);
  EXPECT_EQ(won["quest_update"][0], "daily_duels");
  EXPECT_EQ(won["quest_update"][3], "daily_duel_victories") << "progress of a hidden quest counts, too";
  EXPECT_EQ(duel(one, "fetch_results")["softcurrency"], won["softcurrency"])
      << "fetching the results again pays nothing";
  EXPECT_FALSE(savedPlayer("anna")["session"].contains("last_duel_uuid"));

  skipTime(24h);
  const Record late = duel(one, "fetch_results")["quest_update"];
  EXPECT_EQ(late[1], 0) << "the progress of a new day";
  EXPECT_GT(late[2], won["quest_update"][2]);
}

TEST_F(DuelTest, InvalidDuelRequestsAreRejected) {
  begin();
  Client &one = side(first()), &two = side(1 - first());
  const auto isRefused = [](const Record& answer) { return answer.contains("__gameplay_error"); };
  const std::string card = dealt(one);
  EXPECT_TRUE(isRefused(place(two, 1, dealt(two), true))) << "it is the opponent's move";
  EXPECT_TRUE(isRefused(place(one, 2, card, true))) << "the wrong turn number";
  EXPECT_TRUE(isRefused(place(one, 1, "c_red,0;1", true))) << "not a valid card";
  EXPECT_TRUE(isRefused(place(one, 1, nullptr, true))) << "not a valid card";
  EXPECT_TRUE(isRefused(place(one, 1, "c_green_hulk", true))) << "the card isn't in the hand";
  EXPECT_TRUE(isRefused(place(one, 1, card, true, "c_blue_titan"))) << "the drawn card isn't in the deck";
  for (const int cell : {-1, 21}) EXPECT_TRUE(isRefused(place(one, 1, card, true, nullptr, cell))) << cell;
  EXPECT_TRUE(isRefused(duel(one, "turn",
                             {{"turn", 0},
                              {"my_turn_is_over", false},
                              {"pass_card_id", card},
                              {"card_index", 0},
                              {"fetched_card_id", nullptr}})))
      << "a pass must end the turn";
  const std::string right = std::exchange(salt, "guessed");
  EXPECT_TRUE(isRefused(place(one, 1, card, true))) << "the signature is wrong";
  salt = right;
  EXPECT_TRUE(isRejected(duel(two, "skip_turn"))) << "any answer would confirm the skip";
  EXPECT_TRUE(isRejected(duel(logIn("eve"), "skip_turn"))) << "the player isn't in this duel";
  deliverMessages();
  EXPECT_THAT(two.messages, IsEmpty());
  EXPECT_FALSE(isRefused(place(one, 1, card, true)));
  EXPECT_FALSE(duel(two, "pass", {}).is_object()) << "passes must be sent as turns";
}

// Some cards return others from the board to the player's hand, or even to the opponent's.
TEST_F(DuelTest, CardsFromTheBoardCanBePlayedAgain) {
  begin();
  Client &one = side(first()), &two = side(1 - first());
  const auto isTaken = [](const Record& answer) { return !answer.contains("__gameplay_error"); };
  EXPECT_FALSE(isTaken(place(one, 0, "d_blue_comet", false)));
  EXPECT_TRUE(isTaken(place(one, 1, dealt(one), true)));
  EXPECT_TRUE(isTaken(place(two, 1, "d_blue_comet", false))) << "a skill may have created the spell";
  EXPECT_TRUE(isTaken(place(two, 2, dealt(one), true, dealt(one))));
}

// If the opponent got a different move, the boards of both clients and of a referee would differ.
TEST_F(DuelTest, OpponentGetsExactlyTheLoggedMove) {
  begin();
  Client &one = side(first()), &two = side(1 - first());
  const std::string card = dealt(one);
  const Record uuid = battle["session_uuid"];
  one.request("duel: turn", {{"uuid", uuid},
                             {"turn", 1},
                             {"my_turn_is_over", true},
                             {"pass_card_id", card},
                             {"card_index", 0},
                             {"card_id", dealt(one, 1)},
                             {"cell_id", 5},
                             {"signature", core::calcSignature({uuid, 1, true, card, 0, nullptr, salt})}});
  Record heard;
  ASSERT_TRUE(runUntil([&] { return !(heard = two.takeMessage("enemy_turn")).is_null(); }));
  EXPECT_EQ(heard["pass_card_id"], card);
  EXPECT_FALSE(heard.contains("card_id")) << "the opponent would see a move";
}

// Clients repeat requests if they get no answer.
TEST_F(DuelTest, RepeatedMovesAreAppliedOnce) {
  begin();
  Client &one = side(first()), &two = side(1 - first());
  const auto move = [&] { return place(one, 0, dealt(one), false, "c_blue_sprite"); };
  EXPECT_EQ(move().contains("__gameplay_error"), false);
  EXPECT_EQ(move().contains("__gameplay_error"), false);
  const auto skip = [&](Client& client, int number) {
    return client.request("duel: skip_turn",
                          {{"uuid", battle["session_uuid"]},
                           {"skips", number},
                           {"signature", core::calcSignature({battle["session_uuid"], salt})}});
  };
  for (const int number : {1, 1}) EXPECT_FALSE(isRejected(skip(one, number)));
  EXPECT_FALSE(isRejected(skip(two, 1)));
  EXPECT_FALSE(isRejected(skip(one, 1))) << "a late repetition is answered but ignored";
  deliverMessages();
  EXPECT_THAT(two.messages, testing::SizeIs(2));
  EXPECT_THAT(one.messages, testing::SizeIs(1));
}

// A player who sends emotes without end could otherwise disconnect the opponent, who would lose the duel.
TEST_F(DuelTest, EmotesAreLimitedBetweenMoves) {
  begin();
  Client &one = side(first()), &two = side(1 - first());
  const auto heardOfMany = [&] {
    for (int i = 0; i < 30; ++i) duel(two, "chat", {{"smile_id", i % 6}});
    deliverMessages();
    return std::exchange(one.messages, {}).size();
  };
  EXPECT_EQ(heardOfMany(), 10);
  duel(one, "skip_turn");
  EXPECT_EQ(heardOfMany(), 10);
}

// In the codes "1" stands for the player who moves first, "2" for the other.
TEST_F(DuelTest, DuelResultFollowsTheReportsOfBothSides) {
  struct Case {
    const char* what;
    std::function<void(Client& one, Client& two)> play;
    const char* code;
  };
  const Case cases[] = {
      {"the loser reports the end", [&](Client&, Client& two) { reportEnd(two, 0, 2); }, "1_VICTORY"},
      {"both see a draw", [&](Client& one, Client& two) { reportEnd(one, 1, 1), reportEnd(two, 1, 1); },
       "DRAW"},
      {"both see a victory", [&](Client& one, Client& two) { reportEnd(one, 1, 0), reportEnd(two, 1, 0); },
       "DRAW"},
      {"one makes up an end, and the other plays on",
       [&](Client& one, Client& two) { reportEnd(two, 1, 0), place(one, 1, dealt(one), true); }, "1_VICTORY"},
      {"one doesn't confirm the end", [&](Client& one, Client&) { reportEnd(one, 1, 0), pass(101s); },
       "2_GONE"},
      {"one claims an end in place of his move",
       [&](Client& one, Client& two) {
         for (Client* client : {&one, &two}) duel(*client, "anim_done");
         for (int i = 0; i < 3; ++i) reportEnd(one, 5, 0), pass(33s);
         pass(2s);
       },
       "2_VICTORY"},
      {"one makes up an end, and the other one's board goes on",
       [&](Client& one, Client& two) { duel(two, "anim_done"), reportEnd(one, 5, 0), pass(101s); },
       "2_VICTORY"},
      {"one's move can't be played",
       [&](Client& one, Client& two) { place(one, 1, dealt(one, 5), true), reportEnd(two, 2, 2); },
       "2_VICTORY"},
      {"one claims that a valid move can't be played",
       [&](Client& one, Client& two) { place(one, 1, dealt(one, 2), true), reportEnd(two, 2, 2); },
       "1_VICTORY"},
      {"nobody moves", [&](Client&, Client&) { pass(5 * 101s); }, "1_AFK"},
      {"a retreat", [&](Client&, Client& two) { duel(two, "retreat"); }, "2_RETREAT"},
      {"one fetches the results too early", [&](Client& one, Client&) { duel(one, "fetch_results"); },
       "1_GONE"},
      {"three skips",
       [&](Client& one, Client& two) {
         for (int i = 0; i < 3; ++i) {
           duel(one, "skip_turn");
           if (i < 2) duel(two, "skip_turn");
         }
       },
       "1_AFK"},
  };
  for (const Case& example : cases) {
    begin();
    Client &one = side(first()), &two = side(1 - first());
    example.play(one, two);
    std::string code = example.code;
    if (code != "DRAW")
      code = "P" + std::to_string((code[0] == '1') == (first() == 0) ? 1 : 2) + code.substr(1);
    EXPECT_EQ(endOf(one), code) << example.what;
    EXPECT_EQ(endOf(two), code) << example.what;
    for (Client* client : {&one, &two}) {
      const Record results = duel(*client, "fetch_results");
      EXPECT_EQ(results["result"], code);
      EXPECT_EQ(results["softcurrency_gain"], 0)
          << "players who haven't fought earn nothing: " << example.what;
    }
    for (Client* client : {&anna, &otto}) client->messages.clear();
  }
  EXPECT_THAT(serverLog, testing::Contains(HasSubstr("boards differ")));
}

TEST_F(DuelTest, RankAndVipIncreaseTheCoinsOfADuel) {
  server::Game& game = server->game();
  game.change([&] {
    for (const char* id : {"se@anna", "se@otto"}) {
      server::Player& player = game.player(id);
      player.user()["inv_items"]["items"]["mrank"] = {{"N", 5}};
      player.session()["vip_ends_ms"] = 1e15;
    }
    game.player("se@anna").user()["rating_elo"] = 1400;
    game.player("se@otto").user()["rating_elo"] = 1000;
  });
  begin();
  place(side(first()), 1, dealt(side(first())), true);
  place(side(1 - first()), 2, dealt(side(1 - first())), true, nullptr, 0);
  pass(20s);
  reportEnd(anna, 2, 0);
  reportEnd(otto, 0, 2);
  endOf(anna);
  const Record won = duel(anna, "fetch_results");
  EXPECT_EQ(won["softcurrency_gain"], 159) << "120 and 10 percent, and another 20 percent of that";
  EXPECT_EQ(won["rating_elo_gain"], 3) << "she had the higher rating";
}

// While the end can't be saved, nobody loses the duel. Afterwards it is counted only once.
TEST_F(DuelTest, EndOfADuelIsRetriedUntilItIsSaved) {
  begin();
  server::Game& game = server->game();
  const auto leave = [&] {
    game.duels.leave("se@otto");
    throw std::runtime_error("the disk is full");
  };
  for (int i = 0; i < 3; ++i) EXPECT_THROW(game.change(leave), std::runtime_error);
  EXPECT_TRUE(record().is_null());
  pass(1.5s);
  const std::string code = battle["players"][0] == "se@otto" ? "P1_GONE" : "P2_GONE";
  EXPECT_EQ(endOf(anna), code);
  EXPECT_EQ(duel(anna, "fetch_results")["result"], code);
  EXPECT_LT(savedUser("otto")["rating"], 100) << "the defeat is counted once";

  // Saving is also retried if the player leaves before the duel has begun.
  meet();
  load();
  duel(anna, "bootstrap_finished");
  EXPECT_THROW(game.change(leave), std::runtime_error);
  pass(1.5s);
  EXPECT_EQ(endOf(anna), "NOT_STARTED");
}

// After a power failure, the server may have lost the last move of a duel whose end both clients have seen.
TEST_F(DuelTest, NobodyLosesIfTheServerForgetsTheEndOfADuel) {
  using Table = server::Database::Table;
  const auto resultFor = [&](Client& client) { return duel(client, "fetch_results")["result"]; };
  for (const bool isStillShown : {false, true}) {
    begin();
    Client &one = side(first()), &two = side(1 - first());
    duel(one, "skip_turn");
    const std::string id = battle["players"][0];
    const Record known = server->database.find(Table::runningDuels, id).value();
    duel(two, "skip_turn");
    reportEnd(two, 2, 0);
    reportEnd(one, 0, 2);
    EXPECT_THAT(endOf(two), HasSubstr("_VICTORY"));

    server->database.save(Table::runningDuels, id, known);
    for (const char* name : {"anna", "otto"}) editPlayer(name, [](Record& player) { player.erase("duel"); });
    server->game().duels.resume();
    for (Client* client : {&one, &two}) {
      const Record back = {{"uuid", battle["session_uuid"]},
                           {"heard", 1},
                           {"signature", core::calcSignature({battle["session_uuid"], salt})}};
      if (isStillShown) client->request("duel: anim_done", back);
    }
    EXPECT_EQ(resultFor(two), "NOT_STARTED");
    EXPECT_EQ(resultFor(one), "NOT_STARTED");
    for (Client* client : {&one, &two}) client->messages.clear();
  }
}

// If players were paid without fighting, two accounts could win hundreds of duels in seconds.
TEST_F(DuelTest, OnlyPlayersWhoHaveFoughtArePaid) {
  static constexpr int rating = 500;
  const Record emeralds = savedEmeralds("anna");
  for (const double seconds : {0, 15}) {
    for (const char* name : {"anna", "otto"}) {
      editPlayer(name, [](Record& player) {
        player["user"]["rating"] = rating;
        player["user"]["league"] = 1;
        player["user"]["next_first_victory_ms"] = 2e9;
        player["user"]["bonus_hp"] = 1;
      });
    }
    begin();
    Client &one = side(first()), &two = side(1 - first());
    place(one, 1, dealt(one, 2), true);
    pass(seconds * 1s);
    duel(two, "retreat");
    const Record won = duel(one, "fetch_results"), lost = duel(two, "fetch_results");
    EXPECT_EQ(won["rating_gain"] > 0, seconds > 0);
    EXPECT_EQ(won["softcurrency_gain"] > 0, seconds > 0);
    EXPECT_LT(lost["rating_gain"], 0);
    EXPECT_EQ(lost["softcurrency_gain"], 0);
    for (const char* name : {"anna", "otto"}) {
      EXPECT_EQ(savedUser(name)["league"], 1) << "nobody falls back to a lower league";
      EXPECT_EQ(savedEmeralds(name), emeralds) << "it wasn't the first victory of the day";
      EXPECT_EQ(savedUser(name)["bonus_hp"], 0) << "bonus health lasts for one duel";
    }
    EXPECT_EQ(record().is_null(), seconds == 0) << "very short duels aren't saved";
    for (Client* client : {&anna, &otto}) client->messages.clear();
    duel(one, "anim_done");
    EXPECT_EQ(endOf(one), &one == &side(0) ? "P2_RETREAT" : "P1_RETREAT")
        << "a player who was offline can ask for the result";
  }
}

// The results show what was paid when the duel ended, even if they are fetched later.
TEST_F(DuelTest, DuelResultsReportTheFirstVictoryAndTooManyFights) {
  const auto win = [&] {
    for (Client* client : {&anna, &otto}) client->messages.clear();
    begin();
    Client &one = side(first()), &two = side(1 - first());
    place(one, 1, dealt(one, 2), true);
    pass(15s);
    duel(two, "retreat");
    return duel(one, "fetch_results");
  };
  for (const char* name : {"anna", "otto"}) {
    editPlayer(name, [](Record& player) { player["user"].erase("next_first_victory_ms"); });
  }
  const Record won = win();
  EXPECT_EQ(won["first_victory_emeralds"], 5);
  EXPECT_GT(won["next_first_victory_ms"], 0);
  EXPECT_EQ(won["fights_too_often"], false);

  for (const char* name : {"anna", "otto"}) {
    editPlayer(name, [&](Record& player) {
      const double now = clock->unixTime() - player["user"]["reg_date"].get<double>();
      player["fights"]["day"] = {{now, 150}};
      player["user"].erase("next_first_victory_ms");
    });
  }
  const Record unpaid = win();
  EXPECT_EQ(unpaid["fights_too_often"], true);
  EXPECT_EQ(unpaid["softcurrency_gain"], 0);
  EXPECT_FALSE(unpaid.contains("first_victory_emeralds"));
  EXPECT_TRUE(unpaid.at("next_first_victory_ms").is_null()) << "the day's first victory is still to come";
}

// If a client doesn't end its turn, the opponent mustn't wait forever.
TEST_F(DuelTest, OverdueTurnsAreSkipped) {
  begin();
  Client &one = side(first()), &two = side(1 - first());
  pass(battle["turn_timeout"].get<int>() * 1s + 61s);
  EXPECT_EQ(two.takeMessage("enemy_skip")["turn"], 1);
  EXPECT_EQ(one.takeMessage("enemy_skip")["skips"], 1) << "the client may have been on standby";
  EXPECT_TRUE(place(one, 1, dealt(one), true).contains("__gameplay_error"));
  EXPECT_FALSE(place(two, 2, dealt(two), true).contains("__gameplay_error"));
}

TEST_F(DuelTest, PlayersLoseNothingIfADuelDoesNotBegin) {
  otto.request("matchmaker.enqueue", {{"v", 19}, {"maps_list", {"l1_morv_4x4"}}});
  enqueue(anna);
  deliverMessages();
  EXPECT_THAT(anna.messages, IsEmpty()) << "the other client has another version of the rules";

  // Otto doesn't answer, and loses his place in the queue. Anna keeps hers.
  meet();
  duel(anna, "able_to_bootstrap");
  pass(10.5s);
  Client& third = logIn("third");
  enqueue(third);
  takeBattle(third);
  EXPECT_EQ(battle["players"], Record::array({"se@anna", "se@third"}));
  EXPECT_FALSE(anna.takeMessage("matchmaker.group_has_complete").is_null());
  EXPECT_THAT(otto.messages, IsEmpty());

  // Both begin to load, but one takes too long.
  duel(anna, "able_to_bootstrap");
  duel(third, "able_to_bootstrap");
  duel(anna, "bootstrap_finished");
  pass(61s);
  EXPECT_EQ(endOf(anna), "NOT_STARTED");
  duel(third, "bootstrap_finished");
  EXPECT_EQ(endOf(third), "NOT_STARTED");
  EXPECT_FALSE(duel(anna, "fetch_results").contains("rating_gain"));
  EXPECT_TRUE(record().is_null());
}

// Thirty players who never respond could otherwise keep all others from meeting.
TEST_F(DuelTest, UnresponsivePlayerOnlyMeetsBots) {
  const auto meetsOtto = [&] {
    battle = nullptr;
    enqueue(anna);
    EXPECT_EQ(enqueue(otto)["result"], "success");
    deliverMessages();
    for (Record next; !(next = anna.takeMessage("matchmaker.group_has_complete")).is_null();) battle = next;
    if (battle.is_null()) return false;
    salt = runtime::inflate(runtime::fromBase64(battle["salt"].get<std::string>()));
    duel(anna, "able_to_bootstrap");
    return true;
  };
  for (const int minutes : {1, 2, 4}) {
    EXPECT_TRUE(meetsOtto());
    anna.request("matchmaker.leave_queue");
    EXPECT_TRUE(meetsOtto()) << "leaving properly isn't punished";
    pass(10.5s);
    EXPECT_FALSE(savedPlayer("anna").contains("shunned")) << "the player who was ready isn't punished";
    EXPECT_FALSE(meetsOtto());
    otto.messages.clear();
    enqueue(otto, true);
    takeBattle(otto);
    EXPECT_EQ(battle["bot_match"], true) << "he can still play against bots";
    pass(minutes * 1min - 5s);
    EXPECT_FALSE(meetsOtto());
    pass(10s);
  }
  for (int i = 0; i < 370; ++i) {  // a little more than an hour
    skipTime(10s);
    deliverMessages();
  }
  EXPECT_TRUE(meetsOtto());
  pass(10.5s);
  EXPECT_EQ(savedPlayer("otto")["shunned"]["time"], 60e3) << "it starts with the shortest time again";
}

// Players don't wait a whole minute for such an opponent: they click "Exit".
TEST_F(DuelTest, PlayerWhoNeverFinishesLoadingOnlyMeetsBots) {
  const auto isShunned = [&](const std::string& name) { return savedPlayer(name).contains("shunned"); };
  const auto leaveAfter = [&](Milliseconds time) {
    meet();
    load();
    duel(anna, "bootstrap_finished");
    pass(time);
    duel(anna, "retreat");
    EXPECT_EQ(endOf(anna), "NOT_STARTED");
  };
  for (int i = 0; i < 5; ++i) leaveAfter(31s);
  EXPECT_FALSE(isShunned("otto")) << "slow devices are tolerated a few times";
  leaveAfter(31s);
  EXPECT_TRUE(isShunned("otto"));
  EXPECT_FALSE(isShunned("anna"));

  pass(62s);
  for (int i = 0; i < 6; ++i) {
    meet();
    duel(otto, "able_to_bootstrap");
    pass(9s);  // just before the time to get ready is up
    duel(anna, "able_to_bootstrap");
    duel(anna, "bootstrap_finished");
    pass(25s);
    duel(anna, "retreat");
  }
  EXPECT_TRUE(isShunned("anna")) << "she never gives her opponents enough time";
}

TEST_F(DuelTest, RewardsForDuelsAgainstBotsAreLimited) {
  const auto fight = [&](const char* result) {
    enqueue(anna, true);
    takeBattle(anna);
    for (int turn = 1; turn <= 2; ++turn) place(anna, turn, dealt(anna), true);
    skipTime(15s);
    return anna.request("duel: fetch_results",
                        {{"uuid", battle["session_uuid"]}, {"extra", {{"result", result}}}});
  };
  const auto paidOf = [&](int fights) {
    int paid = 0;
    for (int i = 0; i < fights; ++i) paid += fight(i % 2 ? "victory" : "defeat")["softcurrency_gain"] > 0;
    return paid;
  };
  const auto wait = [&](int minutes) {
    for (int i = 0; i < 6 * minutes; ++i) {
      skipTime(10s);
      deliverMessages();
    }
  };
  EXPECT_EQ(paidOf(1), 1);
  wait(55);
  EXPECT_EQ(paidOf(12), 12);
  wait(6);
  EXPECT_EQ(paidOf(35), 28) << "the limit is for the last 60 minutes";
}

TEST_F(DuelTest, BotReplacesAnOpponentWhoDoesNotRespond) {
  meet();
  duel(anna, "able_to_bootstrap");
  EXPECT_EQ(enqueue(anna, true)["result"], "success");
  deliverMessages();
  EXPECT_THAT(anna.messages, IsEmpty());
  pass(10.5s);
  duel(anna, "able_to_bootstrap");  // late, because of a slow connection
  takeBattle(anna);
  EXPECT_EQ(battle["bot_match"], true);
  EXPECT_THAT(anna.messages, IsEmpty()) << "the bot comes without another search";
  const Record first = battle;
  enqueue(anna, true);
  takeBattle(anna);
  EXPECT_EQ(battle, first) << "a repeated request gets the same duel";
  duel(otto, "able_to_bootstrap");
}

// Players who leave a duel against a bot
struct BotDuelTest : DuelTest {
  // Clients that are on standby, and haven't logged out
  std::vector<std::deque<std::unique_ptr<Client>>> asleep;

  // Begins a duel against a bot, which moves first.
  Client& fight(const std::vector<const char*>& cards = {"c_yellow_imp"}) {
    Client& player = logIn("anna");
    enqueue(player, true);
    takeBattle(player);
    for (const char* card : cards) place(player, 1, card, true);
    return player;
  }
  bool playsOn() { return server->game().duels.fights("se@anna"); }
  void rest(double hours) {
    for (int minute = 0; minute < hours * 60; ++minute) skipTime(60s), runLoopTurn();
    deliverMessages();
  }
  Record restartGame() {
    Client& player = logIn("anna");
    player.request("users.fetch_own_data");
    EXPECT_FALSE(playsOn());
    EXPECT_EQ(savedPlayer("anna")["session"]["last_duel_uuid"], battle["session_uuid"])
        << "the login record names the duel";
    const Record results = duel(player, "fetch_results");
    EXPECT_FALSE(savedPlayer("anna")["session"].contains("last_duel_uuid"))
        << "the login record names the duel only once";
    return results;
  }
};

// The player may be offline because of a phone call, a tunnel or sleep. But a client that was restarted has
// forgotten the duel, which then ends.
TEST_F(BotDuelTest, DuelContinuesIfItsPlayerReturnsWithinADay) {
  const struct {
    double hours;
    bool saysGoodbye, waits;
  } cases[] = {{0.5, false, true}, {12, false, true}, {12, true, true}, {25, false, false}};
  for (const auto& [hours, saysGoodbye, waits] : cases) {
    fight();
    if (!saysGoodbye) asleep.push_back(std::exchange(clients, {}));
    closeAllClients();
    pass(60s);
    rest(hours);
    enqueue(logIn("eve"), true);  // any player who leaves triggers a check of old duels
    closeAllClients();
    pass(60s);
    EXPECT_EQ(playsOn(), waits) << hours;
    Client& back = logIn("anna");
    back.request("users.fetch_own_data", {{"given_up", Record::array()}});
    EXPECT_EQ(playsOn(), waits) << hours;
    restartGame();
  }
}

TEST_F(BotDuelTest, ThirdDuelLeftInADayIsADefeat) {
  editPlayer("anna", [](Record& player) {
    player["user"]["inv_items"]["items"]["sp_red_smash"] = {{"N", 3}, {"L", 0}};
    player["user"]["bonus_hp"] = 1;
  });
  const auto isPaid = [&](const Record& results) { return results.contains("rating_gain"); };
  const auto golden = [&] { return savedUser("anna")["inv_items"]["items"]["sp_red_smash"]["N"]; };
  for (const bool isLast : {false, true}) {
    fight({"c_yellow_imp", "sp_red_smash"});
    rest(0.1);
    const Record results = restartGame(), before = savedUser("anna");
    EXPECT_EQ(results["result"], "NOT_STARTED");
    EXPECT_EQ(results["is_last"], isLast);
    EXPECT_EQ(golden(), 3);
    EXPECT_EQ(before["bonus_hp"], 1);
    // The duel has already ended, but a different device has continued it and reports a victory.
    Client& late = *clients.back();
    EXPECT_FALSE(isPaid(late.request(
        "duel: fetch_results", {{"uuid", battle["session_uuid"]}, {"extra", {{"result", "victory"}}}})));
    EXPECT_EQ(savedUser("anna"), before);
    duel(late, "anim_done");
    EXPECT_EQ(endOf(late), "NOT_STARTED") << "the result of the other device doesn't count";
  }
  fight({"c_yellow_imp", "sp_red_smash"});
  rest(0.1);
  const Record lost = restartGame();
  EXPECT_EQ(lost["result"], "P1_GONE");
  EXPECT_EQ(lost["special_cards_used"], "sp_red_smash");
  EXPECT_EQ(golden(), 2);
  rest(25);
  fight();
  EXPECT_EQ(restartGame()["result"], "NOT_STARTED") << "the limit is per day";
}

// The player continues the duel while the server is down.
TEST_F(BotDuelTest, VictoryCountsIfTheServerWasDownDuringTheDuel) {
  const std::filesystem::path folder = testing::TempDir() + "morvane_duels_" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  const server::GameServer::Options options{.port = 0, .database = (folder / "server.db").string()};
  closeAllClients();
  restartServer(options);
  fight({"c_yellow_imp", "c_blue_sprite"});
  pass(2s);
  closeAllClients();
  stopServer();
  skipTime(40s);
  restartServer(options);
  const Record end = {{"uuid", battle["session_uuid"]}, {"extra", {{"result", "victory"}}}};
  EXPECT_EQ(logIn("anna").request("duel: fetch_results", end)["result"], "P1_VICTORY");
  closeAllClients();
  stopServer();
  std::filesystem::remove_all(folder);
}

TEST_F(DuelTest, PlayersWithIncompleteDecksAreNotMatched) {
  const Record deck = savedUser("anna")["deck1"];
  enqueue(anna);
  anna.request("deck.save", {{"deck_preset1", ""}});
  enqueue(otto);
  deliverMessages();
  EXPECT_THAT(otto.messages, IsEmpty());
  anna.request("deck.save", {{"deck_preset1", deck}});
  enqueue(anna);
  takeBattle(anna);
  EXPECT_EQ(battle["players"], Record::array({"se@otto", "se@anna"}));
}

TEST_F(DuelTest, PlayersMeetOnlyInTheirOwnOrTheNextLeague) {
  struct Case {
    int annas, ottos;
    bool annaIsBold, ottoIsBold, meet;
  };
  constexpr Case cases[] = {{0, 1, false, false, false}, {0, 1, false, true, false},
                            {0, 1, true, false, true},   {1, 0, false, true, true},
                            {0, 2, true, true, false},   {2, 2, false, false, true}};
  const Record boards = {"l1_morv_4x4", "l1_morv_5x5"};
  for (const auto& [annas, ottos, annaIsBold, ottoIsBold, meet] : cases) {
    server->game().change([&] {
      server->game().player("se@anna").user()["league"] = annas;
      server->game().player("se@otto").user()["league"] = ottos;
    });
    anna.request("matchmaker.enqueue", {{"v", 20}, {"maps_list", boards}, {"agressive_mode", annaIsBold}});
    otto.request("matchmaker.enqueue", {{"v", 20}, {"maps_list", boards}, {"agressive_mode", ottoIsBold}});
    deliverMessages();
    battle = anna.takeMessage("matchmaker.group_has_complete");
    EXPECT_EQ(!battle.is_null(), meet) << annas << " and " << ottos;
    if (meet) {
      EXPECT_EQ(battle["snapshot_id"], "l1_morv_5x5") << "on the other map whoever begins loses";
    }
    for (Client* client : {&anna, &otto}) {
      client->request("matchmaker.leave_queue");
      deliverMessages();
      client->messages.clear();
    }
  }
}

TEST_F(DuelTest, BotsHaveCardsAsStrongAsThePlayers) {
  server->game().change([&] {
    Record& user = server->game().player("se@anna").user();
    user["league"] = 2;
    user["bonus_hp"] = 1;
    Record& items = user["inv_items"]["items"];
    items["c_red_duelist"] = {{"N", 1}, {"L", 3}};
    items["c_red_general"] = {{"N", 1}, {"S", 1}};
    items["d_red_arrow"] = {{"N", 1}, {"L", 2}};
    user["deck1"] =
        "c_red_duelist:3;c_red_general:1;c_red_musketer:5;c_blue_sprite:5;c_green_driad:5;c_yellow_imp:1;"
        "d_red_arrow:4;d_blue_cascade:4;w_red_hatchet:4";
  });
  std::vector<std::string> met;
  std::set<int> begins;
  for (int i = 0; i < 12; ++i) {
    enqueue(anna);
    enqueue(anna, true);
    takeBattle(anna);
    const Record& computer = battle["ai"];
    lobby::DeckPreset deck(rules().items);
    deck.deserialize(computer["deck"].get<std::string>());
    EXPECT_TRUE(deck.complete()) << computer["deck"];
    std::map<std::uint32_t, std::uint32_t> units;  // number of unit cards by tier
    for (const auto& [id, copies] : deck.allIds()) {
      const auto& kind = *rules().items.find<lobby::InventoryCardSKU>(id);
      const bool isUnit = id.starts_with("c_");
      if (isUnit) units[kind.tier] += copies;
      const int level = runtime::toInteger(member(computer["grinds"], id));
      if (isUnit) {
        EXPECT_EQ(level, kind.tier == 2 ? 3 : 0) << id;
      }
    }
    EXPECT_THAT(units, ElementsAre(testing::Pair(1, 16), testing::Pair(2, 3), testing::Pair(3, 1)));
    for (const Record& id : computer["skilled_units"]) {
      EXPECT_EQ(rules().items.find<lobby::InventoryCardSKU>(id.get<std::string>())->tier, 3u)
          << id << ": only the player's general has a skill";
    }
    EXPECT_EQ(battle["se@anna"]["hp"], computer["hp"].get<int>() + 1)
        << "only the player gets the bonus health";
    begins.insert(first());
    EXPECT_NE(computer["avatar"], battle["se@anna"]["avatar"]);
    const std::string name = computer["name"];
    EXPECT_THAT(std::vector(met.end() - std::min<std::ptrdiff_t>(std::ssize(met), 3), met.end()),
                testing::Not(testing::Contains(name)));
    met.push_back(name);
  }
  EXPECT_THAT(begins, ElementsAre(1)) << "whoever begins on this map loses, so the bot does";
}

TEST_F(DuelTest, ClientReportsTheResultOfADuelAgainstABot) {
  enqueue(anna, true);
  takeBattle(anna);
  anna.request("matchmaker.leave_queue");  // the search was given up while the battle was on its way
  EXPECT_FALSE(savedPlayer("anna")["session"].contains("last_duel_uuid"));

  const std::pair<const char*, const char*> cases[] = {
      {"victory", "P1_VICTORY"}, {"defeat", "P2_VICTORY"},       {"draw", "DRAW"},
      {"retreat", "P1_RETREAT"}, {"boss_retreat", "P2_RETREAT"}, {"skip_turn_limit", "P1_VICTORY"},
      {"", "P2_VICTORY"}};
  for (const auto& [result, code] : cases) {
    const auto fight = [&](bool moves, double seconds) {
      enqueue(anna);
      enqueue(anna, true);
      takeBattle(anna);
      EXPECT_EQ(battle["bot_match"], true);
      const std::string name = battle["ai"]["name"];  // a bot with a saved record, and a picture of its own
      const auto standIn = server->database.find(server::Database::Table::players, "se@~" + name);
      EXPECT_EQ(battle["ai"]["rating"], standIn.value()["user"]["rating"]);
      for (int turn = 1; moves && turn <= 2; ++turn) place(anna, turn, dealt(anna), true);  // by both sides
      reportEnd(anna, 2, 2);  // ignored; only `fetch_results` ends duels against bots
      pass(seconds * 1s);
      Record extra;
      if (*result) extra = {{"result", result}};
      return anna.request("duel: fetch_results", {{"uuid", battle["session_uuid"]}, {"extra", extra}});
    };
    const Record results = fight(true, 60);
    EXPECT_EQ(results["result"], code) << result;
    EXPECT_LE(results["rating_elo_gain"], 11) << "bots count as weaker than the player";
    if (code == std::string("P2_VICTORY") || code == std::string("P1_RETREAT")) continue;
    EXPECT_EQ(fight(false, 60)["result"], "NOT_STARTED") << result << " without a move";
    EXPECT_EQ(fight(true, 1)["result"], "NOT_STARTED") << result << " in a second";
  }
  EXPECT_EQ(savedUser("anna")["stats"]["duels_played"], std::size(cases));
  EXPECT_EQ(savedUser("anna")["stats"]["duel_victories"], 3);
}

TEST_F(DuelTest, DuelUsesUpPlayedGoldenCardsAndPaysTheBonusesOfUnits) {
  Record player = savedPlayer("anna");
  player["user"]["inv_items"]["items"]["sp_red_smash"] = {{"N", 1}, {"L", 0}};
  player["user"]["inv_items"]["items"]["sp_blue_clone"] = {{"N", 1}, {"L", 1}};
  std::string deck = player["user"]["deck1"].get<std::string>() + ";sp_red_smash:1;sp_blue_clone:1";
  deck.replace(deck.find("c_blue_sprite:5"), 15, "c_blue_sprite:4;c_blue_miner:1");
  player["user"]["deck1"] = deck;
  player["user"]["deck2"] = "sp_red_smash:1";
  editPlayer("anna", [&](Record& saved) { saved = player; });
  begin();
  if (&side(first()) != &anna) {
    duel(otto, "skip_turn");
    battle["first_turn_player_index"] = 1 - first();
  }
  int turn = runtime::toInteger(member(anna.takeMessage("enemy_skip"), "turn"));
  std::string card = dealt(anna);
  for (const char* next :
       {"sp_red_smash", "sp_blue_clone", "c_blue_miner", "c_blue_miner", "c_blue_sprite"}) {
    EXPECT_FALSE(place(anna, turn, std::exchange(card, next), false, next).contains("__gameplay_error"));
  }
  EXPECT_TRUE(isRejected(anna.request("card.dissipate", {{"card_id", "sp_red_smash"}})))
      << "the card is in a duel";
  pass(15s);
  duel(anna, "retreat");
  const Record answer = duel(anna, "fetch_results");
  EXPECT_EQ(answer["special_cards_used"], "sp_red_smash;sp_blue_clone");
  EXPECT_THAT(answer["adjusted_deck"], testing::Not(HasSubstr("sp_red_smash")));
  EXPECT_THAT(answer["adjusted_deck"].get<std::string>(), HasSubstr("sp_blue_clone:1"));
  EXPECT_EQ(answer["bonus_catalysts"], 1) << "the bonus is paid once for each copy";
  const Record after = savedUser("anna");
  EXPECT_FALSE(after["inv_items"]["items"].contains("sp_red_smash"));
  EXPECT_EQ(after["deck2"], "");
  EXPECT_EQ(after["catalysts"], player["user"]["catalysts"].get<int>() + 1);
}

struct ArenaTest : DuelTest {
  static constexpr int bet = 10000;
  const Record maps = {{"v", 20}, {"maps_list", {"mode_arena"}}};
  Record room;
  net::Subscription updates = otto.link.subscribeChannel("/arena/room", [this](const Record& update) {
    EXPECT_EQ(update["type"], "roomupdate");
    room = runtime::parse(update["msg"].get<std::string>());
  });

  ArenaTest() {
    for (const char* name : {"anna", "otto"}) give(name, bet + 500);
  }
  void give(const std::string& name, int coins) {  // also raises the player to the top league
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
  int stake = bet;
  void meet() {
    EXPECT_EQ(offer(anna, stake)["result"], "success");
    pass(500ms);
    ASSERT_TRUE(room.is_array() && !room[0].is_null());
    EXPECT_EQ(accept(otto, room[0][5])["result"], "success");
    for (Client* client : {&anna, &otto}) takeBattle(*client);
    EXPECT_EQ(battle["snapshot_id"], "mode_arena");
  }
  void begin() {
    meet();
    load();
    for (Client* client : {&anna, &otto}) duel(*client, "bootstrap_finished");
  }
};

TEST_F(ArenaTest, WinnerGetsTheBetOfTheLoser) {
  const Record earned = savedUser("anna")["stats"]["softcurrency_earned"];
  begin();
  EXPECT_TRUE(isRejected(offer(anna))) << "the coins are in a bet";
  EXPECT_TRUE(isRejected(anna.request("shop.purchase", {{"sku_id", "bld_goldmine"}})))
      << "coins in a bet can't be spent";
  duel(otto, "retreat");
  EXPECT_EQ(savedCoins("anna"), 2 * bet + 500);
  EXPECT_EQ(savedCoins("otto"), 500) << "the bet is paid before the results are fetched";
  const Record won = duel(anna, "fetch_results"), lost = duel(otto, "fetch_results");
  EXPECT_EQ(won["arena"], true);
  EXPECT_EQ(won["softcurrency_gain"], bet);
  EXPECT_EQ(won["softcurrency"], 2 * bet + 500);
  EXPECT_EQ(lost["softcurrency_gain"], -bet);
  EXPECT_EQ(lost["softcurrency"], 500);
  EXPECT_EQ(won["rating_gain"], 0);
  EXPECT_EQ(savedUser("anna")["stats"]["duel_victories"], 1);
  EXPECT_EQ(savedUser("anna")["stats"]["softcurrency_earned"], earned) << "bets aren't counted as income";
}

// Without these limits, players could create accounts and win their coins.
TEST_F(ArenaTest, ArenaRejectsLowerLeaguesAndLimitsDailyWinnings) {
  stake = 50000;
  const auto refill = [&] {
    for (const char* name : {"anna", "otto"}) give(name, stake);
  };
  refill();
  for (const bool wins : {true, true, true, true, true, false, true, true}) {
    begin();
    duel(wins ? otto : anna, "retreat");
    deliverMessages();
    for (Client* client : {&anna, &otto}) client->messages.clear();
    refill();
  }
  const Record refusal = offer(anna);
  EXPECT_EQ(refusal["result"], "won_enough");
  EXPECT_EQ(refusal["won_a_day"], 300000);
  EXPECT_EQ(offer(otto)["result"], "success");
  const Record key = runtime::parse(server->game().arena.room())[0][5];
  EXPECT_EQ(accept(anna, key)["result"], "won_enough");

  Client& eve = logIn("eve");
  editPlayer("eve", [](Record& player) { player["user"]["free_soft_currency"] = 60000; });
  EXPECT_EQ(accept(eve, key)["result"], "other_league");
  EXPECT_EQ(offer(eve)["result"], "other_league");
}

// Lobbies show only six offers.
TEST_F(ArenaTest, HiddenArenaOffersReplaceVisibleOnesInTurn) {
  std::vector<Client*> players{&anna};
  for (const char* name : {"b", "c", "d", "e", "f", "g", "h"}) {
    players.push_back(&logIn(name));
    give(name, bet);
  }
  for (Client* player : players) {
    EXPECT_EQ(offer(*player)["result"], "success");
    skipTime(10ms);
  }
  const auto shown = [&] {
    std::string names;
    for (const Record& place : runtime::parse(server->game().arena.room()))
      names += place[0].get<std::string>()[3];
    return names;
  };
  EXPECT_EQ(shown(), "abcdefgh");
  pass(30.5s);
  EXPECT_EQ(shown(), "gbcdefha");
  pass(30s);
  EXPECT_EQ(shown(), "ghcdefab");
  players[3]->request("arena: deleteoffer");
  EXPECT_EQ(shown(), "ghcaefb");
  players[1]->request("arena: deleteoffer");
  pass(60s);
  EXPECT_EQ(shown(), "ghcaef") << "all offers are shown";
}

// Lobbies show only six offers, so six invalid ones would hide all others.
TEST_F(ArenaTest, ArenaOffersThatNobodyCanAcceptAreRejected) {
  const std::pair<int, Record> others[] = {{19, {"mode_arena"}}, {20, {"l1_morv_4x4"}}};
  for (const auto& [version, boards] : others) {
    const Record answer =
        otto.request("arena: createoffer", {{"v", version}, {"maps_list", boards}, {"bet", bet}});
    EXPECT_TRUE(answer.is_object() && answer["result"] != "success") << answer;
  }
  offer(anna);
  accept(otto, runtime::parse(server->game().arena.room())[0][5]);
  pass(10.5s);
  EXPECT_EQ(server->game().arena.room(), "[null]");
  EXPECT_EQ(offer(otto)["result"], "shunned");
}

TEST_F(ArenaTest, NobodyLosesTheBetIfAnArenaDuelIsDrawn) {
  begin();
  reportEnd(anna, 1, 1), reportEnd(otto, 1, 1);
  EXPECT_EQ(duel(anna, "fetch_results")["softcurrency_gain"], 0);
  EXPECT_EQ(savedCoins("anna"), bet + 500);
  EXPECT_EQ(savedCoins("otto"), bet + 500);
}

TEST_F(ArenaTest, ArenaOffersEndWhenTheirPlayersLeave) {
  const auto places = [&] {
    pass(500ms);
    std::string names;
    for (const Record& place : room)
      names += place.is_null() ? "-" : place[0].get<std::string>().substr(3, 1);
    return names;
  };
  EXPECT_TRUE(isRejected(offer(anna, bet + 1))) << "no such bet";
  EXPECT_TRUE(isRejected(offer(anna, 30000))) << "more coins than the player has";
  offer(anna);
  Client& eve = logIn("eve");
  give("eve", bet);
  offer(eve);
  EXPECT_EQ(places(), "ae");
  offer(eve);
  EXPECT_EQ(places(), "ae") << "only one offer for each player";
  EXPECT_TRUE(isRejected(accept(eve, room[1][5]))) << "players can't accept their own offer";
  EXPECT_TRUE(isRejected(otto.request("arena: acceptoffer",
                                      {{"v", 20}, {"maps_list", {"elsewhere"}}, {"key_lock", room[1][5]}})));
  anna.request("arena: deleteoffer");
  EXPECT_EQ(places(), "-e");

  // If the opponent doesn't respond, the player who was ready gets an offer in the room.
  const Record key = room[1][5];
  EXPECT_EQ(accept(otto, key)["result"], "success");
  EXPECT_EQ(places(), "--");
  EXPECT_EQ(accept(anna, key)["result"], "gone");
  takeBattle(otto);
  duel(otto, "able_to_bootstrap");
  pass(10.5s);
  EXPECT_EQ(places(), "o-");

  logIn("otto");
  Record asked;
  anna.link.serverPublish("/arena/command", {{"cmd", "fetchroom"}},
                          [&](const auto& answer) { asked = answer ? *answer : Record(); });
  EXPECT_TRUE(runUntil([&] { return !asked.is_null(); }));
  EXPECT_EQ(asked, "[null,null]") << "the offer ended with its session";
}
