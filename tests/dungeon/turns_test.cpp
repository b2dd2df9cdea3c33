// Turns in a room: what the hero may do, and what his enemies do then.
#include "dungeon_fixture.h"

namespace battle {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;

TEST_F(DungeonTest, aHeroCanWalkAndAttackUntilAnEnemyKillsHim) {
  configuration["hp"] = 10;
  drawRoom({"@..k"});
  enterDungeon();
  ASSERT_EQ(hero().health, 20);
  EXPECT_THAT(litCells(), ElementsAre(Pair(1, 0)));

  walkTo(1, 0);
  EXPECT_THAT(placeOf(hero()), Pair(1, 0));
  EXPECT_THAT(placeOf(enemy()), Pair(2, 0)) << "the enemy should come nearer and attack";
  EXPECT_EQ(hero().health, 15);

  const int health = enemy().health;
  enemy().power = 100;
  attackEnemy();
  EXPECT_EQ(enemy().health, health - 15);
  EXPECT_TRUE(mode().isEnded && !hero().isAlive());
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(DungeonTest, anAssassinCanWalkTwoCellsAroundOtherUnits) {
  playAs(assassin);
  drawRoom({"...",  //
            "k@k",  //
            "..."});
  enterDungeon();
  EXPECT_THAT(litCells(),
              UnorderedElementsAre(Pair(0, 0), Pair(1, 0), Pair(2, 0), Pair(0, 2), Pair(1, 2), Pair(2, 2)));
  hero().speed = 100;
  hero().isIgnoreCollision = true;
  room().phases.GlowCells();
  EXPECT_EQ(litCells().size(), 6u) << "occupied cells should never be lit";
}

TEST_F(DungeonTest, theRangeOfAShooterIsACircle) {
  playAs(ranger);
  drawRoom({"@...",  //
            "...k",  //
            "..k."});
  enterDungeon();
  const auto& hittable = room().phases.hittableEnemies();
  EXPECT_THAT(hittable, ElementsAre(&enemy(1)))
      << "two columns and two rows should be in range, three and one shouldn't";
}

TEST_F(DungeonTest, afterAWalkTheHeroMayAttackButNotWalkAgain) {
  drawRoom({"@.k.."});
  enterDungeon();
  enemy().power = 0;
  walkTo(1, 0);
  EXPECT_EQ(mode().turn, 0) << "it should still be the hero's phase";
  EXPECT_TRUE(room().phases.isPlayerPhase() && !room().phases.canWalk());
  attackEnemy();
  EXPECT_EQ(mode().turn, 1);
}

TEST_F(DungeonTest, enemiesActOneAfterAnotherEvenIfOneDies) {
  drawRoom({"kkk",  //
            ".@.",  //
            "..."});
  enterDungeon();
  const auto& enemies = room().enemyUnitsList;
  for (int i = 0; i < 3; ++i) enemies[i]->power = i + 1, enemies[i]->health = 1000;
  CardObjectUnitDungeon& second = *enemies[1];
  const auto whoStrikes = [&] {
    const int health = hero().health;
    tap(second);
    return health - hero().health;
  };
  EXPECT_EQ(whoStrikes(), 1);
  EXPECT_EQ(whoStrikes(), 2);
  second.Moved();  // the enemy stops blocking hits
  second.health = 1;
  EXPECT_EQ(whoStrikes(), 1) << "the third enemy should lose its turn when the second dies";
}

TEST_F(DungeonTest, knightsApproachTheHeroWhileShootersStepBackFromHim) {
  struct Case {
    const char* row;
    int speed, place, damage;
  };
  for (const auto& [row, speed, place, damage] : {
           Case{".....k", 2, 3, 0},  // a knight comes two steps nearer
           Case{"...k", 2, 1, 5},    // a knight takes two steps, then hits
           Case{"...k", 0, 2, 0},    // a knight takes at least one step
           Case{"..r..", 1, 3, 7},   // a ranger steps back and shoots
           Case{"..r", 1, 2, 7},     // a ranger without room to step back just shoots
           Case{".m.", 1, 2, 15},    // a mage steps back and shoots
       }) {
    SCOPED_TRACE(std::string(row) + ", speed " + std::to_string(speed));
    drawRoom({row, "@"});
    enterDungeon();
    enemy().speed = speed;
    hero().range = 0;
    const int health = hero().health;
    walkTo(0, 0);
    EXPECT_EQ(placeOf(enemy()).first, place);
    EXPECT_EQ(health - hero().health, damage);
  }
}

TEST_F(DungeonTest, anEnemyThatCantComeNearerPasses) {
  drawRoom({"@ k.",  //
            ".   "});
  enterDungeon();
  walkTo(0, 1);
  EXPECT_EQ(mode().turn, 1);
  EXPECT_THAT(placeOf(enemy()), Pair(2, 0));
}

TEST_F(DungeonTest, aFleeingEnemyWhoseWayIsBlockedStaysWhereItIs) {
  drawRoom({"@..a ."});  // the assassin flees to the last cell, but can't cross the gap
  enterDungeon();
  enemy().speed = 2;
  enemy().escaping = true;
  walkTo(1, 0);
  EXPECT_EQ(mode().turn, 1);
  EXPECT_THAT(placeOf(enemy()), Pair(3, 0));
}

TEST_F(DungeonTest, disabledUnitsMissTheirPhaseAndNobodyActsInTheirPlace) {
  drawRoom({"@k",  //
            "k."});
  enterDungeon();
  StatusEffects& statuses = room().statuses;
  const int health = hero().health;
  enemy(1).health = 1000;
  statuses.Begin(Status::stun, enemy(0));
  for (int turn = 0; turn < 4; ++turn) attackEnemy(1);
  EXPECT_EQ(hero().health, health);

  statuses.Begin(Status::roots, hero());
  const double start = clock->milliseconds();
  attackEnemy(1);
  EXPECT_EQ(health - hero().health, 10) << "both enemies should attack";
  EXPECT_GT(clock->milliseconds() - start, 1000);
}

}  // namespace battle
