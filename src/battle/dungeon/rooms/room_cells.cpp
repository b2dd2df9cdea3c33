/*
 * Finds a room's cells by position, by distance or by entry side. The lookups by place scan the
 * scene's unit cells on each call and keep no result, so they follow the scene's current state. A
 * point may lie slightly off a cell's centre for an exact lookup, while the searches by radius
 * share one distance test.
 */
#include "battle/dungeon/rooms/room_cells.h"

#include <cmath>

#include "battle/board/grid.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/checked_reader.h"
#include "battle/game.h"

namespace battle {

bool isWithinCells(int reach, runtime::Point one, runtime::Point other) {
  const int distance = FMath::Dist(one.x, one.y, other.x, other.y);
  // A diagonal neighbour is about 1.41 cells away, so it needs a reach of 2.
  return distance <= reach * Game::MORV_SIZE;
}

Side sideOf(runtime::Point here, runtime::Point neighbour) {
  const runtime::Point direction = neighbour - here;
  const bool isHorizontal = std::abs(direction.x) > std::abs(direction.y);
  if (isHorizontal) return direction.x > 0 ? Side::right : Side::left;
  // Ties end up here: an exact diagonal counts as bottom or top, and two equal points give top.
  return direction.y > 0 ? Side::bottom : Side::top;
}

Side opposite(Side side) {
  // Without this, any (-1) would become (-1 + 2) % 4 = 1, which is right.
  if (side == Side::any) return Side::any;
  const int oppositeSide = (int(side) + 2) % 4;  // the sides are numbered around the room
  return Side(oppositeSide);
}

CardCell* RoomCells::at(runtime::Point point) const {
  constexpr int tolerance = 30;  // pixels between the point and the cell's centre
  for (CardCell* cell : game_.scene.unitCells) {
    const int distance = FMath::Dist(cell->x, cell->y, point.x, point.y);
    if (distance <= tolerance) return cell;
  }
  return nullptr;
}

CardCell& RoomCells::under(const RoomObject& object) const {
  CardCell* cell = at({double(object.x), double(object.y)});
  // This throws, so a null cell is never dereferenced below.
  if (!cell) CheckedReader(object.source).fail(object.name, "lies on no cell");
  return *cell;
}

std::vector<CardCell*> RoomCells::within(int reach, runtime::Point point) const {
  std::vector<CardCell*> cells;
  for (CardCell* cell : game_.scene.unitCells) {
    if (isWithinCells(reach, cell->position(), point)) cells.push_back(cell);
  }
  return cells;
}

std::vector<CardCell*> RoomCells::freeWithin(int reach, runtime::Point point) const {
  std::vector<CardCell*> freeCells;
  for (CardCell* cell : within(reach, point)) {
    const bool isFree = cell->childCard == nullptr;
    if (isFree) freeCells.push_back(cell);
  }
  return freeCells;
}

std::vector<CardCell*> RoomCells::entries(Side side) const {
  std::vector<CardCell*> cells;
  for (const Side entrySide : {Side::bottom, Side::right, Side::top, Side::left}) {
    const bool isWanted = side == Side::any || side == entrySide;
    if (!isWanted) continue;
    const std::vector<int>& cellIDs = game_.grid.startPoints[int(entrySide)];
    // The ids are indexes into unitCells, and a cell listed for two sides is returned twice.
    for (const int id : cellIDs) cells.push_back(game_.scene.unitCells[id]);
  }
  return cells;
}

}  // namespace battle
