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

  int charges() const {
    const auto& charges = mode().skills.skillsCharges;
    return std::accumulate(charges.begin(), charges.end(), 0);
  }
};

TEST_F(RoomObjectsTest, aTriggerOpensAChestOnce) {
  drawRoom({"@...."});
  addObject("treasury", 2, 0, {{group, "hoard"}});
  addTrigger(1, 0, "Open", {{forGroups, "other,hoard"}});
  enterDungeon();
  wait(1);
  EXPECT_THAT(room().consumables, IsEmpty());

  tap(cell(1, 0));
  wait(1);
  EXPECT_THAT(room().consumables, SizeIs(3)) << "each free cell beside the chest should hold an item";
  EXPECT_EQ(charges(), 2) << "items without a free cell should become skill charges";
  tap(cell(0, 0));
  tap(cell(1, 0));
  wait(1);
  EXPECT_EQ(charges(), 2);
  EXPECT_THAT(room().consumables, SizeIs(2)) << "the hero should have picked up the item on his cell";
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(RoomObjectsTest, steppingOnTheWrongElementBlocksTheChestAndActivatesTraps) {
  drawRoom({"@....", "     "});
  addObject("treasury", 4, 0, {{group, "hoard"}});
  addObject("key", 4, 0, {{forGroups, "teeth"}}, {{"key", "key_0123"}});
  addObject("trap_spike", 1, 0,
            {{group, "teeth"}, {delayOpened, "2"}, {startActived, "0"}, {startOpened, "0"}});
  addTrigger(2, 0, "Open", {{forGroups, "hoard"}});
  enterDungeon();
  cell(1, 0).element = "ele_water";
  cell(3, 0).element = "ele_fire";
  const int health = hero().health;

  tap(cell(1, 0));
  EXPECT_TRUE(room().roomTreasureBlocked);
  tap(cell(2, 0));
  wait(1);
  EXPECT_EQ(charges(), 0) << "the chest should stay shut";
  tap(cell(1, 0));
  EXPECT_LT(hero().health, health) << "the spikes should be out";
  tap(cell(2, 0));
  tap(cell(3, 0));
  EXPECT_FALSE(room().roomTreasureBlocked);
  tap(cell(2, 0));
  wait(1);
  EXPECT_GT(charges() + int(room().consumables.size()), 1);
}

TEST_F(RoomObjectsTest, onlyAnActiveNoteShowsTheOrderOfElements) {
  drawRoom({"@.."});
  addObject("key", 1, 0, {{group, "note"}}, {{"key", "key_1534"}});
  addTrigger(2, 0, "", {{group, "door"}, {forGroups, "note,door"}, {trigActivity, "1"}});
  enterDungeon();
  const auto box = [&] { return game->gui.GetWindow<WindowPlask>(); };
  EXPECT_FALSE(box());
  tap(cell(1, 0));
  ASSERT_TRUE(box());
  EXPECT_EQ(box()->settings.descriptionText,
            game->Text("DUNGEON_KEY_ELE_WATER") + " " + game->Text("DUNGEON_KEY_ELE_AIR"));
  EXPECT_EQ(mode().battleResult, "") << "otherwise the box would show laurels";
  box()->Close();
  wait(2);

  tap(cell(2, 0));  // this trigger switches off the note and itself
  tap(cell(1, 0));
  tap(cell(2, 0));
  tap(cell(1, 0));
  EXPECT_FALSE(box());
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(RoomObjectsTest, aChestCanOnlyBeTakenWithTheHeroBesideIt) {
  drawRoom({"@.."});
  enterDungeon();
  auto* chest = game->make<CardObjectChestDungeon>(cell(2, 0));
  game->scene.Add(chest, game->scene.cellsContainer);
  tap(*chest);
  EXPECT_TRUE(chest->stage());
  walkTo(1, 0);
  tap(*chest);
  EXPECT_FALSE(chest->stage());
  EXPECT_THAT(errors, IsEmpty());
}

}  // namespace battle
