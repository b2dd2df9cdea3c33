// Hits, the special behaviour of the enemies' classes, and status effects.
#include "dungeon_fixture.h"
#include "shared_library.h"
#include "tests/shown.h"

namespace battle {

using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(DungeonTest, anEnemyKnightBlocksTheThirdAndFourthHit) {
  drawRoom({"@k."});
  enterDungeon();
  enemy().health = enemy().maxHealth = 1000;
  const auto hitEnemy = [&] { attack(enemy()); };

  const std::vector<int> damage = healthLostEachTime(enemy(), /*times=*/6, hitEnemy);
  constexpr int hit = heroKnightPower, blocked = 0;
  EXPECT_THAT(damage, ElementsAre(hit, hit, blocked, blocked, hit, hit));
}

// Mages cast spells, and rangers shoot.
TEST_F(DungeonTest, evasionOnlyHelpsAgainstShotsAndSpells) {
  for (const auto& [row, damage] :
       {std::pair{"@k", enemyKnightPower}, {"@a", enemyAssassinPower}, {"@m", 0}, {"@r", 0}}) {
    SCOPED_TRACE(row);
    drawRoom({row});
    enterDungeon();
    hero().evasion = 100;  // percent
    enemy().health = 1000;
    const int health = hero().health;
    attack(enemy());  // the enemy hits back
    EXPECT_EQ(health - hero().health, damage);
  }
}

TEST_F(DungeonTest, textSaysWhetherAHitWasBlockedOrEvaded) {
  session.language = "en";
  drawRoom({"@."});
  enterDungeon();
  const auto textOf = [this](const Unit::Hit& hit) {
    hero().Take(hit);
    const std::string text = textsIn(*game->scene.CONTAINER_EFFECTS);
    wait(2);  // until the text has disappeared
    return text;
  };
  EXPECT_EQ(textOf({.isBlocked = true}), "BLOCK!\n");
  EXPECT_EQ(textOf({.isEvaded = true}), "MISS!\n");
}

struct AssassinTest : DungeonTest {
  static constexpr int power = 10;

  void enterRoomWithAssassin(const std::string& row) {
    drawRoom({row});
    enterDungeon();
    enemy().health = enemy().maxHealth = 10000;
    enemy().power = power;
  }
  // The hero attacks several times, and the assassin hits back each time. Returns the damage of its hits.
  std::vector<int> takeHits(int hits) {
    return healthLostEachTime(hero(), hits, [&] { attack(enemy()); });
  }
};

TEST_F(AssassinTest, everyThirdHitOfAnAssassinCausesBleeding) {
  enterRoomWithAssassin("@a..");
  EXPECT_THAT(takeHits(2), ElementsAre(power, power));
  EXPECT_FALSE(isBleeding(hero()));
  EXPECT_THAT(takeHits(1), ElementsAre(power)) << "the bleeding shouldn't hurt at once";
  EXPECT_TRUE(isBleeding(hero()));

  constexpr int bleeding = power / 5;
  EXPECT_THAT(healthLostInPhases(4), ElementsAre(bleeding, bleeding, bleeding, 0));
  EXPECT_FALSE(isBleeding(hero())) << "the bleeding should have ended";
  takeHits(3);
  EXPECT_TRUE(isBleeding(hero())) << "bleeding should be able to begin again";
}

TEST_F(AssassinTest, anAssassinFleesWhileTheHeroIsBleeding) {
  enterRoomWithAssassin("@a..");
  takeHits(3);  // the third one causes bleeding
  EXPECT_TRUE(enemy().escaping);
  attack(enemy());  // ends the hero's turn
  EXPECT_THAT(roomNow(), ElementsAre("@..a"));
}

TEST_F(DungeonTest, poisonHurtsForThreePhasesAfterADelayOfOne) {
  drawRoom({"@."});
  enterDungeon();
  poison(hero(), /*damage=*/7.9);
  const std::vector<int> lostInPhases = healthLostInPhases(5);
  EXPECT_THAT(lostInPhases, ElementsAre(0, 7, 7, 7, 0)) << "the damage should be rounded down";
}

// Poison does no damage in its first phase, and then hurts for three.
TEST_F(DungeonTest, furtherPoisonAddsItsDamageAndLastsOnePhaseLonger) {
  drawRoom({"@."});
  enterDungeon();
  poison(hero(), /*damage=*/5);
  EXPECT_THAT(healthLostInPhases(2), ElementsAre(0, 5));

  poison(hero(), /*damage=*/2);
  constexpr int both = 5 + 2;
  EXPECT_THAT(healthLostInPhases(4), ElementsAre(both, both, both, 0))
      << "two phases were left, to which the further poison adds one";
}

TEST_F(DungeonTest, poisonThatIsRenewedInEachPhaseHurtsMoreAndMore) {
  drawRoom({"@."});
  enterDungeon();
  const auto renewPoison = [&] {
    poison(hero(), /*damage=*/5);
    advanceStatusEffects();
  };
  EXPECT_THAT(healthLostEachTime(hero(), /*times=*/4, renewPoison), ElementsAre(0, 2 * 5, 3 * 5, 4 * 5))
      << "only the first phase should be harmless";
}

TEST_F(DungeonTest, runIsLostIfPoisonKillsTheHeroAndTheLastEnemyAtOnce) {
  drawRoom({"@.k"});
  enterDungeon();
  hero().health = enemy().health = 1;
  poison(hero(), /*damage=*/5);
  poison(enemy(), /*damage=*/5);

  advanceStatusEffects(/*phases=*/2);  // poison does no damage in the first phase
  EXPECT_THAT(room().enemyUnitsList(), IsEmpty()) << "the enemy should be dead";
  EXPECT_TRUE(mode().isEnded) << "the hero's death should end the run";
  EXPECT_EQ(mode().battleResult, "defeat");
  wait(2);
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(DungeonTest, poisonThatKillsTheLastEnemyHurtsTheHeroOnce) {
  drawRoom({"@.k"});
  enterDungeon();
  enemy().health = 1;
  hero().health = 10;
  poison(enemy(), /*damage=*/5);
  poison(hero(), /*damage=*/5);

  advanceStatusEffects(/*phases=*/2);  // poison does no damage in the first phase
  EXPECT_THAT(room().enemyUnitsList(), IsEmpty());
  EXPECT_EQ(hero().health, 10 - 5);
}

// Fear lasts for two phases of the hero.
TEST_F(DungeonTest, fearTakesAwaySkillChargesUntilItEnds) {
  drawRoom({"@."});
  enterDungeon();
  mode().skills.SetCharges({1, 2, 0, 3});
  room().statuses.Frighten(hero());
  EXPECT_THAT(skillCharges(), ElementsAre(0, 0, 0, 0));

  constexpr int skill = 0, otherSkill = 3;
  setCharges(skill, 5);  // gained while the hero is afraid, and lost when that ends
  walkRight();
  EXPECT_FALSE(mode().skills.canArm(otherSkill)) << "the hero should still be afraid";
  walkLeft();
  EXPECT_THAT(skillCharges(), ElementsAre(1, 2, 0, 3)) << "he should have his former charges again";
}

TEST_F(DungeonTest, anArmedSkillCostsAChargeInEachPhase) {
  drawRoom({"@."});
  enterDungeon();
  constexpr int usualBlockChance = 5, blockChanceWithSkill = 75;  // percent
  arm(block, /*charges=*/2);
  EXPECT_EQ(hero().block, blockChanceWithSkill);

  walkRight();
  EXPECT_EQ(hero().block, blockChanceWithSkill);
  walkLeft();
  EXPECT_EQ(hero().block, usualBlockChance) << "the skill should end with its last charge";
}

TEST_F(DungeonTest, armingASkillDisarmsTheFormerOne) {
  drawRoom({"@."});
  enterDungeon();
  constexpr int usualBlockChance = 5;  // percent
  arm(block);
  arm(survival);
  EXPECT_EQ(mode().skills.armedSlot(), survival);
  EXPECT_EQ(hero().block, usualBlockChance);
}

TEST_F(DungeonTest, aSkillThatIsDisarmedInTheSamePhaseCostsNothing) {
  drawRoom({"@."});
  enterDungeon();
  hero().health = 10;
  arm(survival, /*charges=*/1);
  disarmSkill();
  EXPECT_EQ(skillCharges()[survival], 1);

  mode().skills.PlayerActivateSkill(survival);  // arms it again
  walkRight();
  EXPECT_EQ(hero().health, 10 + heroKnightHealth / 4) << "the skill should heal a quarter of his health";
  EXPECT_EQ(skillCharges()[survival], 0);
}

TEST_F(DungeonTest, healthIsShownAsANumberAndABar) {
  drawRoom({"@."});
  openDungeon();
  const auto pictures = duel::library().assetsFor(application).unitAtlas;  // empty pictures with real names
  game->CACHE.unitAtlas = pictures;
  mode().ChooseHero(knight);
  waitForPlayersTurn();

  hero().maxHealth = 8;
  hero().health = 2;
  wait(1);  // the bar shrinks gradually
  const auto partOfHero = [&](const char* picture) { return findImage(pictures->get(picture), hero()); };
  EXPECT_TRUE(partOfHero("params_2"));
  EXPECT_EQ(partOfHero("hpbar")->scaleX, 2 / 8.0);
}

// Whether the enemy has the mark that shows the player whom the hero can hit
bool isMarkedAsTarget(const DungeonEnemy& enemy) {
  return enemy.effectsContainer->children().back()->visible;  // the mark is in front of the other pictures
}

// The hero can hit enemies on neighbouring cells.
TEST_F(DungeonTest, aNewEnemyIsNotMarkedBeforeTheHerosNextPhase) {
  drawRoom({"k@V"});
  enterDungeon();
  EXPECT_TRUE(isMarkedAsTarget(enemy()));

  const CardInfo& card = *game->cards.find("c_yellow_vampire");
  const DungeonStat& stat = Dungeon::enemiesStats[assassin];
  const DungeonEnemy& summonedVampire = room().AddEnemy(card, stat, assassin, cell('V'));
  EXPECT_FALSE(isMarkedAsTarget(summonedVampire));
}

}  // namespace battle
