#include "battle/dungeon/rooms/notes.h"

#include "battle/board/grid.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/dungeon_trap.h"
#include "battle/dungeon/rooms/treasure.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/window_plask.h"
#include "runtime/text.h"

namespace battle {

namespace {

// By element: fire, water, earth, air
constexpr std::array elementHints{TextBank::DUNGEON_KEY_ELE_FIRE, TextBank::DUNGEON_KEY_ELE_WATER,
                                  TextBank::DUNGEON_KEY_ELE_EARTH, TextBank::DUNGEON_KEY_ELE_AIR};

}  // namespace

// Notes

DungeonKey::DungeonKey(Room& room, const RoomObject& note)
    : properties(note),
      room_(room),
      cell_(room.cellAt({double(note.x), double(note.y)})),
      isActived_(properties.startActived),
      isVisible_(properties.startVisible) {
  ShowPicture();
}

// Shows or hides the note on its cell.
void DungeonKey::ShowPicture() {
  if (!cell_) return;
  if (!picture_) {
    picture_ = &cell_->make<runtime::Image>(room_.game.texture("scroll_key")).center();
    picture_->alpha = 0.8;
  }
  picture_->visible = isVisible_;
}

void DungeonKey::Check() {
  const bool isHeroHere = cell_ && cell_ == room_.playerUnit->parentCell;
  if (!isActived_ || !isVisible_ || !isHeroHere) return;

  std::vector<std::string> hints;  // in the order in which the hero must visit the elements
  for (const int element : room_.dungeonKey) {
    const bool isComplete = hints.size() == elementHints.size();
    if (isComplete) break;  // further elements of the map are ignored
    hints.push_back(room_.game.Text(elementHints[element]));
  }
  if (!hints.empty()) ShowHints(hints);
}

void DungeonKey::ShowHints(const std::vector<std::string>& hints) {
  room_.mode.battleResult.clear();  // otherwise the box would have the laurels of a victory
  WindowPlask::Settings box;
  box.titleText = room_.game.Text(TextBank::DUNGEON_KEY_TITLE);
  box.descriptionText = runtime::join(hints, " ");
  box.isInfoPlask = true;  // only one button
  room_.game.gui.OpenWindow<WindowPlask>(box);
}

void DungeonKey::Execute() {
  if (!isActived_ || !isVisible_) return;
  for (DungeonTrap* trap : room_.traps) {
    if (properties.actsOn(trap->properties)) trap->ActivateAsPenalty();
  }
}

void DungeonKey::Switch(bool togglesActivity, bool togglesVisibility) {
  if (togglesActivity) isActived_ = !isActived_;
  if (togglesVisibility) isVisible_ = !isVisible_;
  ShowPicture();
}

// Triggers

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
  const runtime::Point hero = room_.playerUnit->position();
  const bool isInColumn = hero.x > zone_.x && hero.x < zone_.right();
  const bool isInRow = hero.y > zone_.y && hero.y < zone_.bottom();
  return isInColumn && isInRow;
}

// Changes the triggers, chests and notes that the trigger acts on.
void DungeonTrigger::Fire() {
  const bool togglesActivity = properties_.trig_activity;
  const bool togglesVisibility = properties_.trig_visibility;
  for (const auto& trigger : room_.triggers) {  // a trigger can also switch itself off
    const bool isToggled = togglesActivity && properties_.actsOn(trigger->properties_);
    if (isToggled) trigger->isActived_ = !trigger->isActived_;
  }
  for (DungeonTreasure* chest : room_.treasures) {
    if (properties_.actsOn(chest->properties)) ChangeChest(*chest);
  }
  for (const auto& note : room_.notes) {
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
