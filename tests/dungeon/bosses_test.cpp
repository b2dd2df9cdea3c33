// Tests the bosses' skills in a room without obstacles.
#include "battle/dungeon/bosses/boss_skills.h"
#include "dungeon_fixture.h"

namespace battle {

using testing::IsEmpty;

struct BossesTest : DungeonTest {
  BossesTest() {
    drawRoom({".....", "..@..", "....."});
    // Adds support cells at two points where four cells meet.
    for (const auto& [x, y] : {std::pair{540, 180}, {900, 540}}) {
      auto support = map.child("map").child("cells").append_child("cell");
      support.append_attribute("x") = x;
      support.append_attribute("y") = y;
      support.append_attribute("type") = 1;
    }
    everyRandomDraw.reset();
    enterDungeon();
    hero().health = hero().maxHealth = 1'000'000;
    hero().block = hero().evasion = 0;
  }
  ~BossesTest() override { EXPECT_THAT(errors, IsEmpty()); }

  CardObjectUnitDungeon& place(const std::string& word) {
    for (const auto& tier : Dungeon::bossesStats) {
      for (int type = 0; type < 4; ++type) {
        const std::string& card = tier[type].listIDs[0];
        if (!card.ends_with("_" + word)) continue;
        auto& boss = room().AddEnemy(*game->cards.find(card), tier[type], type, cell(3, 1));
        boss.health = boss.maxHealth = 1000;
        boss.power = 10;
        return boss;
      }
    }
    throw std::runtime_error("no boss " + word);
  }
  // Lets the boss attack several times. Each attack must pass the turn on exactly once.
  void attack(CardObjectUnitDungeon& boss, int times = 1) {
    for (int i = 0; i < times; ++i) {
      int done = 0;
      BossAttack(boss, room().callback([&] { ++done; }));
      wait(6);
      ASSERT_EQ(done, 1) << boss.cardInfo->name;
      room().statuses.Step();
      ++mode().turn;
    }
  }
};

TEST_F(BossesTest, everyBossAttackPassesTheTurnOnExactlyOnce) {
  for (const auto& tier : Dungeon::bossesStats) {
    for (const DungeonStat& stat : tier) {
      CardObjectUnitDungeon& boss = place(stat.listIDs[0].substr(stat.listIDs[0].rfind('_') + 1));
      attack(boss, 12);
      boss.health = 400;
      attack(boss, 4);
      boss.deathCallback = nullptr;
      boss.cantBeKilled = false;
      boss.DecreaseHP(boss.health);
      while (!room().enemyUnitsList.empty()) {
        auto& left = *room().enemyUnitsList.back();
        left.DecreaseHP(left.health);
      }
      hero().health = hero().maxHealth;
      if (hero().parentCell != &cell(2, 1)) {
        hero().TakeCell(cell(2, 1));
        hero().setPosition(cell(2, 1).position());
      }
    }
  }
}

TEST_F(BossesTest, cobraPoisonsTheHero) {
  attack(place("cobra"));
  EXPECT_TRUE(room().statuses.find(Status::poisoning, hero()));
}

TEST_F(BossesTest, succubusStealsSkillCharges) {
  mode().skills.skillsCharges = {5, 0, 0, 0};
  attack(place("succubus"), 3);
  EXPECT_EQ(mode().skills.skillsCharges[0], 2);
}

TEST_F(BossesTest, queenHealsWhenHerVampireDies) {
  auto& queen = place("queen");
  queen.health = 100;
  attack(queen);
  ASSERT_EQ(room().enemyUnitsList.size(), 2u);
  auto& vampire = enemy(1);
  EXPECT_EQ(vampire.health, 1);
  vampire.DecreaseHP(1);
  EXPECT_EQ(queen.health, 200);
}

TEST_F(BossesTest, queensNextVampireGetsAFreeNumberAfterOneHasDied) {
  auto& queen = place("queen");
  attack(queen, 2);
  enemy(1).DecreaseHP(1);
  attack(queen);
  std::vector<int> numbers;
  for (const CardObjectUnitDungeon* unit : room().enemyUnitsList) numbers.push_back(unit->index());
  EXPECT_THAT(numbers, testing::ElementsAre(1, 2, 3)) << "the queen and two vampires";
}

TEST_F(BossesTest, killingTheQueenKillsHerVampiresInTheSamePhase) {
  auto& queen = place("queen");
  attack(queen);
  ASSERT_EQ(room().enemyUnitsList.size(), 2u);
  room().statuses.Harm(Status::poisoning, hero(), 5);
  const int health = hero().health;
  queen.DecreaseHP(queen.health);
  EXPECT_THAT(room().enemyUnitsList, IsEmpty());
  EXPECT_EQ(hero().health, health) << "no second phase should begin, in which the poison hurts him";
}

TEST_F(BossesTest, phoenixRisesOnlyOnce) {
  auto& phoenix = place("phoenix");
  attack(phoenix);
  phoenix.DecreaseHP(2000);
  EXPECT_EQ(phoenix.health, 1);
  for (int i = 0; i < 200; ++i) {  // the phoenix isn't stronger yet while it comes back to life
    BossAttack(phoenix, room().callback([] {}));
    ASSERT_EQ(phoenix.power, 10);
  }
  wait(4);
  EXPECT_EQ(phoenix.health, 300);
  attack(phoenix);
  phoenix.DecreaseHP(2000);
  EXPECT_FALSE(phoenix.isAlive());
}

TEST_F(BossesTest, ifritsFiresIncreaseTheDamageToTheHero) {
  auto& ifrit = place("ifrit");
  hero().typeID = mage;  // knights are immune
  attack(ifrit, 4);
  EXPECT_EQ(hero().damageTakenMultiplier, 1);
  attack(ifrit);
  EXPECT_EQ(hero().damageTakenMultiplier, 1.5);
  const runtime::Container& layer = *hero().game.scene.unitsContainer;
  for (const CardCell* cell : hero().game.scene.supportCells) {
    if (!cell->childCard) continue;
    EXPECT_LT(layer.childIndex(*cell->childCard), layer.childIndex(hero()));
  }
  room().statuses.Step();
  EXPECT_EQ(hero().damageTakenMultiplier, 1);
}

}  // namespace battle
