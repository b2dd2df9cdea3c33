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
  // The skills of each class, by their slot in the bar
  enum KnightSkill { block, cleave, survival, charge };
  enum MageSkill { frostRain, hypothermia, teleport, iceBlast };
  enum RangerSkill { ricochet, silentStep, stunShot, pierce };
  enum AssassinSkill { focus, ultimateEvasion, vampirism, annihilation };

  void begin(DungeonClass heroClass, const std::vector<std::string>& rows) {
    playAs(heroClass);
    drawRoom(rows);
    enterDungeon();
    hero().health = hero().maxHealth = 1000;
    hero().crit = hero().evasion = 0;
    hero().power = 10;
    for (CardObjectUnitDungeon* unit : room().enemyUnitsList) {
      unit->health = unit->maxHealth = 1000;
      unit->block = unit->evasion = unit->crit = 0;
      units.push_back(unit);
    }
  }
  void arm(int skill, int charges = 1) {
    mode().skills.skillsCharges[skill] = charges;
    mode().skills.PlayerActivateSkill(skill);
  }
  std::vector<int> losses() const {
    std::vector<int> lost;
    for (const CardObjectUnitDungeon* unit : units) lost.push_back(unit->maxHealth - unit->health);
    return lost;
  }
  ~HeroSkillsTest() override { EXPECT_THAT(errors, IsEmpty()); }

  std::vector<CardObjectUnitDungeon*> units;  // all enemies, in the order in which they act
};

TEST_F(HeroSkillsTest, aKnightsCleaveHitsAllUnitsAroundHim) {
  begin(knight, {"mrk", "m@r", "krk"});
  arm(cleave);
  tap(enemy(1));
  EXPECT_THAT(losses(), ElementsAre(0, 10, 0, 10, 10, 0, 10, 0));
}

TEST_F(HeroSkillsTest, aKnightChargesUntilSomethingIsInHisWay) {
  begin(knight, {"@...m", "  r  "});
  arm(charge);
  tap(cell(1, 0));
  EXPECT_THAT(placeOf(hero()), Pair(3, 0));
  EXPECT_THAT(losses(), ElementsAre(10, 10))
      << "the charge should hit one enemy beside the way and one at its end";
  EXPECT_EQ(mode().skills.skillsCharges[charge], 0);
}

TEST_F(HeroSkillsTest, aChargingKnightPicksUpAPotionBeforePoisonHurtsHim) {
  begin(knight, {"@..."});
  hero().health = 5;
  StatusEffect& poison = room().statuses.Begin(Status::poisoning, hero(), 3);
  poison.damage = 50;
  AddPotion(room(), cell(3, 0).position());
  arm(charge);
  tap(cell(1, 0));
  EXPECT_TRUE(hero().isAlive());
}

TEST_F(HeroSkillsTest, theSurvivalSkillHealsEvenIfTheLastEnemyDies) {
  begin(knight, {"@m"});
  hero().health = 20;
  hero().maxHealth = 200;
  enemy().health = 1;
  arm(survival);
  attackEnemy();
  EXPECT_EQ(hero().health, 70);
  EXPECT_EQ(mode().skills.skillsCharges[survival], 0);
}

TEST_F(HeroSkillsTest, theSurvivalSkillHealsOnlyUpToTheUsualHealth) {
  begin(knight, {"@.."});
  hero().health = 190;
  arm(survival);
  walkTo(1, 0);
  EXPECT_EQ(hero().health, 200);
}

TEST_F(HeroSkillsTest, cureHealsATenthOfTheHealthAndSkillHooksAreCalledOnce) {
  begin(knight, {"@.."});
  hero().health = 20;
  hero().maxHealth = 200;
  auto& skills = mode().skills;
  constexpr int firstSlot = 0;
  skills.skillsCharges[firstSlot] = 1;
  skills.PlayerActivateSkill(firstSlot, &Cure);
  int steps = 0, deaths = 0;
  skills.stepHook = [&] { ++steps; };
  skills.playerDeathHook = [&] { return ++deaths > 1; };
  walkTo(1, 0);
  EXPECT_EQ(hero().health, 40);
  walkTo(0, 0);
  EXPECT_EQ(steps, 1);
  for (int i = 0; i < 2; ++i) mode().KillPlayer();
  EXPECT_TRUE(mode().isEnded);
  EXPECT_EQ(deaths, 1);
  EXPECT_FALSE(game->gui.HasWindow<WindowPlask>()) << "the hook should keep the result from being shown";
  game->gui.GetWindow<WindowTools>()->Surrender();
  EXPECT_TRUE(game->gui.HasWindow<WindowPlask>()) << "the player should still be able to leave";
}

TEST_F(HeroSkillsTest, aMagesSkillsHitSeveralEnemiesFromAfar) {
  begin(mage, {"@.mk", "  r."});
  arm(frostRain, 2);
  tap(*units[0]);
  EXPECT_THAT(losses(), ElementsAre(10, 10, 10))
      << "the target and its neighbours should each be hit twice at half strength";
  arm(iceBlast);
  tap(*room().phases.hittableEnemies().front());
  EXPECT_THAT(losses(), ElementsAre(20, 20, 20)) << "the skill should hit all enemies";
}

TEST_F(HeroSkillsTest, aMageFreezesTheEnemiesBesideHim) {
  begin(mage, {"@k"});
  arm(hypothermia);
  tap(*units[0]);
  const int health = hero().health;
  for (int frozen = 0; frozen < 3; ++frozen) tap(*units[0]);
  EXPECT_EQ(hero().health, health);
  tap(*units[0]);
  EXPECT_LT(hero().health, health) << "the ice should be gone";
}

TEST_F(HeroSkillsTest, enemiesCantEvadeAMageWhoTeleportsNextToThem) {
  begin(mage, {"@m.", "  r"});
  for (CardObjectUnitDungeon* unit : units) unit->evasion = 100;
  EXPECT_FALSE(cell(2, 0).isGlowed());
  arm(teleport, 2);
  ASSERT_TRUE(cell(2, 0).isGlowed()) << "a teleport should reach cells behind enemies";
  mode().UseCard(&cell(2, 0));
  while (mode().skills.skillsCharges[teleport] == 2) runFrame();
  EXPECT_THAT(placeOf(hero()), Pair(2, 0));
  EXPECT_THAT(losses(), ElementsAre(10, 10));
  waitForPlayersTurn();
  EXPECT_EQ(mode().skills.skillsCharges[teleport], 1);
  EXPECT_EQ(hero().speed, hero().stat.speed);
}

TEST_F(HeroSkillsTest, aRangersArrowsHitSeveralEnemies) {
  begin(ranger, {"@.mm", "  m "});
  arm(ricochet);
  tap(*units[0]);
  EXPECT_THAT(losses(), ElementsAre(10, 10, 10));
  arm(pierce);
  tap(*units[0]);
  EXPECT_THAT(losses(), Each(testing::Ge(10)));
  EXPECT_GE(losses()[0], 30);
  EXPECT_GE(losses()[1], 30) << "the arrow should also hit the enemy behind the target";
  EXPECT_TRUE(room().statuses.find(Status::poisoning, *units[0]));
}

TEST_F(HeroSkillsTest, aRangerStunsEnemiesAndHidesFromThem) {
  begin(ranger, {"@..k"});
  arm(stunShot);
  tap(*units[0]);
  EXPECT_TRUE(units[0]->isDisabled());
  for (int phase = 0; phase < 4; ++phase) tap(*units[0]);
  EXPECT_FALSE(room().statuses.isDisabled(*units[0]));
  const auto place = placeOf(*units[0]);
  ASSERT_GE(place.first, 2) << "the enemy is too near for hiding";
  arm(silentStep, 3);
  EXPECT_TRUE(hero().isHidden);
  tap(*units[0]);
  EXPECT_EQ(placeOf(*units[0]), place) << "the enemy should stay while the hero is hidden";
  mode().skills.PlayerActivateSkill();
  EXPECT_FALSE(hero().isHidden);
}

TEST_F(HeroSkillsTest, anAssassinsSkillsHealHimOrKillWithOneHit) {
  configuration.update({{"boss", "c_red_ifrit"}, {"boss_encounter_room", 9}});
  begin(assassin, {"@a", "."});
  hero().health = 500;
  units[0]->power = 0;
  arm(vampirism);
  tap(*units[0]);
  EXPECT_EQ(hero().health, 510);
  units[0]->block = 100;
  arm(vampirism);
  tap(*units[0]);
  EXPECT_EQ(hero().health, 510) << "a blocked hit shouldn't heal him";
  units[0]->block = 0;
  auto& boss = room().AddEnemy(*game->cards.find("c_red_ifrit"), units[0]->stat, 3, cell(0, 1));
  boss.health = 800;
  game->random.always = 0.3;  // so that a chance of one half succeeds
  arm(annihilation);
  tap(*units[0]);
  EXPECT_THAT(room().enemyUnitsList, ElementsAre(&boss));
  arm(annihilation);
  tap(boss);
  EXPECT_EQ(boss.health, 200) << "a boss only loses three quarters of his health";
}

}  // namespace battle
