// Traps: spikes that extend and retract, saws that move along a path, and arrow launchers. They only hurt the
// hero.
#pragma once

#include "battle/board/entity.h"
#include "battle/done.h"
#include "battle/dungeon/rooms/dungeon_properties.h"
#include "battle/effects.h"

namespace battle {

class CardCell;
class Room;

class DungeonTrap : public Entity {
 public:
  DungeonTrap(Game& game, Room& room, const RoomObject& object);

  const DungeonProperties properties;
  const std::string kind;                // the type of the trap, also the name of its picture
  const bool isMelee;                    // true for all traps except arrow launchers
  bool isOut() const { return isOut_; }  // true while the trap can hurt the hero
  void ActivateAsPenalty();     // activates the trap for one cycle, after a step on the wrong element
  void UpdateState(Done done);  // acts in the dungeon phase and calls `done`
  void HitIfInReach(int turn) { HitIfInReach(position(), turn); }  // hurts the hero, at most once a turn
  void LetNextTrapAct();  // has no effect unless the next trap is waiting for this saw

  void Added() override;
  void Update(double seconds) override;

 private:
  void HitIfInReach(runtime::Point at, int turn);
  void HitHero();
  void AddSpikes();
  void Move(int turn, const Done& done);  // starts a saw, which calls `done` at the next cell of its path
  void HitInPassing(runtime::Point step);
  void Shoot(int turn, const Done& done);
  void UpdateSpikes(int turn);  // extends or retracts the spikes after their delay
  void EndPenalty();            // deactivates the trap if ActivateAsPenalty has activated it

  Room& room_;
  const double angle_;
  std::vector<CardCell*> path_;  // the path of a saw, or the target of a launcher
  bool isActived_;
  bool isPenalty_ = false;       // true if the trap is only active for one cycle
  bool usesOpenedDelay_ = true;  // which of its two delays a saw waits for next; they alternate
  bool isOut_;                   // true while the trap can hurt the hero
  int lastActionTurn_ = -1;      // the last turn in which the trap moved, shot or was inactive
  // The turn in which the trap last hit the hero. The initial 0 prevents hits in the first turn, turn 0.
  int hitTurnID_ = 0;
  std::size_t pathIndex_ = 0;  // the cell of the path where a saw is, or to which it is moving
  Done letNextTrapAct_;        // set while a saw moves, otherwise empty
  EffectHandle sparks_;        // shown while a saw moves
  runtime::Container* trapContainer_ = nullptr;  // the part that extends and retracts
};

}  // namespace battle
