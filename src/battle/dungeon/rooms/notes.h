// Notes and triggers, which the hero sets off by standing on them. A note shows the order in which he must
// visit the elements. A trigger changes other objects, for example opens a chest.
#pragma once

#include <vector>

#include "battle/dungeon/rooms/dungeon_properties.h"
#include "runtime/geometry.h"

namespace runtime {
class DisplayObject;
}

namespace battle {

class CardCell;
class DungeonTreasure;
class Room;

class DungeonKey {
 public:
  DungeonKey(Room& room, const RoomObject& note);

  const DungeonProperties properties;
  void Check();  // shows the note if the hero stands on it
  // Called when the hero has stepped on a wrong element. Activates the note's traps for one cycle.
  void Execute();
  void Switch(bool togglesActivity, bool togglesVisibility);  // called when a trigger acts on the note

 private:
  void ShowPicture();
  void ShowHints(const std::vector<std::string>& hints);

  Room& room_;
  CardCell* const cell_;  // null if the note isn't on a cell
  bool isActived_, isVisible_;
  runtime::DisplayObject* picture_ = nullptr;
};

class DungeonTrigger {
 public:
  DungeonTrigger(Room& room, const RoomObject& trigger);

  // Changes the trigger's objects if the hero is in its zone, at most once a turn.
  void Check();

 private:
  bool isHeroInZone() const;
  void Fire();
  void ChangeChest(DungeonTreasure& chest);

  Room& room_;
  const DungeonProperties properties_;
  const runtime::Rectangle zone_;
  const std::vector<std::string> actions_;  // what the trigger does to chests, such as "Open"
  bool isActived_;
  int lastFiredTurn_ = -1;  // -1: it hasn't fired yet
};

}  // namespace battle
