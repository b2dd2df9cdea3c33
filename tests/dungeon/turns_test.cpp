// Turns in a room: what the hero may do, and what his enemies do then.
#include "dungeon_fixture.h"

namespace battle {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;

TEST_F(DungeonTest, aHeroCanWalkAndAttackUntilAnEnemyKillsHim) {
  configuration["hp"] = 10;
  draw({"@..0"});
  enter();
  ASSERT_EQ(hero().health, 20);
  EXPECT_THAT(litCells(), ElementsAre(Pair(1, 0)));

  walk(1, 0);
  EXPECT_THAT(placeOf(hero()), Pair(1, 0));
  EXPECT_THAT(placeOf(enemy()), Pair(2, 0)) << "the enemy should come nearer and attack";
  EXPECT_EQ(hero().health, 15);

  const int health = enemy().health;
  enemy().power = 100;
  strike();
  EXPECT_EQ(enemy().health, health - 15);
  EXPECT_TRUE(mode().isEnded && !hero().isAlive());
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(DungeonTest, anAssassinCanWalkTwoCellsAroundOtherUnits) {
  configuration["heroes"] = {"air"};
  draw({"...",  //
        "0@0",  //
        "..."});
  enter();
  EXPECT_THAT(litCells(),
              UnorderedElementsAre(Pair(0, 0), Pair(1, 0), Pair(2, 0), Pair(0, 2), Pair(1, 2), Pair(2, 2)));
  hero().speed = 100;
  hero().isIgnoreCollision = true;
  mode().room->phases.GlowCells();
  EXPECT_EQ(litCells().size(), 6u) << "occupied cells should never be lit";
}

TEST_F(DungeonTest, theRangeOfAShooterIsACircle) {
  configuration["heroes"] = {"earth"};
  draw({"@...",  //
        "...0",  //
        "..0."});
  enter();
  const auto& hittable = mode().room->phases.hittableEnemies();
  EXPECT_THAT(hittable, ElementsAre(&enemy(1)))
      << "two columns and two rows should be in range, three and one shouldn't";
}

TEST_F(DungeonTest, afterAWalkTheHeroMayAttackButNotWalkAgain) {
  draw({"@.0.."});
  enter();
  enemy().power = 0;
  walk(1, 0);
  EXPECT_EQ(mode().turn, 0) << "it should still be the hero's phase";
  EXPECT_TRUE(mode().room->phases.isPlayerPhase() && !mode().room->phases.canWalk());
  strike();
  EXPECT_EQ(mode().turn, 1);
}

TEST_F(DungeonTest, enemiesActOneAfterAnotherEvenIfOneDies) {
  draw({"000",  //
        ".@.",  //
        "..."});
  enter();
  const auto& enemies = mode().room->enemyUnitsList;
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
           Case{".....0", 2, 3, 0},  // a knight comes two steps nearer
           Case{"...0", 2, 1, 5},    // a knight takes two steps, then hits
           Case{"...0", 0, 2, 0},    // a knight takes at least one step
           Case{"..2..", 1, 3, 7},   // a ranger steps back and shoots
           Case{"..2", 1, 2, 7},     // a ranger without room to step back just shoots
           Case{".1.", 1, 2, 15},    // a mage steps back and shoots
       }) {
    SCOPED_TRACE(std::string(row) + ", speed " + std::to_string(speed));
    room.reset();
    draw({row, "@"});
    enter();
    enemy().speed = speed;
    hero().range = 0;
    const int health = hero().health;
    walk(0, 0);
    EXPECT_EQ(placeOf(enemy()).first, place);
    EXPECT_EQ(health - hero().health, damage);
  }
}

TEST_F(DungeonTest, anEnemyThatCantComeNearerPasses) {
  draw({"@ 0.",  //
        ".   "});
  enter();
  walk(0, 1);
  EXPECT_EQ(mode().turn, 1);
  EXPECT_THAT(placeOf(enemy()), Pair(2, 0));
}

TEST_F(DungeonTest, aFleeingEnemyWhoseWayIsBlockedStaysWhereItIs) {
  draw({"@..3 ."});  // the assassin flees to the last cell, but can't cross the gap
  enter();
  enemy().speed = 2;
  enemy().escaping = true;
  walk(1, 0);
  EXPECT_EQ(mode().turn, 1);
  EXPECT_THAT(placeOf(enemy()), Pair(3, 0));
}

TEST_F(DungeonTest, disabledUnitsMissTheirPhaseAndNobodyActsInTheirPlace) {
  draw({"@0",  //
        "0."});
  enter();
  StatusEffects& statuses = mode().room->statuses;
  const int health = hero().health;
  enemy(1).health = 1000;
  statuses.Begin(Status::stun, enemy(0));
  for (int turn = 0; turn < 4; ++turn) strike(1);
  EXPECT_EQ(hero().health, health);

  statuses.Begin(Status::roots, hero());
  const double start = clock->milliseconds();
  strike(1);
  EXPECT_EQ(health - hero().health, 10) << "both enemies should attack";
  EXPECT_GT(clock->milliseconds() - start, 1000);
}

}  // namespace battle
