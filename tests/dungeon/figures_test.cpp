// The parameters of a run, and how enemies get stronger from room to room.
#include "dungeon_fixture.h"

namespace battle {

using testing::ElementsAre;

struct FiguresTest : DungeonTest {
  Cards cards;
  FiguresTest() {
    cards.FillCardsList(*bridge::loadCardDatabase(application.file("assets/data/cards.json")), 0);
  }
  Dungeon dungeon(const runtime::Record& configuration) { return {configuration, cards, application.log}; }
};

TEST_F(FiguresTest, lobbyConfigurationReplacesTheDefaults) {
  const Dungeon usual = dungeon(runtime::Record::object());
  EXPECT_THAT(usual.classesAvailable, ElementsAre(0, 1, 2, 3));
  EXPECT_EQ(usual.playerStats[0].health(), 2000);
  EXPECT_EQ(usual.bossName + std::to_string(usual.treasureRoom), "-1");

  const Dungeon told = dungeon({{"hp", 101},
                                {"heroes", {"water", "fire"}},
                                {"boss", "c_red_ifrit"},
                                {"boss_encounter_room", 3},
                                {"boss_reward", "recipe"},
                                {"difficulty", 1.5}});
  std::vector<int> health;
  for (const DungeonStat& hero : told.playerStats) health.push_back(hero.health());
  EXPECT_THAT(health, ElementsAre(202, 176, 126, 151));
  EXPECT_THAT(told.classesAvailable, ElementsAre(1, 0));
  EXPECT_TRUE(told.bossName == "c_red_ifrit" && told.bossReward && told.bossRoom == 3);

  const Dungeon unmet =
      dungeon({{"boss", "c_red_ifrit"}, {"boss_encounter_room", -1}, {"boss_reward", "recipe"}});
  EXPECT_TRUE(unmet.bossName.empty() && !unmet.bossReward);
}

TEST_F(FiguresTest, invalidConfigurationIsReported) {
  EXPECT_TRUE(dungeon({{"boss", "c_red_nobody"}, {"boss_encounter_room", 1}}).bossName.empty());
  EXPECT_THAT(log, ElementsAre(testing::HasSubstr("c_red_nobody")));
  for (const runtime::Record& wrong :
       {runtime::Record{{"hp", -1}}, {{"hp", 2'000'000}}, {{"difficulty", -1}}}) {
    EXPECT_THROW(dungeon(wrong), std::runtime_error) << wrong;
  }
}

TEST_F(FiguresTest, enemiesGetStrongerWithEachRoom) {
  const Dungeon run = dungeon(runtime::Record::object());
  const DungeonStat &enemy = Dungeon::enemiesStats[0], &boss = Dungeon::bossesStats[0][0];
  const auto grown = [&](const DungeonStat& stat, int room) {
    return std::pair(int(stat.hp * stat.hp_mult * run.healthScale(room)),
                     int(stat.damage * run.powerScale(room)));
  };
  EXPECT_EQ(grown(enemy, 0), std::pair(20, 5));
  EXPECT_EQ(grown(enemy, 9), std::pair(434, 77));
  EXPECT_EQ(grown(boss, 4), std::pair(350, 60));
}

}  // namespace battle
