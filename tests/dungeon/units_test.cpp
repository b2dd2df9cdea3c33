// Hits, the special behaviour of the enemies' classes, and status effects.
#include "dungeon_fixture.h"

namespace battle {

using testing::ElementsAre;

TEST_F(DungeonTest, anEnemyKnightBlocksTheThirdAndFourthHit) {
  drawRoom({"@k."});
  enterDungeon();
  enemy().health = enemy().maxHealth = 1000;
  const std::vector<int> lost = healthLostEachTime(enemy(), 6, [&] { attackEnemy(); });
  constexpr int hit = heroKnightPower, blocked = 0;
  EXPECT_THAT(lost, ElementsAre(hit, hit, blocked, blocked, hit, hit));
}

// The assassin hits back after each of the hero's attacks.
TEST_F(DungeonTest, everyThirdHitOfAnAssassinCausesBleeding) {
  drawRoom({"@a.."});
  enterDungeon();
  constexpr int power = 50;
  enemy().health = enemy().maxHealth = 10000;
  enemy().power = power;
  const std::vector<int> lost = healthLostEachTime(hero(), 3, [&] { attackEnemy(); });
  EXPECT_EQ(lost[0], power);
  EXPECT_EQ(lost[2], power) << "the hit that causes the bleeding should do its usual damage";
  EXPECT_TRUE(enemy().escaping) << "the assassin should flee while the hero is bleeding";
  attackEnemy();
  EXPECT_THAT(placeOf(enemy()), testing::Pair(3, 0)) << "the assassin should have fled to the last cell";

  advanceStatusEffects(9);
  EXPECT_FALSE(room().statuses.find(Status::bleeding, hero())) << "the bleeding should have ended";
  for (int hit = 0; hit < 3; ++hit) enemy().EnemyAttack({});
  EXPECT_TRUE(room().statuses.find(Status::bleeding, hero())) << "bleeding should be able to begin again";
}

TEST_F(DungeonTest, poisonHurtsForThreePhasesAfterADelayOfOne) {
  drawRoom({"@."});
  enterDungeon();
  room().statuses.Harm(Status::poisoning, hero(), 7.9);
  const std::vector<int> lost = healthLostEachTime(hero(), 5, [&] { advanceStatusEffects(); });
  EXPECT_THAT(lost, ElementsAre(0, 7, 7, 7, 0)) << "the damage should be rounded down";
}

// Poison does no damage in its first phase, and then hurts for three.
TEST_F(DungeonTest, furtherPoisonAddsItsDamageAndLastsOnePhaseLonger) {
  drawRoom({"@."});
  enterDungeon();
  const auto healthLostInPhases = [&](int phases) {
    return healthLostEachTime(hero(), phases, [&] { advanceStatusEffects(); });
  };
  room().statuses.Harm(Status::poisoning, hero(), 5);
  EXPECT_THAT(healthLostInPhases(2), ElementsAre(0, 5));
  room().statuses.Harm(Status::poisoning, hero(), 2);
  constexpr int both = 5 + 2;
  EXPECT_THAT(healthLostInPhases(4), ElementsAre(both, both, both, 0))
      << "two phases were left, to which the further poison adds one";
}

TEST_F(DungeonTest, runIsLostIfPoisonKillsTheHeroAndTheLastEnemyAtOnce) {
  drawRoom({"@.k"});
  enterDungeon();
  for (CardObjectUnitDungeon* unit : {&hero(), &enemy()}) {
    unit->health = 1;
    room().statuses.Harm(Status::poisoning, *unit, 5);
  }
  advanceStatusEffects(2);  // poison does no damage in the first phase
  EXPECT_TRUE(mode().isEnded && room().enemyUnitsList.empty()) << "both should be dead";
  EXPECT_EQ(mode().battleResult, "defeat");
  wait(2);
  EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(DungeonTest, poisonThatKillsTheLastEnemyHurtsTheHeroOnce) {
  drawRoom({"@.k"});
  enterDungeon();
  constexpr int poison = 5;
  enemy().health = 1;
  hero().health = 10;
  for (CardObjectUnitDungeon* unit : {&enemy(), &hero()}) {
    room().statuses.Harm(Status::poisoning, *unit, poison);
  }
  advanceStatusEffects(2);  // poison does no damage in the first phase
  EXPECT_THAT(room().enemyUnitsList, testing::IsEmpty());
  EXPECT_EQ(hero().health, 10 - poison);
}

// Fear lasts for two phases of the hero.
TEST_F(DungeonTest, fearTakesAwaySkillChargesUntilItEnds) {
  drawRoom({"@."});
  enterDungeon();
  auto& charges = mode().skills.skillsCharges;
  charges = {1, 2, 0, 3};
  room().statuses.Frighten(hero());
  EXPECT_THAT(charges, ElementsAre(0, 0, 0, 0));
  charges[0] = 5;  // gained while the hero is afraid, and lost when that ends
  walkTo(1, 0);
  EXPECT_FALSE(mode().skills.canArm(3)) << "the hero should still be afraid";
  walkTo(0, 0);
  EXPECT_THAT(charges, ElementsAre(1, 2, 0, 3)) << "he should have his former charges again";
}

TEST_F(DungeonTest, anArmedSkillCostsAChargeInEachPhase) {
  drawRoom({"@."});
  enterDungeon();
  constexpr int usualBlockChance = 5, blockChanceWithSkill = 75;  // percent
  mode().skills.skillsCharges[block] = 2;
  mode().skills.PlayerActivateSkill(block);
  EXPECT_EQ(hero().block, blockChanceWithSkill);
  walkTo(1, 0);
  EXPECT_EQ(hero().block, blockChanceWithSkill);
  walkTo(0, 0);
  EXPECT_EQ(hero().block, usualBlockChance) << "the skill should end with its last charge";
}

TEST_F(DungeonTest, aSkillThatIsDisarmedInTheSamePhaseCostsNothing) {
  drawRoom({"@."});
  enterDungeon();
  auto& skills = mode().skills;
  skills.skillsCharges[survival] = 1;
  hero().health = 10;
  skills.PlayerActivateSkill(survival);
  skills.PlayerActivateSkill();  // disarms it
  EXPECT_EQ(skills.skillsCharges[survival], 1);

  skills.PlayerActivateSkill(survival);
  walkTo(1, 0);
  EXPECT_EQ(hero().health, 10 + heroKnightHealth / 4) << "the skill should heal a quarter of his health";
  EXPECT_EQ(skills.skillsCharges[survival], 0);
}

}  // namespace battle
