// What the hero gains: chests that a trigger opens, pick-ups on the floor, and charges for his skills.
#pragma once

#include "battle/dungeon/rooms/dungeon_properties.h"
#include "battle/dungeon/rooms/room.h"
#include "battle/effects/effect_base.h"

namespace battle {

class DungeonTreasure : public Entity {
 public:
  DungeonTreasure(Game& game, Room& room, const RoomObject& chest);

  const DungeonProperties properties;
  void Open();  // scatters two to five finds
  void Hide();

 private:
  Room& room_;
};

// A potion or a weapon, on the floor until the hero steps on it.
class EffectDungeonConsumable : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Room* room = nullptr;
  bool isHeal = true;
  void Take();
};
void AddPickUp(Room& room, Point at, bool isHeal);  // also to the room's list

// What ends the run when the hero steps on it
void AddPrize(Room& room, CardCell& cell, const char* picture);

// The star of a charge that the hero has won; it flies to him.
EffectUse EffectDungeonSkillCharge(Room& room, Point from, int skillID);

}  // namespace battle
