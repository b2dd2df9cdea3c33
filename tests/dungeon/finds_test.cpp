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
  // Adds an object to the room. `fields` are its properties, by number.
  void addObject(const char* name, int column, int row, const std::map<int, std::string>& fields,
                 std::map<std::string, std::string> attributes = {}) {
    std::string record;
    for (int i = 0; i < 26; ++i) {
      const bool isStartFlag = i >= 4 && i <= 6;
      record += (i ? ";" : "") + (fields.contains(i) ? fields.at(i) : isStartFlag ? "1" : "");
    }
    attributes.insert({{"dungeon", "true"}, {"name", name}, {"properties", record}, {"type", "5"}});
    add(column, row, attributes);
  }
  void addTrigger(int column, int row, const std::string& action, std::map<int, std::string> fields) {
    addObject("trigger", column, row, fields, {{"data", action}, {"w", "360"}, {"h", "360"}});
  }
  static constexpr int group = 0, delayOpened = 2, startActived = 4, startOpened = 5, forGroups = 15,
                       trigActivity = 20;

  int chargesOfAllSkills() const {
    const auto& charges = mode().skills.skillsCharges;
    return std::accumulate(charges.begin(), charges.end(), 0);
  }
};

// With the random draws of these tests, a chest drops five items.
TEST_F(RoomObjectsTest, aTriggerOpensAChestOnce) {
  drawRoom({"@...."});
  addObject("treasury", 2, 0, {{group, "hoard"}});
  addTrigger(1, 0, "Open", {{forGroups, "other,hoard"}});
  enterDungeon();
  wait(1);
  EXPECT_THAT(room().consumables, IsEmpty()) << "the chest should still be shut";

  walkTo(1, 0);
  wait(1);
  EXPECT_THAT(room().consumables, SizeIs(3))
      << "the chest's cell and both cells beside it should each contain an item";
  EXPECT_EQ(chargesOfAllSkills(), 5 - 3) << "items without a free cell should become skill charges";

  walkTo(0, 0);
  walkTo(1, 0);  // back to the trigger
  wait(1);
  EXPECT_EQ(chargesOfAllSkills(), 5 - 3) << "the chest shouldn't drop anything again";
  EXPECT_THAT(room().consumables, SizeIs(3 - 1)) << "the hero should have picked up the item on his cell";
  EXPECT_THAT(errors, IsEmpty());
}

// The key says that the hero should step on fire first, but he begins with water. The trigger between them
// opens the chest, which is in the group "hoard". A wrong element activates the spikes, which are in the
// group "teeth".
TEST_F(RoomObjectsTest, steppingOnTheWrongElementBlocksTheChestAndActivatesTraps) {
  drawRoom({"@...."});
  addObject("treasury", 4, 0, {{group, "hoard"}});
  constexpr const char* fireWaterEarthAir = "key_0123";
  addObject("key", 4, 0, {{forGroups, "teeth"}}, {{"key", fireWaterEarthAir}});
  // These spikes are in and inactive. Once active, they come out, and stay out for 2 + 1 turns.
  addObject("trap_spike", 1, 0,
            {{group, "teeth"}, {delayOpened, "2"}, {startActived, "0"}, {startOpened, "0"}});
  addTrigger(2, 0, "Open", {{forGroups, "hoard"}});
  enterDungeon();
  cell(1, 0).element = "ele_water";
  cell(3, 0).element = "ele_fire";
  const int health = hero().health;
  const auto stepOnWater = [&] { walkTo(1, 0); };
  const auto stepOnTrigger = [&] { walkTo(2, 0); };
  const auto stepOnFire = [&] { walkTo(3, 0); };

  stepOnWater();
  EXPECT_TRUE(room().roomTreasureBlocked);
  stepOnTrigger();
  wait(1);
  EXPECT_EQ(chargesOfAllSkills(), 0) << "the chest should stay shut";
  stepOnWater();
  EXPECT_LT(hero().health, health) << "the spikes on this cell should be out";

  stepOnTrigger();
  stepOnFire();
  EXPECT_FALSE(room().roomTreasureBlocked) << "this was the right element";
  stepOnTrigger();
  wait(1);
  EXPECT_GT(chargesOfAllSkills() + int(room().consumables.size()), 1)
      << "the chest should have dropped several items or charges";
}

TEST_F(RoomObjectsTest, onlyAnActiveNoteShowsTheOrderOfElements) {
  drawRoom({"@.."});
  constexpr const char* waterThenAir = "key_1534";  // 1 and 3; there are no elements 5 and 4
  addObject("key", 1, 0, {{group, "note"}}, {{"key", waterThenAir}});
  addTrigger(2, 0, "", {{group, "door"}, {forGroups, "note,door"}, {trigActivity, "1"}});
  enterDungeon();
  const auto stepOnNote = [&] { walkTo(1, 0); };
  const auto stepOnTrigger = [&] { walkTo(2, 0); };
  const auto box = [&] { return game->gui.GetWindow<WindowPlask>(); };
  EXPECT_FALSE(box());
  stepOnNote();
  ASSERT_TRUE(box()) << "the note should be shown";
  EXPECT_EQ(box()->settings.descriptionText,
            game->Text("DUNGEON_KEY_ELE_WATER") + " " + game->Text("DUNGEON_KEY_ELE_AIR"));
  EXPECT_EQ(mode().battleResult, "") << "otherwise the box would show laurels";
  box()->Close();
  wait(2);

  stepOnTrigger();  // switches off the note and the trigger itself
  stepOnNote();
  stepOnTrigger();  // does nothing, since the trigger is off
  stepOnNote();
  EXPECT_FALSE(box()) << "the trigger shouldn't have switched the note on again";
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(RoomObjectsTest, aChestCanOnlyBeTakenWithTheHeroBesideIt) {
  drawRoom({"@.."});
  enterDungeon();
  auto* chest = game->make<CardObjectChestDungeon>(cell(2, 0));
  game->scene.Add(chest, game->scene.cellsContainer);
  tap(*chest);
  EXPECT_TRUE(chest->stage()) << "the hero is too far away, so the chest should still be there";
  walkTo(1, 0);
  tap(*chest);
  EXPECT_FALSE(chest->stage()) << "the chest should be gone";
  EXPECT_THAT(errors, IsEmpty());
}

}  // namespace battle
