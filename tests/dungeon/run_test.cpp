// How a hero gets from room to room, and how a run ends.
#include "battle/dungeon/rooms/room_exit.h"
#include "battle/sound_manager.h"
#include "dungeon_fixture.h"
#include "tests/shown.h"

namespace battle {

using testing::ElementsAre;
using testing::IsEmpty;

struct RunTest : DungeonTest {
  // Leaves by the room's only exit, and waits until the next room is open.
  void leaveRoom() {
    mode().UseCard(*room().exits().at(0));
    wait(0.8);
    waitForPlayersTurn();
  }
  void weakenEnemy() {
    enemy().health = 1;  // so that the hero's next hit kills it
    enemy().power = 0;
  }
  // Enters the room of the boss cerberus, who guards a recipe, and is two cells away.
  void enterBossRoom() {
    configuration["boss"] = "c_red_cerberus";
    configuration["boss_encounter_room"] = 0;
    configuration["boss_reward"] = "recipe";
    drawRoom({"@.b"});
    enterDungeon();
  }
  void beatBoss() {
    weakenEnemy();
    walkRight();
    attack(enemy());
  }
  // Loads the dungeon's pictures, which most tests don't need.
  void loadPictures() {
    game->assetManager->enqueue("assets/dungeon");
    game->assetManager->load(/*onProgress=*/{});
    while (game->assetManager->queued() > 0) runFrame();
  }
  bool looksLike(const char* picture, const EffectDungeonConsumable& item) const {
    return findImage(game->texture(picture), item);
  }
};

TEST_F(RunTest, anExitOpensWhenTheLastEnemyDies) {
  drawRoom({"@k>"});
  enterDungeon();
  const RoomExit& exit = *room().exits().at(0);
  EXPECT_FALSE(exit.isOpen());

  weakenEnemy();
  attack(enemy());
  EXPECT_TRUE(exit.isOpen());
}

TEST_F(RunTest, theExitBesideTheEntryIsRemovedButItsPlaceStaysInView) {
  drawRoom({"<@.>"});
  enterDungeon();
  EXPECT_EQ(room().exits().size(), 1u) << "only the right exit should be left";
  constexpr int cells = 2, exits = 2, cellWidth = 360;
  EXPECT_EQ(game->scene.area.value().width, (cells + exits) * cellWidth);
}

TEST_F(RunTest, aHeroWhoLeavesOnTheRightEntersTheNextRoomOnTheLeft) {
  drawRoom({"@kR>"});      // the next room looks the same
  addEntry('R', "right");  // where heroes enter who come from the right
  enterDungeon();
  weakenEnemy();
  attack(enemy());
  room().consumables.AddWeapon(cell('R').position());
  walkRight();
  walkRight();  // to the weapon
  hero().health = 37;

  leaveRoom();
  EXPECT_EQ(mode().roomIndex(), 1) << "rooms count from 0";
  EXPECT_EQ(hero().health, 37) << "the hero should keep his health";
  EXPECT_EQ(hero().maxHealth, heroKnightHealth) << "the hero should still be able to heal fully";
  EXPECT_EQ(hero().power, heroKnightPower + heroKnightPower / 2) << "the hero should keep his weapon";
  EXPECT_EQ(chargesOfAllSkills(), 1) << "the hero should keep the skill charge from the killed enemy";
  EXPECT_EQ(enemy().power, 2 * enemyKnightPower) << "enemies should be stronger in the second room";
  EXPECT_EQ(mode().turn, 0) << "turns should count from 0 again in each room";
  EXPECT_THAT(roomNow(), ElementsAre("@k.>"));
  EXPECT_THAT(errors, IsEmpty());
}

// One random draw chooses which of the four skills gets a charge: the last one below 0.1, the third below
// 0.2, the second below 0.3, otherwise the first. Another draw chooses the item: a potion below 0.26, a
// weapon below 0.5, otherwise nothing.
TEST_F(RunTest, killedEnemiesDropSkillChargesAndItems) {
  struct Case {
    double draw;               // the result of both draws, from 0 to 1
    std::vector<int> charges;  // by skill
    std::vector<std::string> items;
  };
  for (const auto& [draw, charges, items] : {Case{.draw = 0, .charges = {0, 0, 0, 1}, .items = {"potion"}},
                                             Case{.draw = 0.15, .charges = {0, 0, 1, 0}, .items = {"potion"}},
                                             Case{.draw = 0.29, .charges = {0, 1, 0, 0}, .items = {"weapon"}},
                                             Case{.draw = 0.99, .charges = {1, 0, 0, 0}, .items = {}}}) {
    SCOPED_TRACE(draw);
    drawRoom({"@k."});
    enterDungeon();
    game->random.always = draw;
    enemy().DecreaseHP(enemy().health);

    EXPECT_THAT(skillCharges(), testing::ElementsAreArray(charges));
    std::vector<std::string> droppedItems;
    for (const auto* item : room().consumables.items())
      droppedItems.push_back(item->isHeal ? "potion" : "weapon");
    EXPECT_EQ(droppedItems, items);
    game->ClearAll();
  }
}

TEST_F(RunTest, potionsHealAndWeaponsStrengthenTheHero) {
  configuration["difficulty"] = 2;
  drawRoom({"@PW"});
  enterDungeon();
  loadPictures();
  hero().health = 100;
  room().consumables.AddPotion(cell('P').position());
  EXPECT_TRUE(looksLike("heal_potion", *room().consumables.items().at(0)));
  walkTo('P');
  EXPECT_EQ(hero().health, 100 + heroKnightHealth / 5) << "a potion should heal a fifth of his full health";

  room().consumables.AddWeapon(cell('W').position());
  EXPECT_TRUE(looksLike("weapon_charge", *room().consumables.items().at(0)));
  walkTo('W');
  EXPECT_EQ(hero().power, heroKnightPower + 2 * heroKnightPower / 2)
      << "a weapon should add half of the hero's power, doubled by the difficulty";

  room().consumables.AddPotion(cell('P').position());
  hero().health = heroKnightHealth - 1;
  walkTo('P');
  EXPECT_EQ(hero().health, heroKnightHealth) << "a potion shouldn't raise his health above the full value";
  EXPECT_THAT(room().consumables.items(), IsEmpty());
}

TEST_F(RunTest, weaponsDontGetWeakerInEasyRuns) {
  configuration["difficulty"] = 0.2;
  drawRoom({"@W"});
  enterDungeon();
  room().consumables.AddWeapon(cell('W').position());
  walkTo('W');
  EXPECT_EQ(hero().power, heroKnightPower + heroKnightPower / 2);
}

TEST_F(RunTest, eachWeaponThatTheHeroTakesCanBeHeard) {
  drawRoom({"@VW"});
  enterDungeon();
  const std::string sound = "card_comparing_start";
  const auto file = applicationFolder() / "assets/sounds" / (sound + ".wav");
  game->assetManager->addSound(sound, runtime::Sound::load(file));

  for (const char place : {'V', 'W'}) {
    room().consumables.AddWeapon(cell(place).position());
    game->sounds.Clear();
    walkTo(place);
    EXPECT_THAT(application.mixer.playing(), testing::SizeIs(1)) << place;
  }
}

// The boss drops the prize on its cell when it dies.
TEST_F(RunTest, runEndsWhenTheHeroTakesThePrize) {
  enterBossRoom();
  ASSERT_EQ(room().kind, Room::bossRoom);
  EXPECT_EQ(enemy().health, cerberusHealth);

  beatBoss();
  EXPECT_FALSE(mode().isEnded) << "the hero hasn't taken the prize yet";

  walkRight();  // to the cell with the prize
  EXPECT_TRUE(mode().isEnded);
  EXPECT_EQ(mode().battleResult, "victory");

  application.stage.setActive(false);  // the player leaves the app while the result is shown
  EXPECT_TRUE(game->isDestroyed()) << "the battle should end at once, so that the lobby saves the prize";
}

TEST_F(RunTest, runIsWonEvenIfTheHeroDiesAfterTheBoss) {
  enterBossRoom();
  beatBoss();
  hero().DecreaseHP(hero().health);  // as by poison
  EXPECT_TRUE(mode().isEnded);
  EXPECT_EQ(mode().battleResult, "victory") << "the lobby gives the reward for the boss";
}

}  // namespace battle
