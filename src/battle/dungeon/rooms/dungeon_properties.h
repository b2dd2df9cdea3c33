// The 26 fields that a map gives each trap, chest, note and trigger.
#pragma once

#include <string>
#include <vector>

namespace battle {

struct RoomObject;

struct DungeonProperties {
  // Throws std::runtime_error if a property is invalid. The message names the map and the cell.
  explicit DungeonProperties(const RoomObject& object);

  std::string group;                       // the name by which notes and triggers refer to the object
  int delay_opened = 0, delay_closed = 0;  // turns that a trap stays open or closed
  bool startActived = true, startOpened = true, startVisible = true;
  std::vector<int> path;                // ids of the cells on a saw's path, or of a launcher's target
  std::vector<std::string> for_groups;  // groups of objects that a note or a trigger acts on
  // What a trigger does: it toggles whether objects are active or visible, or removes them.
  bool trig_activity = false, trig_visibility = false, trig_remove = false;

  // Read from the map, but not used by any rule yet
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

  bool actsOn(const DungeonProperties& other) const;
};

}  // namespace battle
