// What the heroes' skills do, each in a room made for it.
#include "battle/hud/gui.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "dungeon_fixture.h"

namespace battle {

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
    allEnemies = room().enemyUnitsList();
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

  std::vector<DungeonEnemy*> allEnemies;  // in the order in which they act, including dead ones
};

TEST_F(HeroSkillsTest, aKnightsCleaveHitsAllEnemiesBesideHim) {
  enterRoomAs(knight, {"mmm",  //
                       "m@m",  //
                       "mmm"});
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
  room().consumables.AddPotion(cell('P').position());
  hero().health = 5;
  poison(hero(), /*damage=*/50);
  advanceStatusEffects();  // through the first phase, in which poison does no damage

  arm(charge);
  walkRight();  // he runs on to the last cell
  EXPECT_TRUE(hero().isAlive()) << "the potion at the end of his way should first have healed him by 200";
}

TEST_F(HeroSkillsTest, deathOfAChargingKnightCausesNoError) {
  enterRoomAs(knight, {"@N..."});
  arm(charge);
  mode().UseCard(cell('N'));  // he begins to run
  runFrame();
  hero().DecreaseHP(hero().health);  // a saw can kill him, for example
  wait(2);
  EXPECT_TRUE(mode().isEnded);
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(HeroSkillsTest, theSurvivalSkillHealsEvenIfTheLastEnemyDies) {
  enterRoomAs(knight, {"@m"});
  hero().health = 20;
  enemy().health = 1;

  arm(survival);
  attack(enemy());
  EXPECT_EQ(hero().health, 20 + heroKnightHealth / 4)
      << "the skill should heal a quarter of a knight's usual health";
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
  setCharges(replacedSkill, 1);

  mode().skills.PlayerActivateCure(replacedSkill);
  walkRight();  // ends the turn; the skill heals when the next one begins
  EXPECT_EQ(hero().health, 20 + heroKnightHealth / 10);
}

TEST_F(HeroSkillsTest, aSkillIsDisarmedWhenTheLastEnemyDies) {
  enterRoomAs(knight, {"@m."});
  enemy().health = 1;
  arm(cleave, /*charges=*/3);
  attack(enemy());
  walkRight();
  EXPECT_EQ(skillCharges()[cleave], 3 - 1) << "only the attack should cost a charge, not the step after it";
}

// Poison acts when the hero's turn begins.
TEST_F(HeroSkillsTest, aSkillIsDisarmedWhenPoisonKillsTheLastEnemy) {
  enterRoomAs(knight, {"..@m"});
  poison(enemy(), /*damage=*/1000);
  advanceStatusEffects();  // through the first phase, in which poison does no damage
  arm(cleave, /*charges=*/3);
  walkLeft();
  ASSERT_THAT(room().enemyUnitsList(), IsEmpty());
  walkLeft();
  EXPECT_EQ(skillCharges()[cleave], 3 - 1) << "only the first step should cost a charge";
  EXPECT_TRUE(mode().skills.canArm(cleave));
}

// Skills can set a function that is called at the hero's next step.
TEST_F(HeroSkillsTest, stepHookOfASkillIsCalledOnce) {
  enterRoomAs(knight, {"@.."});
  int calls = 0;
  mode().skills.AtNextStep([&] { ++calls; });
  walkRight();
  walkLeft();
  EXPECT_EQ(calls, 1);
}

// Skills can set a function that is called at the hero's death. It returns whether the result should be
// shown.
TEST_F(HeroSkillsTest, deathHookOfASkillCanHideTheResult) {
  enterRoomAs(knight, {"@.."});
  int calls = 0;
  mode().skills.AtDeath([&] {
    ++calls;
    return false;
  });
  mode().KillPlayer();
  mode().KillPlayer();
  EXPECT_EQ(calls, 1) << "a dead hero can't die again";
  EXPECT_TRUE(mode().isEnded);
  const auto isBoxOpen = [&] { return game->gui.HasWindow<WindowPlask>(); };
  EXPECT_FALSE(isBoxOpen()) << "the result should be hidden";

  // Without the result, which leads back to the lobby, the player needs the retreat button.
  game->gui.GetWindow<WindowTools>()->Surrender();
  EXPECT_TRUE(isBoxOpen()) << "the button should ask the player to confirm the retreat";
}

TEST_F(HeroSkillsTest, aMagesFrostRainHitsTheTargetAndItsNeighbours) {
  enterRoomAs(mage, {"@.mk",  //
                     "  r."});
  arm(frostRain);
  attack(enemy());
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(hit, hit, hit))
      << "each of them should be hit twice at half strength";
}

TEST_F(HeroSkillsTest, aMagesIceBlastHitsAllEnemiesInTheRoom) {
  enterRoomAs(mage, {"@.m..k",  //
                     "  r..."});
  arm(iceBlast);
  attack(enemy());
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(hit, hit, hit));
}

TEST_F(HeroSkillsTest, aMageFreezesTheEnemiesBesideHim) {
  enterRoomAs(mage, {"@k"});
  arm(hypothermia);
  const auto hitEnemy = [&] { attack(enemy()); };
  constexpr int hitBack = enemyKnightPower, frozen = 0;
  EXPECT_THAT(healthLostEachTime(hero(), /*times=*/6, hitEnemy),
              ElementsAre(hitBack, frozen, frozen, frozen, hitBack, hitBack))
      << "the enemy should freeze after its first hit, and only once";
}

TEST_F(HeroSkillsTest, aMageCanTeleportPastEnemies) {
  enterRoomAs(mage, {"@mG"});
  const CardCell& goal = cell('G');
  EXPECT_FALSE(goal.isGlowed()) << "without the skill, the enemy should be in his way";
  arm(teleport, /*charges=*/2);
  ASSERT_TRUE(goal.isGlowed());

  walkTo('G');
  EXPECT_EQ(hero().position(), goal.position());
  EXPECT_EQ(skillCharges()[teleport], 2 - 1) << "a teleport should cost one charge";
  EXPECT_EQ(hero().speed, 1) << "the skill raises his speed, which should be reset afterwards";
}

// A teleport ends with hits on all enemies beside the mage.
TEST_F(HeroSkillsTest, enemiesCantEvadeAMageWhoTeleportsNextToThem) {
  enterRoomAs(mage, {"@mG",  //
                     "  r"});
  for (Unit* enemy : allEnemies) enemy->evasion = 100;  // percent
  arm(teleport);
  walkTo('G');
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(hit, hit));
}

TEST_F(HeroSkillsTest, aRangersRicochetFliesOnToTheNeighboursOfItsTarget) {
  enterRoomAs(ranger, {"@.mm",  //
                       "  m "});
  arm(ricochet);
  attack(enemy());
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(hit, hit, hit));
}

TEST_F(HeroSkillsTest, aRangersPiercingArrowHitsAllEnemiesOnItsWay) {
  enterRoomAs(ranger, {"@.mm",  //
                       "  m "});
  Unit& target = enemy(0);
  arm(pierce);
  attack(target);
  // A piercing hit is critical, which doubles its damage. The arrow may hit the same enemy twice in passing.
  const auto isPierced = testing::Ge(2 * hit);
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(isPierced, isPierced, 0));
  EXPECT_TRUE(isPoisoned(target)) << "a piercing arrow should poison";
}

TEST_F(HeroSkillsTest, aRangersStunShotDisablesAnEnemyForFourTurns) {
  enterRoomAs(ranger, {"@..k"});
  arm(stunShot, /*charges=*/2);
  for (int turn = 1; turn <= 3; ++turn) {
    attack(enemy());  // only the first time with the stun shot
    EXPECT_TRUE(enemy().isDisabled()) << "after turn " << turn;
  }
  attack(enemy());
  EXPECT_FALSE(enemy().isDisabled()) << "the stun should end with the fourth turn";
  EXPECT_EQ(skillCharges()[stunShot], 2 - 1) << "the skill should be armed for one turn only";
}

TEST_F(HeroSkillsTest, enemiesDontApproachAHiddenRanger) {
  enterRoomAs(ranger, {"@.k"});
  arm(silentStep, /*charges=*/3);  // he stays hidden for one turn per charge, even if he attacks
  EXPECT_TRUE(hero().isHidden());
  attack(enemy());
  EXPECT_THAT(roomNow(), ElementsAre("@.k")) << "the enemy should stay while the hero is hidden";

  disarmSkill();
  EXPECT_FALSE(hero().isHidden());
}

TEST_F(HeroSkillsTest, aHiddenRangerHitsCritically) {
  enterRoomAs(ranger, {"@.k"});
  arm(silentStep);
  attack(enemy());
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(2 * hit));
}

TEST_F(HeroSkillsTest, aRangerIsOnlyHiddenWhileNoEnemyIsBesideHim) {
  enterRoomAs(ranger, {".@k"});
  arm(silentStep, /*charges=*/2);
  EXPECT_FALSE(hero().isHidden());

  walkLeft();
  EXPECT_TRUE(hero().isHidden());
  attack(enemy());
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(2 * hit)) << "the hit should be critical";
  EXPECT_EQ(skillCharges()[silentStep], 2 - 1) << "only the new turn should cost a charge, not the step";

  walkRight();
  EXPECT_FALSE(hero().isHidden());
}

TEST_F(HeroSkillsTest, anAssassinsFocusDoublesTheDamageOfHisNextHit) {
  enterRoomAs(assassin, {"@a"});
  arm(focus);
  const auto hitEnemy = [&] { attack(enemy()); };
  EXPECT_THAT(healthLostEachTime(enemy(), /*times=*/2, hitEnemy), ElementsAre(2 * hit, hit));
}

// The enemy's spell hits unless a draw from 0 to 99 is below the hero's evasion, which is 50 with the skill.
TEST_F(HeroSkillsTest, anAssassinCanEvadeHalfOfAllSpells) {
  enterRoomAs(assassin, {"@m"});
  const int health = hero().health;
  arm(ultimateEvasion);
  game->random.always = 49 / 99.0;
  attack(enemy());  // the enemy hits back
  EXPECT_EQ(hero().health, health);

  arm(ultimateEvasion);
  game->random.always = 50 / 99.0;
  attack(enemy());
  EXPECT_LT(hero().health, health);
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

TEST_F(HeroSkillsTest, anAssassinsAnnihilationKillsAnEnemy) {
  enterRoomAs(assassin, {"@a"});
  game->random.always = 0.3;  // the skill succeeds if a draw from 0 to 1 is below 0.5
  arm(annihilation);
  attack(enemy());
  EXPECT_THAT(room().enemyUnitsList(), IsEmpty());
}

TEST_F(HeroSkillsTest, anAssassinsAnnihilationTakesThreeQuartersOfABosssHealth) {
  configuration["boss"] = "c_red_ifrit";
  configuration["boss_encounter_room"] = 0;  // this room
  enterRoomAs(assassin, {"@b"});
  Unit& boss = enemy();
  boss.health = 800;
  game->random.always = 0.3;  // the skill succeeds if a draw from 0 to 1 is below 0.5
  arm(annihilation);
  attack(boss);
  EXPECT_EQ(boss.health, 800 / 4);
}

}  // namespace battle
