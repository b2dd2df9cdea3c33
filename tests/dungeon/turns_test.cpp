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
  constexpr int fullHealth = 2 * 10;
  ASSERT_EQ(hero().health, fullHealth) << "a knight should have twice the configured health";
  EXPECT_THAT(litCells(), ElementsAre(Pair(1, 0))) << "a knight should be able to walk one cell";

  walkTo(1, 0);
  EXPECT_THAT(placeOf(hero()), Pair(1, 0));
  EXPECT_THAT(placeOf(enemy()), Pair(2, 0)) << "the enemy should come nearer and attack";
  EXPECT_EQ(hero().health, fullHealth - enemyKnightPower);

  const int enemyHealth = enemy().health;
  enemy().power = 100;  // so that the next hit kills the hero
  attackEnemy();
  EXPECT_EQ(enemy().health, enemyHealth - heroKnightPower);
  EXPECT_TRUE(mode().isEnded && !hero().isAlive()) << "the enemy should hit back, which ends the run";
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

  // Some skills let heroes walk through other units.
  hero().speed = 100;
  hero().isIgnoreCollision = true;
  room().phases.GlowCells();
  EXPECT_EQ(litCells().size(), 6u) << "the hero still shouldn't be able to stop on an occupied cell";
}

// Rangers hit enemies up to three cells away. This is the direct distance, not the number of steps.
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
  EXPECT_EQ(mode().turn, 0) << "the hero's turn should go on, because an enemy is beside him";
  EXPECT_TRUE(room().phases.isPlayerPhase() && !room().phases.canWalk());
  attackEnemy();
  EXPECT_EQ(mode().turn, 1) << "the attack should end the turn";
}

// After each attack of the hero, the next enemy of the list hits him. The damage shows which one it was.
TEST_F(DungeonTest, enemiesActOneAfterAnotherEvenIfOneDies) {
  drawRoom({"kkk",  //
            ".@.",  //
            "..."});
  enterDungeon();
  constexpr int powerOfFirst = 1, powerOfSecond = 2, powerOfThird = 3;
  CardObjectUnitDungeon &first = enemy(0), &second = enemy(1), &third = enemy(2);
  first.power = powerOfFirst;
  second.power = powerOfSecond;
  third.power = powerOfThird;
  for (CardObjectUnitDungeon* enemy : {&first, &second, &third}) enemy->health = 1000;
  const auto attackSecond = [&] { tap(second); };

  const std::vector<int> damage = healthLostEachTime(hero(), 2, attackSecond);
  EXPECT_EQ(damage[0], powerOfFirst);
  EXPECT_EQ(damage[1], powerOfSecond);

  second.Moved();  // resets its count of hits, because knights block the third and the fourth
  second.health = 1;
  const std::vector<int> damageAfterDeath = healthLostEachTime(hero(), 1, attackSecond);
  EXPECT_EQ(damageAfterDeath[0], powerOfFirst)
      << "the third enemy is now the second of the list, whose turn is over";
}

// The hero steps into the first cell of the enemy's row. Then the enemy acts.
TEST_F(DungeonTest, knightsApproachTheHeroWhileShootersStepBackFromHim) {
  struct Case {
    const char* row;
    int speed;           // of the enemy, in cells
    int column, damage;  // where the enemy should be after its turn, and what the hero should lose
  };
  for (const auto& [row, speed, column, damage] : {
           // A knight comes two steps nearer.
           Case{.row = ".....k", .speed = 2, .column = 3, .damage = 0},
           // A knight takes two steps, then hits.
           Case{.row = "...k", .speed = 2, .column = 1, .damage = enemyKnightPower},
           // A knight takes at least one step.
           Case{.row = "...k", .speed = 0, .column = 2, .damage = 0},
           // A ranger steps back and shoots.
           Case{.row = "..r..", .speed = 1, .column = 3, .damage = enemyRangerPower},
           // A ranger without room to step back just shoots.
           Case{.row = "..r", .speed = 1, .column = 2, .damage = enemyRangerPower},
           // A mage steps back and shoots.
           Case{.row = ".m.", .speed = 1, .column = 2, .damage = enemyMagePower},
       }) {
    SCOPED_TRACE(std::string(row) + ", speed " + std::to_string(speed));
    drawRoom({row, "@"});
    enterDungeon();
    enemy().speed = speed;
    hero().range = 0;  // so that the walk ends his turn, even beside an enemy
    const int health = hero().health;
    walkTo(0, 0);
    EXPECT_EQ(placeOf(enemy()).first, column);
    EXPECT_EQ(health - hero().health, damage);
  }
}

TEST_F(DungeonTest, anEnemyThatCantComeNearerPasses) {
  drawRoom({"@ k.",  // the enemy can't cross the gap
            ".   "});
  enterDungeon();
  walkTo(0, 1);
  EXPECT_EQ(mode().turn, 1) << "the hero should get his next turn";
  EXPECT_THAT(placeOf(enemy()), Pair(2, 0)) << "the enemy should stay where it was";
}

TEST_F(DungeonTest, aFleeingEnemyWhoseWayIsBlockedStaysWhereItIs) {
  drawRoom({"@..a ."});  // the assassin flees to the last cell, but can't cross the gap
  enterDungeon();
  enemy().speed = 2;
  enemy().escaping = true;
  walkTo(1, 0);
  EXPECT_EQ(mode().turn, 1) << "the hero should get his next turn";
  EXPECT_THAT(placeOf(enemy()), Pair(3, 0));
}

// After each attack of the hero, only one enemy acts. The stunned one is next, and stays next until it can
// act.
TEST_F(DungeonTest, aStunnedEnemyMissesItsTurnsAndNobodyActsInItsPlace) {
  drawRoom({"@k",  //
            "k."});
  enterDungeon();
  CardObjectUnitDungeon &stunned = enemy(0), &other = enemy(1);
  const int health = hero().health;
  other.health = 1000;
  room().statuses.Begin(Status::stun, stunned);
  constexpr int stunnedTurns = 4;
  for (int turn = 0; turn < stunnedTurns; ++turn) tap(other);
  EXPECT_EQ(hero().health, health) << "the other enemy should wait for its turn";
  tap(other);
  EXPECT_EQ(health - hero().health, enemyKnightPower) << "the stun should have ended";
}

// After each turn of the hero, only one enemy acts, even if he has missed the turn.
TEST_F(DungeonTest, aHeroCaughtInRootsMissesATurn) {
  drawRoom({"@k",  //
            "k."});
  enterDungeon();
  const int health = hero().health;
  room().statuses.Begin(Status::roots, hero());
  const double start = clock->milliseconds();
  attackEnemy(1);
  EXPECT_EQ(health - hero().health, 2 * enemyKnightPower)
      << "one enemy should attack after the hero's attack, the other after the missed turn";
  EXPECT_GT(clock->milliseconds() - start, 1000) << "the missed turn should take a second";
}

}  // namespace battle
