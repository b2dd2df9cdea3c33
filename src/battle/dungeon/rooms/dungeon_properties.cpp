#include "battle/dungeon/rooms/dungeon_properties.h"

#include "battle/board/grid.h"
#include "battle/checked_reader.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace battle {

namespace {

// Reads the fields of an object one after another.
class PropertyFields {
 public:
  explicit PropertyFields(const RoomObject& object)
      : reader_(object.source), fields_(runtime::split(object.properties, ";")) {
    constexpr std::size_t numFields = 26;
    if (fields_.size() == numFields) return;
    reader_.fail("properties",
                 std::to_string(fields_.size()) + " fields are not " + std::to_string(numFields));
  }

  const std::string& text() { return fields_[next_++]; }
  bool flag() { return text() == "1"; }
  std::vector<std::string> list() { return runtime::split(text(), ","); }  // {""} if the field is empty
  // Returns 0 if the field is empty. `name` is for the error message.
  int number(const char* name, int most) {
    const std::string& digits = text();
    return digits.empty() ? 0 : reader_.integer(name, digits, /*least=*/0, most);
  }
  std::vector<int> cellIDs(const char* name) {
    constexpr int mostCells = 1000;
    std::vector<int> ids;
    const std::string& cells = text();
    if (cells.empty()) return ids;
    for (const std::string& cell : runtime::split(cells, ",")) {
      const int id = reader_.integer(name, cell, /*least=*/0, mostCells);
      ids.push_back(id);
    }
    return ids;
  }

 private:
  const CheckedReader reader_;
  const std::vector<std::string> fields_;
  std::size_t next_ = 0;  // the field that is read next
};

}  // namespace

// Reads a text such as "trap;;1;2;1;1;1;0;3,4;;;;;;;;;;;;;;;;;".
DungeonProperties::DungeonProperties(const RoomObject& object) {
  if (object.properties.empty()) return;  // the default values apply
  constexpr int longestDelay = 1000, mostPoints = 1'000'000;

  // The order is that of the map's text.
  PropertyFields fields(object);
  group = fields.text();
  groups_linked = fields.list();
  delay_opened = fields.number("delay_opened", longestDelay);
  delay_closed = fields.number("delay_closed", longestDelay);
  startActived = fields.flag();
  startOpened = fields.flag();
  startVisible = fields.flag();
  health = fields.number("health", mostPoints);
  path = fields.cellIDs("path");
  loop_path = fields.flag();
  if_activated = fields.flag();
  if_opened = fields.flag();
  if_visible = fields.flag();
  if_on_path = fields.list();
  if_health = fields.number("if_health", mostPoints);
  for_groups = fields.list();
  for_units = fields.list();
  for_classes = fields.list();
  for_boss = fields.flag();
  for_player = fields.flag();
  trig_activity = fields.flag();
  trig_state = fields.flag();
  trig_visibility = fields.flag();
  trig_remove = fields.flag();
  trig_damage = fields.number("trig_damage", mostPoints);
  trig_call = fields.list();
}

bool DungeonProperties::actsOn(const DungeonProperties& other) const {
  return runtime::holds(for_groups, other.group);
}

}  // namespace battle
