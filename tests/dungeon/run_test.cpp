// How a hero gets from room to room, and how a run ends.
#include "battle/dungeon/rooms/room_exit.h"
#include "battle/dungeon/rooms/treasure.h"
#include "dungeon_fixture.h"

namespace battle {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

struct RunTest : DungeonTest {
  void addExit(int column, int row) {
    add(column, row, {{"dungeon", "true"}, {"name", "tile_exit"}, {"type", "97"}, {"chest", "0"}});
  }
  void addStart(int column, int row, const char* side) {
    add(column, row, {{"type", "99"}, {"startpoint", side}});
  }
  // Leaves by an exit, and waits until the next room is open.
  void leave(int exit) {
    mode().UseCard(room().exits.at(exit));
    wait(0.8);
    waitForPlayersTurn();
  }
};

TEST_F(RunTest, aHeroLeavesAClearedRoomAndEntersTheNextFromTheOtherSide) {
  drawRoom({"@.k"});
  addStart(2, 0, "right");
  addExit(-1, 0);
  addExit(3, 0);
  enterDungeon();
  for (const RoomExit* exit : room().exits) EXPECT_FALSE(exit->isOpen());
  enemy().health = 1;
  enemy().power = 0;
  walkTo(1, 0);
  attackEnemy();
  ASSERT_EQ(room().exits.size(), 1u) << "the exit beside the entry should be removed";
  EXPECT_EQ(room().area().width, 5 * 360) << "the removed exit should stay in view";
  EXPECT_TRUE(room().exits[0]->isOpen());

  walkTo(2, 0);
  hero().health = 37;
  leave(0);
  EXPECT_EQ(mode().roomIndex, 1);
  EXPECT_EQ(hero().health, 37);
  EXPECT_EQ(mode().turn, 0);
  EXPECT_THAT(placeOf(hero()), Pair(0, 0))
      << "the hero left by the right exit, so he should enter on the left";
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(RunTest, killedEnemiesDropSkillChargesAndItems) {
  struct Case {
    double chance;  // result of every random draw
    std::vector<int> charges;
    int finds;
    bool isHeal;
  };
  for (const auto& [chance, charges, finds, isHeal] :
       {Case{0, {0, 0, 0, 1}, 1, true}, Case{0.15, {0, 0, 1, 0}, 1, true}, Case{0.29, {0, 1, 0, 0}, 1, false},
        Case{0.99, {1, 0, 0, 0}, 0, false}}) {
    SCOPED_TRACE(chance);
    drawRoom({"@k."});
    enterDungeon();
    game->random.always = chance;
    enemy().block = 0;
    enemy().DecreaseHP(999);
    EXPECT_THAT(mode().skills.skillsCharges, testing::ElementsAreArray(charges));
    const auto& found = room().consumables;
    ASSERT_EQ(int(found.size()), finds);
    EXPECT_TRUE(finds == 0 || found[0]->isHeal == isHeal);
    game->ClearAll();
  }
}

TEST_F(RunTest, potionsHealAndWeaponsStrengthenTheHero) {
  configuration["difficulty"] = 2;
  drawRoom({"@.."});
  enterDungeon();
  hero().health = 100;
  AddPotion(room(), cell(1, 0).position());
  walkTo(1, 0);
  EXPECT_EQ(hero().health, 140) << "a potion should heal a fifth of 200";
  AddWeapon(room(), cell(2, 0).position());
  walkTo(2, 0);
  EXPECT_EQ(hero().power, 15 + 15)
      << "a weapon should add half of the hero's power, doubled by the difficulty";
  EXPECT_THAT(room().consumables, IsEmpty());
}

TEST_F(RunTest, runEndsWhenTheHeroTakesThePrize) {
  configuration["boss"] = "c_red_cerberus";
  configuration["boss_encounter_room"] = 0;
  configuration["boss_reward"] = "recipe";
  drawRoom({"@.."});
  add(2, 0, {{"dungeon", "true"}, {"name", "boss"}});
  enterDungeon("dung_boss_fire");
  ASSERT_EQ(room().kind, Room::bossRoom);
  EXPECT_EQ(enemy().health, 51);
  enemy().health = 1;
  enemy().power = 0;
  walkTo(1, 0);
  attackEnemy();
  EXPECT_FALSE(mode().isEnded) << "the hero hasn't taken the prize yet";
  walkTo(2, 0);
  EXPECT_TRUE(mode().isEnded);
  EXPECT_EQ(mode().battleResult, "victory");
}

}  // namespace battle
