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
    mode().UseCard(mode().room->exits.at(exit));
    for (int i = 0; i < 40; ++i) turn();
    wait();
  }
};

TEST_F(RunTest, aHeroLeavesAClearedRoomAndEntersTheNextFromTheOtherSide) {
  draw({"@.0"});
  addStart(2, 0, "right");
  addExit(-1, 0);
  addExit(3, 0);
  enter();
  for (const RoomExit* exit : mode().room->exits) EXPECT_FALSE(exit->isOpen());
  enemy().health = 1;
  enemy().power = 0;
  walk(1, 0);
  strike();
  ASSERT_EQ(mode().room->exits.size(), 1u) << "the exit beside the entry should be removed";
  EXPECT_EQ(mode().room->area().width, 5 * 360) << "the removed exit should stay in view";
  EXPECT_TRUE(mode().room->exits[0]->isOpen());

  walk(2, 0);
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
    room.reset();
    draw({"@0."});
    enter();
    game->random.always = chance;
    enemy().block = 0;
    enemy().DecreaseHP(999);
    EXPECT_THAT(mode().skills.skillsCharges, testing::ElementsAreArray(charges));
    const auto& found = mode().room->consumables;
    ASSERT_EQ(int(found.size()), finds);
    EXPECT_TRUE(finds == 0 || found[0]->isHeal == isHeal);
    game->ClearAll();
  }
}

TEST_F(RunTest, potionsHealAndWeaponsStrengthenTheHero) {
  configuration["difficulty"] = 2;
  draw({"@.."});
  enter();
  hero().health = 100;
  AddPotion(*mode().room, cell(1, 0).position());
  walk(1, 0);
  EXPECT_EQ(hero().health, 140) << "a potion should heal a fifth of 200";
  AddWeapon(*mode().room, cell(2, 0).position());
  walk(2, 0);
  EXPECT_EQ(hero().power, 15 + 15)
      << "a weapon should add half of the hero's power, doubled by the difficulty";
  EXPECT_THAT(mode().room->consumables, IsEmpty());
}

TEST_F(RunTest, runEndsWhenTheHeroTakesThePrize) {
  configuration["boss"] = "c_red_cerberus";
  configuration["boss_encounter_room"] = 0;
  configuration["boss_reward"] = "recipe";
  draw({"@.."});
  add(2, 0, {{"dungeon", "true"}, {"name", "boss"}});
  enter("dung_boss_fire");
  ASSERT_EQ(mode().room->kind, Room::bossRoom);
  EXPECT_EQ(enemy().health, 51);
  enemy().health = 1;
  enemy().power = 0;
  walk(1, 0);
  strike();
  EXPECT_FALSE(mode().isEnded) << "the hero hasn't taken the prize yet";
  walk(2, 0);
  EXPECT_TRUE(mode().isEnded);
  EXPECT_EQ(mode().battleResult, "victory");
}

}  // namespace battle
