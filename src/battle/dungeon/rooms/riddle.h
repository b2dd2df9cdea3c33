// The riddle of a room: the hero's walks have to end on the elements fire, water, earth and air in the right
// order. This order is the key to the riddle, and notes in the room show it. A step on a wrong element blocks
// the chests until the next right one, and activates traps.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "battle/dungeon/rooms/dungeon_properties.h"

namespace runtime {
class DisplayObject;
}

namespace battle {

class CardCell;
class Room;

// A note on the floor that shows the key. It also has the traps that punish wrong steps.
class DungeonKey {
 public:
  DungeonKey(Room& room, const RoomObject& note);

  const DungeonProperties properties;
  void ShowToHero();  // shows the key if the hero stands on the note
  void Execute();     // carries out the penalty for a wrong step: activates the note's traps for one cycle
  void Switch(bool togglesActivity, bool togglesVisibility);  // called when a trigger acts on the note

 private:
  bool isInUse() const { return isActive_ && isVisible_; }
  void OpenBox(const std::vector<std::string>& hints);

  Room& room_;
  CardCell* const cell_;  // null if the note isn't on a cell
  bool isActive_, isVisible_;
  runtime::DisplayObject* picture_ = nullptr;  // on the cell
};

class Riddle {
 public:
  explicit Riddle(Room& room) : room_(room) {}

  void AddNote(const RoomObject& note);
  const std::vector<std::unique_ptr<DungeonKey>>& notes() const { return notes_; }
  std::vector<std::string> dungeonKey() const;  // the key in words: a text for each element

  void EndWalkOn(CardCell& cell);  // called when the hero has ended his walk on this cell
  bool roomTreasureBlocked() const { return roomTreasureBlocked_; }  // whether the chests are blocked

 private:
  void ReadKey(const std::string& puzzle);
  bool isNextElement(const CardCell& cell) const;
  void StartAgain();

  Room& room_;
  std::vector<std::unique_ptr<DungeonKey>> notes_;
  // The key: 0 is fire, 1 water, 2 earth and 3 air. Empty if the room has no riddle, otherwise four elements.
  std::vector<int> dungeonKey_;
  std::size_t nextElementIndex_ = 0;  // the element in `dungeonKey_` that the hero should visit next
  bool roomTreasureBlocked_ = false;
};

}  // namespace battle
