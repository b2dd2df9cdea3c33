// The 26 fields that a map gives each trap, chest, note and trigger. Kept are those that a rule reads.
#pragma once

#include <string>
#include <vector>

namespace battle {

struct RoomObject;

struct DungeonProperties {
  explicit DungeonProperties(const RoomObject& object);  // throws std::runtime_error naming map and cell

  std::string group;                       // by which notes and triggers find the object
  int delay_opened = 0, delay_closed = 0;  // turns
  bool startActived = true, startOpened = true, startVisible = true;
  std::vector<int> path;                // ids of unit cells
  std::vector<std::string> for_groups;  // that a note or a trigger acts on
  bool trig_activity = false, trig_visibility = false, trig_remove = false;  // what a trigger changes

  bool actsOn(const DungeonProperties& other) const;
};

}  // namespace battle
