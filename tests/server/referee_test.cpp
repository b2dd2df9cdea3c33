#include "server/referee.h"

#include "game_fixture.h"

// Both players have one health left. Placing a titan beside the opponent's imp wins.
struct RefereeTest : GameFixture {
  static constexpr int one = 0, two = 1;  // the players' sides; player one begins
  static constexpr char imp[] = "c_yellow_imp", titan[] = "c_blue_titan", flame[] = "d_red_flame",
                        catpaw[] = "w_yellow_catpaw";  // two units, a spell and a weapon

  static Record playerWithHand(const std::vector<std::string>& hand) {
    return {{"deck", "c_yellow_imp:5;c_blue_titan:2;w_yellow_catpaw:2;d_red_flame:3"},
            {"hand", hand},
            {"hp", 1},
            {"grinds", {{imp, 1}}},
            {"skilled_units", Record::array()}};
  }
  const Record battle = {{"session_uuid", "duel"},
                         {"players", {"one", "two"}},
                         {"one", playerWithHand({imp, flame, flame, catpaw})},
                         {"two", playerWithHand({titan, imp, catpaw})},
                         {"snapshot_id", "l1_morv_4x4"},
                         {"snapshot_setting", "air"},
                         {"turn_timeout", 40},
                         {"seed", 7},
                         {"first_turn_player_index", one}};
  // A battle in which this side moves first, and has an imp. The other side has a titan.
  Record battleBegunBy(int firstMover) const {
    Record begunBattle = battle;
    begunBattle["first_turn_player_index"] = firstMover;
    if (firstMover == two) std::swap(begunBattle["one"], begunBattle["two"]);
    return begunBattle;
  }

  struct Move {
    int side;
    std::string card = {};
    int cell = 0;
    std::string drawnCard = {};
    std::string kind = "turn";  // or "skip", or "pass", which exchanges a card
  };
  // The moves as the server logs them
  std::string logOf(const std::vector<Move>& moves) {
    auto hands = std::array{battle["one"]["hand"].get<std::vector<std::string>>(),
                            battle["two"]["hand"].get<std::vector<std::string>>()};
    std::string log;
    int turn = 0, side = one;
    for (const Move& move : moves) {
      if (move.side != side) ++turn;
      side = move.side;
      log += std::to_string(turn) + "," + std::to_string(side) + "," + move.kind;
      if (move.kind != "skip") {
        log += "," + move.card + "," + std::to_string(takeFromHand(hands[side], move.card)) + ",";
      }
      if (move.kind == "turn") log += std::to_string(move.cell) + ",";
      log += move.drawnCard + ";";
    }
    return log;
  }
  // Returns the place that the card had in the hand, or 0 if it wasn't there.
  static std::size_t takeFromHand(std::vector<std::string>& hand, const std::string& card) {
    const auto found = std::ranges::find(hand, card);
    if (found == hand.end()) return 0;
    const std::size_t place = found - hand.begin();
    hand.erase(found);
    return place;
  }
  // A request of a client that takes part in the duel
  static Record request(const char* command, const std::vector<std::pair<std::string, Record>>& fields = {}) {
    Record request = signedDuelFields("duel", "salt", fields);
    request["command"] = command;
    return request;
  }
  // Places the first card of the hand. `turn` counts from 1.
  static Record requestToPlace(const char* card, int cell, int turn) {
    return request("turn", {{"turn", turn},
                            {"card_id", card},
                            {"card_index", 0},
                            {"cell_id", cell},
                            {"my_hp", 1},
                            {"enemy_hp", 1},
                            {"my_turn_is_over", true},
                            {"fetched_card_id", nullptr}});
  }
  static int opponentOf(int side) { return side == one ? two : one; }

  // Lets the referee play these moves.
  server::Ruling settle(const std::vector<Move>& moves, int nextMover) {
    return server::settle(rules(), battle, logOf(moves), nextMover);
  }

  // A duel on the server. The test sends what the clients would send.
  struct ServersDuel {
    server::Game& game;
    std::string result;  // such as "P2_VICTORY"; empty until the duel ends
    server::Duel duel;

    ServersDuel(server::Game& game, const Record& battle, bool againstBot)
        : game(game),
          duel(game,
               {.battle = runtime::share(battle), .salt = "salt", .againstBot = againstBot, .version = 20},
               [this](const std::string& code) { result = code; }) {}
    void send(int side, const Record& request) {
      game.runTransaction([&] { duel.command(side, request); });
    }
    void leave(int side) {
      game.runTransaction([&] { duel.leave(side); });
    }
  };
};

// A unit fights the one beside it. Each player has one health left, so the first lost fight decides.
TEST_F(RefereeTest, RefereeFindsTheWinnerOfAFinishedBattle) {
  const Move impInCell0{.side = one, .card = imp, .cell = 0};
  const Move titanBesideIt{.side = two, .card = titan, .cell = 1};
  const server::Ruling ruling = settle({impInCell0, titanBesideIt}, /*nextMover=*/one);
  EXPECT_EQ(ruling.winner, two) << "the titan should have beaten the imp";
  EXPECT_EQ(ruling.reason, "the board has ended with 0 to 1") << "the health that is left";
}

TEST_F(RefereeTest, RefereeDecidesNothingWhileTheBoardGoesOn) {
  const server::Ruling atTheStart = settle(/*moves=*/{}, /*nextMover=*/one);
  EXPECT_EQ(atTheStart.reason, "the board goes on");
  EXPECT_EQ(atTheStart.winner, std::nullopt);

  // Player one can play a spell and a unit in the same turn. Exchanging a card takes a whole turn.
  const Move spell{.side = one, .card = flame, .cell = 12};
  const Move unit{.side = one, .card = imp, .cell = 0};
  const Move skippedTurn{.side = two, .kind = "skip"};
  const Move exchangedCard{.side = one, .card = flame, .drawnCard = titan, .kind = "pass"};
  const server::Ruling withoutFight = settle({spell, unit, skippedTurn, exchangedCard}, /*nextMover=*/two);
  EXPECT_EQ(withoutFight.reason, "the board goes on");
  EXPECT_EQ(withoutFight.winner, std::nullopt);
}

// The last move of each case is impossible.
TEST_F(RefereeTest, ImpossibleMoveLosesTheDuel) {
  const Move impInCell0{.side = one, .card = imp, .cell = 0};
  const Move titanInCell0{.side = two, .card = titan, .cell = 0};
  const Move weaponInCell0{.side = two, .card = catpaw, .cell = 0};
  const Move spell{.side = one, .card = flame, .cell = 12};  // cells 12 and 13 are for spells
  const Move secondSpell{.side = one, .card = flame, .cell = 13};
  const struct {
    const char* fault;
    std::vector<Move> moves;
  } cases[] = {
      {"a taken cell", {impInCell0, titanInCell0}},
      {"a cell that doesn't exist", {{.side = one, .card = imp, .cell = -1}}},
      {"a unit in a cell for spells", {{.side = one, .card = imp, .cell = 12}}},
      {"a weapon for the other's unit", {impInCell0, weaponInCell0}},
      {"a second spell in the same turn", {spell, secondSpell}},
      {"a card that isn't in the hand", {{.side = one, .card = titan, .cell = 0}}},
      {"a drawn card that isn't in the deck", {{.side = one, .card = imp, .drawnCard = "c_red_monk"}}},
  };
  for (const auto& [fault, moves] : cases) {
    const Move& impossibleMove = moves.back();
    const int cheater = impossibleMove.side;
    // A unit ends the turn. After other cards, the same player would move again.
    const bool endsTurn = impossibleMove.card == imp || impossibleMove.card == titan;
    const server::Ruling ruling = settle(moves, /*nextMover=*/endsTurn ? opponentOf(cheater) : cheater);
    EXPECT_EQ(ruling.reason, "move " + std::to_string(moves.size()) + " can't be played") << fault;
    EXPECT_EQ(ruling.winner, opponentOf(cheater)) << fault;
  }
}

// A turn ends with a unit, and spells can only be played before it. Player one breaks this rule.
TEST_F(RefereeTest, TurnsThatDontEndWithAUnitLoseTheDuel) {
  const Move spell{.side = one, .card = flame, .cell = 12};
  const Move unit{.side = one, .card = imp, .cell = 0};

  const server::Ruling withoutUnit = settle({spell}, /*nextMover=*/two);
  EXPECT_EQ(withoutUnit.reason, "move 1 can't be played") << "after a spell, the turn should go on";
  EXPECT_EQ(withoutUnit.winner, two);

  const server::Ruling spellAfterUnit = settle({unit, spell}, /*nextMover=*/one);
  EXPECT_EQ(spellAfterUnit.reason, "move 1 can't be played") << "after a unit, the turn should end";
  EXPECT_EQ(spellAfterUnit.winner, two);
}

TEST_F(RefereeTest, RefereeDecidesNothingIfTheMapIsUnknown) {
  Record battleOnUnknownMap = battle;
  battleOnUnknownMap["snapshot_id"] = "nowhere";
  const server::Ruling ruling = server::settle(rules(), battleOnUnknownMap, /*moves=*/"", /*nextMover=*/one);
  EXPECT_EQ(ruling.reason, "the referee can't begin");
}

TEST_F(RefereeTest, RefereeDecidesNothingWithoutTheBattleModule) {
  // An installation with the game's assets, but without its battle module
  const TemporaryFolder folder("without_battles");
  std::filesystem::create_directory_symlink(applicationFolder() / "assets", folder.path / "assets");
  const server::Rules rulesOfInstallation(folder.path / "assets");

  const server::Ruling ruling = server::settle(rulesOfInstallation, battle, /*moves=*/"", /*nextMover=*/one);
  EXPECT_THAT(ruling.reason, testing::StartsWith("there is no referee: module"));
  EXPECT_EQ(ruling.outcome, server::Ruling::Outcome::undecided);
}

// Both players have one health left, and the winner's titan beats the loser's imp. If the loser's client
// doesn't confirm the end, the server finds the winner by replaying the moves.
TEST_F(RefereeTest, BadLoserCantPreventAVictory) {
  constexpr int loser = one, winner = two;
  struct Report {
    int side;
    Record request;
  };
  const auto endWithHealth = [](int own, int opponents) {
    return request("endgame_check", {{"my_hp", own}, {"enemy_hp", opponents}});
  };
  // Clients send this if their board continues after a move, and also when they reconnect.
  const Record boardContinues = request("anim_done");
  const Report victory{winner, endWithHealth(1, 0)};
  const Report winnerReconnects{winner, boardContinues};
  const Report winnerGivesUp{winner, request("retreat")};
  const Report loserClaimsVictory{loser, endWithHealth(1, 0)};
  const Report loserClaimsImpossibleMove{loser, endWithHealth(2, 2)};  // 2 to 2 means an impossible move
  const Report losersBoardContinues{loser, boardContinues};
  const Report loserSkipsTurn{loser, request("skip_turn")};
  const struct {
    const char* what;
    std::vector<Report> reports;
    bool winnerLeaves = false;  // after the reports
  } cases[] = {
      {"the loser claims a victory, too", {victory, loserClaimsVictory}},
      {"the loser claims that the last move is impossible", {victory, loserClaimsImpossibleMove}},
      {"the loser's board continues", {victory, losersBoardContinues}},
      {"the loser plays on", {victory, losersBoardContinues, loserSkipsTurn}},
      {"the loser plays on, and nothing arrives from the winner", {loserSkipsTurn}},
      {"the loser is silent, and the winner reconnects", {winnerReconnects, victory}},
      {"the loser is silent until the winner leaves", {victory}, /*winnerLeaves=*/true},
      {"the loser is silent until the winner gives up", {victory, winnerGivesUp}},
  };
  for (const auto& [what, reports, winnerLeaves] : cases) {
    ServersDuel duel(server->game(), battle, /*againstBot=*/false);
    for (const char* command : {"able_to_bootstrap", "bootstrap_finished"}) {  // both load the battle
      for (const int side : {one, two}) duel.send(side, request(command));
    }
    duel.send(loser, requestToPlace(imp, /*cell=*/0, /*turn=*/1));
    duel.send(winner, requestToPlace(titan, /*cell=*/1, /*turn=*/2));

    for (const auto& [side, report] : reports) {
      const bool isRunning = duel.result.empty();
      if (isRunning) duel.send(side, report);
    }
    if (winnerLeaves) duel.leave(winner);
    if (duel.result.empty()) letTimePass(101s);  // a turn of 40 s, and 60 s overtime
    EXPECT_EQ(duel.result, "P2_VICTORY") << what;
  }
}

// Players may close the game shortly before the end, so that their clients don't report it. The side that
// moves first has an imp, and the other one wins by placing a titan beside it.
TEST_F(RefereeTest, RefereeFindsTheUnreportedEndOfADuelAgainstABot) {
  constexpr int player = one, bot = two;
  struct PlacedCard {
    const char* card;
    int cell;
  };
  const PlacedCard impInCell0{imp, 0}, titanBesideIt{titan, 1}, titanInCell0{titan, 0};
  const struct {
    const char* what;
    int firstMover;
    std::vector<PlacedCard> cards;  // placed in turns
    const char* result;             // P1 is the player
  } cases[] = {
      {"the bot has won", player, {impInCell0, titanBesideIt}, "P2_VICTORY"},
      {"the player has won", bot, {impInCell0, titanBesideIt}, "P1_VICTORY"},
      {"nobody has won yet", player, {impInCell0}, "BROKEN_OFF"},
      {"the cell is taken, so a report must have got lost", player, {impInCell0, titanInCell0}, "BROKEN_OFF"},
      {"nothing has happened", player, {}, "NOT_STARTED"},
  };
  for (const auto& [what, firstMover, cards, expectedResult] : cases) {
    ServersDuel duel(server->game(), battleBegunBy(firstMover), /*againstBot=*/true);
    int turn = 0;
    for (const auto& [card, cell] : cards) {
      ++turn;
      const Record move = requestToPlace(card, cell, turn);
      duel.send(player, move);  // the player's client also reports the bot's moves
    }
    duel.leave(player);
    EXPECT_EQ(duel.result, expectedResult) << what;
  }
}
