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

// Reads the order of elements from a note's text, such as "key_0312". "key_0000" keeps the order that another
// note has set.
void ReadOrder(const std::string& puzzle, std::vector<int>& order) {
  const auto digits = puzzle.substr(std::min(puzzle.find('_'), puzzle.size() - 1) + 1);
  if (digits.empty() || digits == "0000") return;
  order.clear();
  for (const char digit : digits) {
    if (digit >= '0' && digit < '4') order.push_back(digit - '0');
  }
}

}  // namespace

bool isWithin(int reach, runtime::Point one, runtime::Point other) {
  return FMath::Dist(one.x, one.y, other.x, other.y) <= reach * Game::MORV_SIZE;
}

Side sideOf(runtime::Point here, runtime::Point neighbour) {
  const runtime::Point way = neighbour - here;
  if (std::abs(way.x) > std::abs(way.y)) return way.x > 0 ? Side::right : Side::left;
  return way.y > 0 ? Side::bottom : Side::top;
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
  AddRock(game);
  for (const RoomObject& object : game.grid.roomObjects) AddObject(object);
  AddGlow(game, area());
  AddDust(game);
  if (kind != boss) AddEnemies();
}

void Room::Clear() {
  guard_->alive = false;
  statuses.Clear();
  // Removes everything that isn't part of the interface. Effects are removed first, since they are attached
  // to units.
  const auto listed = game.scene.entityList();
  std::vector<Entity*> others;
  for (Entity* entity : listed) {
    if (entity->isOfInterface()) continue;
    if (auto* pooled = dynamic_cast<IRecycle*>(entity)) {
      pooled->Recycle();
    } else {
      others.push_back(entity);
    }
  }
  for (Entity* entity : others) {
    game.scene.Remove(entity);
    game.discard(*entity);
  }
  for (runtime::Container* layer :
       {game.scene.groundContainer, game.scene.cellsContainer, game.scene.containerLights}) {
    if (layer) layer->removeChildren();
  }
}

// Reading the map

void Room::AddObject(const RoomObject& object) {
  const runtime::Point point{double(object.x), double(object.y)};
  Scene& scene = game.scene;
  const auto cell = [&]() -> CardCell& {
    if (CardCell* cell = cellAt(point)) return *cell;
    CheckedReader(object.source).fail(object.name, "lies on no cell");
  };
  switch (object.kind) {
    case RoomObject::tile:
      if (object.type == exitTile) {
        exits.push_back(scene.Add(game.make<RoomExit>(object), scene.cellsContainer));
      } else {
        AddTile(game, object);
      }
      if (runtime::holds(debuffTiles, object.name)) dungeonDebuffs.push_back(point);
      break;
    case RoomObject::chest:
      if (kind == treasure) {
        AddPrize(*this, cell(), "chest_gold");
      } else {
        treasures.push_back(scene.Add(game.make<DungeonTreasure>(*this, object), scene.cellsContainer));
      }
      break;
    case RoomObject::key:
      ReadOrder(object.puzzle, dungeonKey);
      keys.push_back(std::make_unique<DungeonKey>(*this, object));
      break;
    case RoomObject::trigger:
      triggers.push_back(std::make_unique<DungeonTrigger>(*this, object));
      break;
    case RoomObject::trap:
      traps.insert(traps.begin(), scene.Add(game.make<DungeonTrap>(*this, object), scene.cellsContainer));
      break;
    case RoomObject::boss:
      if (kind != boss) break;
      const CardInfo& card = *game.cards.find(mode.dungeon.bossName);
      for (const auto& tier : Dungeon::bossesStats) {
        for (std::size_t type = 0; type < tier.size(); ++type) {
          if (tier[type].listIDs[0] == card.name)
            AddUnit(card, tier[type], static_cast<int>(type), 1, cell());
        }
      }
      break;
  }
}

void Room::AddEnemies() {
  for (CardCell* cell : game.scene.unitCells) {
    const std::string& encounters = game.grid.points[cell->id].encounters;
    std::vector<int> allowed;
    for (int type = 0; type < std::min<int>(encounters.size(), Dungeon::enemiesStats.size()); ++type) {
      if (encounters[type] != '0') allowed.push_back(type);
    }
    if (allowed.empty()) continue;
    const int type = allowed[game.random.RandomIndex(allowed.size())];
    const DungeonStat& stat = Dungeon::enemiesStats[type];
    const std::string& card = stat.listIDs[game.random.RandomIndex(stat.listIDs.size())];
    AddUnit(*game.cards.find(card), stat, type, 1, *cell).SetIndex(static_cast<int>(enemyUnitsList.size()));
  }
}

CardObjectUnitDungeon& Room::AddUnit(const CardInfo& card, const DungeonStat& stat, int typeID, int team,
                                     CardCell& cell) {
  auto* unit = game.make<CardObjectUnitDungeon>(*this, card, stat, typeID, team, cell);
  game.scene.Add(unit, game.scene.unitsContainer);
  unit->SetupInCell({.silent = true, .calcImmediately = false});
  if (team == 0) {
    playerUnit = unit;
  } else {
    enemyUnitsList.push_back(unit);
  }
  return *unit;
}

void Room::CloseExitsAt(const CardCell& entry) {
  for (std::size_t i = exits.size(); i-- > 0;) {
    if (!isWithin(1, exits[i]->position(), entry.position())) continue;
    game.scene.Remove(exits[i]);
    game.discard(*exits[i]);
    exits.erase(exits.begin() + static_cast<std::ptrdiff_t>(i));
  }
}

// Cells

CardCell* Room::cellAt(runtime::Point point) const {
  constexpr int reach = 30;
  const auto& cells = game.scene.unitCells;
  const auto cell = std::ranges::find_if(
      cells, [&](const CardCell* cell) { return FMath::Dist(cell->x, cell->y, point.x, point.y) <= reach; });
  return cell == cells.end() ? nullptr : *cell;
}

std::vector<CardCell*> Room::cellsWithin(int reach, runtime::Point point) const {
  std::vector<CardCell*> cells;
  for (CardCell* cell : game.scene.unitCells) {
    if (isWithin(reach, cell->position(), point)) cells.push_back(cell);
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
  for (int i = 0; i < 4; ++i) {
    if (side != Side::any && int(side) != i) continue;
    for (const int id : game.grid.startPoints[i]) cells.push_back(game.scene.unitCells[id]);
  }
  return cells;
}

runtime::Rectangle Room::area() const {
  constexpr double half = Game::MORV_SIZE / 2.0;
  runtime::Rectangle area;
  const auto add = [&](double x, double y) { area = area.united({x - half, y - half, 2 * half, 2 * half}); };
  for (const CardCell* cell : game.scene.cells) add(cell->x, cell->y);
  for (const RoomObject& object : game.grid.roomObjects) {
    if (object.kind == RoomObject::tile && object.type == exitTile)
      add(object.x, object.y);  // includes exits that CloseExitsAt has removed
  }
  return area;
}

}  // namespace battle
