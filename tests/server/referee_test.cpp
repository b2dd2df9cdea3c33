#include "server/referee.h"

#include "game_fixture.h"

// Both players have one health left. Placing a titan beside the opponent's imp wins.
struct RefereeTest : GameFixture {
  static constexpr int one = 0, two = 1, nobody = -1;  // the players' sides; player one begins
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

  struct Move {
    int side;
    std::string card = {};
    int cell = 0;
    int placeInHand = 0;
    std::string drawnCard = {};
    std::string kind = "turn";  // or "skip", or "pass", which exchanges a card
  };
  // The moves as the server logs them
  static std::string logOf(const std::vector<Move>& moves) {
    std::string log;
    int turn = 0, side = one;
    for (const Move& move : moves) {
      if (move.side != side) ++turn;
      side = move.side;
      log += std::to_string(turn) + "," + std::to_string(side) + "," + move.kind;
      if (move.kind != "skip") log += "," + move.card + "," + std::to_string(move.placeInHand) + ",";
      if (move.kind == "turn") log += std::to_string(move.cell) + ",";
      log += move.drawnCard + ";";
    }
    return log;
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
  static server::Ruling settle(const Record& battle, const std::vector<Move>& moves, int nextMover) {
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

// Each player has one health left, so the first lost fight decides.
TEST_F(RefereeTest, RefereeFindsTheWinnerIfTheBoardHasEnded) {
  const Move impInCell0{.side = one, .card = imp, .cell = 0};
  const Move titanBesideIt{.side = two, .card = titan, .cell = 1, .drawnCard = imp};
  const Move spell{.side = one, .card = flame, .cell = 12, .placeInHand = 1};
  const Move skippedTurn{.side = two, .kind = "skip"};
  const Move exchangedCard{.side = one, .card = flame, .drawnCard = titan, .kind = "pass"};
  const struct {
    const char* what;
    std::vector<Move> moves;
    int nextMover, winner;
    const char* reason;
  } cases[] = {
      {"nothing has happened", {}, one, nobody, "the board goes on"},
      {"a titan beats the imp", {impInCell0, titanBesideIt}, one, two, "the board has ended with 0 to 1"},
      {"nobody has fought",
       {spell, impInCell0, skippedTurn, exchangedCard},
       two,
       nobody,
       "the board goes on"},
  };
  for (const auto& [what, moves, nextMover, winner, reason] : cases) {
    const server::Ruling ruling = settle(battle, moves, nextMover);
    EXPECT_EQ(ruling.reason, reason) << what;
    EXPECT_EQ(ruling.winner.value_or(nobody), winner) << what;
  }
}

// In a turn, a player may place one spell or weapon, and then has to place a unit, which ends the turn.
TEST_F(RefereeTest, ImpossibleMoveLosesTheDuel) {
  const Move impInCell0{.side = one, .card = imp, .cell = 0};
  const Move titanInCell0{.side = two, .card = titan, .cell = 0};
  const Move weaponInCell0{.side = two, .card = catpaw, .cell = 0, .placeInHand = 2};
  const Move spell{
      .side = one, .card = flame, .cell = 12, .placeInHand = 1};  // cells 12 and 13 are for spells
  const Move secondSpell{.side = one, .card = flame, .cell = 13, .placeInHand = 1};
  const Move spellAfterUnit{.side = one, .card = flame, .cell = 12};
  const struct {
    const char* what;
    std::vector<Move> moves;
    bool lastMoveEndsTurn;
    int impossibleMove = 1;  // counts from 1
  } cases[] = {
      {"a taken cell", {impInCell0, titanInCell0}, true, 2},
      {"a cell that doesn't exist", {{.side = one, .card = imp, .cell = -1}}, true},
      {"a unit in a cell for spells", {{.side = one, .card = imp, .cell = 12}}, true},
      {"a weapon for the other's unit", {impInCell0, weaponInCell0}, false, 2},
      {"a second spell", {spell, secondSpell}, false, 2},
      {"a spell in place of a unit", {spell}, true},
      {"a unit that doesn't end the turn", {impInCell0, spellAfterUnit}, false},
      {"a card that isn't in the hand", {{.side = one, .card = titan, .cell = 0}}, true},
      {"a drawn card that isn't in the deck", {{.side = one, .card = imp, .drawnCard = "c_red_monk"}}, true},
  };
  for (const auto& [what, moves, lastMoveEndsTurn, impossibleMove] : cases) {
    const int lastMover = moves.back().side;
    const int nextMover = lastMoveEndsTurn ? opponentOf(lastMover) : lastMover;
    const server::Ruling ruling = settle(battle, moves, nextMover);
    EXPECT_EQ(ruling.reason, "move " + std::to_string(impossibleMove) + " can't be played") << what;

    const int cheater = moves[impossibleMove - 1].side;
    EXPECT_EQ(ruling.winner.value_or(nobody), opponentOf(cheater)) << what;
  }
}

TEST_F(RefereeTest, RefereeDecidesNothingIfTheMapIsUnknown) {
  Record battleOnUnknownMap = battle;
  battleOnUnknownMap["snapshot_id"] = "nowhere";
  const server::Ruling ruling = settle(battleOnUnknownMap, /*moves=*/{}, /*nextMover=*/one);
  EXPECT_EQ(ruling.reason, "the referee can't begin");
}

TEST_F(RefereeTest, RefereeDecidesNothingWithoutTheBattleModule) {
  // An installation with the game's assets, but without its battle module
  const TemporaryFolder folder("without_battles");
  std::filesystem::create_directory_symlink(applicationFolder() / "assets", folder.path / "assets");
  const server::Rules rulesOfInstallation(folder.path / "assets");

  const server::Ruling ruling = server::settle(rulesOfInstallation, battle, /*moves=*/"", /*nextMover=*/one);
  EXPECT_THAT(ruling.reason, testing::StartsWith("there is no referee: module"));
  EXPECT_FALSE(ruling.winner || ruling.isUnfinished) << "nothing should be decided";
}

// The winner's last move ends the board. The winner gets the victory even if the loser's client reports
// something wrong or nothing at all.
TEST_F(RefereeTest, BadLoserCantPreventAVictory) {
  constexpr int loser = one, winner = two;
  struct Report {
    int side;
    Record request;
  };
  const auto endWithHealth = [](int own, int opponents) {
    return request("endgame_check", {{"my_hp", own}, {"enemy_hp", opponents}});
  };
  const Report victory{winner, endWithHealth(1, 0)};
  const Report winnerReconnects{winner, request("anim_done")};
  const Report winnerGivesUp{winner, request("retreat")};
  const Report loserClaimsVictory{loser, endWithHealth(1, 0)};
  const Report loserCantPlayLastMove{loser, endWithHealth(2, 2)};
  const Report losersBoardGoesOn{loser, request("anim_done")};
  const Report loserSkipsTurn{loser, request("skip_turn")};
  const struct {
    const char* what;
    std::vector<Report> reports;
    bool winnerLeaves = false;  // after the reports
  } cases[] = {
      {"the loser claims a victory, too", {victory, loserClaimsVictory}},
      {"the loser claims that the last move can't be played", {victory, loserCantPlayLastMove}},
      {"the loser's board goes on", {victory, losersBoardGoesOn}},
      {"the loser is silent, and the winner loses the connection", {winnerReconnects, victory}},
      {"the loser plays on", {victory, losersBoardGoesOn, loserSkipsTurn}},
      {"the loser is silent until the winner leaves", {victory}, /*winnerLeaves=*/true},
      {"the loser is silent until the winner gives up", {victory, winnerGivesUp}},
      {"the loser plays on, and the winner loses the connection", {loserSkipsTurn}},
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

// Players may close the game shortly before the end, so that their clients don't report it. Both sides have
// one health left, so the titan's side wins by beating the imp beside it.
TEST_F(RefereeTest, RefereeFindsTheUnreportedEndOfADuelAgainstABot) {
  constexpr int player = one, bot = two;
  struct PlacedCard {
    const char* card;
    int cell;
  };
  const PlacedCard impInCell0{imp, 0}, titanBesideIt{titan, 1}, titanInTheSameCell{titan, 0};
  const struct {
    const char* what;
    std::vector<PlacedCard> cards;  // placed in turns; the titan belongs to the side that moves second
    int firstMover;
    const char* result;  // P1 is the player
  } cases[] = {
      {"a defeat", {impInCell0, titanBesideIt}, player, "P2_VICTORY"},
      {"a victory", {impInCell0, titanBesideIt}, bot, "P1_VICTORY"},
      {"it goes on", {impInCell0}, player, "BROKEN_OFF"},
      {"a move got lost", {impInCell0, titanInTheSameCell}, player, "BROKEN_OFF"},
      {"nothing has happened", {}, player, "NOT_STARTED"},
  };
  for (const auto& [what, cards, firstMover, expectedResult] : cases) {
    Record botBattle = battle;
    botBattle["first_turn_player_index"] = firstMover;
    // The side that moves first has the imp, and the other one the titan.
    if (firstMover == bot) std::swap(botBattle["one"], botBattle["two"]);
    ServersDuel duel(server->game(), botBattle, /*againstBot=*/true);

    int turn = 0;
    for (const auto& [card, cell] : cards) {
      ++turn;
      duel.send(player,
                requestToPlace(card, cell, turn));  // the player's client also reports the bot's moves
    }
    duel.leave(player);
    EXPECT_EQ(duel.result, expectedResult) << what;
  }
}
