#include "battle/dungeon/ways.h"

#include <algorithm>

#include "battle/cards/card_cell.h"

namespace battle {

// A breadth-first search: the loop also visits the stops that it adds.
Ways::Ways(CardCell& start, const IsWalkable& isWalkable, const CardCell* goalOnly) {
  stops_.push_back({.cell = &start, .previous = -1, .steps = 0});
  for (int i = 0; i < static_cast<int>(stops_.size()); ++i) {
    const Stop stop = stops_[i];          // a copy, because push_back can move the entries in memory
    if (stop.cell == goalOnly) continue;  // no path leads across this cell
    for (CardCell* neighbour : stop.cell->connections) {
      if (!neighbour) continue;
      const bool isFoundAlready = indexOf(*neighbour) >= 0;
      if (isFoundAlready) continue;
      const bool canBeEntered = neighbour == goalOnly || isWalkable(*neighbour);
      if (canBeEntered) stops_.push_back({.cell = neighbour, .previous = i, .steps = stop.steps + 1});
    }
  }
}

int Ways::indexOf(const CardCell& cell) const {
  for (int i = 0; i < static_cast<int>(stops_.size()); ++i) {
    if (stops_[i].cell == &cell) return i;
  }
  return -1;
}

std::vector<CardCell*> Ways::pathTo(const CardCell& goal) const {
  std::vector<CardCell*> path;
  // Follows the path backwards, from the goal to the start, whose index is 0.
  int index = indexOf(goal);
  while (index > 0) {
    const Stop& stop = stops_[index];
    path.push_back(stop.cell);
    index = stop.previous;
  }
  std::ranges::reverse(path);
  return path;
}

std::vector<CardCell*> Ways::cellsWithin(int steps) const {
  std::vector<CardCell*> cells;
  for (const Stop& stop : stops_) {
    const bool isStart = stop.steps == 0;
    if (!isStart && stop.steps <= steps) cells.push_back(stop.cell);
  }
  return cells;
}

}  // namespace battle
