// One room of the dungeon, with all its units and objects. Destroying it cancels delayed calls and callbacks,
// returns effects to their pools and frees the other entities.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "battle/done.h"
#include "battle/dungeon/dungeon_phase.h"
#include "battle/dungeon/enemy_phase.h"
#include "battle/dungeon/player_phase.h"
#include "battle/dungeon/rooms/consumables.h"
#include "battle/dungeon/rooms/riddle.h"
#include "battle/dungeon/rooms/room_cells.h"
#include "battle/dungeon/units/dungeon_enemy.h"
#include "battle/dungeon/units/dungeon_hero.h"
#include "battle/dungeon/units/status_effects.h"
#include "runtime/timer.h"

namespace battle {

class CardCell;
class DungeonTrap;
class DungeonTreasure;
class DungeonTrigger;
class RoomExit;
class ModeDungeon;
struct RoomObject;

class Room {
 public:
  enum Kind { ordinaryRoom, bossRoom, treasureRoom };

  // Creates the room from the map with this name. If the map is invalid, throws std::runtime_error with the
  // name of the map and the position of the cell.
  Room(ModeDungeon& mode, Kind kind, const std::string& map);
  ~Room();

  ModeDungeon& mode;
  Game& game;
  const Kind kind;
  const std::string map;
  const RoomCells cells;
  runtime::Rectangle area() const;  // the area of all cells and exits

  // `after` delays a call, and `callback` wraps a callback. Both are dropped when the room is destroyed. If a
  // callback is never called while the room exists, an error is logged.
  void after(double milliseconds, std::function<void()> call) { calls_.after(milliseconds, std::move(call)); }
  Done callback(std::function<void()> call) const { return Done(guard_, std::move(call)); }

  // The phases of a turn: the hero acts first, then the traps, then one enemy. Each begins the next one.
  PlayerPhase playerPhase;
  DungeonPhase dungeonPhase;
  EnemyPhase enemyPhase;

  // Units
  DungeonHero* playerUnit() const { return playerUnit_; }  // the hero; null until he enters
  const std::vector<DungeonEnemy*>& enemyUnitsList() const { return enemyUnitsList_; }  // in turn order
  DungeonHero& AddHero(const DungeonStat& stat, int heroClass, CardCell& cell);
  DungeonEnemy& AddEnemy(const CardInfo& card, const DungeonStat& stat, int enemyClass, CardCell& cell);
  void RemoveFromList(DungeonEnemy& enemy);                              // called when the enemy has died
  std::vector<DungeonEnemy*> enemiesAround(runtime::Point point) const;  // on this cell and its neighbours
  StatusEffects statuses;

  // Objects
  const std::vector<DungeonTrap*>& traps() const { return traps_; }  // in the order in which they act
  const std::vector<DungeonTreasure*>& treasures() const { return treasures_; }
  const std::vector<std::unique_ptr<DungeonTrigger>>& triggers() const { return triggers_; }
  Consumables consumables;
  Riddle riddle;
  void CheckTriggersAndNotes();  // fires the triggers and shows the notes where the hero stands
  // Adds the prize, which ends the run when the hero steps on it. `picture` is "chest_gold" or "scroll_key".
  void AddPrize(CardCell& cell, const char* picture);
  CardCell* prizeCell() const { return prizeCell_; }  // null while there is no prize
  // The positions of pits, wells, vents and kettles. The skills of some bosses depend on them.
  const std::vector<runtime::Point>& dungeonDebuffs() const { return dungeonDebuffs_; }

  // Exits
  const std::vector<RoomExit*>& exits() const { return exits_; }
  void OpenExits();                          // does nothing in rooms where the run ends at the prize
  void CloseExitsAt(const CardCell& entry);  // removes the exits next to the cell where the hero has entered

  void RemoveAndFree(Entity& entity);  // takes it off the board and destroys it

 private:
  void Lay();
  void Clear();
  void RemoveEntities();
  void AddObject(const RoomObject& object);
  void AddTileOrExit(const RoomObject& tile);
  void AddChest(const RoomObject& chest);
  void AddTrap(const RoomObject& object);
  void AddBoss(CardCell& cell);
  void AddRandomEnemies();
  void AddUnit(CardObjectUnitDungeon& unit);

  DungeonHero* playerUnit_ = nullptr;
  std::vector<DungeonEnemy*> enemyUnitsList_;
  std::vector<DungeonTrap*> traps_;
  std::vector<DungeonTreasure*> treasures_;
  std::vector<std::unique_ptr<DungeonTrigger>> triggers_;
  std::vector<RoomExit*> exits_;
  std::vector<runtime::Point> dungeonDebuffs_;
  CardCell* prizeCell_ = nullptr;
  std::shared_ptr<Done::Guard> guard_;  // cancels the room's callbacks when the room is destroyed
  runtime::DelayedCalls calls_;
};

}  // namespace battle
