// The parameters of a run, and how enemies get stronger from room to room.
#include <cmath>

#include "dungeon_fixture.h"

namespace battle {

using testing::ElementsAre;

struct FiguresTest : DungeonTest {
  Cards cards;
  FiguresTest() {
    cards.FillCardsList(*bridge::loadCardDatabase(application.file("assets/data/cards.json")), 0);
  }
  // Reads the lobby's configuration of a run.
  Dungeon dungeon(const runtime::Record& configuration) { return {configuration, cards, application.log}; }
};

TEST_F(FiguresTest, anEmptyConfigurationAllowsAllHeroesAndHasNoGoal) {
  const Dungeon run = dungeon(runtime::Record::object());
  EXPECT_THAT(run.classesAvailable, ElementsAre(0, 1, 2, 3)) << "all four classes should be allowed";
  EXPECT_EQ(run.playerStats[0].health(), 2 * 1000) << "a knight should have twice the usual health";
  EXPECT_EQ(run.bossName, "");
  EXPECT_EQ(run.treasureRoom, -1) << "there should be no treasure room";
}

TEST_F(FiguresTest, lobbyConfigurationReplacesTheDefaults) {
  const Dungeon run = dungeon({{"hp", 101},
                               {"heroes", {"water", "fire"}},
                               {"boss", "c_red_ifrit"},
                               {"boss_encounter_room", 3},
                               {"boss_reward", "recipe"},
                               {"difficulty", 1.5}});
  std::vector<int> health;
  for (const DungeonStat& hero : run.playerStats) health.push_back(hero.health());
  EXPECT_THAT(health, ElementsAre(2 * 101, int(1.75 * 101), int(1.25 * 101), int(1.5 * 101)))
      << "knight, mage, ranger and assassin should have their own multiples of the configured health";
  constexpr int fireHero = 0, waterHero = 1;
  EXPECT_THAT(run.classesAvailable, ElementsAre(waterHero, fireHero));
  EXPECT_TRUE(run.bossName == "c_red_ifrit" && run.bossReward == Dungeon::recipe && run.bossRoom == 3);
}

TEST_F(FiguresTest, aBossWithoutARoomIsIgnored) {
  constexpr int noRoom = -1;
  const Dungeon run =
      dungeon({{"boss", "c_red_ifrit"}, {"boss_encounter_room", noRoom}, {"boss_reward", "recipe"}});
  EXPECT_TRUE(run.bossName.empty() && run.bossReward != Dungeon::recipe);
}

TEST_F(FiguresTest, anUnknownBossIsLoggedAndIgnored) {
  EXPECT_TRUE(dungeon({{"boss", "c_red_nobody"}, {"boss_encounter_room", 1}}).bossName.empty());
  EXPECT_THAT(log, ElementsAre(testing::HasSubstr("c_red_nobody")));
}

TEST_F(FiguresTest, numbersOutOfRangeAreRejected) {
  for (const runtime::Record& wrong :
       {runtime::Record{{"hp", -1}}, {{"hp", 2'000'000}}, {{"difficulty", -1}}}) {
    EXPECT_THROW(dungeon(wrong), std::runtime_error) << wrong;
  }
}

// In room n, counted from 1, the basic health is multiplied by n / 2 + (n / 5) ^ 2.55, and the basic damage
// by n + ((n - 1) / 4) ^ 2.1.
TEST_F(FiguresTest, enemiesGetStrongerWithEachRoom) {
  const Dungeon run = dungeon(runtime::Record::object());
  const auto healthAndDamage = [&](const DungeonStat& stat, int roomNumber) {
    const int room = roomNumber - 1;
    return std::pair(int(stat.hp * stat.hp_mult * run.healthScale(room)),
                     int(stat.damage * run.powerScale(room)));
  };
  const DungeonStat& knight = Dungeon::enemiesStats[0];  // basic health 40, damage 5
  EXPECT_EQ(healthAndDamage(knight, 1), std::pair(int(40 * (0.5 + std::pow(0.2, 2.55))), 5));
  EXPECT_EQ(healthAndDamage(knight, 10),
            std::pair(int(40 * (5 + std::pow(2, 2.55))), int(5 * (10 + std::pow(2.25, 2.1)))));
  const DungeonStat& cerberus = Dungeon::bossesStats[0][0];  // basic health 100, damage 10
  EXPECT_EQ(healthAndDamage(cerberus, 5), std::pair(int(100 * (2.5 + 1)), 10 * (5 + 1)));
}

}  // namespace battle
