// Chests, triggers, and notes that show the order of the elements.
#include "battle/dungeon/rooms/card_object_chest_dungeon.h"
#include "battle/dungeon/rooms/dungeon_trap.h"
#include "battle/dungeon/rooms/treasure.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_plask.h"
#include "dungeon_fixture.h"

namespace battle {

using testing::IsEmpty;
using testing::SizeIs;

struct RoomObjectsTest : DungeonTest {
  void addChest(char sign, const std::string& group) { addObject("treasury", sign, {.group = group}); }
  // `order` is the order in which the hero should step on the elements, such as "key_0123".
  void addNote(char sign, const char* order, const ObjectProperties& properties) {
    addObject("key", sign, properties, {{"key", order}});
  }
  // When the hero steps on this cell, the trigger does the action with the objects that it acts on.
  void addTrigger(char sign, const char* action, const ObjectProperties& properties) {
    addObject("trigger", sign, properties, {{"data", action}, {"w", "360"}, {"h", "360"}});
  }

  static constexpr const char* fireWaterEarthAir = "key_0123";  // an order for `addNote`

  void waitForItemsOfChest() { wait(1); }  // chests drop them one after another
  WindowPlask* openBox() const { return game->gui.GetWindow<WindowPlask>(); }
};

// With the random draws of these tests, a chest drops five items.
TEST_F(RoomObjectsTest, aTriggerOpensAChestOnce) {
  drawRoom({"@T.C."});  // a trigger and a chest
  addChest('C', /*group=*/"hoard");
  addTrigger('T', "Open", {.actsOn = "unused,hoard"});  // a list of groups, of which one has no objects
  enterDungeon();
  waitForItemsOfChest();
  EXPECT_THAT(room().consumables.items(), IsEmpty()) << "the chest should still be shut";

  walkTo('T');
  waitForItemsOfChest();
  EXPECT_THAT(room().consumables.items(), SizeIs(3))
      << "the chest's cell and both cells beside it should each contain an item";
  EXPECT_EQ(chargesOfAllSkills(), 5 - 3) << "items without a free cell should become skill charges";

  walkTo('@');
  walkTo('T');
  waitForItemsOfChest();
  EXPECT_THAT(room().consumables.items(), SizeIs(3)) << "the chest shouldn't drop anything again";
  EXPECT_EQ(chargesOfAllSkills(), 5 - 3);
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(RoomObjectsTest, anItemThatDropsUnderTheHeroIsPickedUpWhenHeReturns) {
  drawRoom({"@TC."});  // a trigger beside its chest
  addChest('C', /*group=*/"hoard");
  addTrigger('T', "Open", {.actsOn = "hoard"});
  enterDungeon();
  walkTo('T');
  waitForItemsOfChest();
  EXPECT_THAT(room().consumables.items(), SizeIs(3)) << "one of them should be on the hero's cell";

  walkTo('@');
  walkTo('T');
  EXPECT_THAT(room().consumables.items(), SizeIs(3 - 1));
}

// The note says that the hero should step on fire first.
TEST_F(RoomObjectsTest, steppingOnAWrongElementBlocksTheChestUntilTheNextRightOne) {
  drawRoom({"@WTFCN"});  // water, the chest's trigger, fire, the chest and the note
  addChest('C', /*group=*/"hoard");
  addTrigger('T', "Open", {.actsOn = "hoard"});
  addNote('N', fireWaterEarthAir, {});
  enterDungeon();
  cell('W').element = "water";
  cell('F').element = "fire";

  walkTo('W');
  EXPECT_TRUE(room().riddle.roomTreasureBlocked()) << "water is the wrong element";
  walkTo('T');
  waitForItemsOfChest();
  EXPECT_THAT(room().consumables.items(), IsEmpty()) << "the chest should stay shut";

  walkTo('F');
  EXPECT_FALSE(room().riddle.roomTreasureBlocked()) << "fire is the right element";
  walkTo('T');
  waitForItemsOfChest();
  EXPECT_THAT(room().consumables.items(), SizeIs(3))
      << "the chest's cell and both cells beside it should each contain an item";
}

// The note says that the hero should step on fire first.
TEST_F(RoomObjectsTest, steppingOnAWrongElementActivatesTheTrapsOfTheNote) {
  drawRoom({"@W.SN"});  // water, the spikes and the note
  // Once out, the spikes stay out for some turns.
  addObject("trap_spike", 'S', {.group = "spikes", .delayOpened = 2, .isActive = false, .isOut = false});
  addNote('N', fireWaterEarthAir, {.actsOn = "spikes"});
  enterDungeon();
  cell('W').element = "water";
  const DungeonTrap& spikes = *room().traps().at(0);
  walkTo('W');
  EXPECT_TRUE(spikes.isOut());

  walkRight();
  const int health = hero().health;
  walkTo('S');
  EXPECT_LT(hero().health, health) << "the spikes should still be out, and hurt the hero";
}

TEST_F(RoomObjectsTest, onlyAnActiveNoteShowsTheOrderOfElements) {
  drawRoom({"@NT"});  // the note and a trigger
  // Each digit is an element: 1 is water, and 3 is air. There are no elements 5 and 4, so they are skipped.
  constexpr const char* waterThenAir = "key_1534";
  addNote('N', waterThenAir, {.group = "note"});
  addTrigger('T', /*action=*/"", {.group = "trigger", .actsOn = "note,trigger", .togglesActivity = true});
  enterDungeon();
  EXPECT_FALSE(openBox());

  walkTo('N');
  ASSERT_TRUE(openBox()) << "the note should be shown";
  EXPECT_EQ(openBox()->settings.descriptionText,
            game->Text("DUNGEON_KEY_ELE_WATER") + " " + game->Text("DUNGEON_KEY_ELE_AIR"));
  EXPECT_EQ(openBox()->settings.titleType, WindowPlask::TitleType::plain)
      << "the box shouldn't celebrate a victory";
  openBox()->Close();
  wait(2);

  walkTo('T');  // switches off the note and the trigger itself
  walkTo('N');
  EXPECT_FALSE(openBox()) << "the note should be off";

  walkTo('T');  // does nothing, since the trigger is off
  walkTo('N');
  EXPECT_FALSE(openBox()) << "the trigger shouldn't have switched the note on again";
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(RoomObjectsTest, aChestCanOnlyBeTakenWithTheHeroBesideIt) {
  drawRoom({"@.C"});
  enterDungeon();
  auto* chest = game->make<CardObjectChestDungeon>(cell('C'));
  game->scene.Add(chest, game->scene.cellsContainer);
  const auto isChestInRoom = [&] { return chest->stage() != nullptr; };

  tap(*chest);
  EXPECT_TRUE(isChestInRoom()) << "the hero is too far away to take it";
  walkRight();
  tap(*chest);
  EXPECT_FALSE(isChestInRoom());
  EXPECT_THAT(errors, IsEmpty());
}

}  // namespace battle
