// The 26 fields that a map gives each trap, chest, note and trigger. They have the names that the map format
// gives them.
#pragma once

#include <string>
#include <vector>

namespace battle {

struct RoomObject;

struct DungeonProperties {
  // Throws std::runtime_error if a property is invalid. The message names the map and the cell.
  explicit DungeonProperties(const RoomObject& object);

  // Whether this note or trigger acts on the other object.
  bool actsOn(const DungeonProperties& other) const;

  // The object itself
  std::string group;  // by which notes and triggers refer to it
  bool startActived = true, startOpened = true, startVisible = true;  // active, extended and visible at first
  int delay_opened = 0, delay_closed = 0;  // turns that a trap stays open or closed
  std::vector<int> path;                   // ids of the cells on a saw's path, or of a launcher's target

  // The groups that a note or a trigger acts on; "" stands for all objects without a group. A trigger toggles
  // whether these objects are active or visible, or removes them.
  std::vector<std::string> for_groups;
  bool trig_activity = false, trig_visibility = false, trig_remove = false;

  // Fields of the format that have no rule: no room uses them.
  std::vector<std::string> groups_linked;
  int health = 0;
  bool loop_path = true;
  bool if_activated = false, if_opened = false, if_visible = false;
  std::vector<std::string> if_on_path;
  int if_health = 0;
  std::vector<std::string> for_units, for_classes;
  bool for_boss = false, for_player = false;
  bool trig_state = false;
  int trig_damage = 0;
  std::vector<std::string> trig_call;
};

}  // namespace battle
