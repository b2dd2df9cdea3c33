// One room of the dungeon, with everyone and everything in it. Its destruction cancels pending calls and
// completions, returns effects to their pools and frees its entities.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "battle/done.h"
#include "battle/dungeon/phases.h"
#include "battle/dungeon/units/card_object_unit_dungeon.h"
#include "battle/dungeon/units/status_effects.h"
#include "runtime/timer.h"

namespace battle {

class CardCell;
class DungeonKey;
class DungeonTrap;
class DungeonTreasure;
class DungeonTrigger;
class EffectDungeonConsumable;
class RoomExit;
class ModeDungeon;
struct RoomObject;

// Sides of a room, as the map reader numbers them
enum class Side { any = -1, bottom, right, top, left };
Side sideOf(runtime::Point here, runtime::Point neighbour);
Side opposite(Side side);

class Room {
 public:
  enum Kind { ordinary, boss, treasure };

  // Creates the room from the map of that name. Throws std::runtime_error naming map and cell.
  Room(ModeDungeon& mode, Kind kind, const std::string& map);
  ~Room();

  ModeDungeon& mode;
  Game& game;
  const Kind kind;
  const std::string map;
  Phases phases;

  // Delayed calls and completions, which are cancelled when the room is destroyed. If a Done is never called,
  // an error is logged.
  void after(double milliseconds, std::function<void()> call) { calls_.after(milliseconds, std::move(call)); }
  Done done(std::function<void()> call) const { return Done(guard_, std::move(call)); }

  // Units in the room. Dead enemies are removed from the list.
  CardObjectUnitDungeon* playerUnit = nullptr;         // the hero
  std::vector<CardObjectUnitDungeon*> enemyUnitsList;  // in turn order
  CardObjectUnitDungeon& AddUnit(const CardInfo& card, const DungeonStat& stat, int typeID, int team,
                                 CardCell& cell);
  StatusEffects statuses;

  // Objects in the room
  std::vector<RoomExit*> exits;
  void CloseExitsAt(const CardCell& entry);  // removes the exits by which the hero has entered
  std::vector<DungeonTrap*> traps;           // in the order in which they act
  std::vector<DungeonTreasure*> treasures;
  std::vector<EffectDungeonConsumable*> consumables;  // pick-ups
  std::vector<std::unique_ptr<DungeonKey>> keys;      // notes
  std::vector<std::unique_ptr<DungeonTrigger>> triggers;
  std::vector<int> dungeonKey;  // the order of elements that the notes show
  bool roomTreasureBlocked = false;
  std::vector<runtime::Point> dungeonDebuffs;  // pits, wells, vents and kettles
  CardCell* prizeCell = nullptr;               // the run ends when the hero enters it

  // Cells, in the order of their ids. `reach` is a radius in cells: 1 covers a cell and its four neighbours.
  CardCell* cellAt(runtime::Point point) const;  // null where there is no unit cell
  std::vector<CardCell*> cellsWithin(int reach, runtime::Point point, bool onlyFree = false) const;
  std::vector<CardObjectUnitDungeon*> unitsAround(runtime::Point point) const;  // includes the hero
  std::vector<CardCell*> entries(Side side) const;  // Side::any: those of all sides
  runtime::Rectangle area() const;                  // including exits

 private:
  void Lay();
  void Clear();
  void AddObject(const RoomObject& object);
  void AddEnemies();

  std::shared_ptr<Done::Guard> guard_;
  runtime::DelayedCalls calls_;
};

bool isWithin(int reach, runtime::Point one, runtime::Point other);

}  // namespace battle
