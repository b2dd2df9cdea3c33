// Turns in a room: what the hero may do, and what his enemies do then.
#include "dungeon_fixture.h"

namespace battle {

using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(DungeonTest, aHeroCanWalkAndAttackUntilAnEnemyKillsHim) {
  configuration["hp"] = 10;
  drawRoom({"@..k"});
  enterDungeon();
  constexpr int fullHealth = 2 * 10;
  ASSERT_EQ(hero().health, fullHealth) << "a knight should have twice the configured health";
  EXPECT_THAT(roomWithLitCells(), ElementsAre("@+.k")) << "a knight should be able to walk one cell";

  walkRight();
  EXPECT_THAT(roomNow(), ElementsAre(".@k.")) << "the enemy should come nearer and attack";
  EXPECT_EQ(hero().health, fullHealth - enemyKnightPower);

  const int enemyHealth = enemy().health;
  enemy().power = 100;  // so that the next hit kills the hero
  attack(enemy());
  EXPECT_EQ(enemy().health, enemyHealth - heroKnightPower);
  EXPECT_FALSE(hero().isAlive()) << "the enemy should hit back";
  EXPECT_TRUE(mode().isEnded) << "the hero's death should end the run";
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(DungeonTest, anAssassinCanWalkTwoStepsButNotThroughEnemies) {
  playAs(assassin);
  drawRoom({"....",  //
            "k@k.",  //
            "...."});
  enterDungeon();
  EXPECT_THAT(roomWithLitCells(), ElementsAre("+++.",  //
                                              "k@k.",  //
                                              "+++."));
}

TEST_F(DungeonTest, aMageCanTeleportAnywhereButNotOntoEnemies) {
  playAs(mage);
  drawRoom({"@k..",  //
            "...."});
  enterDungeon();
  arm(teleport);
  EXPECT_THAT(roomWithLitCells(), ElementsAre("@k++",  //
                                              "++++"));
}

TEST_F(DungeonTest, theRangeOfAShooterIsACircle) {
  playAs(ranger);    // rangers hit enemies up to three cells away
  drawRoom({"@...",  //
            "...k",  //
            "..k."});
  enterDungeon();
  const Unit& lowerEnemy = enemy(1);
  EXPECT_THAT(room().playerPhase.hittableEnemies(), ElementsAre(&lowerEnemy))
      << "in a straight line, the lower enemy is 2.8 cells away, and the other one 3.2";
}

TEST_F(DungeonTest, afterAWalkTheHeroMayAttackButNotWalkAgain) {
  drawRoom({"@.k.."});
  enterDungeon();
  enemy().power = 0;
  walkRight();
  EXPECT_EQ(mode().turn, 0) << "the hero's turn should go on, because an enemy is beside him";
  EXPECT_TRUE(room().playerPhase.isActive()) << "he should be able to attack";
  EXPECT_FALSE(room().playerPhase.canWalk());

  attack(enemy());
  EXPECT_EQ(mode().turn, 1) << "the attack should end the turn";
}

// After each attack of the hero, only one enemy hits him. The damage shows which one it was.
TEST_F(DungeonTest, enemiesActOneAfterAnother) {
  drawRoom({".k.",  //
            "k@k"});
  enterDungeon();
  Unit &first = enemy(0), &second = enemy(1), &third = enemy(2);
  first.power = 1;
  second.power = 2;
  third.power = 3;
  first.health = 1000;
  const auto attackFirst = [&] { attack(first); };
  EXPECT_THAT(healthLostEachTime(hero(), /*times=*/4, attackFirst), ElementsAre(1, 2, 3, 1));
}

// After each attack of the hero, only one enemy acts. The game just remembers the next one's place in the
// turn order. When an enemy dies, those after it move up.
TEST_F(DungeonTest, anEnemyThatMovesUpToAnEarlierPlaceMissesItsTurn) {
  drawRoom({".k.",  //
            "k@k"});
  enterDungeon();
  Unit &first = enemy(0), &second = enemy(1), &third = enemy(2);
  first.power = 1;
  second.power = 2;
  third.power = 3;
  first.health = 1000;
  attack(first);  // then the first enemy acts
  attack(first);  // then the second one acts

  const int health = hero().health;
  second.health = 1;
  attack(second);  // kills it, so the third enemy moves up to the second place
  EXPECT_EQ(health - hero().health, first.power)
      << "nobody is in the third place any more, so the first enemy should act";
}

TEST_F(DungeonTest, knightsApproachTheHeroWhileShootersStepBackFromHim) {
  struct Case {
    const char* row;
    int speed;                  // of the enemy, in cells
    const char* rowAfterwards;  // when the hero has entered its first cell, and the enemy has acted
    int damage;                 // to the hero
  };
  for (const Case& test : {
           // A knight comes two steps nearer.
           Case{.row = ".....k", .speed = 2, .rowAfterwards = "@..k..", .damage = 0},
           // A knight takes two steps, then hits.
           Case{.row = "...k", .speed = 2, .rowAfterwards = "@k..", .damage = enemyKnightPower},
           // A knight takes at least one step.
           Case{.row = "...k", .speed = 0, .rowAfterwards = "@.k.", .damage = 0},
           // A ranger steps back and shoots.
           Case{.row = "..r..", .speed = 1, .rowAfterwards = "@..r.", .damage = enemyRangerPower},
           // A ranger without room to step back just shoots.
           Case{.row = "..r", .speed = 1, .rowAfterwards = "@.r", .damage = enemyRangerPower},
           // A mage steps back and shoots.
           Case{.row = ".m.", .speed = 1, .rowAfterwards = "@.m", .damage = enemyMagePower},
       }) {
    SCOPED_TRACE(std::string(test.row) + ", speed " + std::to_string(test.speed));
    drawRoom({test.row,  //
              "@"});
    enterDungeon();
    enemy().speed = test.speed;
    hero().range = 0;  // so that the walk ends his turn, even beside an enemy
    const int health = hero().health;

    walkUp();
    EXPECT_EQ(roomNow()[0], test.rowAfterwards);
    EXPECT_EQ(health - hero().health, test.damage);
  }
}

TEST_F(DungeonTest, anEnemyThatCantComeNearerPasses) {
  drawRoom({"@ k.",  // the enemy can't cross the gap
            ".   "});
  enterDungeon();
  walkDown();
  EXPECT_EQ(mode().turn, 1) << "the hero's second turn should have begun";
  EXPECT_THAT(roomNow(), ElementsAre(". k.",  //
                                     "@   "))
      << "the enemy should stay where it was";
}

TEST_F(DungeonTest, anEnemyBehindAGapTakesTheStepThatLeadsNearestToTheHero) {
  drawRoom({"@ .k",  //
            ".  ."});
  enterDungeon();
  walkDown();
  EXPECT_THAT(roomNow(), ElementsAre(". k.",  //
                                     "@  ."));
}

TEST_F(DungeonTest, aFleeingEnemyWhoseWayIsBlockedStaysWhereItIs) {
  drawRoom({"@..a ."});  // the assassin flees to the last cell, but can't cross the gap
  enterDungeon();
  enemy().speed = 2;
  enemy().escaping = true;
  walkRight();
  EXPECT_EQ(mode().turn, 1) << "the hero's second turn should have begun";
  EXPECT_THAT(roomNow(), ElementsAre(".@.a ."));
}

// After each attack of the hero, only one enemy acts. The stunned one is next, and stays next until it can
// act.
TEST_F(DungeonTest, aStunnedEnemyMissesItsTurnsAndNobodyActsInItsPlace) {
  drawRoom({"@k",  //
            "k."});
  enterDungeon();
  Unit &stunned = enemy(0), &other = enemy(1);
  other.health = 1000;
  room().statuses.Begin(Status::stun, stunned);
  const int health = hero().health;

  constexpr int stunnedTurns = 4;
  for (int turn = 0; turn < stunnedTurns; ++turn) attack(other);
  EXPECT_EQ(hero().health, health) << "the other enemy should wait for its turn";

  attack(other);
  EXPECT_EQ(health - hero().health, enemyKnightPower) << "the stun should have ended";
}

// After each turn of the hero, only one enemy acts, even if he has missed the turn.
TEST_F(DungeonTest, aHeroCaughtInRootsMissesATurn) {
  drawRoom({"@k",  //
            "k."});
  enterDungeon();
  room().statuses.Begin(Status::roots, hero());  // from his next turn on
  const int health = hero().health;
  attack(enemy(1));
  EXPECT_EQ(health - hero().health, 2 * enemyKnightPower)
      << "one enemy should attack after the hero's attack, the other after the missed turn";
}

TEST_F(DungeonTest, aTurnThatTheHeroMissesTakesASecond) {
  drawRoom({"@."});
  enterDungeon();
  const auto millisecondsFor = [&](auto action) {
    const double start = clock->milliseconds();
    action();
    return clock->milliseconds() - start;
  };
  const double usualTime = millisecondsFor([&] { walkRight(); });

  room().statuses.Begin(Status::roots, hero());  // he can still end this turn, but misses the next one
  const double timeWithMissedTurn = millisecondsFor([&] { walkLeft(); });
  constexpr double frame = 20;
  EXPECT_NEAR(timeWithMissedTurn, usualTime + 1000, frame);
}

}  // namespace battle
