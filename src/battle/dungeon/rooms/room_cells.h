// The cells of a room: which ones are at a place, near it or at the entrances.
#pragma once

#include <vector>

#include "runtime/geometry.h"

namespace battle {

class CardCell;
class Game;
struct RoomObject;

// Sides of a room, with the numbers that the map reader uses
enum class Side { any = -1, bottom, right, top, left };
Side sideOf(runtime::Point here, runtime::Point neighbour);  // where the neighbour is, seen from here
Side opposite(Side side);

// Whether the distance of two points, in a straight line, is at most `reach` cells
bool isWithinCells(int reach, runtime::Point one, runtime::Point other);

// All functions only find unit cells, in the order of their ids. `reach` is a radius in cells: 1 covers a
// cell and its four neighbours.
class RoomCells {
 public:
  explicit RoomCells(Game& game) : game_(game) {}

  CardCell* at(runtime::Point point) const;         // null if there is none
  CardCell& under(const RoomObject& object) const;  // throws std::runtime_error if there is none
  std::vector<CardCell*> within(int reach, runtime::Point point) const;
  std::vector<CardCell*> freeWithin(int reach, runtime::Point point) const;
  // Returns the cells where the hero may enter from this side, or from any side with Side::any.
  std::vector<CardCell*> entries(Side side) const;

 private:
  Game& game_;
};

}  // namespace battle
