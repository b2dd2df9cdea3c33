// Spikes that come and go, a saw on its way, a launcher of arrows. Traps hurt nobody but the hero.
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
  const std::string kind;                 // the name of its picture
  const bool isMelee;                     // all but launchers
  bool isOut() const { return isOut_; }   // and can hurt
  void ActivateOnce();                    // for one cycle more, as a wrong step does
  void UpdateState(Done done);            // its part of the dungeon phase
  void Hit(runtime::Point at, int turn);  // the hero, if he is there; at most once a turn

  void Added() override;
  void Update(double seconds) override;

 private:
  void HitIfInReach(runtime::Point at, int turn);
  void Move(int turn, Done done);
  void RunOver(runtime::Point step);
  void Shoot(int turn, const Done& done);
  void UpdateSpikes(int turn);  // spikes come out or go in

  Room& room_;
  const double angle_;
  std::vector<CardCell*> path_;  // of a saw; the goal of a launcher
  bool isActived_, isOpened_ = true, activeOnce_ = false;
  bool isOut_;            // spikes, saw or launcher can hurt
  int changedTurn_ = -1;  // of the latest change
  int hitTurnID_ = 0;     // so nobody is hurt in the turn in which he enters
  std::size_t place_ = 0;
  Done moved_;
  EffectUse sparks_;                             // while a saw moves
  runtime::Container* trapContainer_ = nullptr;  // what comes and goes
};

}  // namespace battle
