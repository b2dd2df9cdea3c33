#include "battle/dungeon/rooms/room.h"

#include <algorithm>

#include "battle/board/grid.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/checked_reader.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/dungeon_trap.h"
#include "battle/dungeon/rooms/notes.h"
#include "battle/dungeon/rooms/room_exit.h"
#include "battle/dungeon/rooms/scenery.h"
#include "battle/dungeon/rooms/treasure.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr int exitTile = 97;
constexpr std::array debuffTiles{"tile_02_pit", "tile_07_well", "tile_08_vent", "tile_09_kettle"};
constexpr int heroTeam = 0, enemyTeam = 1;

// Sets `order` to the elements in a note's text, such as "key_0312". "key_0000" keeps the order that another
// note has set.
void SetElementOrder(std::vector<int>& order, const std::string& puzzle) {
  const std::size_t underscore = puzzle.find('_');
  const std::string digits = underscore == std::string::npos ? "" : puzzle.substr(underscore + 1);
  const bool keepsOrder = digits.empty() || digits == "0000";
  if (keepsOrder) return;
  order.clear();
  for (const char digit : digits) {
    if (digit >= '0' && digit < '4') order.push_back(digit - '0');
  }
}

}  // namespace

bool isWithinCells(int reach, runtime::Point one, runtime::Point other) {
  return FMath::Dist(one.x, one.y, other.x, other.y) <= reach * Game::MORV_SIZE;
}

Side sideOf(runtime::Point here, runtime::Point neighbour) {
  const runtime::Point direction = neighbour - here;
  const bool isHorizontal = std::abs(direction.x) > std::abs(direction.y);
  if (isHorizontal) return direction.x > 0 ? Side::right : Side::left;
  return direction.y > 0 ? Side::bottom : Side::top;
}

Side opposite(Side side) { return side == Side::any ? side : Side((int(side) + 2) % 4); }

// Life cycle

Room::Room(ModeDungeon& mode, Kind kind, const std::string& map)
    : mode(mode),
      game(mode.game),
      kind(kind),
      map(map),
      phases(*this),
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
  guard_->alive = false;  // cancels the room's callbacks
  statuses.Clear();
  // Removes everything that isn't part of the interface. Effects are removed first, since they are attached
  // to units.
  const auto listed = game.scene.entityList();
  std::vector<Entity*> others;
  for (Entity* entity : listed) {
    if (entity->isOfInterface()) continue;
    if (auto* effect = dynamic_cast<IRecycle*>(entity)) {
      effect->Recycle();  // returns it to its pool
    } else {
      others.push_back(entity);
    }
  }
  for (Entity* entity : others) RemoveAndFree(*entity);
  for (runtime::Container* layer :
       {game.scene.groundContainer, game.scene.cellsContainer, game.scene.containerLights}) {
    if (layer) layer->removeChildren();
  }
}

// Reading the map

void Room::AddObject(const RoomObject& object) {
  Scene& scene = game.scene;
  switch (object.kind) {
    case RoomObject::tile:
      AddTileOrExit(object);
      break;
    case RoomObject::chest:
      AddChest(object);
      break;
    case RoomObject::key:  // a note, which may set the order in which the hero must visit the elements
      SetElementOrder(dungeonKey, object.puzzle);
      notes.push_back(std::make_unique<DungeonKey>(*this, object));
      break;
    case RoomObject::trigger:
      triggers.push_back(std::make_unique<DungeonTrigger>(*this, object));
      break;
    case RoomObject::trap:
      // Maps list the traps in reverse turn order.
      traps.insert(traps.begin(), scene.Add(game.make<DungeonTrap>(*this, object), scene.cellsContainer));
      break;
    case RoomObject::boss:
      if (kind == bossRoom) AddBoss(cellOf(object));
      break;
  }
}

void Room::AddTileOrExit(const RoomObject& tile) {
  if (tile.type == exitTile) {
    exits.push_back(game.scene.Add(game.make<RoomExit>(tile), game.scene.cellsContainer));
  } else {
    AddTile(game, tile);
  }
  if (runtime::holds(debuffTiles, tile.name)) dungeonDebuffs.push_back({double(tile.x), double(tile.y)});
}

void Room::AddChest(const RoomObject& chest) {
  if (kind == treasureRoom) {
    AddPrize(*this, cellOf(chest), "chest_gold");
  } else {
    treasures.push_back(game.scene.Add(game.make<DungeonTreasure>(*this, chest), game.scene.cellsContainer));
  }
}

void Room::AddBoss(CardCell& cell) {
  const CardInfo& card = *game.cards.find(mode.dungeon.bossName);
  for (const auto& tier : Dungeon::bossesStats) {
    for (int bossClass = knight; bossClass <= assassin; ++bossClass) {
      const DungeonStat& stat = tier[bossClass];
      if (stat.onlyCard() == card.name) AddEnemy(card, stat, bossClass, cell);  // only one entry matches
    }
  }
}

void Room::AddRandomEnemies() {
  for (CardCell* cell : game.scene.unitCells) {
    // One digit for each enemy class: "0100" only allows mages.
    const std::string& encounters = game.grid.points[cell->id].encounters;
    std::vector<int> allowedTypes;
    for (int type = 0; type < std::min<int>(encounters.size(), Dungeon::enemiesStats.size()); ++type) {
      if (encounters[type] != '0') allowedTypes.push_back(type);
    }
    if (allowedTypes.empty()) continue;

    const int type = allowedTypes[game.random.RandomIndex(allowedTypes.size())];
    const DungeonStat& stat = Dungeon::enemiesStats[type];
    const std::string& card = stat.listIDs[game.random.RandomIndex(stat.listIDs.size())];
    CardObjectUnitDungeon& enemy = AddEnemy(*game.cards.find(card), stat, type, *cell);
    enemy.SetIndex(static_cast<int>(enemyUnitsList.size()));
  }
}

CardObjectUnitDungeon& Room::AddHero(const DungeonStat& stat, int typeID, CardCell& cell) {
  playerUnit = &AddUnit(*game.cards.find(stat.onlyCard()), stat, typeID, heroTeam, cell);
  return *playerUnit;
}

CardObjectUnitDungeon& Room::AddEnemy(const CardInfo& card, const DungeonStat& stat, int typeID,
                                      CardCell& cell) {
  CardObjectUnitDungeon& enemy = AddUnit(card, stat, typeID, enemyTeam, cell);
  enemyUnitsList.push_back(&enemy);
  return enemy;
}

CardObjectUnitDungeon& Room::AddUnit(const CardInfo& card, const DungeonStat& stat, int typeID, int team,
                                     CardCell& cell) {
  auto* unit = game.make<CardObjectUnitDungeon>(*this, card, stat, typeID, team, cell);
  game.scene.Add(unit, game.scene.unitsContainer);
  unit->SetupInCell({.silent = true, .calcImmediately = false});
  return *unit;
}

void Room::CloseExitsAt(const CardCell& entry) {
  const auto allExits = exits;
  for (RoomExit* exit : allExits) {
    if (!isWithinCells(1, exit->position(), entry.position())) continue;
    std::erase(exits, exit);
    RemoveAndFree(*exit);
  }
}

void Room::RemoveAndFree(Entity& entity) {
  game.scene.Remove(&entity);
  game.discard(entity);
}

// Cells

CardCell& Room::cellOf(const RoomObject& object) const {
  CardCell* cell = cellAt({double(object.x), double(object.y)});
  if (!cell) CheckedReader(object.source).fail(object.name, "lies on no cell");
  return *cell;
}

CardCell* Room::cellAt(runtime::Point point) const {
  constexpr int tolerance = 30;  // pixels between the point and the cell's centre
  for (CardCell* cell : game.scene.unitCells) {
    if (FMath::Dist(cell->x, cell->y, point.x, point.y) <= tolerance) return cell;
  }
  return nullptr;
}

std::vector<CardCell*> Room::cellsWithin(int reach, runtime::Point point) const {
  std::vector<CardCell*> cells;
  for (CardCell* cell : game.scene.unitCells) {
    if (isWithinCells(reach, cell->position(), point)) cells.push_back(cell);
  }
  return cells;
}

std::vector<CardCell*> Room::freeCellsWithin(int reach, runtime::Point point) const {
  std::vector<CardCell*> cells = cellsWithin(reach, point);
  std::erase_if(cells, [](const CardCell* cell) { return cell->childCard != nullptr; });
  return cells;
}

std::vector<CardObjectUnitDungeon*> Room::unitsAround(runtime::Point point) const {
  std::vector<CardObjectUnitDungeon*> units;
  for (const CardCell* cell : cellsWithin(1, point)) {
    if (CardObjectUnitDungeon* unit = dungeonUnitOn(*cell)) units.push_back(unit);
  }
  return units;
}

std::vector<CardCell*> Room::entries(Side side) const {
  std::vector<CardCell*> cells;
  for (const Side entered : {Side::bottom, Side::right, Side::top, Side::left}) {
    if (side != Side::any && side != entered) continue;
    for (const int id : game.grid.startPoints[int(entered)]) cells.push_back(game.scene.unitCells[id]);
  }
  return cells;
}

runtime::Rectangle Room::area() const {
  constexpr double half = Game::MORV_SIZE / 2.0;
  runtime::Rectangle area;
  const auto includeCellAt = [&](double x, double y) {
    area = area.united({x - half, y - half, 2 * half, 2 * half});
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
