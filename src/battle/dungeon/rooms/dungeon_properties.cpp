#include "battle/dungeon/rooms/dungeon_properties.h"

#include "battle/board/grid.h"
#include "battle/checked_reader.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace battle {

namespace {

// The order of the properties in the map's text, where they are separated by semicolons
enum Field {
  GROUP,
  GROUPS_LINKED,
  DELAY_OPENED,
  DELAY_CLOSED,
  START_ACTIVED,
  START_OPENED,
  START_VISIBLE,
  HEALTH,
  PATH,
  LOOP_PATH,
  IF_ACTIVATED,
  IF_OPENED,
  IF_VISIBLE,
  IF_ON_PATH,
  IF_HEALTH,
  FOR_GROUPS,
  FOR_UNITS,
  FOR_CLASSES,
  FOR_BOSS,
  FOR_PLAYER,
  TRIG_ACTIVITY,
  TRIG_STATE,
  TRIG_VISIBILITY,
  TRIG_REMOVE,
  TRIG_DAMAGE,
  TRIG_CALL,
  FIELDS
};
constexpr int longestDelay = 1000, mostCells = 1000, mostPoints = 1'000'000;

}  // namespace

// Reads the 26 fields from a text such as "trap;;1;2;1;1;1;0;3,4;;;;;;;;;;;;;;;;;".
DungeonProperties::DungeonProperties(const RoomObject& object) {
  if (object.properties.empty()) return;  // the default values apply
  const CheckedReader reader(object.source);
  const std::vector<std::string> fields = runtime::split(object.properties, ";");
  if (fields.size() != FIELDS) {
    const std::string numFields = std::to_string(fields.size());
    reader.fail("properties", numFields + " fields are not " + std::to_string(FIELDS));
  }
  const auto isSet = [&](Field field) { return fields[field] == "1"; };
  const auto whole = [&](Field field, const char* name, int most) {
    if (fields[field].empty()) return 0;
    return reader.integer(name, fields[field], /*least=*/0, most);
  };
  const auto list = [&](Field field) { return runtime::split(fields[field], ","); };

  // The object itself, such as a trap with its delays and its path
  group = fields[GROUP];
  delay_opened = whole(DELAY_OPENED, "delay_opened", longestDelay);
  delay_closed = whole(DELAY_CLOSED, "delay_closed", longestDelay);
  startActived = isSet(START_ACTIVED);
  startOpened = isSet(START_OPENED);
  startVisible = isSet(START_VISIBLE);
  const bool hasPath = !fields[PATH].empty();
  if (hasPath) {
    for (const std::string& cell : list(PATH)) {
      const int id = reader.integer("path", cell, /*least=*/0, mostCells);
      path.push_back(id);
    }
  }
  // The effect of a trigger or a note, and the groups of objects that it changes
  for_groups = list(FOR_GROUPS);  // an empty field selects all objects without a group
  trig_activity = isSet(TRIG_ACTIVITY);
  trig_visibility = isSet(TRIG_VISIBILITY);
  trig_remove = isSet(TRIG_REMOVE);

  // Not used by any rule yet: conditions (if_), and further targets (for_) and effects (trig_)
  groups_linked = list(GROUPS_LINKED);
  health = whole(HEALTH, "health", mostPoints);
  loop_path = isSet(LOOP_PATH);
  if_activated = isSet(IF_ACTIVATED);
  if_opened = isSet(IF_OPENED);
  if_visible = isSet(IF_VISIBLE);
  if_on_path = list(IF_ON_PATH);
  if_health = whole(IF_HEALTH, "if_health", mostPoints);
  for_units = list(FOR_UNITS);
  for_classes = list(FOR_CLASSES);
  for_boss = isSet(FOR_BOSS);
  for_player = isSet(FOR_PLAYER);
  trig_state = isSet(TRIG_STATE);
  trig_damage = whole(TRIG_DAMAGE, "trig_damage", mostPoints);
  trig_call = list(TRIG_CALL);
}

bool DungeonProperties::actsOn(const DungeonProperties& other) const {
  return runtime::holds(for_groups, other.group);
}

}  // namespace battle
