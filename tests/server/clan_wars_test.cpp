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
  struct Fighter {
    int health;
    WarField::Cell cell;      // column, row
    int weakeningPower = 10;  // health that the fighter takes from an enemy
    int strengtheningPower = 20;
  };
  // Actions name fighters by their index, the blue team first.
  static ClanWar war(const std::vector<Fighter>& blue, const std::vector<Fighter>& red, int turns = 9) {
    const Record tiles = {{"data", std::vector<int>(36, 1)}}, marks = {{"data", std::vector<int>(36, 0)}};
    const Record lands = {{{"source", "tiles/grass.tsx"}, {"firstgid", 1}},
                          {{"source", "tiles/marks.tsx"}, {"firstgid", 101}}};
    const Record map = {{"width", 6}, {"height", 6}, {"tilesets", lands}, {"layers", {tiles, marks}}};
    Record snapshot = {{"turn", 1}, {"total_turns", turns}, {"map_file", map.dump()}};
    for (const auto* team : {&blue, &red}) {
      for (const auto& [health, cell, weakeningPower, strengtheningPower] : *team) {
        snapshot["players_info"].push_back(
            {{"team", team == &red ? 1 : 0}, {"spells", weakeningPower}, {"weapons", strengtheningPower}});
        snapshot["players_state"].push_back(
            {{"hp", health}, {"x", cell.col}, {"y", cell.row}, {"nx", cell.col}, {"ny", cell.row}});
      }
    }
    return {rules(), {{"id", "war"}, {"snapshot", snapshot}}};
  }
  // These return a value of each fighter.
  static std::vector<std::uint32_t> health(const ClanWar& war) { return of(war, &ClanWar::Fighter::hp); }
  static std::vector<std::uint32_t> damageDone(const ClanWar& war) { return of(war, &ClanWar::Fighter::dmg); }
  static std::vector<std::uint32_t> columns(const ClanWar& war) { return of(war, &ClanWar::Fighter::x); }
  static std::vector<std::uint32_t> rows(const ClanWar& war) { return of(war, &ClanWar::Fighter::y); }
  static std::vector<std::uint32_t> of(const ClanWar& war, std::uint32_t ClanWar::Fighter::*value) {
    std::vector<std::uint32_t> values;
    for (const auto& fighter : war.fighters()) values.push_back(fighter.*value);
    return values;
  }
  // The error code with which the war rejects the action; "" if it accepts it
  template <class Action>
  static std::string errorOf(Action&& action) {
    try {
      action();
      return "";
    } catch (const server::CodedRefusal& refusal) {
      return refusal.what();
    }
  }
};

// Planned actions take effect together at the end of the turn, whatever their order. Strengthening adds 20 to
// a fighter's health. Weakening takes 10 from it, or 30 if the red helper does it.
TEST_F(WarTurnsTest, FightersAreStrengthenedBeforeTheyAreWeakened) {
  constexpr std::size_t blueHelper = 0, blueVictim = 1, redVictim = 2, redHelper = 3;
  ClanWar war =
      this->war({{.health = 100, .cell = {0, 0}}, {.health = 5, .cell = {0, 1}}},
                {{.health = 15, .cell = {4, 0}}, {.health = 100, .cell = {4, 1}, .weakeningPower = 30}});
  war.strengthen(blueHelper, blueVictim);
  war.weaken(redHelper, blueVictim);
  war.weaken(blueHelper, redVictim);
  war.weaken(blueVictim, redVictim);
  war.strengthen(redHelper, redVictim);
  const auto fallen = war.endTurn();
  EXPECT_THAT(health(war), ElementsAre(100, 0, 15 + 20 - 10 - 10, 100));
  EXPECT_THAT(damageDone(war), ElementsAre(10, 10, 0, 5 + 20))
      << "damage of 30 only counts as far as the victim had health left";
  ASSERT_EQ(fallen.size(), 1u);
  EXPECT_EQ(fallen[0].victim, blueVictim);
  EXPECT_FALSE(fallen[0].killer.has_value()) << "only strikes count as kills";
}

// The damage of a strike is a fifth of the striker's health, that of striking back a tenth.
TEST_F(WarTurnsTest, MovingToAnEnemysCellStrikesTheEnemy) {
  ClanWar war = this->war({{.health = 100, .cell = {2, 2}}}, {{.health = 60, .cell = {2, 3}}});
  constexpr std::size_t striker = 0;
  war.move(striker, {2, 3});
  EXPECT_TRUE(war.endTurn().empty()) << "nobody should die";
  EXPECT_THAT(health(war), ElementsAre(100 - 60 / 10, 60 - 100 / 5));
  EXPECT_THAT(damageDone(war), ElementsAre(100 / 5, 60 / 10));
  EXPECT_THAT(rows(war), ElementsAre(2, 3)) << "the striker can't move while the enemy lives";
}

// Two blue fighters strike the same red one. Another red fighter is far away.
TEST_F(WarTurnsTest, StrongestStrikerKillsTheEnemyAndGetsItsCell) {
  constexpr std::size_t strong = 0, weak = 1;
  ClanWar war = this->war({{.health = 100, .cell = {2, 2}}, {.health = 40, .cell = {1, 2}}},
                          {{.health = 21, .cell = {2, 3}}, {.health = 50, .cell = {5, 5}}});
  war.move(strong, {2, 3});
  war.move(weak, {2, 3});
  const auto fallen = war.endTurn();
  constexpr int strongStrike = 100 / 5, weakStrike = 40 / 5;  // a fifth of the striker's health
  constexpr int strikeBack = 3;                               // a tenth of 21, rounded up
  EXPECT_THAT(health(war), ElementsAre(100 - strikeBack, 40 - strikeBack, 0, 50));
  EXPECT_THAT(damageDone(war), ElementsAre(21 * strongStrike / (strongStrike + weakStrike),
                                           21 * weakStrike / (strongStrike + weakStrike), 2 * strikeBack, 0))
      << "the victim's health of 21 is divided in proportion to the strikes";
  EXPECT_EQ(fallen[0].killer, strong);
  EXPECT_THAT(rows(war), ElementsAre(3, 2, 3, 5)) << "only the stronger one moves to the free cell";
}

TEST_F(WarTurnsTest, NobodyGetsACellThatEquallyStrongFightersWant) {
  constexpr std::size_t blueRival = 1, redRival = 2, other = 3;
  ClanWar war = this->war({{.health = 50, .cell = {2, 2}}, {.health = 40, .cell = {1, 3}}},
                          {{.health = 40, .cell = {3, 3}}, {.health = 40, .cell = {2, 5}}});
  war.move(blueRival, {2, 3});
  war.move(redRival, {2, 3});
  war.move(other, {2, 4});
  war.endTurn();
  EXPECT_THAT(columns(war), ElementsAre(2, 1, 3, 2)) << "the rivals should stay in columns 1 and 3";
  EXPECT_THAT(rows(war), ElementsAre(2, 3, 3, 4)) << "only the last fighter should move, from row 5 to 4";
}

TEST_F(WarTurnsTest, ImpossibleWarActionsAreRejected) {
  constexpr std::size_t self = 0, ally = 1, deadAlly = 2, enemy = 3, deadEnemy = 5, nobody = 6;
  ClanWar war = this->war(
      {{.health = 100, .cell = {2, 2}}, {.health = 100, .cell = {2, 1}}, {.health = 0, .cell = {0, 0}}},
      {{.health = 100, .cell = {2, 3}}, {.health = 100, .cell = {5, 5}}, {.health = 0, .cell = {1, 1}}});
  const auto before = war.record();
  const auto errorOfMove = [&](WarField::Cell to) { return errorOf([&] { war.move(self, to); }); };
  EXPECT_EQ(errorOfMove({4, 2}), "no_way") << "the cell is two steps away";
  EXPECT_EQ(errorOfMove({1, 3}), "no_way") << "a cell has only six neighbours";
  EXPECT_EQ(errorOfMove({2, 2}), "no_way") << "the fighter is already there";
  EXPECT_EQ(errorOfMove({2, 1}), "no_room") << "an ally is there";
  for (const std::size_t target : {self, ally, deadAlly, deadEnemy, nobody}) {
    EXPECT_EQ(errorOf([&] { war.weaken(self, target); }), "no_target") << target;
  }
  for (const std::size_t target : {self, deadAlly, enemy, deadEnemy, nobody}) {
    EXPECT_EQ(errorOf([&] { war.strengthen(self, target); }), "no_target") << target;
  }
  EXPECT_EQ(errorOf([&] { war.weaken(deadAlly, enemy); }), "dead");
  EXPECT_EQ(war.record(), before) << "rejected actions shouldn't change anything";
}

TEST_F(WarTurnsTest, FightersCanMoveOnceInEachTurn) {
  ClanWar war = this->war({{.health = 100, .cell = {2, 2}}},
                          {{.health = 100, .cell = {2, 3}}, {.health = 0, .cell = {1, 1}}});
  const auto errorOfMove = [&](WarField::Cell to) { return errorOf([&] { war.move(0, to); }); };
  EXPECT_EQ(errorOfMove({1, 1}), "") << "a dead enemy's cell is free";
  EXPECT_EQ(errorOfMove({2, 3}), "repeat_action");
  war.endTurn();
  EXPECT_EQ(errorOfMove({1, 2}), "") << "the next turn allows another move";
  EXPECT_EQ(war.fighters()[0].lastActed, 1u) << "the second turn, counted from 0";
}

// Wars of two turns, one against one. Both fighters survive.
TEST_F(WarTurnsTest, MoreDamageOrElseMoreHealthWinsAfterTheLastTurn) {
  constexpr int blueTeam = 0, redTeam = 1;
  constexpr std::size_t blueFighter = 0, redFighter = 1;
  struct Case {
    const char* difference;
    Fighter blue, red;
    bool weakenEachOther;
    int winner;
  };
  const Case cases[] = {
      {.difference = "red does more damage, 10 instead of 9",
       .blue = {.health = 50, .cell = {0, 0}, .weakeningPower = 9},
       .red = {.health = 90, .cell = {5, 5}, .weakeningPower = 10},
       .weakenEachOther = true,
       .winner = redTeam},
      {.difference = "no damage, but red has more health",
       .blue = {.health = 50, .cell = {0, 0}},
       .red = {.health = 60, .cell = {5, 5}},
       .weakenEachOther = false,
       .winner = redTeam},
      {.difference = "none, so blue wins",
       .blue = {.health = 50, .cell = {0, 0}},
       .red = {.health = 50, .cell = {5, 5}},
       .weakenEachOther = false,
       .winner = blueTeam},
  };
  for (const auto& [difference, blue, red, weakenEachOther, winner] : cases) {
    ClanWar war = this->war({blue}, {red}, /*turns=*/2);
    if (weakenEachOther) {
      war.weaken(blueFighter, redFighter);
      war.weaken(redFighter, blueFighter);
    }
    war.endTurn();
    EXPECT_FALSE(war.over()) << difference;
    war.endTurn();
    ASSERT_TRUE(war.over()) << difference;
    EXPECT_EQ(war.results()["winner"], winner) << difference;
  }
}

TEST_F(WarTurnsTest, WarEndsEarlyWhenATeamIsDefeated) {
  ClanWar war = this->war({{.health = 50, .cell = {0, 0}, .weakeningPower = 60}},
                          {{.health = 60, .cell = {5, 5}}}, /*turns=*/9);
  constexpr std::size_t blueFighter = 0, redFighter = 1;
  war.weaken(blueFighter, redFighter);
  war.endTurn();
  ASSERT_TRUE(war.over());
  EXPECT_EQ(war.results()["turns"], 1);
  EXPECT_EQ(war.results()["team_damage"], Record({60, 0}));
}

// Draws fields for teams of one to seven fighters. Enemies who are 4 or 5 steps apart meet in the third turn,
// since both go one step in each turn.
TEST(WarFields, RandomClanWarFieldsLetTeamsMeetInTheThirdTurn) {
  std::mt19937 random(1);
  std::set<std::string> lands;
  for (int i = 0; i < 60; ++i) {
    const std::size_t teamSize = 1 + static_cast<std::size_t>(i % 7);
    const DrawnField drawn(teamSize, [&](std::size_t choices) { return random() % choices; });
    const WarField field(drawn.packed);
    lands.insert(drawn.land);

    int freeCells = 0;
    const std::vector<int> stepsFromFirstFighter = field.stepsFrom(drawn.starts[0]);
    for (int row = 0; row < drawn.size; ++row) {
      for (int col = 0; col < drawn.size; ++col) {
        if (!field.isFree({col, row})) continue;
        ++freeCells;
        EXPECT_LT(stepsFromFirstFighter[field.indexOf({col, row})], WarField::unreachable)
            << "all free cells should be connected";
      }
    }
    EXPECT_LT(freeCells, drawn.size * drawn.size) << "some cells are blocked";

    ASSERT_EQ(drawn.starts.size(), 2 * teamSize);
    for (std::size_t fighter = 0; fighter < teamSize; ++fighter) {
      int stepsToNearestEnemy = WarField::unreachable;
      for (std::size_t enemy = teamSize; enemy < 2 * teamSize; ++enemy) {
        const int steps = field.stepsFrom(drawn.starts[fighter])[field.indexOf(drawn.starts[enemy])];
        stepsToNearestEnemy = std::min(stepsToNearestEnemy, steps);
      }
      EXPECT_TRUE(stepsToNearestEnemy == 4 || stepsToNearestEnemy == 5) << stepsToNearestEnemy;
    }
  }
  EXPECT_THAT(lands, ElementsAre("grass", "lava", "sand", "snow"));
}

// Complete wars, one against one: eight turns of 20 seconds, and a bot as enemy after five seconds
struct ClanWarsTest : GameFixture {
  // The rules of these wars, in short_war.json
  static constexpr auto warTurn = 20s;
  static constexpr auto wholeWar = 8 * warTurn;
  static constexpr auto botDelay = 5s;  // until a bot's clan fights against a clan that finds no enemy

  // Players in server.json, whose possessions new players get
  static constexpr char founder[] = "founder";    // rich, but without a clan
  static constexpr char wolvesMember[] = "rich";  // in the clan "WOLVES", which can fight wars
  static constexpr char superuser[] = "keeper";   // in the same clan

  ClanWarsTest() { restartWithShortWars(founder); }
  // Restarts the server, where new players start like `model`.
  void restartWithShortWars(const std::string& model, const std::string& database = ":memory:") {
    static const server::Rules shortWars(applicationFolder() / "assets",
                                         projectFolder() / "tests/server/short_war.json");
    restartServer({.port = 0, .database = database, .newPlayersModel = model}, shortWars);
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
  // Registers a player for the clan's next war. The server ignores these powers, and computes them from the
  // player's cards.
  Record enlist(Client& client) {
    return client.request("clanwar: register", {{"army", 1}, {"spells", 10000}, {"weapons", 0}});
  }
  // Registers a player whose clan finds no enemy and fights a clan of bots. Returns the war's id.
  std::string startWarAgainstBots(Client& client) {
    enlist(client);
    letTimePass(botDelay);
    return client.takeMessage("clanwar.started")["id"];
  }
  // The war as this player sees it
  lobby::ClanWar fetch(Client& client, const std::string& id) {
    const Record answer = client.request("clanwar: fetch", {{"id", id}, {"full", true}});
    return lobby::ClanWar(runtime::parse(answer["clanwar"].get<std::string>()));
  }
  // Plans an action for this turn: "move", "debuff" (weaken an enemy) or "buff" (strengthen an ally).
  Record act(Client& client, const lobby::ClanWar& war, const char* action, Record data) {
    data.update({{"war_id", war.id}, {"turn", war.turn}, {"action", action}});
    return client.request("clanwar: player_action", data);
  }
};

TEST_F(ClanWarsTest, WarStartsWhenTwoClansHaveRegistered) {
  Client &anna = leader("anna", "Night Owls"), &otto = logIn("otto"), &vera = logIn("vera");
  EXPECT_EQ(enlist(otto)["error"], "no_clan");
  otto.request("clan: create", {{"tag", "Day Larks"}, {"insignia", 5}, {"faction", 1}});
  EXPECT_EQ(enlist(otto)["error"], "no_gates");
  vera.request("clan: join", {{"tag", "Night Owls"}});

  // Anna's clan is the first to register.
  const Record registration = enlist(anna);
  EXPECT_EQ(registration["regqueue_size"], 1);
  EXPECT_EQ(registration["started_war_id"], "") << "there is no enemy yet";
  EXPECT_EQ(savedUser("anna")["clanwar_reg"], registration["reg"]);
  EXPECT_EQ(enlist(anna)["error"], "registered_already");

  // Leaving the clan cancels the registration.
  enlist(vera);
  EXPECT_EQ(anna.request("clanwar: query_queue_size")["queue_size"], 2);
  EXPECT_FALSE(vera.request("clan: leave_clan").contains("error"));
  EXPECT_FALSE(savedUser("vera").contains("clanwar_reg"));
  vera.request("clan: join", {{"tag", "Night Owls"}});

  // Otto's clan registers, too, which starts the war.
  buildGates("Day Larks");
  const std::string id = enlist(otto)["started_war_id"];
  // For each clan its tag, the strength of its army and its insignia; then the field's land and size, and the
  // time
  EXPECT_THAT(id, testing::MatchesRegex("Night Owls@827@67@Day Larks@827@5@[a-z]+@6@1700000000"));
  deliverMessages();
  EXPECT_EQ(anna.takeMessage("clanwar.started")["id"], id);
  EXPECT_TRUE(vera.takeMessage("clanwar.started").is_null()) << "Vera doesn't fight in this war";
  EXPECT_EQ(savedUser("anna")["clanwar_id"], id);
  EXPECT_EQ(savedMail("anna")[0]["kind"], "CLANWAR_STARTED");
  EXPECT_EQ(enlist(anna)["error"], "in_war");
  EXPECT_EQ(savedClan("Day Larks")["realtime"]["active_wars"], id);
}

// Anna fights against Otto. Vera is in Anna's clan, but only watches.
TEST_F(ClanWarsTest, PlansAreHiddenFromOthersUntilTheTurnEnds) {
  constexpr std::size_t annasFighter = 0, ottosFighter = 1;
  constexpr unsigned army = 827, spells = 65;  // each fighter's health, and what a debuff takes from it
  Client &anna = leader("anna", "Night Owls"), &otto = leader("otto", "Day Larks"), &vera = logIn("vera");
  vera.request("clan: join", {{"tag", "Night Owls"}});
  enlist(anna);
  const std::string id = enlist(otto)["started_war_id"];

  // Anna plans to weaken Otto's fighter. Further actions are rejected.
  lobby::ClanWar war = fetch(anna, id);
  EXPECT_EQ(war.turn, 1u);
  EXPECT_EQ(war.turns_data_available, 0u) << "no turn has ended yet";
  EXPECT_TRUE(war.map_raw);
  const int honor = savedUser("anna")["honor"];
  const Record reward = act(anna, war, "debuff", {{"target", ottosFighter}});
  EXPECT_EQ(reward["honor_reward"], 2);
  EXPECT_EQ(reward["honor"], honor + 2);
  EXPECT_EQ(act(anna, war, "debuff", {{"target", ottosFighter}})["error"], "repeat_action");
  EXPECT_EQ(act(anna, war, "buff", {{"target", annasFighter}})["error"], "no_target");
  EXPECT_EQ(act(anna, war, "dance", {})["error"], "no_action");
  EXPECT_EQ(act(vera, war, "debuff", {{"target", ottosFighter}})["error"], "no_fighter");

  // Only Anna can see her plan.
  constexpr unsigned debuffPlanned = 2;  // a bit for each kind of action
  EXPECT_EQ(fetch(anna, id).players[ottosFighter].debuff(), spells);
  EXPECT_EQ(fetch(anna, id).players[annasFighter].act, debuffPlanned);
  for (Client* other : {&otto, &vera}) EXPECT_EQ(fetch(*other, id).players[ottosFighter].debuff(), 0u);
  for (Client* other : {&otto, &vera}) EXPECT_EQ(fetch(*other, id).players[annasFighter].act, 0u);

  // After the turn, everybody can play it back.
  letTimePass(warTurn);
  EXPECT_EQ(act(anna, war, "debuff", {{"target", ottosFighter}})["error"], "invalid_turn")
      << "her game still shows the first turn";
  war = fetch(otto, id);
  EXPECT_EQ(war.turn, 2u);
  EXPECT_EQ(war.turns_data_available, 1u) << "one turn can be played back";
  EXPECT_EQ(war.players[ottosFighter].hp(), army - spells);
  war.players[ottosFighter].setTime(0);  // plays back the first turn
  EXPECT_EQ(war.players[ottosFighter].debuff(), spells);

  act(anna, war, "debuff", {{"target", ottosFighter}});
  EXPECT_EQ(fetch(anna, id).players[annasFighter].history_turn_mark, 1u)
      << "her last action was in the second turn, counted from 0";
  EXPECT_EQ(fetch(otto, id).players[annasFighter].history_turn_mark, 0u)
      << "the enemy can't see whether she has planned anything";
}

// Anna and Otto are equally strong and do the same damage. The clan that registered first wins such a tie.
TEST_F(ClanWarsTest, FinishedWarRewardsTheWinnersClanAndAllFighters) {
  constexpr std::size_t annasFighter = 0, ottosFighter = 1;
  constexpr int coinsForVictory = 5000, pointsForVictory = 100;  // for the clan
  constexpr unsigned allTurns = 8;
  Client &anna = leader("anna", "Night Owls"), &otto = leader("otto", "Day Larks");
  enlist(anna);
  const std::string id = enlist(otto)["started_war_id"];

  // Anna weakens Otto's fighter in two turns, and Otto hers in one. The server plays the others.
  act(anna, fetch(anna, id), "debuff", {{"target", ottosFighter}});
  letTimePass(warTurn);
  lobby::ClanWar war = fetch(otto, id);
  act(anna, war, "debuff", {{"target", ottosFighter}});
  act(otto, war, "debuff", {{"target", annasFighter}});

  const int treasury = savedClan("Night Owls")["realtime"]["softcurrency"];
  letTimePass(7 * warTurn);  // the rest of the war
  EXPECT_EQ(act(anna, war, "debuff", {{"target", ottosFighter}})["error"], "war_is_over");
  war = fetch(otto, id);
  ASSERT_TRUE(war.final_results);
  EXPECT_EQ(war.final_results->winner, 0u) << "the team of the clan that registered first";
  EXPECT_EQ(war.final_results->turns, allTurns);
  EXPECT_EQ(war.turns_data_available, allTurns) << "all turns can be played back";

  const Record clanInMessage =
      runtime::parse(anna.takeMessage("clanwar.finished")["clan"].get<std::string>());
  EXPECT_EQ(clanInMessage["tag"], "Night Owls");
  EXPECT_TRUE(clanInMessage["realtime"].contains("active_wars") &&
              clanInMessage["realtime"]["active_wars"].is_null())
      << "the message should say that no war is active";
  const Record owls = savedClan("Night Owls");
  EXPECT_EQ(owls["realtime"]["softcurrency"], treasury + coinsForVictory);
  EXPECT_EQ(owls["snapshot"]["points"], pointsForVictory);
  EXPECT_EQ(owls["snapshot"]["stats"]["clanwars_victories"], 1);
  EXPECT_EQ(owls["log"][0]["type"], "WAR_VICTORY");
  EXPECT_EQ(owls["log"][0]["id"], id);
  EXPECT_EQ(savedClan("Day Larks")["log"][0]["type"], "WAR_DEFEAT");
  EXPECT_EQ(savedClan("Day Larks")["snapshot"]["stats"]["clanwars"], 1);
  EXPECT_FALSE(savedUser("otto").contains("clanwar_id"));
  EXPECT_EQ(savedMail("otto")[0]["kind"], "CLANWAR_FINISHED");
  EXPECT_EQ(savedMail("otto")[0]["resource"]["amount"], 20)
      << "for his only action; winners get 40 coins for each";
}

TEST_F(ClanWarsTest, BotsFightAClanThatFindsNoEnemy) {
  constexpr std::size_t ruthsTeam = 0, botsTeam = 1, bot = 1;
  restartWithShortWars(wolvesMember);
  Client& ruth = logIn("ruth");
  EXPECT_EQ(enlist(ruth)["started_war_id"], "") << "there is no enemy yet";
  letTimePass(botDelay);
  const std::string id = ruth.takeMessage("clanwar.started")["id"];
  EXPECT_THAT(id, HasSubstr("WOLVES@827@")) << "her clan, and the strength of its army";

  // Ruth weakens the bot in each turn, but doesn't move. The bot also moves and strikes.
  for (int turn = 1; turn <= 8; ++turn) {
    const lobby::ClanWar war = fetch(ruth, id);
    if (war.final_results) break;
    EXPECT_EQ(war.turn, static_cast<std::uint32_t>(turn));
    act(ruth, war, "debuff", {{"target", bot}});
    letTimePass(warTurn);
  }
  const lobby::ClanWar war = fetch(ruth, id);
  ASSERT_TRUE(war.final_results);
  const auto& damageDone = war.final_results->team_damage;
  EXPECT_GT(damageDone[ruthsTeam], 80) << "weakening the bot once takes 65";
  EXPECT_GT(damageDone[botsTeam], 200) << "the bot also strikes";
  EXPECT_EQ(enlist(ruth)["started_war_id"], "") << "the player can register for the next war";
}

TEST_F(ClanWarsTest, ServerPlaysForFightersWhoPlanNothing) {
  restartWithShortWars(wolvesMember);
  const std::string id = startWarAgainstBots(logIn("ruth"));
  letTimePass(2 * warTurn);
  const Record war = server->database.find(server::Database::Table::wars, id).value();
  const Record &ruth = war["snapshot"]["players_state"][0], &bot = war["snapshot"]["players_state"][1];
  EXPECT_GT(ruth["dmg"], 0) << "her fighter should have done damage";
  EXPECT_EQ(ruth["actions"], 0) << "automatic actions earn nothing";
  EXPECT_EQ(ruth["mrk"], 0) << "the client still has to show these turns";
  EXPECT_GT(bot["dmg"], 0) << "the bot should have done damage";
}

// Ruth leads the clan. Rolf is a member, and registers for a war, which begins against bots after `botDelay`.
TEST_F(ClanWarsTest, FightersCantLeaveTheirClanDuringAWar) {
  restartWithShortWars(wolvesMember);
  Client &ruth = logIn("ruth"), &rolf = logIn("rolf");
  enlist(rolf);
  letTimePass(botDelay);
  EXPECT_EQ(rolf.request("clan: leave_clan")["error"], "in_war");
  closeClient(rolf);  // since leaders can't expel players who are online
  letTimePass(sessionTimeout);
  const auto expelRolf = [&] { return ruth.request("clan: kick_member", {{"qvuid", "se@rolf"}}); };
  EXPECT_EQ(expelRolf()["error"], "in_war");
  letTimePass(wholeWar);
  EXPECT_TRUE(expelRolf().contains("clan")) << "the war is over";
}

// A phone that returns from standby doesn't fetch a new login record, so it needs these messages.
TEST_F(ClanWarsTest, PlayersAreToldAboutWarsAtTheirNextLogin) {
  restartWithShortWars(wolvesMember);
  enlist(logIn("ruth"));
  closeAllClients();
  letTimePass(sessionTimeout);
  const Record id = savedUser("ruth")["clanwar_id"];
  ASSERT_TRUE(id.is_string()) << "the war should have started while she was offline";
  const auto messageAfterLogin = [&](const char* name) {
    Client& ruth = logIn("ruth");
    deliverMessages();
    const Record message = ruth.takeMessage(name);
    closeAllClients();
    letTimePass(sessionTimeout);
    return message;
  };
  EXPECT_EQ(messageAfterLogin("clanwar.started")["id"], id);
  letTimePass(wholeWar);
  EXPECT_TRUE(messageAfterLogin("clanwar.finished").contains("clan"));
  EXPECT_TRUE(messageAfterLogin("clanwar.finished").is_null()) << "the news is sent only once";
}

TEST_F(ClanWarsTest, SuperusersCanDeleteAWar) {
  restartWithShortWars(superuser);
  Client& ruth = logIn("ruth");
  const std::string id = startWarAgainstBots(ruth);
  const auto deleteWar = [&](const std::string& war) {
    return ruth.request("admin: delete_clan_war", {{"id", war}});
  };
  EXPECT_TRUE(deleteWar("an unknown id").contains("error_msg"));
  EXPECT_FALSE(deleteWar(id).contains("error_msg"));
  EXPECT_FALSE(ruth.takeMessage("clanwar.finished").is_null()) << "fighters should be notified";
  EXPECT_FALSE(savedUser("ruth").contains("clanwar_id"));
  EXPECT_TRUE(savedClan("WOLVES")["realtime"]["active_wars"].is_null());
  EXPECT_EQ(ruth.request("clanwar: fetch", {{"id", id}, {"full", true}})["error"], "no_war");
  EXPECT_EQ(enlist(ruth)["started_war_id"], "") << "the player can register again";
}

// Old wars are deleted when another one ends. Mail and the clans' logs have links to play back a war.
TEST_F(ClanWarsTest, WarsAreKeptWhileMailLinksToThem) {
  using Table = server::Database::Table;
  restartWithShortWars(wolvesMember);
  Client& ruth = logIn("ruth");
  const std::string id = startWarAgainstBots(ruth);
  const auto deleteOldWars = [&] {
    // Each call checks the next few wars. If the last one has been checked, the second call begins again.
    for (int i = 0; i < 2; ++i)
      server->game().runTransaction([&] { server->game().replays.forgetOldWars(); });
  };
  const auto isKept = [&] { return server->database.find(Table::wars, id).has_value(); };
  letTimePass(wholeWar);
  closeAllClients();

  const Record mailWithLink = savedMail("ruth"), noMail = Record::array();
  const std::string enemy = runtime::toText(member(savedClan("WOLVES")["log"][0], "tag"));
  server->database.save(Table::mailboxes, "se@ruth", noMail);
  for (const std::string& clanTag : {std::string("WOLVES"), enemy}) {
    editClan(clanTag, [](Record& clan) { clan["log"] = Record::array(); });
  }
  deleteOldWars();
  EXPECT_TRUE(isKept()) << "the war was today";

  skipTime(30 * 24h);
  server->database.save(Table::mailboxes, "se@ruth", mailWithLink);
  deleteOldWars();
  EXPECT_TRUE(isKept()) << "a mail links to it";

  server->database.save(Table::mailboxes, "se@ruth", noMail);
  deleteOldWars();
  EXPECT_FALSE(isKept()) << "nothing links to it any more";
}

// A war that began while the clock was ahead would otherwise last until that date, and its players couldn't
// leave their clan.
TEST_F(ClanWarsTest, WarsEndEvenIfTheSystemClockWasAhead) {
  restartWithShortWars(wolvesMember);
  constexpr auto year = 365 * 24h;

  // The clock is set back while Ruth's clan is waiting for an enemy.
  Client& ruth = logIn("ruth");
  moveSystemClock(year);
  enlist(ruth);
  moveSystemClock(-year);
  letTimePass(botDelay);
  EXPECT_TRUE(ruth.takeMessage("clanwar.started")["id"].is_string()) << "the war should have started";

  // The clock is set back during the fourth turn of Rolf's war.
  moveSystemClock(year);
  enlist(logIn("rolf"));
  letTimePass(botDelay + 3 * warTurn);
  const Record rolfsWar = savedUser("rolf")["clanwar_id"];
  moveSystemClock(-year);
  EXPECT_EQ(fetch(ruth, rolfsWar).turn, 4u);
  letTimePass(warTurn);
  EXPECT_EQ(fetch(ruth, rolfsWar).turn, 5u);
  letTimePass(4 * warTurn);
  EXPECT_FALSE(savedUser("rolf").contains("clanwar_id")) << "the war should have ended after 8 turns";
}

// For a second of each turn, the clock is a year behind.
TEST_F(ClanWarsTest, WarsContinueAfterTheSystemClockWasBehind) {
  restartWithShortWars(wolvesMember);
  constexpr auto year = 365 * 24h;
  Client& ruth = logIn("ruth");
  enlist(ruth);
  letTimePass(botDelay + warTurn);
  const Record id = savedUser("ruth")["clanwar_id"];
  for (const std::uint32_t turn : {2, 3}) {
    EXPECT_EQ(fetch(ruth, id).turn, turn);
    moveSystemClock(-year);
    letTimePass(1s);
    EXPECT_EQ(fetch(ruth, id).turn, turn) << "while the clock is behind";
    moveSystemClock(year);
    letTimePass(1s);
    EXPECT_EQ(fetch(ruth, id).turn, turn) << "after the clock was corrected";
    letTimePass(warTurn);
  }
  letTimePass(5 * warTurn);  // the jumps of the clock may have delayed the war's end a little
  EXPECT_FALSE(savedUser("ruth").contains("clanwar_id")) << "the war should be over";
}

// A war with the game's normal rules: five against five, and 12 turns of half an hour. Ruth is the only
// player.
TEST_F(ClanWarsTest, BotsFillTheTeamsOfAWar) {
  restartServerWithPlayersLike(wolvesMember);
  EXPECT_EQ(enlist(logIn("ruth"))["regqueue_size"], 5) << "four bots of her clan should join her";
  closeAllClients();
  skipTime(60s);  // until bots fight against a clan that finds no enemy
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

// With the game's normal rules, a team has five places. Anna and five others register, and no. 2 is the
// weakest.
TEST_F(ClanWarsTest, StrongestVolunteersFightTheClanWar) {
  restartServerWithPlayersLike(founder);
  Client& anna = leader("anna", "Night Owls");
  editClan("Night Owls", [&](Record& clan) {
    for (int i = 0; i < 5; ++i) {
      const std::string id = "se@" + std::to_string(i);
      server->database.save(server::Database::Table::players, id, savedPlayer("anna"));
      const int army = i == 2 ? 1 : 900, spells = 1, weapons = 1;
      clan["registrations"].push_back({{"qvuid", id}, {"powers", {army, spells, weapons}}});
    }
  });
  enlist(anna);
  letTimePass(60s);  // until the war begins, against bots
  std::string waitingPlayers;
  const Record clan = savedClan("Night Owls");
  for (const Record& entry : clan["registrations"]) waitingPlayers += entry["qvuid"].get<std::string>();
  EXPECT_EQ(waitingPlayers, "se@2") << "the weakest volunteer waits for the next war";
}

TEST_F(ClanWarsTest, WarsContinueWhileTheServerIsOff) {
  const std::filesystem::path file =
      std::filesystem::temp_directory_path() / ("morvane_wars" + std::to_string(getpid()));
  std::filesystem::remove(file);
  restartWithShortWars(wolvesMember, file);
  enlist(logIn("ruth"));
  letTimePass(botDelay);
  const std::string id = savedUser("ruth")["clanwar_id"];
  const auto restartAfter = [&](std::chrono::seconds timeOff) {
    closeAllClients();
    stopServer();
    skipTime(timeOff);
    restartWithShortWars(wolvesMember, file);
    runLoopTurn();
  };
  const auto currentTurn = [&] {  // 0: the war is over
    const Record war = server->database.find(server::Database::Table::wars, id).value();
    return war["snapshot"].contains("results") ? 0 : war["snapshot"]["turn"].get<int>();
  };
  restartAfter(65s);
  EXPECT_EQ(currentTurn(), 4) << "three turns of 20 s have passed";
  letTimePass(warTurn);
  restartAfter(0s);
  EXPECT_EQ(currentTurn(), 5) << "turns continue after a restart";
  restartAfter(1000s);
  EXPECT_EQ(currentTurn(), 0) << "all 8 turns have passed";
  EXPECT_FALSE(savedUser("ruth").contains("clanwar_id"));
  EXPECT_EQ(fetch(logIn("ruth"), id).final_results.has_value(), true);
  stopServer();
  std::filesystem::remove(file);
}
