// Shortest paths between the cells of a room, without diagonal steps.
#pragma once

#include <functional>
#include <vector>

namespace battle {

class CardCell;

// One breadth-first search finds the ways to all cells that can be reached from a start.
class Ways {
 public:
  using IsWalkable = std::function<bool(const CardCell& cell)>;
  // Paths may end on `goalOnly` even if it isn't walkable, but never lead across it.
  Ways(CardCell& start, const IsWalkable& isWalkable, const CardCell* goalOnly = nullptr);

  // Returns the path to a cell, without the start. It is empty if the cell can't be reached.
  std::vector<CardCell*> pathTo(const CardCell& goal) const;
  // Returns all cells that can be reached in this number of steps, nearest first, without the start.
  std::vector<CardCell*> cellsWithin(int steps) const;

 private:
  struct Stop {
    CardCell* cell;
    int previous;  // index in `stops_` of the cell before this one on the path; -1 for the start
    int steps;     // from the start
  };
  int indexOf(const CardCell& cell) const;  // index in `stops_`; -1 if the cell can't be reached

  std::vector<Stop> stops_;  // all cells that can be reached, nearest first; begins with the start
};

}  // namespace battle
