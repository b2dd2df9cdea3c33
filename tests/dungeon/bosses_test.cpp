// Tests the bosses' skills in a room without obstacles.
#include <algorithm>

#include "battle/dungeon/bosses/boss_skills.h"
#include "dungeon_fixture.h"

namespace battle {

using testing::IsEmpty;

struct BossesTest : DungeonTest {
  static constexpr int bossHealth = 1000, bossPower = 10;
  static constexpr int lowHealth = 400;  // some bosses only use their skill below half of their health
  static constexpr int heroHealth = 1'000'000, heroPower = 100;

  BossesTest() {
    drawRoom({"W....",  // a well, which is a hazard
              "..@B.",  // the hero and the boss
              "....."});
    addObject("tile_07_well", 'W', {}, {{"chest", "0"}});
    // Support cells, on which a boss can light fires, are at points where four cells meet.
    for (const runtime::Point besideHero : {runtime::Point{540, 180}, runtime::Point{900, 540}}) {
      add(besideHero, {{"type", "1"}});
    }
    everyRandomDraw.reset();
    enterDungeon();
    hero().health = hero().maxHealth = heroHealth;
    hero().block = hero().evasion = hero().crit = 0;
    hero().power = heroPower;
  }
  ~BossesTest() override { EXPECT_THAT(errors, IsEmpty()); }

  // Adds the boss whose card's id ends with this word, beside the hero.
  DungeonEnemy& addBoss(const std::string& word) {
    for (const auto& tier : Dungeon::bossesStats) {
      for (int type = 0; type < 4; ++type) {
        const std::string& card = tier[type].listIDs[0];
        if (!card.ends_with("_" + word)) continue;
        DungeonEnemy& boss = room().AddEnemy(*game->cards.find(card), tier[type], type, cell('B'));
        boss.health = boss.maxHealth = bossHealth;
        boss.power = bossPower;
        boss.block = boss.evasion = boss.crit = 0;
        return boss;
      }
    }
    throw std::runtime_error("no boss " + word);
  }
  // Lets the boss attack several times, and begins the next turn after each attack. An attack must pass the
  // turn on exactly once.
  void letAttack(DungeonEnemy& boss, int times = 1) {
    for (int i = 0; i < times; ++i) {
      int done = 0;
      BossAttack(boss, room().callback([&] { ++done; }));
      wait(6);
      ASSERT_EQ(done, 1) << boss.cardInfo->name;
      room().statuses.Step();
      ++mode().turn;
    }
  }
  // Returns how much health an ordinary hit of the hero takes.
  int damageOfHitOn(DungeonEnemy& boss) {
    const int health = boss.health;
    boss.Damage(/*attacker=*/hero(), room().callback([] {}));
    wait(2);
    return health - boss.health;
  }
  void moveUnit(Unit& unit, char goal) {
    unit.TakeCell(cell(goal));
    unit.setPosition(cell(goal).position());
  }
  // Kills the boss and all other enemies, ends all status effects, heals the hero, and moves the hero back
  // to the first cell.
  void prepareRoomForNextBoss(DungeonEnemy& boss) {
    boss.deathCallback = nullptr;
    boss.cantBeKilled = false;
    boss.DecreaseHP(boss.health);
    while (!room().enemyUnitsList().empty()) {
      DungeonEnemy& summonedEnemy = *room().enemyUnitsList().back();
      summonedEnemy.DecreaseHP(summonedEnemy.health);
    }
    room().statuses.Clear();
    hero().health = hero().maxHealth;
    moveUnit(hero(), '@');
  }

  // What happens when a boss attacks and the hero hits it back. By default, the boss uses no skill.
  struct Outcome {
    int damageToHero = bossPower;  // by the attack and in the next phase
    int skillCharges = 4;          // how many the hero still has
    bool isHeroDisabled = false;
    int healing = 0;  // how much health the boss regains
    int damageToBoss = heroPower;
  };
  // `draw` is the result of every random draw, from 0 to 99.
  void expectOutcome(const std::string& word, DungeonClass heroClass, int draw, const Outcome& expected) {
    SCOPED_TRACE(word + ", hero of " + elementOf(heroClass) + ", draw " + std::to_string(draw));
    game->random.always = draw / 99.0;
    hero().typeID = heroClass;
    mode().skills.SetCharges({1, 1, 1, 1});
    DungeonEnemy& boss = addBoss(word);
    boss.health = lowHealth;

    letAttack(boss);
    EXPECT_EQ(chargesOfAllSkills(), expected.skillCharges);
    EXPECT_EQ(hero().isDisabled(), expected.isHeroDisabled);
    EXPECT_EQ(boss.health - lowHealth, expected.healing);
    EXPECT_EQ(damageOfHitOn(boss), expected.damageToBoss);
    advanceStatusEffects();  // poison and fire hurt in the next phase
    EXPECT_EQ(hero().maxHealth - hero().health, expected.damageToHero);
    prepareRoomForNextBoss(boss);
  }
};

// `letAttack` fails if an attack doesn't pass the turn on exactly once. Bosses draw at random whether they
// use their skill, so they attack often.
TEST_F(BossesTest, everyBossAttackPassesTheTurnOnExactlyOnce) {
  for (const auto& tier : Dungeon::bossesStats) {
    for (const DungeonStat& stat : tier) {
      const std::string& card = stat.listIDs[0];  // such as "c_green_cobra"
      DungeonEnemy& boss = addBoss(card.substr(card.rfind('_') + 1));
      letAttack(boss, /*times=*/12);
      boss.health = lowHealth;
      letAttack(boss, /*times=*/4);
      prepareRoomForNextBoss(boss);
    }
  }
}

// A boss's skill works if a draw from 0 to 99 is below its chance, unless the hero's class is immune.
TEST_F(BossesTest, skillsOfBossesWorkUnlessTheHeroIsImmune) {
  struct Case {
    const char* boss;
    int chance;  // percent
    DungeonClass immuneClass;
    Outcome withSkill;
  };
  constexpr int always = 100;
  const Outcome withoutSkill;
  for (const Case& test : {
           Case{"cerberus", 50, nobody, {.skillCharges = 0}},                 // until the fear ends
           Case{"cobra", always, ranger, {.damageToHero = bossPower + 1}},    // poison
           Case{"pyroman", always, knight, {.damageToHero = bossPower + 2}},  // fire
           Case{"berserk", always, nobody, {.damageToHero = 2 * bossPower}},  // a critical hit
           Case{"captain", 25, nobody, {.isHeroDisabled = true}},             // by ice
           Case{"fetish", 30, ranger, {.isHeroDisabled = true}},              // by roots
           Case{"sentinel", always, ranger, {.skillCharges = 0}},             // steals all of them
           Case{"blacksmith", 30, knight, {.healing = bossHealth / 20}},
           Case{"kong", always, nobody, {.healing = bossPower}},
           Case{"unicorn", 50, mage, {.damageToBoss = 0}},   // evades the hit
           Case{"poseidon", 30, mage, {.damageToBoss = 0}},  // is invulnerable
           // The viking is 10% below half of its health, so hits do 10% less damage.
           Case{"viking", always, assassin, {.damageToBoss = heroPower * 9 / 10}},
           // The faceless becomes a copy of the hero.
           Case{"faceless", 25, assassin, {.damageToHero = heroPower, .healing = heroHealth - lowHealth}},
       }) {
    for (const DungeonClass heroClass : {knight, mage, ranger, assassin}) {
      for (const int draw : {20, 40, 60}) {
        const bool isSkillUsed = draw < test.chance && heroClass != test.immuneClass;
        expectOutcome(test.boss, heroClass, draw, isSkillUsed ? test.withSkill : withoutSkill);
      }
    }
  }
}

// Poseidon becomes invulnerable if a draw from 0 to 1 is below 0.3.
TEST_F(BossesTest, poseidonsProtectionEndsWithHisNextAttack) {
  DungeonEnemy& poseidon = addBoss("poseidon");
  game->random.always = 0;
  letAttack(poseidon);
  EXPECT_EQ(damageOfHitOn(poseidon), 0);

  game->random.always = 0.99;
  letAttack(poseidon);
  EXPECT_EQ(damageOfHitOn(poseidon), heroPower);
}

TEST_F(BossesTest, angelIsOnlyInvulnerableBesideAHazard) {
  DungeonEnemy& angel = addBoss("angel");
  game->random.always = 0.99;  // so that the angel doesn't jump
  moveUnit(angel, 'W');
  letAttack(angel);
  EXPECT_EQ(damageOfHitOn(angel), 0);
  const EffectHandle& signOfProtection = angel.bossMemory.negativeEffect;
  EXPECT_TRUE(signOfProtection.running());

  moveUnit(angel, 'B');
  letAttack(angel);
  EXPECT_EQ(damageOfHitOn(angel), heroPower);
  EXPECT_FALSE(signOfProtection.running());
}

TEST_F(BossesTest, skeletonCanOnlyBeKilledBesideAHazard) {
  DungeonEnemy& skeleton = addBoss("skeleton");
  letAttack(skeleton);
  skeleton.DecreaseHP(bossHealth);
  EXPECT_TRUE(skeleton.isAlive());

  moveUnit(skeleton, 'W');
  letAttack(skeleton);
  skeleton.DecreaseHP(bossHealth);
  EXPECT_FALSE(skeleton.isAlive());
}

TEST_F(BossesTest, succubusStealsSkillCharges) {
  DungeonEnemy& succubus = addBoss("succubus");
  mode().skills.SetCharges({5, 0, 0, 0});
  letAttack(succubus, /*times=*/3);
  EXPECT_EQ(skillCharges()[0], 5 - 3) << "each attack should steal a charge";

  const auto beginAttack = [&] { BossAttack(succubus, room().callback([] {})); };
  // Stolen charges fly from the hero to the succubus.
  const auto isChargeShownAtHero = [&] {
    const auto isAtHero = [&](const auto& effect) { return effect->position() == hero().position(); };
    return std::ranges::any_of(game->scene.CONTAINER_EFFECTS->children(), isAtHero);
  };
  mode().skills.SetCharges({1, 0, 0, 0});
  beginAttack();
  EXPECT_TRUE(isChargeShownAtHero());
  wait(2);  // until the charge has reached her
  beginAttack();
  EXPECT_FALSE(isChargeShownAtHero()) << "the hero has no charge left";
}

TEST_F(BossesTest, sentinelStealsSkillChargesOnlyOnce) {
  DungeonEnemy& sentinel = addBoss("sentinel");
  sentinel.health = lowHealth;
  letAttack(sentinel);
  mode().skills.SetCharges({1, 1, 1, 1});
  letAttack(sentinel);
  EXPECT_EQ(chargesOfAllSkills(), 4);
}

TEST_F(BossesTest, queenHealsWhenHerVampireDies) {
  DungeonEnemy& queen = addBoss("queen");
  queen.health = 100;
  letAttack(queen);
  ASSERT_EQ(room().enemyUnitsList().size(), 2u) << "the queen should have summoned a vampire";
  Unit& vampire = enemy(1);
  EXPECT_EQ(vampire.health, 1);

  vampire.DecreaseHP(1);
  EXPECT_EQ(queen.health, 100 + queen.maxHealth / 10) << "she should regain a tenth of her full health";
  EXPECT_EQ(chargesOfAllSkills(), 0) << "vampires shouldn't drop charges, since she summons more and more";
}

// Each enemy shows a number: its place in the turn order. When one dies, those after it move up.
TEST_F(BossesTest, queensNextVampireGetsAFreeNumberAfterOneHasDied) {
  DungeonEnemy& queen = addBoss("queen");
  letAttack(queen, /*times=*/2);  // summons a vampire with each attack
  Unit& firstVampire = enemy(1);
  firstVampire.DecreaseHP(firstVampire.health);
  letAttack(queen);  // summons the third vampire

  std::vector<std::string> shownNumbers;
  for (const DungeonEnemy* enemy : room().enemyUnitsList()) {
    shownNumbers.push_back(enemy->cardInfo->word() + " " + std::to_string(enemy->index()));
  }
  EXPECT_THAT(shownNumbers, testing::ElementsAre("queen 1", "vampire 2", "vampire 3"))
      << "the second vampire should have moved up to 2, so 3 is free for the third";
}

// When the last enemy dies, the hero's next phase begins at once. Poison does no damage in its first phase,
// but would in a second one.
TEST_F(BossesTest, killingTheQueenKillsHerVampiresInTheSamePhase) {
  DungeonEnemy& queen = addBoss("queen");
  letAttack(queen);
  ASSERT_EQ(room().enemyUnitsList().size(), 2u) << "the queen should have summoned a vampire";
  poison(hero(), /*damage=*/5);
  const int health = hero().health;

  queen.DecreaseHP(queen.health);
  EXPECT_THAT(room().enemyUnitsList(), IsEmpty());
  EXPECT_EQ(hero().health, health) << "only one phase should have begun";
}

// Bosses prepare their skills when they attack, so the phoenix attacks before each deadly hit.
TEST_F(BossesTest, phoenixRisesOnlyOnce) {
  DungeonEnemy& phoenix = addBoss("phoenix");
  letAttack(phoenix);
  phoenix.DecreaseHP(bossHealth);
  EXPECT_EQ(phoenix.health, 1) << "the phoenix should begin to rise";
  wait(4);
  EXPECT_EQ(phoenix.health, bossHealth * 3 / 10) << "the phoenix should have risen";

  letAttack(phoenix);
  phoenix.DecreaseHP(bossHealth);
  EXPECT_FALSE(phoenix.isAlive());
}

// Once the phoenix has risen, each of its attacks has a small chance to be deadly. This raises its power.
TEST_F(BossesTest, phoenixHasItsUsualPowerWhileItRises) {
  DungeonEnemy& phoenix = addBoss("phoenix");
  letAttack(phoenix);              // its first attack prepares it for rising
  phoenix.DecreaseHP(bossHealth);  // it begins to rise
  for (int attack = 0; attack < 200; ++attack) {
    BossAttack(phoenix, room().callback([] {}));
    ASSERT_EQ(phoenix.power, bossPower) << "no attack should be deadly yet";
  }
  wait(4);
  EXPECT_EQ(phoenix.health, bossHealth * 3 / 10) << "the phoenix should have risen in spite of its attacks";
}

// With its fifth attack, the ifrit lights a fire on each support cell beside the hero. Here there are two.
TEST_F(BossesTest, ifritsFiresIncreaseTheDamageToTheHero) {
  DungeonEnemy& ifrit = addBoss("ifrit");
  hero().typeID = mage;  // knights are immune
  letAttack(ifrit, /*times=*/4);
  EXPECT_EQ(hero().damageTakenMultiplier, 1);

  letAttack(ifrit);
  EXPECT_EQ(hero().damageTakenMultiplier, 1 + 2 * 0.25) << "each fire should add a quarter";

  advanceStatusEffects();  // the fires' second phase, since `letAttack` ends with the first one
  EXPECT_EQ(hero().damageTakenMultiplier, 1) << "fires should burn down after two phases";
}

TEST_F(BossesTest, ifritsFiresAreDrawnBehindTheUnits) {
  DungeonEnemy& ifrit = addBoss("ifrit");
  letAttack(ifrit, /*times=*/5);  // lights the fires with the fifth attack
  const runtime::Container& layer = *game->scene.unitsContainer;
  for (const CardCell* cell : game->scene.supportCells) {
    const CardObject* fire = cell->childCard;
    ASSERT_TRUE(fire) << "a fire should burn on each support cell";
    EXPECT_LT(layer.childIndex(*fire), layer.childIndex(hero()));
  }
}

}  // namespace battle
