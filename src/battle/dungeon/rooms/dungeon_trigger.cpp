#include "battle/dungeon/rooms/dungeon_trigger.h"

#include "battle/board/grid.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/riddle.h"
#include "battle/dungeon/rooms/treasure.h"
#include "runtime/text.h"

namespace battle {

// Returns the area in which the hero sets off the trigger.
static runtime::Rectangle zoneOf(const RoomObject& trigger) {
  const double left = trigger.x - trigger.width / 2.0;
  const double top = trigger.y - trigger.height / 2.0;
  return {left, top, double(trigger.width), double(trigger.height)};
}

DungeonTrigger::DungeonTrigger(Room& room, const RoomObject& trigger)
    : room_(room),
      properties_(trigger),
      zone_(zoneOf(trigger)),
      actions_(runtime::split(trigger.data, ";")),
      isActived_(properties_.startActived) {}

void DungeonTrigger::Check() {
  const int turn = room_.mode.turn;
  const bool hasFired = lastFiredTurn_ == turn;  // in this turn
  if (!isActived_ || hasFired || !isHeroInZone()) return;
  lastFiredTurn_ = turn;
  Fire();
}

// The zone's edges don't belong to it.
bool DungeonTrigger::isHeroInZone() const {
  const runtime::Point hero = room_.playerUnit()->position();
  const bool isInColumn = hero.x > zone_.x && hero.x < zone_.right();
  const bool isInRow = hero.y > zone_.y && hero.y < zone_.bottom();
  return isInColumn && isInRow;
}

// Changes the triggers, chests and notes that the trigger acts on.
void DungeonTrigger::Fire() {
  const bool togglesActivity = properties_.trig_activity;
  const bool togglesVisibility = properties_.trig_visibility;
  for (const auto& trigger : room_.triggers()) {  // a trigger can also switch itself off
    const bool isToggled = togglesActivity && properties_.actsOn(trigger->properties_);
    if (isToggled) trigger->isActived_ = !trigger->isActived_;
  }
  for (DungeonTreasure* chest : room_.treasures()) {
    if (properties_.actsOn(chest->properties)) ChangeChest(*chest);
  }
  for (const auto& note : room_.riddle.notes()) {
    if (properties_.actsOn(note->properties)) note->Switch(togglesActivity, togglesVisibility);
  }
}

// Called when the trigger fires, for each chest that it acts on.
void DungeonTrigger::ChangeChest(DungeonTreasure& chest) {
  if (properties_.trig_visibility) chest.visible = !chest.visible;
  if (!chest.visible) chest.Hide();  // also ends its sparkle
  for (const std::string& action : actions_) {
    if (!chest.visible) break;                                    // the actions only affect visible chests
    const std::string name = action.substr(0, action.find(','));  // parameters after a comma are ignored
    if (name == "Open") chest.Open();
    if (name == "Hide") chest.Hide();
  }
  if (properties_.trig_remove) chest.removeFromParent();
}

}  // namespace battle
