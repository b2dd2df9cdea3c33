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
using testing::Pair;

struct HeroSkillsTest : DungeonTest {
  static constexpr int hit = 10;  // the damage of the hero's ordinary hits

  // Enters a room in which all units have 1000 health, and hits are never critical, blocked or evaded.
  void begin(DungeonClass heroClass, const std::vector<std::string>& rows) {
    playAs(heroClass);
    drawRoom(rows);
    enterDungeon();
    hero().health = hero().maxHealth = 1000;
    hero().crit = hero().evasion = 0;
    hero().power = hit;
    for (CardObjectUnitDungeon* unit : room().enemyUnitsList) {
      unit->health = unit->maxHealth = 1000;
      unit->block = unit->evasion = unit->crit = 0;
      units.push_back(unit);
    }
  }
  // Selects a skill for the hero's next action.
  void arm(int skill, int charges = 1) {
    mode().skills.skillsCharges[skill] = charges;
    mode().skills.PlayerActivateSkill(skill);
  }
  // The health that each enemy has lost so far, row by row, including dead enemies
  std::vector<int> damageToEnemiesSoFar() const {
    std::vector<int> lost;
    for (const CardObjectUnitDungeon* unit : units) lost.push_back(unit->maxHealth - unit->health);
    return lost;
  }
  ~HeroSkillsTest() override { EXPECT_THAT(errors, IsEmpty()); }

  std::vector<CardObjectUnitDungeon*> units;  // all enemies, in the order in which they act
};

TEST_F(HeroSkillsTest, aKnightsCleaveHitsAllUnitsAroundHim) {
  begin(knight, {"mrk",  //
                 "m@r",  //
                 "krk"});
  arm(cleave);
  tap(enemy(1));
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(0, hit, 0,  //
                                                  hit, hit,   //
                                                  0, hit, 0))
      << "enemies in the corners shouldn't be hit";
}

TEST_F(HeroSkillsTest, aKnightChargesUntilSomethingIsInHisWay) {
  begin(knight, {"@...m",  //
                 "  r  "});
  arm(charge);
  walkTo(1, 0);
  EXPECT_THAT(placeOf(hero()), Pair(3, 0)) << "he should run on past the tapped cell";
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(hit, hit))
      << "the charge should hit one enemy beside the way and one at its end";
  EXPECT_EQ(mode().skills.skillsCharges[charge], 0);
}

TEST_F(HeroSkillsTest, aChargingKnightPicksUpAPotionBeforePoisonHurtsHim) {
  begin(knight, {"@..."});
  hero().health = 5;
  constexpr int phases = 3;  // usually there are four, and the first one does no damage
  StatusEffect& poison = room().statuses.Begin(Status::poisoning, hero(), phases);
  poison.damage = 50;
  AddPotion(room(), cell(3, 0).position());
  arm(charge);
  walkTo(1, 0);  // he runs on until something blocks his way, here to the last cell
  EXPECT_TRUE(hero().isAlive()) << "the potion at the end of his way should have saved him";
}

TEST_F(HeroSkillsTest, theSurvivalSkillHealsEvenIfTheLastEnemyDies) {
  begin(knight, {"@m"});
  hero().health = 20;
  hero().maxHealth = heroKnightHealth;
  enemy().health = 1;
  arm(survival);
  attackEnemy();
  EXPECT_EQ(hero().health, 20 + heroKnightHealth / 4) << "the skill should heal a quarter of his health";
  EXPECT_EQ(mode().skills.skillsCharges[survival], 0);
}

// The skill could heal a quarter of his usual health, but here he needs less.
TEST_F(HeroSkillsTest, theSurvivalSkillHealsOnlyUpToTheUsualHealth) {
  begin(knight, {"@.."});
  hero().health = heroKnightHealth - 10;
  arm(survival);
  walkTo(1, 0);
  EXPECT_EQ(hero().health, heroKnightHealth);
}

TEST_F(HeroSkillsTest, cureHealsATenthOfTheHealth) {
  begin(knight, {"@.."});
  hero().health = 20;
  hero().maxHealth = heroKnightHealth;
  constexpr int slot = 0;  // whose charge is used up
  mode().skills.skillsCharges[slot] = 1;
  mode().skills.PlayerActivateSkill(slot, &Cure);
  walkTo(1, 0);  // ends the turn; the skill heals when the next one begins
  EXPECT_EQ(hero().health, 20 + heroKnightHealth / 10);
}

// Skills can set functions that are called at the hero's next step and at his death.
TEST_F(HeroSkillsTest, hooksOfSkillsAreCalledOnce) {
  begin(knight, {"@.."});
  const auto isResultShown = [&] { return game->gui.HasWindow<WindowPlask>(); };
  int steps = 0, deaths = 0;
  mode().skills.stepHook = [&] { ++steps; };
  mode().skills.playerDeathHook = [&] {
    ++deaths;
    const bool showsResult = deaths > 1;  // false, since the hook should be called only once
    return showsResult;
  };
  walkTo(1, 0);
  walkTo(0, 0);
  EXPECT_EQ(steps, 1);

  for (int i = 0; i < 2; ++i) mode().KillPlayer();
  EXPECT_TRUE(mode().isEnded);
  EXPECT_EQ(deaths, 1) << "a dead hero can't die again";
  EXPECT_FALSE(isResultShown()) << "the hook should keep the result from being shown";
  game->gui.GetWindow<WindowTools>()->Surrender();
  EXPECT_TRUE(isResultShown()) << "the player should still be able to leave";
}

TEST_F(HeroSkillsTest, aMagesSkillsHitSeveralEnemiesFromAfar) {
  begin(mage, {"@.mk",  //
               "  r."});
  arm(frostRain, 2);
  tap(*units[0]);
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(hit, hit, hit))
      << "the target and its neighbours should each be hit twice at half strength";

  arm(iceBlast);
  tap(*room().phases.hittableEnemies().front());
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(2 * hit, 2 * hit, 2 * hit))
      << "the second skill should hit all enemies, too";
}

TEST_F(HeroSkillsTest, aMageFreezesTheEnemiesBesideHim) {
  begin(mage, {"@k"});
  arm(hypothermia);
  attackEnemy();  // the enemy hits back, and freezes afterwards
  const int health = hero().health;
  for (int frozenTurn = 0; frozenTurn < 3; ++frozenTurn) attackEnemy();
  EXPECT_EQ(hero().health, health) << "a frozen enemy shouldn't hit back";
  attackEnemy();
  EXPECT_LT(hero().health, health) << "the ice should be gone";
}

TEST_F(HeroSkillsTest, enemiesCantEvadeAMageWhoTeleportsNextToThem) {
  begin(mage, {"@m.",  //
               "  r"});
  for (CardObjectUnitDungeon* unit : units) unit->evasion = 100;
  CardCell& goal = cell(2, 0);
  EXPECT_FALSE(goal.isGlowed()) << "the mage shouldn't be able to walk past the enemy";
  arm(teleport, 2);
  ASSERT_TRUE(goal.isGlowed()) << "a teleport should reach cells behind enemies";

  mode().UseCard(&goal);
  const auto hasArrived = [&] { return mode().skills.skillsCharges[teleport] < 2; };
  while (!hasArrived()) runFrame();
  EXPECT_THAT(placeOf(hero()), Pair(2, 0));
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(hit, hit))
      << "both neighbours of the new cell should be hit";

  waitForPlayersTurn();
  EXPECT_EQ(mode().skills.skillsCharges[teleport], 1) << "a teleport should cost one charge";
  EXPECT_EQ(hero().speed, hero().stat.speed) << "the mage should walk as usual again";
}

TEST_F(HeroSkillsTest, aRangersArrowsHitSeveralEnemies) {
  begin(ranger, {"@.mm",  //
                 "  m "});
  arm(ricochet);
  tap(*units[0]);
  EXPECT_THAT(damageToEnemiesSoFar(), ElementsAre(hit, hit, hit))
      << "the arrow should fly on from the target to its neighbours";

  arm(pierce);
  tap(*units[0]);
  constexpr int piercingHit = 2 * hit;
  // These are the lowest totals of both arrows, since a piercing arrow may hit the same enemy twice.
  EXPECT_THAT(damageToEnemiesSoFar(), Each(testing::Ge(hit)));
  EXPECT_GE(damageToEnemiesSoFar()[0], hit + piercingHit);
  EXPECT_GE(damageToEnemiesSoFar()[1], hit + piercingHit)
      << "the arrow should also hit the enemy behind the target";
  EXPECT_TRUE(room().statuses.find(Status::poisoning, *units[0])) << "a piercing arrow should poison";
}

TEST_F(HeroSkillsTest, aRangersStunShotDisablesAnEnemyForAWhile) {
  begin(ranger, {"@..k"});
  arm(stunShot);
  attackEnemy();
  EXPECT_TRUE(enemy().isDisabled());
  for (int turn = 0; turn < 4; ++turn) attackEnemy();
  EXPECT_FALSE(room().statuses.isDisabled(enemy()));
}

TEST_F(HeroSkillsTest, enemiesDontApproachAHiddenRanger) {
  begin(ranger, {"@.k"});          // he can't hide from an enemy beside him
  arm(silentStep, /*charges=*/3);  // he stays hidden for one turn per charge, even if he attacks
  EXPECT_TRUE(hero().isHidden);
  attackEnemy();
  EXPECT_THAT(placeOf(enemy()), Pair(2, 0)) << "the enemy should stay while the hero is hidden";
  mode().skills.PlayerActivateSkill();  // disarms the skill
  EXPECT_FALSE(hero().isHidden);
}

TEST_F(HeroSkillsTest, anAssassinsVampirismHealsHimByTheDamageOfHisHit) {
  begin(assassin, {"@a"});
  hero().health = 500;
  enemy().power = 0;
  arm(vampirism);
  attackEnemy();
  EXPECT_EQ(hero().health, 500 + hit);

  enemy().block = 100;  // percent
  arm(vampirism);
  attackEnemy();
  EXPECT_EQ(hero().health, 500 + hit) << "a blocked hit shouldn't heal him";
}

TEST_F(HeroSkillsTest, anAssassinsAnnihilationKillsEnemiesButOnlyWeakensBosses) {
  configuration.update({{"boss", "c_red_ifrit"}, {"boss_encounter_room", 9}});
  begin(assassin, {"@a",  //
                   "."});
  auto& boss = room().AddEnemy(*game->cards.find("c_red_ifrit"), enemy().stat, assassin, cell(0, 1));
  boss.health = 800;
  game->random.always = 0.3;  // the skill succeeds with a chance of one half

  arm(annihilation);
  attackEnemy();
  EXPECT_THAT(room().enemyUnitsList, ElementsAre(&boss)) << "the other enemy should be dead";
  arm(annihilation);
  tap(boss);
  EXPECT_EQ(boss.health, 800 / 4) << "a boss should only lose three quarters of his health";
}

}  // namespace battle
