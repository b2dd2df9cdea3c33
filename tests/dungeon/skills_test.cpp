// What the heroes' skills do, each in a room made for it.
#include "battle/dungeon/rooms/treasure.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "dungeon_fixture.h"

namespace battle {

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

struct HeroSkillsTest : DungeonTest {
  static constexpr int hit = 10;  // the damage of the hero's ordinary hits

  // Enters a room in which all units have 1000 health, and hits are never critical, blocked or evaded.
  void enterRoomAs(DungeonClass heroClass, const std::vector<std::string>& rows) {
    playAs(heroClass);
    drawRoom(rows);
    enterDungeon();
    hero().health = hero().maxHealth = 1000;
    hero().crit = hero().evasion = 0;
    hero().power = hit;
    allEnemies = room().enemyUnitsList;
    for (Unit* enemy : allEnemies) {
      enemy->health = enemy->maxHealth = 1000;
      enemy->block = enemy->evasion = enemy->crit = 0;
    }
  }
  // The health that each enemy has lost so far, row by row, including dead enemies
  std::vector<int> damageToEnemiesSoFar() const {
    std::vector<int> lost;
    for (const Unit* enemy : allEnemies) lost.push_back(enemy->maxHealth - enemy->health);
    return lost;
  }
  ~HeroSkillsTest() override { EXPECT_THAT(errors, IsEmpty()); }

  std::vector<Unit*> allEnemies;  // in the order in which they act, including dead ones
};

TEST_F(HeroSkillsTest, aKnightsCleaveHitsAllUnitsAroundHim) {
  enterRoomAs(knight, {"mrk",  //
                       "m@r",  //
                       "krk"});
  Unit& enemyAbove = enemy(1);
  arm(cleave);
  attack(enemyAbove);
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(0, hit, 0,  //
                                                  hit, hit,   //
                                                  0, hit, 0))
      << "enemies in the corners shouldn't be hit";
}

TEST_F(HeroSkillsTest, aKnightChargesUntilSomethingIsInHisWay) {
  enterRoomAs(knight, {"@...m",  //
                       "  r  "});
  arm(charge);
  walkRight();
  EXPECT_THAT(roomNow(), ElementsAre("...@m",  //
                                     "  r  "))
      << "he should run on past the tapped cell";
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(hit, hit))
      << "the charge should hit one enemy beside the way and one at its end";
  EXPECT_EQ(skillCharges()[charge], 0);
}

TEST_F(HeroSkillsTest, aChargingKnightPicksUpAPotionBeforePoisonHurtsHim) {
  enterRoomAs(knight, {"@..P"});
  hero().health = 5;
  constexpr int phases = 3;  // usually there are four, and the first one does no damage
  StatusEffect& poison = room().statuses.Begin(Status::poisoning, hero(), phases);
  poison.damage = 50;
  AddPotion(room(), cell('P').position());

  arm(charge);
  walkRight();  // he runs on until something blocks his way, here to the last cell
  EXPECT_TRUE(hero().isAlive()) << "the potion at the end of his way should have saved him";
}

TEST_F(HeroSkillsTest, theSurvivalSkillHealsEvenIfTheLastEnemyDies) {
  enterRoomAs(knight, {"@m"});
  hero().health = 20;
  hero().maxHealth = heroKnightHealth;
  enemy().health = 1;

  arm(survival);
  attack(enemy());
  EXPECT_EQ(hero().health, 20 + heroKnightHealth / 4) << "the skill should heal a quarter of his health";
  EXPECT_EQ(skillCharges()[survival], 0);
}

// The skill could heal a quarter of his usual health, but here he needs less.
TEST_F(HeroSkillsTest, theSurvivalSkillHealsOnlyUpToTheUsualHealth) {
  enterRoomAs(knight, {"@.."});
  hero().health = heroKnightHealth - 10;
  arm(survival);
  walkRight();
  EXPECT_EQ(hero().health, heroKnightHealth);
}

TEST_F(HeroSkillsTest, cureHealsATenthOfTheHealth) {
  enterRoomAs(knight, {"@.."});
  hero().health = 20;
  hero().maxHealth = heroKnightHealth;
  constexpr int replacedSkill = 0;  // cure belongs to no class, so it uses the charge of another skill
  skillCharges()[replacedSkill] = 1;

  mode().skills.PlayerActivateSkill(replacedSkill, &Cure);
  walkRight();  // ends the turn; the skill heals when the next one begins
  EXPECT_EQ(hero().health, 20 + heroKnightHealth / 10);
}

// Skills can set functions that are called at the hero's next step and at his death.
TEST_F(HeroSkillsTest, hooksOfSkillsAreCalledOnce) {
  enterRoomAs(knight, {"@.."});
  int steps = 0, deaths = 0;
  mode().skills.stepHook = [&] { ++steps; };
  mode().skills.playerDeathHook = [&] {
    ++deaths;
    const bool showsResult = deaths > 1;  // false, since the hook should be called only once
    return showsResult;
  };
  const auto isResultShown = [&] { return game->gui.HasWindow<WindowPlask>(); };

  walkRight();
  walkLeft();
  EXPECT_EQ(steps, 1);

  mode().KillPlayer();
  mode().KillPlayer();
  EXPECT_TRUE(mode().isEnded);
  EXPECT_EQ(deaths, 1) << "a dead hero can't die again";
  EXPECT_FALSE(isResultShown()) << "the hook should keep the result from being shown";

  game->gui.GetWindow<WindowTools>()->Surrender();  // called by the retreat button
  EXPECT_TRUE(isResultShown()) << "a box should ask the player to confirm the retreat";
}

TEST_F(HeroSkillsTest, aMagesSkillsHitSeveralEnemiesFromAfar) {
  enterRoomAs(mage, {"@.mk",  //
                     "  r."});
  arm(frostRain, /*charges=*/2);
  attack(enemy());
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(hit, hit, hit))
      << "the target and its neighbours should each be hit twice at half strength";

  arm(iceBlast);
  attack(*room().phases.hittableEnemies().front());
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(2 * hit, 2 * hit, 2 * hit))
      << "the second skill should hit all enemies, too";
}

TEST_F(HeroSkillsTest, aMageFreezesTheEnemiesBesideHim) {
  enterRoomAs(mage, {"@k"});
  arm(hypothermia);
  attack(enemy());  // the enemy hits back, and freezes afterwards
  const int health = hero().health;
  for (int frozenTurn = 0; frozenTurn < 3; ++frozenTurn) attack(enemy());
  EXPECT_EQ(hero().health, health) << "a frozen enemy shouldn't hit back";

  attack(enemy());
  EXPECT_LT(hero().health, health) << "the ice should be gone";
}

TEST_F(HeroSkillsTest, enemiesCantEvadeAMageWhoTeleportsNextToThem) {
  enterRoomAs(mage, {"@mG",  //
                     "  r"});
  for (Unit* enemy : allEnemies) enemy->evasion = 100;  // percent
  CardCell& goal = cell('G');
  EXPECT_FALSE(goal.isGlowed()) << "the mage shouldn't be able to walk past the enemy";
  arm(teleport, /*charges=*/2);
  ASSERT_TRUE(goal.isGlowed()) << "a teleport should reach cells behind enemies";

  mode().UseCard(&goal);
  const auto hasArrived = [&] { return skillCharges()[teleport] < 2; };
  while (!hasArrived()) runFrame();
  EXPECT_THAT(roomNow(), ElementsAre(".m@",  //
                                     "  r"));
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(hit, hit))
      << "both neighbours of the new cell should be hit";

  waitForPlayersTurn();
  EXPECT_EQ(skillCharges()[teleport], 1) << "a teleport should cost one charge";
  EXPECT_EQ(hero().speed, hero().stat.speed) << "the mage should walk as usual again";
}

TEST_F(HeroSkillsTest, aRangersArrowsHitSeveralEnemies) {
  enterRoomAs(ranger, {"@.mm",  //
                       "  m "});
  Unit &target = enemy(0), &enemyBehindTarget = enemy(1);
  arm(ricochet);
  attack(target);
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(hit, hit, hit))
      << "the arrow should fly on from the target to its neighbours";

  arm(pierce);
  attack(target);
  constexpr int piercingHit = 2 * hit;
  // These are the lowest totals of both arrows, since a piercing arrow may hit the same enemy twice.
  EXPECT_THAT(damageToEnemiesSoFar(), Each(testing::Ge(hit)));
  EXPECT_GE(target.maxHealth - target.health, hit + piercingHit);
  EXPECT_GE(enemyBehindTarget.maxHealth - enemyBehindTarget.health, hit + piercingHit);
  EXPECT_TRUE(isPoisoned(target)) << "a piercing arrow should poison";
}

TEST_F(HeroSkillsTest, aRangersStunShotDisablesAnEnemyForAWhile) {
  enterRoomAs(ranger, {"@..k"});
  arm(stunShot);
  attack(enemy());
  EXPECT_TRUE(enemy().isDisabled());

  for (int turn = 0; turn < 4; ++turn) attack(enemy());
  EXPECT_FALSE(room().statuses.isDisabled(enemy())) << "the stun should have ended";
}

TEST_F(HeroSkillsTest, enemiesDontApproachAHiddenRanger) {
  enterRoomAs(ranger, {"@.k"});    // he can't hide from an enemy beside him
  arm(silentStep, /*charges=*/3);  // he stays hidden for one turn per charge, even if he attacks
  EXPECT_TRUE(hero().isHidden);
  attack(enemy());
  EXPECT_THAT(roomNow(), ElementsAre("@.k")) << "the enemy should stay while the hero is hidden";

  disarmSkill();
  EXPECT_FALSE(hero().isHidden);
}

TEST_F(HeroSkillsTest, anAssassinsVampirismHealsHimByTheDamageOfHisHit) {
  enterRoomAs(assassin, {"@a"});
  hero().health = 500;
  enemy().power = 0;
  arm(vampirism);
  attack(enemy());
  EXPECT_EQ(hero().health, 500 + hit);

  enemy().block = 100;  // percent
  arm(vampirism);
  attack(enemy());
  EXPECT_EQ(hero().health, 500 + hit) << "a blocked hit shouldn't heal him";
}

TEST_F(HeroSkillsTest, anAssassinsAnnihilationKillsEnemiesButOnlyWeakensBosses) {
  configuration["boss"] = "c_red_ifrit";
  configuration["boss_encounter_room"] = 9;  // not this room, to which the test adds the boss itself
  enterRoomAs(assassin, {"@a",               //
                         "B"});
  Unit& boss = room().AddEnemy(*game->cards.find("c_red_ifrit"), enemy().stat, assassin, cell('B'));
  boss.health = 800;
  game->random.always = 0.3;  // the skill succeeds if a draw from 0 to 1 is below 0.5

  arm(annihilation);
  attack(enemy());
  EXPECT_THAT(room().enemyUnitsList, ElementsAre(&boss)) << "the other enemy should be dead";

  arm(annihilation);
  attack(boss);
  EXPECT_EQ(boss.health, 800 / 4) << "a boss should only lose three quarters of his health";
}

}  // namespace battle
