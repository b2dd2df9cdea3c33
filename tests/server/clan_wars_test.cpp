#include <filesystem>
#include <random>

#include "game_fixture.h"
#include "lobby/data/clan_war.h"
#include "server/clan_war.h"

using server::ClanWar, server::DrawnField, server::WarField;
using testing::ElementsAre, testing::HasSubstr;

// Turns, on an open field of six by six cells. Neighbours of (2, 2) are (2, 1), (2, 3), and in the columns
// beside it (1, 1), (1, 2), (3, 1) and (3, 2).
struct WarTurnsTest : GameFixture {
  struct Army {
    int hp, x, y, spells = 10, weapons = 20;
  };
  static ClanWar war(const std::vector<Army>& blue, const std::vector<Army>& red, int turns = 9) {
    const Record tiles = {{"data", std::vector<int>(36, 1)}}, marks = {{"data", std::vector<int>(36, 0)}};
    const Record lands = {{{"source", "tiles/grass.tsx"}, {"firstgid", 1}},
                          {{"source", "tiles/marks.tsx"}, {"firstgid", 101}}};
    const Record map = {{"width", 6}, {"height", 6}, {"tilesets", lands}, {"layers", {tiles, marks}}};
    Record snapshot = {{"turn", 1}, {"total_turns", turns}, {"map_file", map.dump()}};
    for (const auto* team : {&blue, &red}) {
      for (const Army& army : *team) {
        snapshot["players_info"].push_back(
            {{"team", team == &red ? 1 : 0}, {"spells", army.spells}, {"weapons", army.weapons}});
        snapshot["players_state"].push_back(
            {{"hp", army.hp}, {"x", army.x}, {"y", army.y}, {"nx", army.x}, {"ny", army.y}});
      }
    }
    return {rules(), {{"id", "war"}, {"snapshot", snapshot}}};
  }
  static std::vector<std::uint32_t> health(const ClanWar& war) { return of(war, &ClanWar::Fighter::hp); }
  static std::vector<std::uint32_t> damage(const ClanWar& war) { return of(war, &ClanWar::Fighter::dmg); }
  static std::vector<std::uint32_t> of(const ClanWar& war, std::uint32_t ClanWar::Fighter::*value) {
    std::vector<std::uint32_t> values;
    for (const auto& fighter : war.fighters()) values.push_back(fighter.*value);
    return values;
  }
  template <class Call>
  static std::string refusal(Call&& call) {
    try {
      call();
      return "";
    } catch (const server::CodedRefusal& refusal) {
      return refusal.what();
    }
  }
};

TEST_F(WarTurnsTest, FightersAreStrengthenedBeforeTheyAreWeakened) {
  ClanWar war = this->war({{100, 0, 0}, {5, 0, 1}}, {{15, 4, 0}, {100, 4, 1, 30}});
  war.strengthen(0, 1);
  war.weaken(3, 1);
  war.weaken(0, 2);
  war.weaken(1, 2);
  war.strengthen(3, 2);
  const auto fallen = war.endTurn();
  EXPECT_THAT(health(war), ElementsAre(100, 0, 15, 100)) << "20 more and 30 less, 20 more and 20 less";
  EXPECT_THAT(damage(war), ElementsAre(10, 10, 0, 25)) << "no more than the health that was left";
  ASSERT_EQ(fallen.size(), 1u);
  EXPECT_EQ(fallen[0].victim, 1u);
  EXPECT_FALSE(fallen[0].killer.has_value());
}

TEST_F(WarTurnsTest, FightersStrikeBeforeTheyMove) {
  // The damage of a strike is a fifth of the striker's health, that of striking back a tenth.
  ClanWar hard = war({{100, 2, 2}}, {{60, 2, 3}});
  hard.move(0, {2, 3});
  EXPECT_TRUE(hard.endTurn().empty());
  EXPECT_THAT(health(hard), ElementsAre(94, 40));
  EXPECT_THAT(damage(hard), ElementsAre(20, 6));
  EXPECT_THAT(of(hard, &ClanWar::Fighter::y), ElementsAre(2, 3)) << "he doesn't move while the enemy lives";

  ClanWar deadly = war({{100, 2, 2}, {40, 1, 2}}, {{21, 2, 3}, {50, 5, 5}});
  deadly.move(0, {2, 3});
  deadly.move(1, {2, 3});
  const auto fallen = deadly.endTurn();
  EXPECT_THAT(health(deadly), ElementsAre(97, 37, 0, 50));
  EXPECT_THAT(damage(deadly), ElementsAre(15, 6, 6, 0)) << "21 in total, split 20 to 8";
  EXPECT_EQ(fallen[0].killer, 0u);
  EXPECT_THAT(of(deadly, &ClanWar::Fighter::y), ElementsAre(3, 2, 3, 5))
      << "the stronger one gets the free cell";

  ClanWar narrow = war({{50, 2, 2}, {40, 1, 3}}, {{40, 3, 3}, {40, 2, 5}});
  narrow.move(1, {2, 3});
  narrow.move(2, {2, 3});
  narrow.move(3, {2, 4});
  narrow.endTurn();
  EXPECT_THAT(of(narrow, &ClanWar::Fighter::x), ElementsAre(2, 1, 3, 2))
      << "of equally strong fighters nobody gets the cell";
  EXPECT_THAT(of(narrow, &ClanWar::Fighter::y), ElementsAre(2, 3, 3, 4));
}

TEST_F(WarTurnsTest, ImpossibleWarActionsAreRejected) {
  ClanWar war = this->war({{100, 2, 2}, {100, 2, 1}, {0, 0, 0}}, {{100, 2, 3}, {100, 5, 5}, {0, 1, 1}});
  const auto before = war.record();
  const auto move = [&](int col, int row) { return refusal([&] { war.move(0, {col, row}); }); };
  EXPECT_EQ(move(4, 2), "no_way");
  EXPECT_EQ(move(1, 3), "no_way") << "a cell has only six neighbours";
  EXPECT_EQ(move(2, 2), "no_way");
  EXPECT_EQ(move(2, 1), "no_room") << "a friend stands there";
  for (const std::size_t whom : {0, 1, 2, 5, 6}) {
    EXPECT_EQ(refusal([&] { war.weaken(0, whom); }), "no_target") << whom;
  }
  for (const std::size_t whom : {0, 2, 3, 5, 6}) {
    EXPECT_EQ(refusal([&] { war.strengthen(0, whom); }), "no_target") << whom;
  }
  EXPECT_EQ(refusal([&] { war.weaken(2, 3); }), "dead");
  EXPECT_EQ(war.record(), before);
  EXPECT_EQ(move(1, 1), "");
  EXPECT_EQ(move(2, 3), "repeat_action");
  war.endTurn();
  EXPECT_EQ(move(1, 2), "") << "the next turn allows another move";
  EXPECT_EQ(war.fighters()[0].lastActed, 1u);
}

TEST_F(WarTurnsTest, WarsEndWithTheLastTurnOrADefeatedTeam) {
  struct Case {
    const char* how;
    Army blue, red;
    bool blueWeakens, redWeakens;
    int winner;
  };
  const Case cases[] = {{"more damage", {50, 0, 0, 9}, {90, 5, 5, 10}, true, true, 1},
                        {"more health", {50, 0, 0}, {60, 5, 5}, false, false, 1},
                        {"nothing", {50, 0, 0}, {50, 5, 5}, false, false, 0}};
  for (const auto& [how, blue, red, blueWeakens, redWeakens, winner] : cases) {
    ClanWar war = this->war({blue}, {red}, 2);
    if (blueWeakens) war.weaken(0, 1);
    if (redWeakens) war.weaken(1, 0);
    war.endTurn();
    EXPECT_FALSE(war.over()) << how;
    war.endTurn();
    ASSERT_TRUE(war.over()) << how;
    EXPECT_EQ(war.results()["winner"], winner) << how;
  }
  ClanWar war = this->war({{50, 0, 0, 60}}, {{60, 5, 5}});
  war.weaken(0, 1);
  war.endTurn();
  ASSERT_TRUE(war.over());
  EXPECT_EQ(war.results()["turns"], 1);
  EXPECT_EQ(war.results()["team_damage"], Record({60, 0}));
}

TEST(WarFields, RandomClanWarFieldsLetTeamsMeetInTheThirdTurn) {
  std::mt19937 random(1);
  std::set<std::string> lands;
  for (int i = 0; i < 60; ++i) {
    const std::size_t team = 1 + static_cast<std::size_t>(i % 7);
    const DrawnField drawn(team, [&](std::size_t choices) { return random() % choices; });
    const WarField field(drawn.packed);
    lands.insert(drawn.land);
    int free = 0;
    const std::vector<int> ways = field.stepsFrom(drawn.starts[0]);
    for (int row = 0; row < drawn.size; ++row) {
      for (int col = 0; col < drawn.size; ++col) {
        if (!field.isFree({col, row})) continue;
        ++free;
        EXPECT_LT(ways[field.indexOf({col, row})], WarField::unreachable);
      }
    }
    EXPECT_LT(free, drawn.size * drawn.size) << "some cells are blocked";
    ASSERT_EQ(drawn.starts.size(), 2 * team);
    for (std::size_t one = 0; one < team; ++one) {
      int nearest = WarField::unreachable;
      for (std::size_t other = team; other < 2 * team; ++other) {
        nearest = std::min(nearest, field.stepsFrom(drawn.starts[one])[field.indexOf(drawn.starts[other])]);
      }
      EXPECT_TRUE(nearest == 4 || nearest == 5) << nearest;
    }
  }
  EXPECT_THAT(lands, ElementsAre("grass", "lava", "sand", "snow"));
}

// Complete wars, one against one: eight turns of 20 seconds, and a bot as enemy after five seconds
struct ClanWarsTest : GameFixture {
  // The rules of these wars, in short_war.json
  static constexpr auto warTurn = 20s;
  static constexpr auto botDelay = 5s;  // until a bot's clan fights against a clan that finds no enemy

  ClanWarsTest() { restartWithShortWars("founder"); }
  // Restarts the server. New players start like this player in server.json.
  void restartWithShortWars(const std::string& like, const std::string& database = ":memory:") {
    static const server::Rules shortWars(applicationFolder() / "assets",
                                         projectFolder() / "tests/server/short_war.json");
    restartServer({.port = 0, .database = database, .newPlayersModel = like}, shortWars);
  }

  // A player who has founded a clan with gates
  Client& leader(const std::string& name, const std::string& tag) {
    Client& client = logIn(name);
    client.request("clan: create", {{"tag", tag}, {"insignia", 67}, {"faction", 0}});
    buildGates(tag);
    return client;
  }
  void buildGates(const std::string& tag) {  // without them, members can't register for wars
    editClan(tag, [](Record& clan) {
      clan["snapshot"]["inv_items"]["items"]["bld_clangates"] = {{"N", 1}, {"L", 0}};
    });
  }
  // The server ignores these powers, and computes them from the player's cards.
  Record enlist(Client& client) {
    return client.request("clanwar: register", {{"army", 1}, {"spells", 10000}, {"weapons", 0}});
  }
  lobby::ClanWar fetch(Client& client, const std::string& id) {
    const Record answer = client.request("clanwar: fetch", {{"id", id}, {"full", true}});
    return lobby::ClanWar(runtime::parse(answer["clanwar"].get<std::string>()));
  }
  Record act(Client& client, const lobby::ClanWar& war, const char* action, Record data) {
    data.update({{"war_id", war.id}, {"turn", war.turn}, {"action", action}});
    return client.request("clanwar: player_action", data);
  }
};

TEST_F(ClanWarsTest, TwoRegisteredClansFightAWar) {
  Client &anna = leader("anna", "Night Owls"), &otto = logIn("otto"), &vera = logIn("vera");
  EXPECT_EQ(enlist(otto)["error"], "no_clan");
  otto.request("clan: create", {{"tag", "Day Larks"}, {"insignia", 5}, {"faction", 1}});
  EXPECT_EQ(enlist(otto)["error"], "no_gates");
  vera.request("clan: join", {{"tag", "Night Owls"}});

  const Record waits = enlist(anna);
  EXPECT_EQ(waits["regqueue_size"], 1);
  EXPECT_EQ(waits["started_war_id"], "");
  EXPECT_EQ(savedUser("anna")["clanwar_reg"], waits["reg"]);
  EXPECT_EQ(enlist(anna)["error"], "registered_already");
  enlist(vera);
  EXPECT_EQ(anna.request("clanwar: query_queue_size")["queue_size"], 2);
  EXPECT_FALSE(vera.request("clan: leave_clan").contains("error"));
  EXPECT_FALSE(savedUser("vera").contains("clanwar_reg"));
  vera.request("clan: join", {{"tag", "Night Owls"}});

  buildGates("Day Larks");
  const std::string id = enlist(otto)["started_war_id"];
  EXPECT_THAT(id, testing::MatchesRegex("Night Owls@827@67@Day Larks@827@5@[a-z]+@6@1700000000"));
  deliverMessages();
  EXPECT_EQ(anna.takeMessage("clanwar.started")["id"], id);
  EXPECT_TRUE(vera.takeMessage("clanwar.started").is_null()) << "Vera doesn't fight in this war";
  EXPECT_EQ(savedUser("anna")["clanwar_id"], id);
  EXPECT_EQ(savedMail("anna")[0]["kind"], "CLANWAR_STARTED");
  EXPECT_EQ(enlist(anna)["error"], "in_war");
  EXPECT_EQ(savedClan("Day Larks")["realtime"]["active_wars"], id);

  // The enemy sees a player's plans only when the turn has ended.
  lobby::ClanWar war = fetch(anna, id);
  EXPECT_EQ(war.turn, 1u);
  EXPECT_EQ(war.turns_data_available, 0u);
  EXPECT_TRUE(war.map_raw);
  const int honor = savedUser("anna")["honor"];
  const Record paid = act(anna, war, "debuff", {{"target", 1}});
  EXPECT_EQ(paid["honor_reward"], 2);
  EXPECT_EQ(paid["honor"], honor + 2);
  EXPECT_EQ(act(anna, war, "debuff", {{"target", 1}})["error"], "repeat_action");
  EXPECT_EQ(act(anna, war, "buff", {{"target", 0}})["error"], "no_target");
  EXPECT_EQ(act(anna, war, "dance", {})["error"], "no_action");
  EXPECT_EQ(act(vera, war, "debuff", {{"target", 1}})["error"], "no_fighter");
  EXPECT_EQ(fetch(anna, id).players[1].debuff(), 65u);
  EXPECT_EQ(fetch(anna, id).players[0].act, 2u);
  for (Client* other : {&otto, &vera}) EXPECT_EQ(fetch(*other, id).players[1].debuff(), 0u);
  for (Client* other : {&otto, &vera}) EXPECT_EQ(fetch(*other, id).players[0].act, 0u);

  pass(warTurn);
  EXPECT_EQ(act(anna, war, "debuff", {{"target", 1}})["error"], "invalid_turn");
  war = fetch(otto, id);
  EXPECT_EQ(war.turn, 2u);
  EXPECT_EQ(war.turns_data_available, 1u);
  EXPECT_EQ(war.players[1].hp(), 762u);
  war.players[1].setTime(0);
  EXPECT_EQ(war.players[1].debuff(), 65u);
  act(anna, war, "debuff", {{"target", 1}});
  EXPECT_EQ(fetch(anna, id).players[0].history_turn_mark, 1u);
  EXPECT_EQ(fetch(otto, id).players[0].history_turn_mark, 0u)
      << "the enemy can't see whether she has planned anything";
  act(otto, war, "debuff", {{"target", 0}});

  const Record before = savedClan("Night Owls");
  pass(7 * warTurn);
  EXPECT_EQ(act(anna, war, "debuff", {{"target", 1}})["error"], "war_is_over");
  war = fetch(otto, id);
  ASSERT_TRUE(war.final_results);
  EXPECT_EQ(war.final_results->winner, 0u);
  EXPECT_EQ(war.final_results->turns, 8u);
  EXPECT_EQ(war.turns_data_available, 8u);

  const Record told = runtime::parse(anna.takeMessage("clanwar.finished")["clan"].get<std::string>());
  EXPECT_EQ(told["tag"], "Night Owls");
  EXPECT_TRUE(told["realtime"].contains("active_wars") && told["realtime"]["active_wars"].is_null());
  const Record owls = savedClan("Night Owls");
  EXPECT_EQ(owls["realtime"]["softcurrency"], before["realtime"]["softcurrency"].get<int>() + 5000);
  EXPECT_EQ(owls["snapshot"]["points"], 100);
  EXPECT_EQ(owls["snapshot"]["stats"]["clanwars_victories"], 1);
  EXPECT_EQ(owls["log"][0]["type"], "WAR_VICTORY");
  EXPECT_EQ(owls["log"][0]["id"], id);
  EXPECT_EQ(savedClan("Day Larks")["log"][0]["type"], "WAR_DEFEAT");
  EXPECT_EQ(savedClan("Day Larks")["snapshot"]["stats"]["clanwars"], 1);
  EXPECT_FALSE(savedUser("otto").contains("clanwar_id"));
  EXPECT_EQ(savedMail("otto")[0]["kind"], "CLANWAR_FINISHED");
  EXPECT_EQ(savedMail("otto")[0]["resource"]["amount"], 20) << "losers get half as much for an action";
}

TEST_F(ClanWarsTest, BotsFightAClanThatFindsNoEnemy) {
  restartWithShortWars("rich");
  Client& ruth = logIn("ruth");
  EXPECT_EQ(enlist(ruth)["started_war_id"], "");
  pass(botDelay);
  const std::string id = ruth.takeMessage("clanwar.started")["id"];
  EXPECT_THAT(id, HasSubstr("WOLVES@827@"));
  for (int turn = 1; turn <= 8; ++turn) {  // the player doesn't move, but the bot does
    const lobby::ClanWar war = fetch(ruth, id);
    if (war.final_results) break;
    EXPECT_EQ(war.turn, static_cast<std::uint32_t>(turn));
    act(ruth, war, "debuff", {{"target", 1}});
    pass(warTurn);
  }
  const lobby::ClanWar war = fetch(ruth, id);
  ASSERT_TRUE(war.final_results);
  EXPECT_GT(war.final_results->team_damage[0], 80);
  EXPECT_GT(war.final_results->team_damage[1], 200) << "the bot also strikes";
  EXPECT_EQ(enlist(ruth)["started_war_id"], "") << "the player can register for the next war";
}

TEST_F(ClanWarsTest, ServerPlaysForFightersWhoPlanNothing) {
  restartWithShortWars("rich");
  Client& ruth = logIn("ruth");
  enlist(ruth);
  pass(botDelay);
  const std::string id = ruth.takeMessage("clanwar.started")["id"];
  pass(2 * warTurn);
  const Record war = server->database.find(server::Database::Table::wars, id).value();
  const Record &she = war["snapshot"]["players_state"][0], &he = war["snapshot"]["players_state"][1];
  EXPECT_GT(she["dmg"], 0);
  EXPECT_EQ(she["actions"], 0) << "automatic actions earn nothing";
  EXPECT_EQ(she["mrk"], 0) << "the client still has to show these turns";
  EXPECT_GT(he["dmg"], 0);
}

TEST_F(ClanWarsTest, FightersCantLeaveTheirClanDuringAWar) {
  restartWithShortWars("rich");
  Client &ruth = logIn("ruth"), &rolf = logIn("rolf");
  enlist(rolf);
  pass(botDelay);
  EXPECT_EQ(rolf.request("clan: leave_clan")["error"], "in_war");
  closeClient(rolf);
  pass(sessionTimeout);
  const auto expel = [&] { return ruth.request("clan: kick_member", {{"qvuid", "se@rolf"}}); };
  EXPECT_EQ(expel()["error"], "in_war");
  pass(8 * warTurn);
  EXPECT_TRUE(expel().contains("clan"));
}

// A phone that returns from standby doesn't fetch a new login record, so it needs these messages.
TEST_F(ClanWarsTest, PlayersAreToldAboutWarsAtTheirNextLogin) {
  restartWithShortWars("rich");
  enlist(logIn("ruth"));
  closeAllClients();
  pass(sessionTimeout);
  const Record id = savedUser("ruth")["clanwar_id"];
  ASSERT_TRUE(id.is_string());
  const auto hears = [&](const char* news) {
    Client& ruth = logIn("ruth");
    deliverMessages();
    const Record push = ruth.takeMessage(news);
    closeAllClients();
    pass(sessionTimeout);
    return push;
  };
  EXPECT_EQ(hears("clanwar.started")["id"], id);
  pass(8 * warTurn);
  EXPECT_TRUE(hears("clanwar.finished").contains("clan"));
  EXPECT_TRUE(hears("clanwar.finished").is_null()) << "the news is sent only once";
}

TEST_F(ClanWarsTest, SuperusersCanDeleteAWar) {
  restartWithShortWars("keeper");
  Client& ruth = logIn("ruth");
  enlist(ruth);
  pass(botDelay);
  const std::string id = ruth.takeMessage("clanwar.started")["id"];
  const auto remove = [&](const std::string& war) {
    return ruth.request("admin: delete_clan_war", {{"id", war}});
  };
  EXPECT_TRUE(remove("nobody knows it").contains("error_msg"));
  EXPECT_FALSE(remove(id).contains("error_msg"));
  EXPECT_FALSE(ruth.takeMessage("clanwar.finished").is_null());
  EXPECT_FALSE(savedUser("ruth").contains("clanwar_id"));
  EXPECT_TRUE(savedClan("WOLVES")["realtime"]["active_wars"].is_null());
  EXPECT_EQ(ruth.request("clanwar: fetch", {{"id", id}, {"full", true}})["error"], "no_war");
  EXPECT_EQ(enlist(ruth)["started_war_id"], "") << "the player can register again";
}

TEST_F(ClanWarsTest, WarsAreKeptWhileMailLinksToThem) {
  using Table = server::Database::Table;
  restartWithShortWars("rich");
  Client& ruth = logIn("ruth");
  enlist(ruth);
  pass(botDelay);
  const std::string id = ruth.takeMessage("clanwar.started")["id"];
  const auto isKept = [&] {
    for (int i = 0; i < 2; ++i) server->game().change([&] { server->game().replays.forgetOldWars(); });
    return server->database.find(Table::wars, id).has_value();
  };
  pass(8 * warTurn);
  closeAllClients();
  const Record letters = savedMail("ruth");
  const std::string tags[] = {"WOLVES", runtime::toText(member(savedClan("WOLVES")["log"][0], "tag"))};
  server->database.save(Table::mailboxes, "se@ruth", Record::array());
  for (const std::string& tag : tags) {
    editClan(tag, [](Record& clan) { clan["log"] = Record::array(); });
  }
  EXPECT_TRUE(isKept()) << "the war was today";
  skipTime(30 * 24h);
  server->database.save(Table::mailboxes, "se@ruth", letters);
  EXPECT_TRUE(isKept()) << "a mail links to it";
  server->database.save(Table::mailboxes, "se@ruth", Record::array());
  EXPECT_FALSE(isKept());
}

// A war that began while the clock was ahead would otherwise last until that date, and its players couldn't
// leave their clan.
TEST_F(ClanWarsTest, WarsEndEvenIfTheSystemClockWasAhead) {
  restartWithShortWars("rich");
  constexpr auto year = 365 * 24h;
  Client& ruth = logIn("ruth");
  moveSystemClock(year);
  enlist(ruth);
  moveSystemClock(-year);
  pass(botDelay);
  const std::string id = ruth.takeMessage("clanwar.started")["id"];
  moveSystemClock(year);
  enlist(logIn("rolf"));
  pass(botDelay + 3 * warTurn);
  const Record later = savedUser("rolf")["clanwar_id"];
  moveSystemClock(-year);
  EXPECT_EQ(fetch(ruth, later).turn, 4u);
  pass(warTurn);
  EXPECT_EQ(fetch(ruth, later).turn, 5u);
  pass(4 * warTurn);
  EXPECT_FALSE(savedUser("rolf").contains("clanwar_id"));
}

TEST_F(ClanWarsTest, WarsContinueAfterTheSystemClockWasBehind) {
  restartWithShortWars("rich");
  constexpr auto year = 365 * 24h;
  Client& ruth = logIn("ruth");
  enlist(ruth);
  pass(botDelay + warTurn);
  const Record id = savedUser("ruth")["clanwar_id"];
  for (const std::uint32_t turn : {2, 3}) {
    EXPECT_EQ(fetch(ruth, id).turn, turn);
    moveSystemClock(-year);
    pass(1s);
    EXPECT_EQ(fetch(ruth, id).turn, turn);
    moveSystemClock(year);
    pass(1s);
    EXPECT_EQ(fetch(ruth, id).turn, turn);
    pass(warTurn);
  }
  pass(5 * warTurn);  // the jumps of the clock may have delayed the war's end a little
  EXPECT_FALSE(savedUser("ruth").contains("clanwar_id"));
}

// A war of five against five that takes six hours
TEST_F(ClanWarsTest, BotsFillTheTeamsOfAWar) {
  restartServerWithPlayersLike("rich");
  EXPECT_EQ(enlist(logIn("ruth"))["regqueue_size"], 5);
  closeAllClients();
  skipTime(60s);
  runLoopTurn();
  const std::string id = savedUser("ruth")["clanwar_id"];
  skipTime(12 * 30min);
  runLoopTurn();
  const lobby::ClanWar war = fetch(logIn("ruth"), id);
  EXPECT_EQ(war.players.size(), 10u);
  ASSERT_TRUE(war.final_results);
  EXPECT_GT(war.final_results->turns, 6u) << "the war takes several turns";
  for (const double damage : war.final_results->team_damage) EXPECT_GT(damage, 1000);
}

// Six volunteer for five places.
TEST_F(ClanWarsTest, StrongestVolunteersFightTheClanWar) {
  restartServerWithPlayersLike("founder");
  Client& anna = leader("anna", "Night Owls");
  const auto army = [](int points) { return Record{points, 1, 1}; };
  editClan("Night Owls", [&](Record& clan) {
    for (int i = 0; i < 5; ++i) {
      const std::string id = "se@" + std::to_string(i);
      server->database.save(server::Database::Table::players, id, savedPlayer("anna"));
      clan["registrations"].push_back({{"qvuid", id}, {"powers", army(i == 2 ? 1 : 900)}});
    }
  });
  enlist(anna);
  pass(60s);
  std::string team;
  const Record clan = savedClan("Night Owls");
  for (const Record& entry : clan["registrations"]) team += entry["qvuid"].get<std::string>();
  EXPECT_EQ(team, "se@2") << "the weakest volunteer waits for the next war";
}

TEST_F(ClanWarsTest, WarsContinueWhileTheServerIsOff) {
  const std::filesystem::path file =
      std::filesystem::temp_directory_path() / ("morvane_wars" + std::to_string(getpid()));
  std::filesystem::remove(file);
  restartWithShortWars("rich", file);
  enlist(logIn("ruth"));
  pass(botDelay);
  const std::string id = savedUser("ruth")["clanwar_id"];
  const auto turnAfter = [&](double seconds) {
    closeAllClients();
    stopServer();
    skipTime(seconds * 1s);
    restartWithShortWars("rich", file);
    runLoopTurn();
    const Record war = server->database.find(server::Database::Table::wars, id).value();
    return war["snapshot"].contains("results") ? 0 : war["snapshot"]["turn"].get<int>();
  };
  EXPECT_EQ(turnAfter(65), 4);
  pass(warTurn);
  EXPECT_EQ(turnAfter(0), 5) << "turns continue after a restart";
  EXPECT_EQ(turnAfter(1000), 0);
  EXPECT_FALSE(savedUser("ruth").contains("clanwar_id"));
  EXPECT_EQ(fetch(logIn("ruth"), id).final_results.has_value(), true);
  stopServer();
  std::filesystem::remove(file);
}
