#include <filesystem>
#include <random>

#include "game_fixture.h"
#include "lobby/data/clan_war.h"
#include "platform/static_config.h"
#include "server/clan_war.h"

using server::ClanWar, server::DrawnField, server::WarField;
using testing::ElementsAre;

// The turns of a war, without players and clans. All fighters are named by their index, the blue team first.
//
// The field has six columns and rows, and no obstacles. Its cells are hexagons. The neighbours of column 2,
// row 2 are rows 1 and 3 of the same column, and rows 1 and 2 of the columns beside it.
struct WarTurnsTest : GameFixture {
  using Cell = WarField::Cell;  // column, row
  struct Fighter {
    int health;
    std::optional<Cell> cell = {};  // by default, far from all enemies
    int weakeningPower = 10;        // health that the fighter takes from an enemy
    int strengtheningPower = 20;    // health that the fighter gives to an ally
  };
  static ClanWar beginWar(const std::vector<Fighter>& blueTeam, const std::vector<Fighter>& redTeam,
                          int turns = 9) {
    Record snapshot = {{"turn", 1}, {"total_turns", turns}, {"map_file", openField().dump()}};
    addTeam(snapshot, /*team=*/0, blueTeam);
    addTeam(snapshot, /*team=*/1, redTeam);
    return {rules(), {{"id", "war"}, {"snapshot", snapshot}}};
  }
  // The field in the format of a tile editor. It consists of grass, without any marks.
  static Record openField() {
    const Record grass = {{"source", "tiles/grass.tsx"}, {"firstgid", 1}};
    const Record marks = {{"source", "tiles/marks.tsx"}, {"firstgid", 101}};
    constexpr int cells = 6 * 6, grassTile = 1, noMark = 0;
    const Record landLayer = {{"data", std::vector<int>(cells, grassTile)}};
    const Record markLayer = {{"data", std::vector<int>(cells, noMark)}};
    return {{"width", 6}, {"height", 6}, {"tilesets", {grass, marks}}, {"layers", {landLayer, markLayer}}};
  }
  static void addTeam(Record& snapshot, int team, const std::vector<Fighter>& fighters) {
    int row = 0;
    for (const Fighter& fighter : fighters) {
      const Cell farFromEnemies{.col = team == 0 ? 0 : 5, .row = row++};
      const Cell cell = fighter.cell.value_or(farFromEnemies);
      snapshot["players_info"].push_back(
          {{"team", team}, {"spells", fighter.weakeningPower}, {"weapons", fighter.strengtheningPower}});
      snapshot["players_state"].push_back(
          {{"hp", fighter.health}, {"x", cell.col}, {"y", cell.row}, {"nx", cell.col}, {"ny", cell.row}});
    }
  }

  // The current state of a fighter
  static std::uint32_t healthOf(const ClanWar& war, std::size_t fighter) {
    return war.fighters()[fighter].hp;
  }
  static std::uint32_t damageDoneBy(const ClanWar& war, std::size_t fighter) {
    return war.fighters()[fighter].dmg;
  }
  static std::string cellOf(const ClanWar& war, std::size_t fighter) {
    const Cell cell = war.fighters()[fighter].cell();
    return "column " + std::to_string(cell.col) + ", row " + std::to_string(cell.row);
  }

  // These plan an action, and return the error code with which the war rejects it; "" if it is possible.
  static std::string errorOfMove(ClanWar& war, std::size_t fighter, Cell to) {
    return errorOfAction([&] { war.move(fighter, to); });
  }
  static std::string errorOfWeakening(ClanWar& war, std::size_t fighter, std::size_t target) {
    return errorOfAction([&] { war.weaken(fighter, target); });
  }
  static std::string errorOfStrengthening(ClanWar& war, std::size_t fighter, std::size_t target) {
    return errorOfAction([&] { war.strengthen(fighter, target); });
  }
  static std::string errorOfAction(const std::function<void()>& action) {
    try {
      action();
      return "";
    } catch (const server::CodedRefusal& refusal) {
      return refusal.what();
    }
  }
};

// Planned actions take effect at the end of the turn, whatever their order.
TEST_F(WarTurnsTest, FightersAreStrengthenedBeforeTheyAreWeakened) {
  constexpr std::size_t firstEnemy = 0, secondEnemy = 1, victim = 2, ally = 3;
  ClanWar war = beginWar({{.health = 100, .weakeningPower = 10}, {.health = 100, .weakeningPower = 10}},
                         {{.health = 15}, {.health = 100, .strengtheningPower = 20}});

  war.weaken(firstEnemy, victim);
  war.weaken(secondEnemy, victim);
  war.strengthen(ally, victim);
  war.endTurn();

  EXPECT_EQ(healthOf(war, victim), 15 + 20 - 10 - 10) << "it should survive, since it was strengthened first";
  EXPECT_EQ(damageDoneBy(war, firstEnemy), 10);
  EXPECT_EQ(damageDoneBy(war, secondEnemy), 10);
  EXPECT_EQ(damageDoneBy(war, ally), 0);
  for (const std::size_t other : {firstEnemy, secondEnemy, ally}) EXPECT_EQ(healthOf(war, other), 100);
}

TEST_F(WarTurnsTest, DeadlyWeakeningIsNoKillAndCountsOnlyTheHealthThatWasLeft) {
  constexpr std::size_t victim = 0, ally = 1, enemy = 2;
  ClanWar war = beginWar({{.health = 5, .weakeningPower = 10}, {.health = 100, .strengtheningPower = 20}},
                         {{.health = 100, .weakeningPower = 30}});

  war.strengthen(ally, victim);
  war.weaken(enemy, victim);
  war.weaken(victim, enemy);
  const std::vector<ClanWar::Fall> deaths = war.endTurn();

  EXPECT_EQ(healthOf(war, victim), 0);
  EXPECT_EQ(healthOf(war, enemy), 100 - 10) << "the victim still acts in the turn of its death";
  EXPECT_EQ(damageDoneBy(war, victim), 10);
  EXPECT_EQ(damageDoneBy(war, enemy), 5 + 20)
      << "the victim had less health than the 30 that the enemy takes";
  ASSERT_EQ(deaths.size(), 1u);
  EXPECT_EQ(deaths[0].victim, victim);
  EXPECT_FALSE(deaths[0].killer.has_value()) << "only strikes count as kills";
}

// The damage of a strike is a fifth of the striker's health, that of striking back a tenth.
TEST_F(WarTurnsTest, MovingToAnEnemysCellStrikesTheEnemy) {
  constexpr std::size_t striker = 0, enemy = 1;
  ClanWar war = beginWar({{.health = 100, .cell = Cell{2, 2}}}, {{.health = 60, .cell = Cell{2, 3}}});

  war.move(striker, {2, 3});
  const std::vector<ClanWar::Fall> deaths = war.endTurn();

  constexpr int strike = 100 / 5, strikeBack = 60 / 10;
  EXPECT_EQ(healthOf(war, striker), 100 - strikeBack);
  EXPECT_EQ(healthOf(war, enemy), 60 - strike);
  EXPECT_EQ(damageDoneBy(war, striker), strike);
  EXPECT_EQ(damageDoneBy(war, enemy), strikeBack);
  EXPECT_TRUE(deaths.empty()) << "nobody should die";
  EXPECT_EQ(cellOf(war, striker), "column 2, row 2") << "it can't move while the enemy lives";
  EXPECT_EQ(cellOf(war, enemy), "column 2, row 3");
}

TEST_F(WarTurnsTest, StrongestStrikerKillsTheEnemyAndGetsItsCell) {
  constexpr std::size_t strong = 0, weak = 1, victim = 2, distantEnemy = 3;
  ClanWar war = beginWar({{.health = 100, .cell = Cell{2, 2}}, {.health = 40, .cell = Cell{1, 2}}},
                         {{.health = 21, .cell = Cell{2, 3}}, {.health = 50, .cell = Cell{5, 5}}});

  war.move(strong, {2, 3});
  war.move(weak, {2, 3});
  const std::vector<ClanWar::Fall> deaths = war.endTurn();

  constexpr int strongStrike = 100 / 5, weakStrike = 40 / 5;  // a fifth of the striker's health
  constexpr int strikeBack = 3;                               // a tenth of the victim's 21, rounded up
  EXPECT_EQ(healthOf(war, strong), 100 - strikeBack);
  EXPECT_EQ(healthOf(war, weak), 40 - strikeBack);
  EXPECT_EQ(healthOf(war, victim), 0);
  EXPECT_EQ(deaths[0].killer, strong);

  // The victim only had a health of 21, which is divided in proportion to the strikes.
  EXPECT_EQ(damageDoneBy(war, strong), 21 * strongStrike / (strongStrike + weakStrike));
  EXPECT_EQ(damageDoneBy(war, weak), 21 * weakStrike / (strongStrike + weakStrike));
  EXPECT_EQ(damageDoneBy(war, victim), 2 * strikeBack) << "it strikes back at both";

  EXPECT_EQ(cellOf(war, strong), "column 2, row 3") << "it should move to the victim's cell";
  EXPECT_EQ(cellOf(war, weak), "column 1, row 2") << "it should stay";

  EXPECT_EQ(healthOf(war, distantEnemy), 50);
  EXPECT_EQ(damageDoneBy(war, distantEnemy), 0);
  EXPECT_EQ(cellOf(war, distantEnemy), "column 5, row 5");
}

// If several fighters want the same cell, the one with the most health gets there. Here, both have the same.
TEST_F(WarTurnsTest, NobodyGetsACellThatEquallyStrongFightersWant) {
  constexpr std::size_t blueRival = 0, bystander = 1, redRival = 2, other = 3;
  ClanWar war = beginWar({{.health = 40, .cell = Cell{1, 3}}, {.health = 50, .cell = Cell{2, 2}}},
                         {{.health = 40, .cell = Cell{3, 3}}, {.health = 40, .cell = Cell{2, 5}}});

  war.move(blueRival, {2, 3});
  war.move(redRival, {2, 3});
  war.move(other, {2, 4});
  war.endTurn();

  EXPECT_EQ(cellOf(war, blueRival), "column 1, row 3") << "it should stay";
  EXPECT_EQ(cellOf(war, redRival), "column 3, row 3") << "it should stay";
  EXPECT_EQ(cellOf(war, other), "column 2, row 4") << "nobody else wanted this cell";
  EXPECT_EQ(cellOf(war, bystander), "column 2, row 2") << "it hasn't planned to move";
}

TEST_F(WarTurnsTest, ImpossibleWarActionsAreRejected) {
  constexpr std::size_t self = 0, ally = 1, deadAlly = 2, enemy = 3, deadEnemy = 4, nobody = 5;
  ClanWar war = beginWar({{.health = 100, .cell = Cell{2, 2}},  // self
                          {.health = 100, .cell = Cell{2, 1}},  // ally
                          {.health = 0}},                       // deadAlly
                         {{.health = 100},                      // enemy
                          {.health = 0}});                      // deadEnemy
  const Record before = war.record();

  EXPECT_EQ(errorOfMove(war, self, {4, 2}), "no_way") << "the cell is two steps away";
  EXPECT_EQ(errorOfMove(war, self, {1, 3}), "no_way") << "a cell has only six neighbours";
  EXPECT_EQ(errorOfMove(war, self, {2, 2}), "no_way") << "the fighter is already there";
  EXPECT_EQ(errorOfMove(war, self, {2, 1}), "no_room") << "an ally is there";

  for (const std::size_t target : {self, ally, deadAlly, deadEnemy, nobody}) {
    EXPECT_EQ(errorOfWeakening(war, self, target), "no_target")
        << "only living enemies can be weakened, not fighter " << target;
  }
  for (const std::size_t target : {self, deadAlly, enemy, deadEnemy, nobody}) {
    EXPECT_EQ(errorOfStrengthening(war, self, target), "no_target")
        << "only other living allies can be strengthened, not fighter " << target;
  }
  EXPECT_EQ(errorOfWeakening(war, deadAlly, enemy), "dead") << "dead fighters can't do anything";

  EXPECT_EQ(war.record(), before) << "rejected actions shouldn't change anything";
}

TEST_F(WarTurnsTest, FightersCanMoveOnceInEachTurn) {
  constexpr std::size_t fighter = 0;
  ClanWar war = beginWar({{.health = 100, .cell = Cell{2, 2}}}, {{.health = 100}});

  EXPECT_EQ(errorOfMove(war, fighter, {2, 1}), "");
  EXPECT_EQ(errorOfMove(war, fighter, {2, 3}), "repeat_action");

  war.endTurn();
  EXPECT_EQ(errorOfMove(war, fighter, {2, 2}), "") << "the next turn allows another move";
  EXPECT_EQ(war.fighters()[fighter].lastActed, 1u) << "the second turn, counted from 0";
}

TEST_F(WarTurnsTest, EnemiesCantSeePlannedMoves) {
  constexpr std::size_t fighter = 0;
  constexpr std::uint32_t ownTeam = 0, enemyTeam = 1;
  ClanWar war = beginWar({{.health = 100, .cell = Cell{2, 2}}}, {{.health = 100}});
  war.move(fighter, {2, 1});

  const auto nextRowShownTo = [&](std::uint32_t team) {
    const ClanWar shownWar(rules(), war.describe(team));
    return shownWar.fighters()[fighter].goal().row;
  };
  EXPECT_EQ(nextRowShownTo(ownTeam), 1);
  EXPECT_EQ(nextRowShownTo(enemyTeam), 2) << "the fighter should seem to stay";
}

TEST_F(WarTurnsTest, FightersCanMoveToTheCellOfADeadEnemy) {
  constexpr std::size_t fighter = 0;
  ClanWar war =
      beginWar({{.health = 100, .cell = Cell{2, 2}}}, {{.health = 100}, {.health = 0, .cell = Cell{2, 3}}});

  EXPECT_EQ(errorOfMove(war, fighter, {2, 3}), "");
  war.endTurn();
  EXPECT_EQ(cellOf(war, fighter), "column 2, row 3");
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
  const Case cases[] = {{.difference = "red does more damage, 10 instead of 9, although blue has more health",
                         .blue = {.health = 90, .weakeningPower = 9},
                         .red = {.health = 50, .weakeningPower = 10},
                         .weakenEachOther = true,
                         .winner = redTeam},
                        {.difference = "no damage, but red has more health",
                         .blue = {.health = 50},
                         .red = {.health = 60},
                         .weakenEachOther = false,
                         .winner = redTeam},
                        {.difference = "none, so blue wins",
                         .blue = {.health = 50},
                         .red = {.health = 50},
                         .weakenEachOther = false,
                         .winner = blueTeam}};
  for (const auto& [difference, blue, red, weakenEachOther, winner] : cases) {
    ClanWar war = beginWar({blue}, {red}, /*turns=*/2);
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
  constexpr std::size_t blueFighter = 0, redFighter = 1;
  ClanWar war = beginWar({{.health = 50, .weakeningPower = 60}}, {{.health = 60}}, /*turns=*/9);

  war.weaken(blueFighter, redFighter);
  war.endTurn();

  ASSERT_TRUE(war.over());
  EXPECT_EQ(war.results()["turns"], 1);
  EXPECT_EQ(war.results()["team_damage"], Record({60, 0})) << "of the blue and the red team";
}

// Draws 60 random fields for wars, with teams of one to seven fighters.
struct WarFieldsTest : testing::Test {
  struct Field {
    std::size_t teamSize;
    int size;                            // columns and rows
    std::string land;                    // such as "grass"
    std::vector<WarField::Cell> starts;  // where the fighters begin, the blue team first
    WarField cells;
  };
  const std::vector<Field> fields = drawFields();

  static std::vector<Field> drawFields() {
    std::mt19937 random(1);
    const auto pick = [&](std::size_t choices) { return random() % choices; };
    std::vector<Field> fields;
    for (std::size_t i = 0; i < 60; ++i) {
      const std::size_t teamSize = 1 + i % 7;
      const DrawnField drawn = server::drawField(teamSize, pick);
      fields.push_back({.teamSize = teamSize,
                        .size = drawn.size,
                        .land = drawn.land,
                        .starts = drawn.starts,
                        .cells = WarField(drawn.packed)});
    }
    return fields;
  }
  // The steps from the start of a blue fighter to the nearest one of the red team
  static int stepsToNearestEnemy(const Field& field, std::size_t blueFighter) {
    const std::vector<int> stepsToCells = field.cells.stepsFrom(field.starts[blueFighter]);
    int fewestSteps = WarField::unreachable;
    for (std::size_t enemy = field.teamSize; enemy < field.starts.size(); ++enemy) {
      const int steps = stepsToCells[field.cells.indexOf(field.starts[enemy])];
      fewestSteps = std::min(fewestSteps, steps);
    }
    return fewestSteps;
  }
};

// Fighters go one step in each turn, so enemies who are 5 steps apart are neighbours after two turns. So are
// those who are 4 steps apart: in the second turn, both want the cell between them, which only one can get.
TEST_F(WarFieldsTest, EnemiesOnRandomFieldsCanStrikeInTheThirdTurn) {
  for (const Field& field : fields) {
    ASSERT_EQ(field.starts.size(), 2 * field.teamSize);
    for (std::size_t fighter = 0; fighter < field.teamSize; ++fighter) {
      const int steps = stepsToNearestEnemy(field, fighter);
      EXPECT_TRUE(steps == 4 || steps == 5) << "steps to the nearest enemy: " << steps;
    }
  }
}

TEST_F(WarFieldsTest, RandomClanWarFieldsHaveObstaclesButNoIsolatedCells) {
  for (const Field& field : fields) {
    const std::vector<int> stepsFromFirstFighter = field.cells.stepsFrom(field.starts[0]);
    int freeCells = 0;
    for (int row = 0; row < field.size; ++row) {
      for (int column = 0; column < field.size; ++column) {
        const WarField::Cell cell{column, row};
        if (!field.cells.isFree(cell)) continue;
        ++freeCells;
        EXPECT_LT(stepsFromFirstFighter[field.cells.indexOf(cell)], WarField::unreachable)
            << "all free cells should be connected";
      }
    }
    const int allCells = field.size * field.size;
    EXPECT_LT(freeCells, allCells) << "some cells should be blocked";
  }
}

TEST_F(WarFieldsTest, RandomClanWarFieldsAreInFourLands) {
  std::set<std::string> lands;
  for (const Field& field : fields) lands.insert(field.land);
  EXPECT_THAT(lands, ElementsAre("grass", "lava", "sand", "snow"));
}

// Complete wars, one against one: eight turns of 20 seconds, and a bot as enemy after five seconds. New
// players are rich, but have no clan.
struct ClanWarsTest : GameFixture {
  // The rules of these wars, in short_war.json
  static constexpr auto warTurn = 20s;
  static constexpr auto wholeWar = 8 * warTurn;
  static constexpr auto longestWaitForEnemy = 5s;  // then a clan fights bots

  // Messages of the server
  static constexpr char warStarted[] = "clanwar.started";
  static constexpr char warFinished[] = "clanwar.finished";

  // Wars list their fighters in the order in which their clans have registered. In the wars of Anna and Otto,
  // Anna's clan is the first one.
  static constexpr std::size_t annasFighter = 0, ottosFighter = 1;

  // The powers of each fighter, which the server computes from the cards that new players have
  static constexpr unsigned fullHealth = 827;  // at the start of a war
  static constexpr unsigned weakening = 65;    // health that the fighter takes when it weakens an enemy

  ClanWarsTest() { restartWithShortWars("founder"); }
  // Restarts the server. New players start like this player in server.json.
  void restartWithShortWars(const std::string& modelPlayer, const std::string& database = ":memory:") {
    static const server::Rules shortWars(applicationFolder() / "assets",
                                         projectFolder() / "tests/server/short_war.json");
    restartServer({.port = 0, .database = database, .newPlayersModel = modelPlayer}, shortWars);
  }
  // Restarts the server. From now on, new players are members of the clan "WOLVES", which can fight wars. The
  // first one leads it.
  void letNewPlayersJoinWolves() { restartWithShortWars("rich"); }
  void letNewSuperusersJoinWolves() { restartWithShortWars("keeper"); }

  // Clans

  // Founds a clan with gates, so that its members can register for wars.
  Client& logInAsLeaderOf(const std::string& tag, const std::string& name, int insignia = 67) {
    Client& client = logIn(name);
    createClan(client, tag, {.insignia = insignia});
    giveClanBuilding(tag, "bld_clangates", /*level=*/0);
    return client;
  }

  // Beginning a war

  // Registers a player for the clan's next war. The server ignores these powers, and computes them from the
  // player's cards.
  Record registerForWar(Client& client) {
    return client.request("clanwar: register", {{"army", 1}, {"spells", 10000}, {"weapons", 0}});
  }
  // The number of players who are registered for the next war of this player's clan
  Record countRegisteredPlayers(Client& client) {
    return client.request("clanwar: query_queue_size")["queue_size"];
  }
  // Registers two players of different clans, whose war begins at once. Returns the war's id.
  std::string beginWar(Client& first, Client& second) {
    registerForWar(first);
    return registerForWar(second)["started_war_id"];
  }
  // Registers a player whose clan finds no enemy, and waits until it fights a clan of bots. Returns the war's
  // id.
  std::string beginWarAgainstBots(Client& client) {
    registerForWar(client);
    letTimePass(longestWaitForEnemy);
    return client.takeMessage(warStarted)["id"];
  }

  // During a war

  // The id of the war in which the player fights; null if there is none
  Record currentWarOf(const std::string& name) { return member(savedUser(name), "clanwar_id"); }
  // The war as this player sees it
  lobby::ClanWar fetchWar(Client& client, const std::string& id) {
    const Record answer = client.request("clanwar: fetch", {{"id", id}, {"full", true}});
    return lobby::ClanWar(runtime::parse(answer["clanwar"].get<std::string>()));
  }
  // The war as the server has saved it
  ClanWar savedWar(const std::string& id) {
    return {rules(), server->database().find(server::Database::Table::wars, id).value()};
  }
  // These plan an action for the turn that `war` shows, and return the server's answer.
  Record weaken(Client& client, const lobby::ClanWar& war, std::size_t enemy) {
    return planAction(client, war, "debuff", enemy);
  }
  Record strengthen(Client& client, const lobby::ClanWar& war, std::size_t ally) {
    return planAction(client, war, "buff", ally);
  }
  Record planAction(Client& client, const lobby::ClanWar& war, const std::string& action,
                    std::size_t target) {
    return client.request("clanwar: player_action",
                          {{"war_id", war.id}, {"turn", war.turn}, {"action", action}, {"target", target}});
  }
};

TEST_F(ClanWarsTest, OnlyClansWithGatesCanRegisterForWars) {
  Client& otto = logIn("otto");
  EXPECT_EQ(errorOf(registerForWar(otto)), "no_clan");
  createClan(otto, "Day Larks");
  EXPECT_EQ(errorOf(registerForWar(otto)), "no_gates");
}

TEST_F(ClanWarsTest, PlayersCanRegisterOnceForTheNextWar) {
  Client &anna = logInAsLeaderOf("Night Owls", "anna"), &vera = logIn("vera");
  joinClan(vera, "Night Owls");

  const Record registration = registerForWar(anna);
  EXPECT_EQ(registration["regqueue_size"], 1) << "one player is registered";
  EXPECT_EQ(savedUser("anna")["clanwar_reg"], registration["reg"]);
  EXPECT_EQ(errorOf(registerForWar(anna)), "registered_already");

  registerForWar(vera);
  EXPECT_EQ(countRegisteredPlayers(anna), 2);
}

TEST_F(ClanWarsTest, LeavingTheClanCancelsTheRegistrationForItsWar) {
  Client &anna = logInAsLeaderOf("Night Owls", "anna"), &vera = logIn("vera");
  joinClan(vera, "Night Owls");
  registerForWar(anna);
  registerForWar(vera);

  EXPECT_EQ(errorOf(leaveClan(vera)), "");
  EXPECT_EQ(countRegisteredPlayers(anna), 1) << "only Anna is still registered";
  EXPECT_FALSE(savedUser("vera").contains("clanwar_reg"));
}

TEST_F(ClanWarsTest, WarStartsWhenTwoClansHaveRegistered) {
  Client& anna = logInAsLeaderOf("Night Owls", "anna", /*insignia=*/3);
  Client& otto = logInAsLeaderOf("Day Larks", "otto", /*insignia=*/5);
  Client& vera = logIn("vera");
  joinClan(vera, "Night Owls");

  EXPECT_EQ(registerForWar(anna)["started_war_id"], "") << "there is no enemy yet";
  const std::string id = registerForWar(otto)["started_war_id"];
  deliverMessages();

  // The id contains the tag, the fighters' health and the insignia of both clans, the field's land and size,
  // and the time.
  const std::string annasClan = "Night Owls@" + std::to_string(fullHealth) + "@3";
  const std::string ottosClan = "Day Larks@" + std::to_string(fullHealth) + "@5";
  const std::string field = "[a-z]+@6";              // a random land; 6 columns and rows for two fighters
  const std::string startOfThisTest = "1700000000";  // Unix time
  EXPECT_THAT(id, testing::MatchesRegex(annasClan + "@" + ottosClan + "@" + field + "@" + startOfThisTest));

  EXPECT_EQ(currentWarOf("anna"), id);
  EXPECT_EQ(savedClan("Day Larks")["realtime"]["active_wars"], id);
  EXPECT_EQ(errorOf(registerForWar(anna)), "in_war");

  EXPECT_EQ(anna.takeMessage(warStarted)["id"], id);
  EXPECT_EQ(savedMail("anna")[0]["kind"], "CLANWAR_STARTED");
  EXPECT_FALSE(vera.hasMessage(warStarted)) << "Vera doesn't fight in this war";
}

// Anna and Vera are in the same clan, and each team has one place.
TEST_F(ClanWarsTest, ClanCanFightTwoWarsAtOnce) {
  Client &anna = logInAsLeaderOf("Night Owls", "anna"), &otto = logInAsLeaderOf("Day Larks", "otto");
  Client& vera = logIn("vera");
  joinClan(vera, "Night Owls");
  registerForWar(anna);
  registerForWar(vera);
  const std::string annasWar = registerForWar(otto)["started_war_id"];

  letTimePass(longestWaitForEnemy);
  const Record verasWar = currentWarOf("vera");
  ASSERT_TRUE(verasWar.is_string()) << "her clan should have begun a second war, against bots";

  server::Game& game = server->game();
  game.runTransaction([&] { game.wars.cancel(annasWar); });
  EXPECT_EQ(savedClan("Night Owls")["realtime"]["active_wars"], verasWar) << "only Anna's war has ended";
}

TEST_F(ClanWarsTest, EachActionInAWarEarnsHonor) {
  Client &anna = logInAsLeaderOf("Night Owls", "anna"), &otto = logInAsLeaderOf("Day Larks", "otto");
  const lobby::ClanWar war = fetchWar(anna, beginWar(anna, otto));
  const int honor = savedUser("anna")["honor"];

  const Record answer = weaken(anna, war, ottosFighter);
  EXPECT_EQ(answer["honor_reward"], 2);
  EXPECT_EQ(answer["honor"], honor + 2);
  EXPECT_EQ(savedUser("anna")["honor"], honor + 2);
}

TEST_F(ClanWarsTest, InvalidActionsInAWarAreRejected) {
  Client &anna = logInAsLeaderOf("Night Owls", "anna"), &otto = logInAsLeaderOf("Day Larks", "otto");
  Client& vera = logIn("vera");
  joinClan(vera, "Night Owls");
  const lobby::ClanWar war = fetchWar(anna, beginWar(anna, otto));

  weaken(anna, war, ottosFighter);
  EXPECT_EQ(errorOf(weaken(anna, war, ottosFighter)), "repeat_action")
      << "each action is possible once in a turn";
  EXPECT_EQ(errorOf(strengthen(anna, war, annasFighter)), "no_target")
      << "fighters can't strengthen themselves";
  EXPECT_EQ(errorOf(planAction(anna, war, "dance", ottosFighter)), "no_action") << "there is no such action";
  EXPECT_EQ(errorOf(weaken(vera, war, ottosFighter)), "no_fighter") << "Vera only watches the war";

  letTimePass(warTurn);
  EXPECT_EQ(errorOf(weaken(anna, war, ottosFighter)), "invalid_turn")
      << "her game still shows the first turn";
  EXPECT_EQ(fetchWar(anna, war.id).players[ottosFighter].hp(), fullHealth - weakening)
      << "only her first action should have had an effect";
}

TEST_F(ClanWarsTest, PlansAreHiddenFromOthersUntilTheTurnEnds) {
  Client &anna = logInAsLeaderOf("Night Owls", "anna"), &otto = logInAsLeaderOf("Day Larks", "otto");
  Client& vera = logIn("vera");  // a member of Anna's clan, who only watches the war
  joinClan(vera, "Night Owls");
  const std::string id = beginWar(anna, otto);

  lobby::ClanWar war = fetchWar(anna, id);
  EXPECT_EQ(war.turn, 1u);
  EXPECT_EQ(war.turns_data_available, 0u) << "no turn has ended yet";
  EXPECT_TRUE(war.map_raw) << "clients need the map";
  weaken(anna, war, ottosFighter);

  // Anna sees her plan.
  constexpr unsigned hasPlannedWeakening = 2;  // a bit for each kind of action
  war = fetchWar(anna, id);
  EXPECT_EQ(war.players[ottosFighter].debuff(), weakening);
  EXPECT_EQ(war.players[annasFighter].act, hasPlannedWeakening);

  // Others don't see it.
  for (Client* other : {&otto, &vera}) {
    war = fetchWar(*other, id);
    EXPECT_EQ(war.players[ottosFighter].debuff(), 0u) << other->playerId();
    EXPECT_EQ(war.players[annasFighter].act, 0u) << other->playerId();
  }

  // After the turn, everybody can play it back.
  letTimePass(warTurn);
  war = fetchWar(otto, id);
  EXPECT_EQ(war.turn, 2u);
  EXPECT_EQ(war.turns_data_available, 1u) << "one turn can be played back";
  lobby::ClanWarPlayer& fighter = war.players[ottosFighter];
  EXPECT_EQ(fighter.hp(), fullHealth - weakening);
  fighter.setTime(0);  // back to the first turn
  EXPECT_EQ(fighter.debuff(), weakening) << "he should see now that Anna has weakened his fighter";
}

// Clients need the turn of their own player's last action, since they play back all turns from there.
TEST_F(ClanWarsTest, EnemiesCantSeeWhenAFighterHasActedLast) {
  Client &anna = logInAsLeaderOf("Night Owls", "anna"), &otto = logInAsLeaderOf("Day Larks", "otto");
  const std::string id = beginWar(anna, otto);
  letTimePass(warTurn);
  weaken(anna, fetchWar(anna, id), ottosFighter);

  constexpr unsigned secondTurn = 1;  // these turns are counted from 0
  EXPECT_EQ(fetchWar(anna, id).players[annasFighter].history_turn_mark, secondTurn);
  EXPECT_EQ(fetchWar(otto, id).players[annasFighter].history_turn_mark, 0u)
      << "he always gets 0, since he can't see whether she has planned anything";
}

// The server plays for both players. Anna's fighter dies by the first hit. Otto's has no spells, which would
// also work from afar, so the two have to meet.
TEST_F(ClanWarsTest, MailAboutADeathNamesTheOpponent) {
  Client &anna = logInAsLeaderOf("Night Owls", "anna"), &otto = logInAsLeaderOf("Day Larks", "otto");
  anna.request("personal_data.update", {{"name", "Anna"}, {"fixate", true}});
  otto.request("personal_data.update", {{"name", "Otto"}, {"fixate", true}});
  const std::string id = beginWar(anna, otto);
  Record war = savedWar(id).record();
  war["snapshot"]["players_state"][annasFighter]["hp"] = 1;
  war["snapshot"]["players_info"][ottosFighter]["spells"] = 0;
  server->database().save(server::Database::Table::wars, id, war);

  letTimePass(wholeWar);
  // The newest mail is about the end of the war, and the one before about her death.
  const Record annasMail = savedMail("anna")[1], ottosMail = savedMail("otto")[1];
  EXPECT_EQ(annasMail["kind"], "CLANWAR_DEAD");
  EXPECT_EQ(annasMail["attachment"]["murderer_name"], "Otto");
  EXPECT_EQ(ottosMail["kind"], "CLANWAR_KILL");
  EXPECT_EQ(ottosMail["attachment"]["victim_name"], "Anna");
}

// Anna and Otto are equally strong and do the same damage. The clan that registered first wins such a tie.
struct FinishedWarTest : ClanWarsTest {
  Client& anna = logInAsLeaderOf("Night Owls", "anna");
  Client& otto = logInAsLeaderOf("Day Larks", "otto");
  const std::string id = beginWar(anna, otto);
  const lobby::ClanWar firstTurn = fetchWar(anna, id);
  int treasuryBeforeEnd = 0;  // of Anna's clan

  // Anna weakens Otto's fighter in two turns, and Otto hers in one. The server plays the others.
  FinishedWarTest() {
    weaken(anna, firstTurn, ottosFighter);
    letTimePass(warTurn);
    const lobby::ClanWar secondTurn = fetchWar(otto, id);
    weaken(anna, secondTurn, ottosFighter);
    weaken(otto, secondTurn, annasFighter);
    treasuryBeforeEnd = savedClan("Night Owls")["realtime"]["softcurrency"];
    letTimePass(wholeWar - warTurn);
  }
};

TEST_F(FinishedWarTest, FightersAreNotifiedAndCanPlayBackAFinishedWar) {
  const Record message = anna.takeMessage(warFinished);
  const Record clan = runtime::parse(message["clan"].get<std::string>());
  EXPECT_EQ(clan["tag"], "Night Owls");
  ASSERT_TRUE(clan["realtime"].contains("active_wars"));
  EXPECT_TRUE(clan["realtime"]["active_wars"].is_null()) << "the message should say that no war is active";

  constexpr unsigned annasTeam = 0, allTurns = 8;
  const lobby::ClanWar war = fetchWar(otto, id);
  ASSERT_TRUE(war.final_results);
  EXPECT_EQ(war.final_results->winner, annasTeam) << "it's a tie, and her clan registered first";
  EXPECT_EQ(war.final_results->turns, allTurns);
  EXPECT_EQ(war.turns_data_available, allTurns) << "all turns can be played back";
  EXPECT_EQ(errorOf(weaken(anna, firstTurn, ottosFighter)), "war_is_over")
      << "her game may still show an earlier turn";
}

TEST_F(FinishedWarTest, FinishedWarRewardsTheWinnersClanAndAllFighters) {
  constexpr int coinsForVictory = 5000, pointsForVictory = 100;  // for the clan
  const Record winners = savedClan("Night Owls");
  EXPECT_EQ(winners["realtime"]["softcurrency"], treasuryBeforeEnd + coinsForVictory);
  EXPECT_EQ(winners["snapshot"]["points"], pointsForVictory);
  EXPECT_EQ(winners["snapshot"]["stats"]["clanwars_victories"], 1);
  EXPECT_EQ(winners["log"][0]["type"], "WAR_VICTORY");
  EXPECT_EQ(winners["log"][0]["id"], id);

  const Record losers = savedClan("Day Larks");
  EXPECT_EQ(losers["log"][0]["type"], "WAR_DEFEAT");
  EXPECT_EQ(losers["snapshot"]["stats"]["clanwars"], 1) << "one war, which was lost";

  EXPECT_FALSE(savedUser("otto").contains("clanwar_id")) << "he should be free for the next war";
  const Record ottosMail = savedMail("otto")[0];
  EXPECT_EQ(ottosMail["kind"], "CLANWAR_FINISHED");
  EXPECT_EQ(ottosMail["resource"]["amount"], 20) << "for his only action; winners get 40 coins for each";
}

TEST_F(ClanWarsTest, BotsFightAClanThatFindsNoEnemy) {
  constexpr std::size_t ruthsTeam = 0, botsTeam = 1, bot = 1;
  letNewPlayersJoinWolves();
  Client& ruth = logIn("ruth");
  const std::string id = beginWarAgainstBots(ruth);
  EXPECT_THAT(id, testing::HasSubstr("WOLVES@" + std::to_string(fullHealth) + "@"))
      << "the id contains her clan and the health of its fighter";

  // Ruth weakens the bot in each turn, but doesn't move. The bot does the same, and also moves to her cell to
  // strike her. Her fighter then strikes back by itself.
  for (std::uint32_t turn = 1; turn <= 8; ++turn) {
    const lobby::ClanWar war = fetchWar(ruth, id);
    EXPECT_EQ(war.turn, turn);
    weaken(ruth, war, bot);
    letTimePass(warTurn);
  }

  const lobby::ClanWar war = fetchWar(ruth, id);
  ASSERT_TRUE(war.final_results);
  const auto& damageDone = war.final_results->team_damage;
  constexpr int mostByWeakening = 8 * weakening;  // in eight turns
  EXPECT_GT(damageDone[ruthsTeam], mostByWeakening) << "her fighter should also have struck back";
  EXPECT_GT(damageDone[botsTeam], mostByWeakening) << "the bot should also have struck her";
  EXPECT_EQ(registerForWar(ruth)["started_war_id"], "") << "the player can register for the next war";
}

// At first, no other clan has the gates that wars need.
TEST_F(ClanWarsTest, ClanWaitsUntilThereIsAnEnemy) {
  letNewPlayersJoinWolves();
  for (const auto& [tag, ignored] : rules().value("clans").items()) {
    if (tag == "WOLVES") continue;
    editClan(tag, [](Record& clan) { clan["snapshot"]["inv_items"]["items"].erase("bld_clangates"); });
  }
  Client& ruth = logIn("ruth");
  registerForWar(ruth);
  letTimePass(longestWaitForEnemy);
  EXPECT_FALSE(ruth.hasMessage(warStarted)) << "her clan can't fight against itself";

  giveClanBuilding("Ember Guild", "bld_clangates", /*level=*/0);
  letTimePass(longestWaitForEnemy);
  EXPECT_TRUE(ruth.hasMessage(warStarted));
}

TEST_F(ClanWarsTest, ServerPlaysForFightersWhoPlanNothing) {
  letNewPlayersJoinWolves();
  const std::string id = beginWarAgainstBots(logIn("ruth"));
  letTimePass(2 * warTurn);

  const ClanWar war = savedWar(id);
  const ClanWar::Fighter &ruth = war.fighters()[0], &bot = war.fighters()[1];
  EXPECT_GT(ruth.dmg, 0u) << "her fighter should have done damage";
  EXPECT_EQ(ruth.actions, 0u) << "she isn't paid for actions of the server";
  EXPECT_EQ(ruth.lastActed, 0u) << "she hasn't acted, and clients play back all turns since the last action";
  EXPECT_GT(bot.dmg, 0u) << "the bot should have done damage";
}

// Ruth leads the clan, and Rolf is a member.
TEST_F(ClanWarsTest, FightersCantLeaveTheirClanDuringAWar) {
  letNewPlayersJoinWolves();
  Client &ruth = logIn("ruth"), &rolf = logIn("rolf");
  beginWarAgainstBots(rolf);
  EXPECT_EQ(errorOf(leaveClan(rolf)), "in_war");

  logOut(rolf);  // since leaders can't expel players who are online
  EXPECT_EQ(errorOf(expel(ruth, "se@rolf")), "in_war");

  letTimePass(wholeWar);
  EXPECT_TRUE(expel(ruth, "se@rolf").contains("clan")) << "the war is over";
}

// A phone that returns from standby logs in again, but keeps its old data, so it needs these messages.
TEST_F(ClanWarsTest, PlayersAreToldAboutWarsAtTheirNextLogin) {
  letNewPlayersJoinWolves();
  Client& ruth = logIn("ruth");
  registerForWar(ruth);
  logOut(ruth);
  letTimePass(longestWaitForEnemy);
  const Record id = currentWarOf("ruth");
  ASSERT_TRUE(id.is_string()) << "the war should have started while she was offline";

  Client& ruthDuringWar = logIn("ruth");
  deliverMessages();
  EXPECT_EQ(ruthDuringWar.takeMessage(warStarted)["id"], id);
  logOut(ruthDuringWar);

  letTimePass(wholeWar);
  Client& ruthAfterWar = logIn("ruth");
  deliverMessages();
  EXPECT_TRUE(ruthAfterWar.takeMessage(warFinished).contains("clan"))
      << "the message should contain the clan's new data";
  logOut(ruthAfterWar);

  Client& ruthLater = logIn("ruth");
  deliverMessages();
  EXPECT_FALSE(ruthLater.hasMessage(warFinished)) << "the news is sent only once";
}

TEST_F(ClanWarsTest, SuperusersCanDeleteAWar) {
  letNewSuperusersJoinWolves();
  Client& ruth = logIn("ruth");
  const std::string id = beginWarAgainstBots(ruth);

  EXPECT_TRUE(ruth.request("admin: delete_clan_war", {{"id", "an unknown id"}}).contains("error_msg"));
  EXPECT_FALSE(ruth.request("admin: delete_clan_war", {{"id", id}}).contains("error_msg"));

  EXPECT_TRUE(ruth.hasMessage(warFinished)) << "fighters should be notified";
  EXPECT_FALSE(savedUser("ruth").contains("clanwar_id")) << "she should be free for the next war";
  EXPECT_TRUE(savedClan("WOLVES")["realtime"]["active_wars"].is_null());
  EXPECT_EQ(errorOf(ruth.request("clanwar: fetch", {{"id", id}, {"full", true}})), "no_war");
  EXPECT_EQ(registerForWar(ruth)["started_war_id"], "") << "she can register for the next war";
}

// Old wars are deleted when another one ends. Mail and the clans' logs have links to play back a war.
struct OldWarsTest : ClanWarsTest {
  using Table = server::Database::Table;

  // Deletes wars in the same way as the end of another war.
  void deleteOldWars() {
    // Each call checks the next few wars. If the last one has been checked, the second call begins again.
    for (int i = 0; i < 2; ++i) {
      server->game().runTransaction([&] { server->game().replays.forgetOldWars(); });
    }
  }
  bool isKept(const std::string& war) { return server->database().find(Table::wars, war).has_value(); }
  void setMail(const std::string& name, const Record& mails) {
    server->database().save(Table::mailboxes, "se@" + name, mails);
  }
  void clearLogsOfAllClans() {
    for (const auto& [tag, ignored] : rules().value("clans").items()) {
      editClan(tag, [](Record& clan) { clan["log"] = Record::array(); });
    }
  }
};

TEST_F(OldWarsTest, WarsAreKeptWhileMailLinksToThem) {
  letNewPlayersJoinWolves();
  const std::string war = beginWarAgainstBots(logIn("ruth"));
  letTimePass(wholeWar);
  closeAllClients();
  clearLogsOfAllClans();  // since they link to the war, too
  const Record mailWithLink = savedMail("ruth"), noMail = Record::array();

  setMail("ruth", noMail);
  deleteOldWars();
  EXPECT_TRUE(isKept(war)) << "the war was today";

  skipTime(30 * 24h);
  setMail("ruth", mailWithLink);
  deleteOldWars();
  EXPECT_TRUE(isKept(war)) << "a mail links to it";

  setMail("ruth", noMail);
  deleteOldWars();
  EXPECT_FALSE(isKept(war)) << "nothing links to it any more";
}

// Wars while somebody sets the server's clock
struct WarClockTest : ClanWarsTest {
  static constexpr auto year = 365 * 24h;
  WarClockTest() { letNewPlayersJoinWolves(); }
};

// Ruth registers while the clock is a year ahead. Her clan shouldn't wait a year for an enemy, but fight bots
// after the usual time.
TEST_F(WarClockTest, WarStartsEvenIfTheClockWasAheadAtTheRegistration) {
  Client& ruth = logIn("ruth");
  moveSystemClock(year);
  registerForWar(ruth);
  moveSystemClock(-year);

  letTimePass(longestWaitForEnemy);
  EXPECT_TRUE(ruth.takeMessage(warStarted)["id"].is_string()) << "the war should have started";
}

// A war that began while the clock was ahead would otherwise last until that date, and its players couldn't
// leave their clan.
TEST_F(WarClockTest, WarsEndEvenIfTheSystemClockWasAhead) {
  Client& rolf = logIn("rolf");
  moveSystemClock(year);
  const std::string id = beginWarAgainstBots(rolf);
  letTimePass(3 * warTurn);
  moveSystemClock(-year);  // during the fourth turn
  EXPECT_EQ(fetchWar(rolf, id).turn, 4u);

  letTimePass(warTurn);
  EXPECT_EQ(fetchWar(rolf, id).turn, 5u);

  letTimePass(4 * warTurn);
  EXPECT_FALSE(savedUser("rolf").contains("clanwar_id")) << "the war should have ended after 8 turns";
}

// For a second of each turn, the clock is a year behind.
TEST_F(WarClockTest, WarsContinueAfterTheSystemClockWasBehind) {
  Client& ruth = logIn("ruth");
  const std::string id = beginWarAgainstBots(ruth);
  letTimePass(warTurn);

  for (const std::uint32_t turn : {2, 3}) {
    EXPECT_EQ(fetchWar(ruth, id).turn, turn);
    moveSystemClock(-year);
    letTimePass(1s);
    EXPECT_EQ(fetchWar(ruth, id).turn, turn) << "while the clock is behind";
    moveSystemClock(year);
    letTimePass(1s);
    EXPECT_EQ(fetchWar(ruth, id).turn, turn) << "after the clock was corrected";
    letTimePass(warTurn);
  }

  letTimePass(5 * warTurn);  // turns 4 to 8, the last one
  EXPECT_FALSE(savedUser("ruth").contains("clanwar_id")) << "the war should be over";
}

// A war with the game's normal rules: five against five, and 12 turns of half an hour. Ruth is the only
// player.
TEST_F(ClanWarsTest, BotsFillTheTeamsOfAWar) {
  restartServerWithPlayersLike("rich");  // who is in the clan "WOLVES"
  EXPECT_EQ(registerForWar(logIn("ruth"))["regqueue_size"], 5) << "four bots of her clan should join her";

  skipTime(60s);  // until bots fight against a clan that finds no enemy
  runLoopTurn();  // begins the war
  const std::string id = currentWarOf("ruth");
  skipTime(12 * 30min);
  runLoopTurn();  // ends the war, whose turns are all over

  const lobby::ClanWar war = fetchWar(logIn("ruth"), id);
  EXPECT_EQ(war.players.size(), 10u);
  ASSERT_TRUE(war.final_results);

  // Each war is different, so these limits are only rough.
  EXPECT_GT(war.final_results->turns, 12u / 2) << "no team should be defeated in the first half";
  constexpr int healthOfTeam = 5 * fullHealth;
  for (const double damage : war.final_results->team_damage) {
    EXPECT_GT(damage, healthOfTeam / 4) << "both teams should have fought";
  }
}

// Clans with fewer members than the five places of a team. New players have no clan.
struct SmallClansWarTest : ClanWarsTest {
  SmallClansWarTest() { restartWithNormalRules(":memory:"); }
  void restartWithNormalRules(const std::string& database) {
    restartServer({.port = 0, .database = database, .newPlayersModel = "founder"});
  }
  static constexpr auto longestWaitForEnemy = 60s;  // then a clan fights bots
};

TEST_F(SmallClansWarTest, SmallClansHireBotsThatResembleNobodyElse) {
  Client &anna = logInAsLeaderOf("Night Owls", "anna"), &otto = logInAsLeaderOf("Day Larks", "otto");
  Client& vera = logIn("vera");
  joinClan(vera, "Night Owls");
  // Many bots have these names.
  anna.request("personal_data.update", {{"name", "Dorothea"}, {"fixate", true}});
  otto.request("personal_data.update", {{"name", "Oswald"}, {"fixate", true}});

  EXPECT_EQ(registerForWar(otto)["regqueue_size"], 5) << "four bots should join him";
  EXPECT_EQ(registerForWar(anna)["regqueue_size"], 4) << "three bots should join her, but Vera is missing";
  const std::string id = registerForWar(vera)["started_war_id"];
  std::set<std::string> ids, names, pictures;
  for (const lobby::ClanWarPlayer& fighter : fetchWar(anna, id).players) {
    ids.insert(fighter.qvuid);
    names.insert(fighter.name);
    pictures.insert(platform::StaticConfig::GetAvatarUrl(fighter.qvuid, fighter.avatar));
  }
  EXPECT_EQ(ids.size(), 10u);
  EXPECT_EQ(names.size(), 10u);
  EXPECT_EQ(pictures.size(), 10u);

  skipTime(12 * 30min);
  runLoopTurn();  // ends the war, whose turns are all over
  EXPECT_TRUE(savedWar(id).over());
}

TEST_F(SmallClansWarTest, WarBeginsAfterTheOnlyMemberWhoHasntRegisteredLeaves) {
  Client &anna = logInAsLeaderOf("Night Owls", "anna"), &vera = logIn("vera");
  joinClan(vera, "Night Owls");
  registerForWar(anna);
  letTimePass(longestWaitForEnemy);
  EXPECT_FALSE(anna.hasMessage(warStarted)) << "all members have to register";

  leaveClan(vera);
  letTimePass(longestWaitForEnemy);
  EXPECT_TRUE(anna.hasMessage(warStarted));
}

TEST_F(SmallClansWarTest, BotsReplaceMembersWhoHaventPlayedForTwoDays) {
  Client &anna = logInAsLeaderOf("Night Owls", "anna"), &vera = logIn("vera");
  joinClan(vera, "Night Owls");
  registerForWar(anna);
  closeAllClients();

  skipTime(24h);
  Client& annaBefore = logIn("anna");
  EXPECT_EQ(countRegisteredPlayers(annaBefore), 4) << "Vera may still register";
  closeAllClients();

  skipTime(24h);
  Client& annaAfterTwoDays = logIn("anna");  // lets the clan seek an enemy
  EXPECT_EQ(countRegisteredPlayers(annaAfterTwoDays), 5);
  letTimePass(longestWaitForEnemy);
  EXPECT_TRUE(annaAfterTwoDays.hasMessage(warStarted));
}

// After the rescue of a damaged database, a clan may be missing.
TEST_F(SmallClansWarTest, PlayersCanLogInIfTheClanOfTheirRegistrationIsMissing) {
  registerForWar(logInAsLeaderOf("Night Owls", "anna"));
  closeAllClients();
  server->database().remove(server::Database::Table::clans, "NIGHT OWLS");

  logIn("anna");
  letTimePass(longestWaitForEnemy);
  EXPECT_THAT(serverLog, testing::IsEmpty());
}

// Earlier servers had no bots for small clans, whose players may still be waiting.
TEST_F(SmallClansWarTest, PlayersWhoRegisteredOnAnEarlierServerGetTheirWar) {
  const TemporaryFolder folder("small_clans");
  const std::string database = folder.path / "server.db";
  restartWithNormalRules(database);
  Client &anna = logInAsLeaderOf("Night Owls", "anna"), &vera = logIn("vera");
  joinClan(vera, "Night Owls");
  registerForWar(anna);
  editClan("Night Owls", [](Record& clan) { clan["members"].erase("se@vera"); });
  closeAllClients();

  restartWithNormalRules(database);
  runLoopTurn();  // lets the clan seek an enemy
  letTimePass(longestWaitForEnemy);
  EXPECT_TRUE(currentWarOf("anna").is_string());
  stopServer();  // before its database is deleted
}

// With the game's normal rules, a team has five places. Here, six players of a clan register.
TEST_F(ClanWarsTest, StrongestVolunteersFightTheClanWarAndTheOthersTheNextOne) {
  restartServerWithPlayersLike("founder");  // who is rich, but has no clan
  Client& anna = logInAsLeaderOf("Night Owls", "anna");
  // Saves a registered member with this army. If the player registered by a request, the server would compute
  // the army from the player's cards.
  const auto addVolunteer = [&](const std::string& name, int army) {
    const int spells = 1, weapons = 1;
    server->database().save(server::Database::Table::players, "se@" + name, savedPlayer("anna"));
    editClan("Night Owls", [&](Record& clan) {
      clan["members"]["se@" + name] = {{"deposit", 0}};
      clan["registrations"].push_back({{"qvuid", "se@" + name}, {"powers", {army, spells, weapons}}});
    });
  };

  const auto waitingPlayers = [&] {
    std::vector<std::string> players;
    const Record clan = savedClan("Night Owls");
    for (const Record& registration : clan["registrations"]) players.push_back(registration["qvuid"]);
    return players;
  };

  for (const char* name : {"strong1", "strong2"}) addVolunteer(name, /*army=*/900);
  addVolunteer("weak", /*army=*/1);  // neither the first nor the last one to register
  for (const char* name : {"strong3", "strong4"}) addVolunteer(name, /*army=*/900);
  registerForWar(anna);  // whose army is 827
  letTimePass(60s);      // until the war begins, against bots
  EXPECT_THAT(waitingPlayers(), ElementsAre("se@weak")) << "the weakest volunteer waits for the next war";

  skipTime(12 * 30min);
  runLoopTurn();  // ends the war, whose turns are all over
  for (const char* name : {"strong1", "strong2", "strong3", "strong4"}) addVolunteer(name, /*army=*/900);
  registerForWar(logIn("anna"));
  letTimePass(60s);  // until the next war begins
  EXPECT_THAT(waitingPlayers(), ElementsAre("se@strong4")) << "this time, the weak one should fight";
}

TEST_F(ClanWarsTest, WarsContinueWhileTheServerIsOff) {
  const TemporaryFolder folder("wars");
  const std::string memberOfWolves = "rich";  // new players are in this clan, too
  const auto startServer = [&] { restartWithShortWars(memberOfWolves, folder.path / "server.db"); };
  startServer();
  const std::string id = beginWarAgainstBots(logIn("ruth"));
  const auto restartAfter = [&](std::chrono::seconds timeOff) {
    closeAllClients();
    stopServer();
    skipTime(timeOff);
    startServer();
    runLoopTurn();  // ends the turns that are over
  };

  restartAfter(65s);
  EXPECT_EQ(savedWar(id).turn(), 4u) << "three turns of 20 s have passed";

  letTimePass(warTurn);
  EXPECT_EQ(savedWar(id).turn(), 5u) << "turns should continue after a restart";

  restartAfter(0s);
  EXPECT_EQ(savedWar(id).turn(), 5u) << "no time has passed";

  restartAfter(1000s);
  EXPECT_TRUE(savedWar(id).over()) << "all 8 turns have passed";
  EXPECT_FALSE(savedUser("ruth").contains("clanwar_id"));
  EXPECT_TRUE(fetchWar(logIn("ruth"), id).final_results.has_value());
  stopServer();  // before its database is deleted
}
