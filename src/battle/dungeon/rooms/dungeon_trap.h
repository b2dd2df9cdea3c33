// Traps: spikes that extend and retract, saws that move along a path, and arrow launchers. They act one after
// another between the hero and the enemies, and only hurt the hero, at most once a turn.
#pragma once

#include "battle/board/entity.h"
#include "battle/done.h"
#include "battle/dungeon/rooms/dungeon_properties.h"

namespace battle {

class CardCell;
class Room;

class DungeonTrap : public Entity {
 public:
  const DungeonProperties properties;
  const std::string kind;  // the name of the trap in maps, and of its picture
  // True for spikes and saws, which hurt a hero who steps near them. Only their hits can be blocked.
  virtual bool isMelee() const = 0;
  bool isOut() const { return isOut_; }  // true while the trap can hurt the hero

  void UpdateState(const Done& done);  // acts in the dungeon phase; `done` lets the next trap act
  // Lets the next trap act if it is waiting until this one stops moving.
  virtual void LetNextTrapAct() {}
  // Called when the hero has reached a cell. Blades hit a hero within their reach. `turn` is the turn of this
  // step.
  virtual void HeroHasStepped(int /*turn*/) {}
  void ActivateAsPenalty();  // activates the trap for one cycle, after a step on the wrong element

  void Added() override;

 protected:
  // Throws std::runtime_error if the path contains an unknown cell.
  DungeonTrap(Game& game, Room& room, const RoomObject& object, const DungeonProperties& properties);

  // Lets an active trap act. `turn` is the current turn, since `done` may begin the next one.
  virtual void Act(int turn, const Done& done) = 0;
  virtual void HitHero() = 0;
  // Returns the part that is only visible while the trap is out.
  virtual runtime::DisplayObject& AddPictures() = 0;

  bool isDelayOver(int turn, int delay) const { return turn > lastActionTurn_ + delay; }
  void HitIfInReach(runtime::Point at, int turn);  // `at` is the position of the trap, or of its arrow
  void EndPenalty();                               // deactivates the trap if it was activated for one cycle
  void SetOut(bool isOut);

  Room& room_;
  std::vector<CardCell*> path_;  // the cells to which a saw moves, or the target of arrows
  int lastActionTurn_ = -1;      // the last turn in which the trap moved, shot or was inactive

 private:
  enum class Activity { inactive, active, activeForOneCycle };
  Activity activity_;
  bool isOut_;
  runtime::DisplayObject* trapContainer_ = nullptr;  // visible while the trap is out
  // The turn in which the trap last hit the hero. The initial 0 prevents hits in the first turn, turn 0.
  int hitTurnID_ = 0;
};

// Creates the trap that the map describes. Throws std::runtime_error if it is invalid.
DungeonTrap* MakeTrap(Room& room, const RoomObject& object);

}  // namespace battle
