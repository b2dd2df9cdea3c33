#include "server/referee.h"

#include "game_fixture.h"

// Both players have one health left. Placing a titan beside the opponent's imp wins.
struct RefereeTest : GameFixture {
  static Record player(const std::vector<std::string>& hand) {
    return {{"deck", "c_yellow_imp:5;c_blue_titan:2;w_yellow_catpaw:2;d_red_flame:3"},
            {"hand", hand},
            {"hp", 1},
            {"grinds", {{"c_yellow_imp", 1}}},
            {"skilled_units", Record::array()}};
  }
  const Record battle = {{"session_uuid", "duel"},
                         {"players", {"one", "two"}},
                         {"one", player({"c_yellow_imp", "d_red_flame", "d_red_flame", "w_yellow_catpaw"})},
                         {"two", player({"c_blue_titan", "c_yellow_imp", "w_yellow_catpaw"})},
                         {"snapshot_id", "l1_morv_4x4"},
                         {"snapshot_setting", "air"},
                         {"turn_timeout", 40},
                         {"seed", 7},
                         {"first_turn_player_index", 0}};
};

TEST_F(RefereeTest, RefereeFindsTheWinnerOrTheCheater) {
  constexpr int one = 0, two = 1, nobody = -1;
  const struct {
    const char* what;
    std::string log;
    int mover, winner;
    const char* reason;
  } cases[] = {
      {"nothing has happened", "", one, nobody, "the board goes on"},
      {"a titan", "0,0,turn,c_yellow_imp,0,0,;1,1,turn,c_blue_titan,0,1,c_yellow_imp;", one, two,
       "the board has ended with 0 to 1"},
      {"a turn with a support, a skipped and a passed one",
       "0,0,turn,d_red_flame,1,12,;0,0,turn,c_yellow_imp,0,0,;1,1,skip;2,0,pass,d_red_flame,0,c_blue_titan;",
       two, nobody, "the board goes on"},
      {"a taken cell", "0,0,turn,c_yellow_imp,0,0,;1,1,turn,c_blue_titan,0,0,;", one, one,
       "move 2 can't be played"},
      {"a cell that doesn't exist", "0,0,turn,c_yellow_imp,0,-1,;", two, two, "move 1 can't be played"},
      {"a cell for spells", "0,0,turn,c_yellow_imp,0,12,;", two, two, "move 1 can't be played"},
      {"a weapon for the other's unit", "0,0,turn,c_yellow_imp,0,0,;1,1,turn,w_yellow_catpaw,2,0,;", two, one,
       "move 2 can't be played"},
      {"a second support", "0,0,turn,d_red_flame,1,12,;0,0,turn,d_red_flame,1,13,;", one, two,
       "move 2 can't be played"},
      {"a support in place of a unit", "0,0,turn,d_red_flame,1,12,;", two, two, "move 1 can't be played"},
      {"a unit that doesn't end the turn", "0,0,turn,c_yellow_imp,0,0,;0,0,turn,d_red_flame,0,12,;", one, two,
       "move 1 can't be played"},
      {"a card that isn't in the hand", "0,0,turn,c_blue_titan,0,0,;", two, two, "move 1 can't be played"},
      {"a drawn card that isn't in the deck", "0,0,turn,c_yellow_imp,0,0,c_red_monk;", two, two,
       "move 1 can't be played"},
  };
  for (const auto& example : cases) {
    const server::Ruling ruling = server::settle(rules(), battle, example.log, example.mover);
    EXPECT_EQ(ruling.reason, example.reason) << example.what;
    EXPECT_EQ(ruling.winner.value_or(nobody), example.winner) << example.what;
  }
}

TEST_F(RefereeTest, RefereeDecidesNothingIfTheBoardCantBeLoaded) {
  Record nowhere = battle;
  nowhere["snapshot_id"] = "nowhere";
  EXPECT_EQ(server::settle(rules(), nowhere, "", 0).reason, "the referee can't begin");

  const std::filesystem::path folder =
      std::filesystem::temp_directory_path() / ("without_battles" + std::to_string(getpid()));
  std::filesystem::create_directories(folder);
  std::filesystem::remove(folder / "assets");
  std::filesystem::create_directory_symlink(applicationFolder() / "assets", folder / "assets");
  const server::Ruling ruling = server::settle(server::Rules(folder / "assets"), battle, "", 0);
  EXPECT_THAT(ruling.reason, testing::StartsWith("there is no referee: module"));
  EXPECT_FALSE(ruling.winner || ruling.isUnfinished);
  std::filesystem::remove_all(folder);
}

// The winner gets the victory even if the loser reports something wrong or nothing at all.
TEST_F(RefereeTest, BadLoserCantPreventAVictory) {
  constexpr int loser = 0, winner = 1;
  const std::string salt = "salt";
  const auto battleAgainstComputer = runtime::share(battle);
  using Fields = std::vector<std::pair<std::string, Record>>;
  struct Word {
    int side;
    const char* command;
    Fields fields = {};
  };
  const auto end = [](int side, int mine, int theirs) {
    return Word{side, "endgame_check", {{"my_hp", mine}, {"enemy_hp", theirs}}};
  };
  const Word victory = end(winner, 1, 0), goesOn{loser, "anim_done"}, skip{loser, "skip_turn"};
  const struct {
    const char* what;
    std::vector<Word> words;
  } cases[] = {
      {"the loser claims a victory, too", {victory, end(loser, 1, 0)}},
      {"the loser claims that the last move can't be played", {victory, end(loser, 2, 2)}},
      {"the loser's board goes on", {victory, goesOn}},
      {"the loser is silent, and the winner loses the connection", {{winner, "anim_done"}, victory}},
      {"the loser plays on", {victory, goesOn, skip}},
      {"the loser is silent until the winner leaves", {victory, {winner, "leave"}}},
      {"the loser is silent until the winner gives up", {victory, {winner, "retreat"}}},
      {"the loser plays on, and the winner loses the connection", {skip}},
  };
  for (const auto& example : cases) {
    std::string code;
    server::Game& game = server->game();
    server::Duel duel(game, {battleAgainstComputer, salt, false, 20},
                      [&](const std::string& given) { code = given; });
    const auto say = [&](const Word& word) {
      if (!code.empty()) return;
      Record request = signedDuelFields("duel", salt, word.fields);
      request["command"] = word.command;
      const bool leaves = word.command == std::string("leave");
      game.change([&] { leaves ? duel.leave(word.side) : void(duel.command(word.side, request)); });
    };
    const auto place = [&](int side, const char* card, int cell) {
      say({side,
           "turn",
           {{"turn", side + 1},
            {"card_id", card},
            {"card_index", 0},
            {"cell_id", cell},
            {"my_hp", 1},
            {"enemy_hp", 1},
            {"my_turn_is_over", true},
            {"fetched_card_id", nullptr}}});
    };
    for (const char* command : {"able_to_bootstrap", "bootstrap_finished"}) {
      for (const int side : {0, 1}) say({side, command});
    }
    place(loser, "c_yellow_imp", 0);
    place(winner, "c_blue_titan", 1);
    for (const Word& word : example.words) say(word);
    if (code.empty()) pass(101s);
    EXPECT_EQ(code, "P2_VICTORY") << example.what;
  }
}

// Players may close the game shortly before the end, so that their clients don't report it.
TEST_F(RefereeTest, RefereeFindsTheUnreportedEndOfADuelAgainstABot) {
  struct Move {
    const char* card;
    int cell;
  };
  const struct {
    const char* what;
    std::vector<Move> moves;
    int first;
    const char* code;
  } cases[] = {
      {"a defeat", {{"c_yellow_imp", 0}, {"c_blue_titan", 1}}, 0, "P2_VICTORY"},
      {"a victory", {{"c_yellow_imp", 0}, {"c_blue_titan", 1}}, 1, "P1_VICTORY"},
      {"it goes on", {{"c_yellow_imp", 0}}, 0, server::Duel::brokenOff},
      {"a move got lost", {{"c_yellow_imp", 0}, {"c_blue_titan", 0}}, 0, server::Duel::brokenOff},
      {"nothing has happened", {}, 0, "NOT_STARTED"},
  };
  for (const auto& [what, moves, first, code] : cases) {
    Record fought = battle;
    fought["first_turn_player_index"] = first;
    if (first == 1) std::swap(fought["one"], fought["two"]);  // the second player has the titan
    std::string heard;
    server::Game& game = server->game();
    server::Duel duel(game, {runtime::share(fought), "salt", true, 20},
                      [&](const std::string& given) { heard = given; });
    int turn = 0;
    for (const auto& [card, cell] : moves) {
      Record request = signedDuelFields("duel", "salt",
                                        {{"turn", ++turn},
                                         {"card_id", card},
                                         {"card_index", 0},
                                         {"cell_id", cell},
                                         {"my_hp", 1},
                                         {"enemy_hp", 1},
                                         {"my_turn_is_over", true},
                                         {"fetched_card_id", nullptr}});
      request["command"] = "turn";
      game.change([&] { duel.command(0, request); });
    }
    game.change([&] { duel.leave(0); });
    EXPECT_EQ(heard, code) << what;
  }
}
