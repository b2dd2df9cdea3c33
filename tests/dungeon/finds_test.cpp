// Chests, triggers, and notes that show the order of the elements.
#include <numeric>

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

  void waitForItemsOfChest() { wait(1); }  // chests drop them one after another
  int chargesOfAllSkills() const { return std::accumulate(skillCharges().begin(), skillCharges().end(), 0); }
  WindowPlask* openBox() const { return game->gui.GetWindow<WindowPlask>(); }
};

// With the random draws of these tests, a chest drops five items.
TEST_F(RoomObjectsTest, aTriggerOpensAChestOnce) {
  drawRoom({"@TC.."});  // a trigger and a chest
  addChest('C', /*group=*/"hoard");
  addTrigger('T', "Open", {.actsOn = "other,hoard"});
  enterDungeon();
  waitForItemsOfChest();
  EXPECT_THAT(room().consumables, IsEmpty()) << "the chest should still be shut";

  walkTo('T');
  waitForItemsOfChest();
  EXPECT_THAT(room().consumables, SizeIs(3))
      << "the chest's cell and both cells beside it should each contain an item";
  EXPECT_EQ(chargesOfAllSkills(), 5 - 3) << "items without a free cell should become skill charges";

  walkTo('@');
  walkTo('T');
  waitForItemsOfChest();
  EXPECT_EQ(chargesOfAllSkills(), 5 - 3) << "the chest shouldn't drop anything again";
  EXPECT_THAT(room().consumables, SizeIs(3 - 1)) << "the hero should have picked up the item on his cell";
  EXPECT_THAT(errors, IsEmpty());
}

// The note says that the hero should step on fire first, but he begins with water. The trigger between them
// opens the chest, unless the latest element was wrong. A wrong element also activates the spikes.
TEST_F(RoomObjectsTest, steppingOnTheWrongElementBlocksTheChestAndActivatesTraps) {
  drawRoom({"@WTFC"});  // water, the trigger, fire and the chest
  addChest('C', /*group=*/"hoard");
  constexpr const char* fireWaterEarthAir = "key_0123";
  addNote('C', fireWaterEarthAir, {.actsOn = "spikes"});
  // Once active, these spikes come out, and stay out for 2 + 1 turns.
  addObject("trap_spike", 'W', {.group = "spikes", .delayOpened = 2, .isActive = false, .isOut = false});
  addTrigger('T', "Open", {.actsOn = "hoard"});
  enterDungeon();
  cell('W').element = "ele_water";
  cell('F').element = "ele_fire";
  const int health = hero().health;

  walkTo('W');
  EXPECT_TRUE(room().roomTreasureBlocked);
  walkTo('T');
  waitForItemsOfChest();
  EXPECT_EQ(chargesOfAllSkills(), 0) << "the chest should stay shut";
  walkTo('W');
  EXPECT_LT(hero().health, health) << "the spikes on this cell should be out";

  walkTo('T');
  walkTo('F');
  EXPECT_FALSE(room().roomTreasureBlocked) << "this was the right element";
  walkTo('T');
  waitForItemsOfChest();
  const int chargesAndItems = chargesOfAllSkills() + int(room().consumables.size());
  EXPECT_GT(chargesAndItems, 1) << "the chest should have dropped several";
}

TEST_F(RoomObjectsTest, onlyAnActiveNoteShowsTheOrderOfElements) {
  drawRoom({"@NT"});                                // the note and a trigger
  constexpr const char* waterThenAir = "key_1534";  // 1 and 3; there are no elements 5 and 4
  addNote('N', waterThenAir, {.group = "note"});
  addTrigger('T', /*action=*/"", {.group = "trigger", .actsOn = "note,trigger", .togglesActivity = true});
  enterDungeon();
  EXPECT_FALSE(openBox());

  walkTo('N');
  ASSERT_TRUE(openBox()) << "the note should be shown";
  EXPECT_EQ(openBox()->settings.descriptionText,
            game->Text("DUNGEON_KEY_ELE_WATER") + " " + game->Text("DUNGEON_KEY_ELE_AIR"));
  EXPECT_EQ(mode().battleResult, "") << "otherwise the box would show laurels";
  openBox()->Close();
  wait(2);

  walkTo('T');  // switches off the note and the trigger itself
  walkTo('N');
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
