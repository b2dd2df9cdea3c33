#include "battle/dungeon/rooms/dungeon_properties.h"

#include "battle/board/grid.h"
#include "battle/intake.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace battle {

namespace {

// Places of the fields in the text
enum Field {
  GROUP = 0,
  DELAY_OPENED = 2,
  DELAY_CLOSED = 3,
  START_ACTIVED = 4,
  START_OPENED = 5,
  START_VISIBLE = 6,
  PATH = 8,
  FOR_GROUPS = 15,
  TRIG_ACTIVITY = 20,
  TRIG_VISIBILITY = 22,
  TRIG_REMOVE = 23,
  FIELDS = 26
};
constexpr int longestDelay = 1000, mostCells = 1000;

}  // namespace

DungeonProperties::DungeonProperties(const RoomObject& object) {
  if (object.properties.empty()) return;
  const Intake intake(object.source);
  const auto fields = runtime::split(object.properties, ";");
  if (fields.size() != FIELDS)
    intake.refuse("properties", std::to_string(fields.size()) + " fields are not 26");
  const auto isSet = [&](Field field) { return fields[field] == "1"; };
  const auto turns = [&](Field field, const char* name) {
    return fields[field].empty() ? 0 : intake.whole(name, fields[field], 0, longestDelay);
  };

  group = fields[GROUP];
  delay_opened = turns(DELAY_OPENED, "delay_opened");
  delay_closed = turns(DELAY_CLOSED, "delay_closed");
  startActived = isSet(START_ACTIVED);
  startOpened = isSet(START_OPENED);
  startVisible = isSet(START_VISIBLE);
  if (!fields[PATH].empty()) {
    for (const std::string& cell : runtime::split(fields[PATH], ","))
      path.push_back(intake.whole("path", cell, 0, mostCells));
  }
  for_groups = runtime::split(fields[FOR_GROUPS], ",");  // none named: things without a group
  trig_activity = isSet(TRIG_ACTIVITY);
  trig_visibility = isSet(TRIG_VISIBILITY);
  trig_remove = isSet(TRIG_REMOVE);
}

bool DungeonProperties::actsOn(const DungeonProperties& other) const {
  return runtime::holds(for_groups, other.group);
}

}  // namespace battle
