// The parameters of a run, and how enemies get stronger from room to room.
#include <cmath>

#include "dungeon_fixture.h"

namespace battle {

using testing::ElementsAre;

// Checks how a run's parameters are read from a configuration record, and how enemies' health and
// damage scale with room and difficulty. Most tests build a Dungeon straight from a record and
// compare its fields or scales, without entering a room. The last two instead set the difficulty
// in the fixture's configuration, then draw and enter a room, and look at the enemy and hero
// there.
struct FiguresTest : DungeonTest {
  Cards cards;
  FiguresTest() {
    cards.FillCardsList(*bridge::loadCardDatabase(application.files.path("assets/data/cards.json")), 0);
  }
  // Reads the lobby's configuration of a run.
  Dungeon readConfiguration(const runtime::Record& configuration) {
    return {configuration, cards, application.log};
  }
};

TEST_F(FiguresTest, anEmptyConfigurationAllowsAllHeroesAndHasNoGoal) {
  const Dungeon run = readConfiguration(runtime::Record::object());
  EXPECT_THAT(run.classesAvailable, ElementsAre(0, 1, 2, 3)) << "all four classes should be allowed";
  const DungeonStat& knightHero = run.playerStats[0];
  EXPECT_EQ(knightHero.health(), 2 * 1000) << "a knight should have twice the usual health";
  EXPECT_EQ(run.bossName, "") << "there should be no boss";
  EXPECT_EQ(run.treasureRoom, -1) << "there should be no treasure room";
}

TEST_F(FiguresTest, lobbyConfigurationReplacesTheDefaults) {
  const Dungeon run = readConfiguration({{"hp", 101},
                                         {"heroes", {"water", "fire"}},
                                         {"boss", "c_red_ifrit"},
                                         {"boss_encounter_room", 3},
                                         {"boss_reward", "recipe"},
                                         {"difficulty", 1.5}});
  std::vector<int> health;
  for (const DungeonStat& hero : run.playerStats) health.push_back(hero.health());
  // The products are cut to whole numbers, not rounded: 1.75 * 101 = 176.75 gives 176, and 1.5 *
  // 101 = 151.5 gives 151.
  EXPECT_THAT(health, ElementsAre(2 * 101, int(1.75 * 101), int(1.25 * 101), int(1.5 * 101)))
      << "knight, mage, ranger and assassin should have their own multiples of the configured health";
  constexpr int fireHero = 0, waterHero = 1;
  // ElementsAre compares positions too, so the classes must keep the configured order, 1 before 0,
  // and not be sorted.
  EXPECT_THAT(run.classesAvailable, ElementsAre(waterHero, fireHero));
  EXPECT_EQ(run.bossName, "c_red_ifrit");
  EXPECT_EQ(run.bossRoom, 3);
  EXPECT_TRUE(run.bossReward == Dungeon::recipe);
  EXPECT_EQ(run.difficulty, 1.5);
}

TEST_F(FiguresTest, aBossWithoutARoomIsIgnored) {
  constexpr int noRoom = -1;
  const Dungeon run = readConfiguration(
      {{"boss", "c_red_ifrit"}, {"boss_encounter_room", noRoom}, {"boss_reward", "recipe"}});
  EXPECT_EQ(run.bossName, "");
  EXPECT_FALSE(run.bossReward == Dungeon::recipe);
}

TEST_F(FiguresTest, anUnknownBossIsLoggedAndIgnored) {
  const Dungeon run = readConfiguration({{"boss", "c_red_nobody"}, {"boss_encounter_room", 1}});
  EXPECT_EQ(run.bossName, "");
  // This also requires that nothing else is logged, since the matcher expects exactly one entry.
  EXPECT_THAT(log, ElementsAre(testing::HasSubstr("c_red_nobody")));
}

TEST_F(FiguresTest, numbersOutOfRangeAreRejected) {
  // Each record has a single wrong number, so one check can't hide the lack of another.
  for (const runtime::Record& wrong :
       {runtime::Record{{"hp", -1}}, {{"hp", 2'000'000}}, {{"difficulty", -1}}}) {
    EXPECT_THROW(readConfiguration(wrong), std::runtime_error) << wrong;
  }
}

// In room n, counted from 1, the basic health is multiplied by n / 2 + (n / 5) ^ 2.55, and the basic damage
// by n + ((n - 1) / 4) ^ 2.1.
TEST_F(FiguresTest, enemiesGetStrongerWithEachRoom) {
  const Dungeon run = readConfiguration(runtime::Record::object());
  const auto healthOf = [&](const DungeonStat& enemy, int roomNumber) {
    const double basicHealth = enemy.hp * enemy.hp_mult;
    // The scales count rooms from 0, hence the - 1. The fraction is dropped only after
    // multiplying.
    return int(basicHealth * run.healthScale(/*room=*/roomNumber - 1));
  };
  const auto damageOf = [&](const DungeonStat& enemy, int roomNumber) {
    return int(enemy.damage * run.powerScale(/*room=*/roomNumber - 1));
  };

  const DungeonStat& knight = Dungeon::enemiesStats[0];  // basic health 40, damage 5
  // The divisors are doubles because 1 / 2 in integers would be 0. Here 40 * (0.5 + 0.0165) =
  // 20.66, so the knight has 20.
  EXPECT_EQ(healthOf(knight, 1), int(40 * (1 / 2.0 + std::pow(1 / 5.0, 2.55))));
  // In the first room the power term is 0, which leaves the basic damage times 1.
  EXPECT_EQ(damageOf(knight, 1), 5);
  EXPECT_EQ(healthOf(knight, 10), int(40 * (10 / 2.0 + std::pow(10 / 5.0, 2.55))));
  EXPECT_EQ(damageOf(knight, 10), int(5 * (10 + std::pow(9 / 4.0, 2.1))));

  const DungeonStat& cerberus = Dungeon::bossesStats[0][0];  // basic health 100, damage 10
  // In room 5 the power term is exactly 1, so the health is 100 * 3.5 = 350.
  EXPECT_EQ(healthOf(cerberus, 5), int(100 * (5 / 2.0 + std::pow(5 / 5.0, 2.55))));
  EXPECT_EQ(damageOf(cerberus, 5), int(10 * (5 + std::pow(4 / 4.0, 2.1))));
}

TEST_F(FiguresTest, enemiesAreStrongerInDifficultRuns) {
  configuration["difficulty"] = 2;
  drawRoom({"@k"});
  enterDungeon();
  constexpr double usualHealth = 20.66;  // of a knight in the first room
  // Doubling has to come before the fraction is dropped: 41.32 gives 41, while doubling 20 would
  // give 40.
  EXPECT_EQ(enemy().health, int(2 * usualHealth));
  EXPECT_EQ(enemy().power, 2 * enemyKnightPower);
}

TEST_F(FiguresTest, eachHitTakesAtLeastOnePointInEasyRuns) {
  configuration["difficulty"] = 0.15;  // the enemy's power would be 0.75
  drawRoom({"@k"});
  enterDungeon();
  // Enough health for the enemy to survive the hero's attack, as a dead one couldn't hit back.
  enemy().health = 1000;
  const int health = hero().health;
  attack(enemy());  // the enemy hits back
  EXPECT_EQ(health - hero().health, 1);
}

}  // namespace battle
