// Hits, the special behaviour of the enemies' classes, and status effects.
#include "dungeon_fixture.h"

namespace battle {

using testing::ElementsAre;

TEST_F(DungeonTest, anEnemyKnightBlocksTheThirdAndFourthHit) {
  drawRoom({"@k."});
  enterDungeon();
  enemy().health = enemy().maxHealth = 1000;
  const std::vector<int> lost = healthLostEachTime(enemy(), 6, [&] { attackEnemy(); });
  EXPECT_THAT(lost, ElementsAre(15, 15, 0, 0, 15, 15));
}

TEST_F(DungeonTest, everyThirdHitOfAnAssassinCausesBleeding) {
  drawRoom({"@a.."});
  enterDungeon();
  enemy().health = enemy().maxHealth = 10000;
  enemy().power = 50;
  std::vector<int> lost;
  for (int turn = 0; turn < 7; ++turn) {
    const int health = hero().health;
    enemy().parentCell ? attackEnemy() : void();
    lost.push_back(health - hero().health);
    if (!room().phases.hittableEnemies().empty()) continue;
    enemy().TakeCell(cell(1, 0));  // puts an enemy that has fled back into reach
    enemy().setPosition(cell(1, 0).position());
    room().playerUnit->range = 3;
  }
  EXPECT_EQ(lost[0], 50);
  EXPECT_EQ(lost[2], 50) << "the hit that causes the bleeding should do its usual damage";
  EXPECT_TRUE(enemy().escaping || lost[6] >= 10);

  StatusEffects& statuses = room().statuses;
  for (int step = 0; step < 9; ++step) statuses.Step();
  EXPECT_FALSE(statuses.find(Status::bleeding, hero()));
  for (int blow = 0; blow < 3; ++blow) enemy().EnemyAttack({});
  EXPECT_TRUE(statuses.find(Status::bleeding, hero())) << "bleeding should be able to begin again";
}

TEST_F(DungeonTest, poisonHurtsForThreePhasesAfterADelayOfOne) {
  drawRoom({"@."});
  enterDungeon();
  StatusEffects& statuses = room().statuses;
  const auto lostIn = [&](int steps) { return healthLostEachTime(hero(), steps, [&] { statuses.Step(); }); };
  statuses.Harm(Status::poisoning, hero(), 7.9);
  EXPECT_THAT(lostIn(5), ElementsAre(0, 7, 7, 7, 0));

  statuses.Harm(Status::poisoning, hero(), 5);
  EXPECT_THAT(lostIn(2), ElementsAre(0, 5));
  statuses.Harm(Status::poisoning, hero(), 2);
  EXPECT_THAT(lostIn(4), ElementsAre(7, 7, 7, 0))
      << "the poison should get stronger and last one step longer";
}

TEST_F(DungeonTest, runIsLostIfPoisonKillsTheHeroAndTheLastEnemyAtOnce) {
  drawRoom({"@.k"});
  enterDungeon();
  for (CardObjectUnitDungeon* unit : {&hero(), &enemy()}) {
    unit->health = 1;
    room().statuses.Harm(Status::poisoning, *unit, 5);
  }
  for (int step = 0; step < 2; ++step) room().statuses.Step();
  EXPECT_TRUE(mode().isEnded && room().enemyUnitsList.empty());
  EXPECT_EQ(mode().battleResult, "defeat");
  wait(2);
  EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(DungeonTest, poisonThatKillsTheLastEnemyHurtsTheHeroOnce) {
  drawRoom({"@.k"});
  enterDungeon();
  enemy().health = 1;
  hero().health = 10;
  for (CardObjectUnitDungeon* unit : {&enemy(), &hero()}) {
    room().statuses.Harm(Status::poisoning, *unit, 5);
  }
  for (int step = 0; step < 2; ++step) room().statuses.Step();
  EXPECT_THAT(room().enemyUnitsList, testing::IsEmpty());
  EXPECT_EQ(hero().health, 5);
}

TEST_F(DungeonTest, fearTakesAwaySkillChargesUntilItEnds) {
  drawRoom({"@."});
  enterDungeon();
  auto& charges = mode().skills.skillsCharges;
  charges = {1, 2, 0, 3};
  room().statuses.Frighten(hero());
  EXPECT_THAT(charges, ElementsAre(0, 0, 0, 0));
  charges[0] = 5;  // gained while the hero is afraid, and lost when that ends
  walkTo(1, 0);
  EXPECT_FALSE(mode().skills.canArm(3));
  walkTo(0, 0);
  EXPECT_THAT(charges, ElementsAre(1, 2, 0, 3));
}

TEST_F(DungeonTest, armedSkillsCostAChargeInEachPhase) {
  drawRoom({"@."});
  enterDungeon();
  auto& skills = mode().skills;
  skills.skillsCharges = {2, 0, 1, 0};
  skills.PlayerActivateSkill(0);
  EXPECT_EQ(hero().block, 75);
  walkTo(1, 0);
  EXPECT_EQ(hero().block, 75);
  walkTo(0, 0);
  EXPECT_EQ(hero().block, 5) << "the skill should end with its last charge";

  hero().health = 10;
  skills.PlayerActivateSkill(2);
  skills.PlayerActivateSkill();
  EXPECT_EQ(skills.skillsCharges[2], 1) << "a skill that is disarmed in the same phase should cost nothing";
  skills.PlayerActivateSkill(2);
  walkTo(1, 0);
  EXPECT_EQ(hero().health, 10 + 50) << "the skill should heal a quarter of the hero's health";
  EXPECT_EQ(skills.skillsCharges[2], 0);
}

}  // namespace battle
