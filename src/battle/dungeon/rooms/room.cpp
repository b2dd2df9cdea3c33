#include "battle/dungeon/rooms/room.h"

#include <algorithm>

#include "battle/board/grid.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/checked_reader.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/dungeon_trap.h"
#include "battle/dungeon/rooms/dungeon_trigger.h"
#include "battle/dungeon/rooms/room_exit.h"
#include "battle/dungeon/rooms/scenery.h"
#include "battle/dungeon/rooms/treasure.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr int exitTile = 97;  // RoomObject::type of exits
// Room::dungeonDebuffs contains the positions of these tiles.
constexpr std::array debuffTiles{"tile_02_pit", "tile_07_well", "tile_08_vent", "tile_09_kettle"};

// Returns the classes of enemies that a cell allows. `encounters` has one digit for each class: "0100" only
// allows mages.
std::vector<int> enemyClassesFor(const std::string& encounters) {
  std::vector<int> classes;
  const std::size_t numDigits = std::min(encounters.size(), Dungeon::enemiesStats.size());
  for (std::size_t i = 0; i < numDigits; ++i) {
    const bool isAllowed = encounters[i] != '0';
    if (isAllowed) classes.push_back(static_cast<int>(i));
  }
  return classes;
}

}  // namespace

// Life cycle

Room::Room(ModeDungeon& mode, Kind kind, const std::string& map)
    : mode(mode),
      game(mode.game),
      kind(kind),
      map(map),
      cells(mode.game),
      playerPhase(*this),
      dungeonPhase(*this),
      enemyPhase(*this),
      consumables(*this),
      riddle(*this),
      guard_(std::make_shared<Done::Guard>(game.application.errors)),
      calls_(game.timers) {
  try {
    Lay();
  } catch (...) {
    Clear();
    throw;
  }
}

Room::~Room() { Clear(); }

// Creates everything that the map describes.
void Room::Lay() {
  LayCells(game, map);
  for (CardCell* cell : game.scene.unitCells) cell->UpdateState();  // finds each cell's neighbours
  AddRockAndKerbs(game);
  for (const RoomObject& object : game.grid.roomObjects) AddObject(object);
  AddGlow(game, area());
  AddDust(game);
  for (CardCell* cell : game.scene.unitCells) cell->frame->alpha = 0.6;  // so that lit cells stand out
  if (kind != bossRoom) AddRandomEnemies();
}

// Called only when the room is destroyed, or if its constructor fails.
void Room::Clear() {
  guard_->end();  // cancels the room's callbacks
  statuses.Clear();
  RemoveEntities();
  for (runtime::Container* layer :
       {game.scene.groundContainer, game.scene.cellsContainer, game.scene.containerLights}) {
    if (layer) layer->removeChildren();  // pictures that are no entities, such as tiles
  }
}

// Removes everything that isn't part of the interface. Effects are removed first, since they are attached to
// units.
void Room::RemoveEntities() {
  const std::vector<Entity*> entities = game.scene.entityList();  // a copy, because the list changes
  std::vector<Entity*> others;
  for (Entity* entity : entities) {
    if (entity->isOfInterface()) continue;
    if (auto* effect = dynamic_cast<IRecycle*>(entity)) {
      effect->Recycle();  // returns it to its pool
    } else {
      others.push_back(entity);
    }
  }
  for (Entity* entity : others) RemoveAndFree(*entity);
}

void Room::RemoveAndFree(Entity& entity) {
  game.scene.Remove(&entity);
  game.discard(entity);
}

// Reading the map

void Room::AddObject(const RoomObject& object) {
  switch (object.kind) {
    case RoomObject::tile:
      AddTileOrExit(object);
      break;
    case RoomObject::chest:
      AddChest(object);
      break;
    case RoomObject::key:
      riddle.AddNote(object);
      break;
    case RoomObject::trigger:
      triggers_.push_back(std::make_unique<DungeonTrigger>(*this, object));
      break;
    case RoomObject::trap:
      AddTrap(object);
      break;
    case RoomObject::boss:
      if (kind == bossRoom) AddBoss(cells.under(object));
      break;
  }
}

void Room::AddTileOrExit(const RoomObject& tile) {
  if (tile.type == exitTile) {
    auto* exit = game.make<RoomExit>(tile);
    game.scene.Add(exit, game.scene.cellsContainer);
    exits_.push_back(exit);
  } else {
    AddTile(game, tile);
  }
  const bool isHazard = runtime::holds(debuffTiles, tile.name);  // such as a pit; some bosses use them
  if (isHazard) dungeonDebuffs_.push_back({double(tile.x), double(tile.y)});
}

void Room::AddChest(const RoomObject& chest) {
  if (kind == treasureRoom) return AddPrize(cells.under(chest), /*picture=*/"chest_gold");
  auto* treasure = game.make<DungeonTreasure>(*this, chest);
  game.scene.Add(treasure, game.scene.cellsContainer);
  treasures_.push_back(treasure);
}

void Room::AddTrap(const RoomObject& object) {
  DungeonTrap* trap = MakeTrap(*this, object);
  game.scene.Add(trap, game.scene.cellsContainer);
  traps_.insert(traps_.begin(), trap);  // at the front, because maps list the traps in reverse turn order
}

// Adds the dungeon's boss, with the values of the boss's tier and class.
void Room::AddBoss(CardCell& cell) {
  const CardInfo& card = *game.cards.find(mode.dungeon.bossName);
  for (const std::array<DungeonStat, 4>& tier : Dungeon::bossesStats) {
    for (int bossClass = knight; bossClass <= assassin; ++bossClass) {
      const DungeonStat& stat = tier[bossClass];
      const bool isThisBoss = stat.onlyCard() == card.name;  // true for only one entry
      if (isThisBoss) AddEnemy(card, stat, bossClass, cell);
    }
  }
}

// Adds an enemy to each cell for which the map allows some.
void Room::AddRandomEnemies() {
  for (CardCell* cell : game.scene.unitCells) {
    const std::vector<int> allowedClasses = enemyClassesFor(game.grid.points[cell->id].encounters);
    if (allowedClasses.empty()) continue;
    const int classIndex = game.random.RandomIndex(allowedClasses.size());
    const int enemyClass = allowedClasses[classIndex];

    const DungeonStat& stat = Dungeon::enemiesStats[enemyClass];
    const int cardIndex = game.random.RandomIndex(stat.listIDs.size());
    const CardInfo& card = *game.cards.find(stat.listIDs[cardIndex]);
    DungeonEnemy& enemy = AddEnemy(card, stat, enemyClass, *cell);
    enemy.SetIndex(static_cast<int>(enemyUnitsList_.size()));  // shows its place in the turn order
  }
}

// Units

DungeonHero& Room::AddHero(const DungeonStat& stat, int heroClass, CardCell& cell) {
  auto* hero = game.make<DungeonHero>(*this, stat, heroClass, cell);
  AddUnit(*hero);
  playerUnit_ = hero;
  return *hero;
}

DungeonEnemy& Room::AddEnemy(const CardInfo& card, const DungeonStat& stat, int enemyClass, CardCell& cell) {
  auto* enemy = game.make<DungeonEnemy>(*this, card, stat, enemyClass, cell);
  AddUnit(*enemy);
  enemy->SwitchEnemyGlow(false);  // until the player's phase finds that the hero can hit the enemy
  enemyUnitsList_.push_back(enemy);
  return *enemy;
}

void Room::RemoveFromList(DungeonEnemy& enemy) { std::erase(enemyUnitsList_, &enemy); }

void Room::AddUnit(CardObjectUnitDungeon& unit) {
  game.scene.Add(&unit, game.scene.unitsContainer);
  unit.SetupInCell({.silent = true, .calcImmediately = false});
}

std::vector<DungeonEnemy*> Room::enemiesAround(runtime::Point point) const {
  std::vector<DungeonEnemy*> enemies;
  for (const CardCell* cell : cells.within(1, point)) {
    DungeonEnemy* enemy = dungeonEnemyOn(*cell);
    if (enemy) enemies.push_back(enemy);
  }
  return enemies;
}

// Objects and exits

void Room::CheckTriggersAndNotes() {
  if (mode.isEnded) return;
  for (const auto& trigger : triggers_) trigger->Check();
  for (const auto& note : riddle.notes()) note->ShowToHero();
}

void Room::AddPrize(CardCell& cell, const char* picture) {
  prizeCell_ = &cell;
  auto& prize = game.scene.cellsContainer->make<runtime::Image>(game.texture(picture)).center();
  prize.setPosition(cell.position());
  EffectChestDungeon(game, cell.position());  // a glint
}

void Room::OpenExits() {
  if (kind != ordinaryRoom) return;
  for (RoomExit* exit : exits_) exit->Open();
}

void Room::CloseExitsAt(const CardCell& entry) {
  const std::vector<RoomExit*> allExits = exits_;  // a copy, because the list changes
  for (RoomExit* exit : allExits) {
    const bool isBesideEntry = isWithinCells(1, exit->position(), entry.position());
    if (!isBesideEntry) continue;
    std::erase(exits_, exit);
    RemoveAndFree(*exit);
  }
}

runtime::Rectangle Room::area() const {
  constexpr double cellSize = Game::MORV_SIZE;
  runtime::Rectangle area;
  const auto includeCellAt = [&area](double x, double y) {
    const runtime::Rectangle cell{x - cellSize / 2, y - cellSize / 2, cellSize, cellSize};
    area = area.united(cell);
  };
  for (const CardCell* cell : game.scene.cells) includeCellAt(cell->x, cell->y);
  // The map also lists the exits that CloseExitsAt has removed.
  for (const RoomObject& object : game.grid.roomObjects) {
    const bool isExit = object.kind == RoomObject::tile && object.type == exitTile;
    if (isExit) includeCellAt(object.x, object.y);
  }
  return area;
}

}  // namespace battle
