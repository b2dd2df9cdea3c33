#include "battle/dungeon/ways.h"

#include <algorithm>

#include "battle/cards/card_cell.h"

namespace battle {

Ways::Ways(CardCell& start, const IsWalkable& isWalkable, const CardCell* goalOnly) {
  stops_.push_back({.cell = &start, .previous = -1, .steps = 0});
  // The loop also visits the stops that it adds.
  for (int i = 0; i < static_cast<int>(stops_.size()); ++i) {
    const Stop stop = stops_[i];
    if (stop.cell == goalOnly) continue;
    for (CardCell* neighbour : stop.cell->connections) {
      const bool isNew = neighbour && indexOf(*neighbour) < 0;
      if (isNew && (neighbour == goalOnly || isWalkable(*neighbour)))
        stops_.push_back({.cell = neighbour, .previous = i, .steps = stop.steps + 1});
    }
  }
}

int Ways::indexOf(const CardCell& cell) const {
  const auto stop = std::ranges::find(stops_, &cell, &Stop::cell);
  return stop == stops_.end() ? -1 : static_cast<int>(stop - stops_.begin());
}

std::vector<CardCell*> Ways::pathTo(const CardCell& goal) const {
  std::vector<CardCell*> path;
  // Follows the path backwards, from the goal to the start, whose index is 0.
  for (int i = indexOf(goal); i > 0; i = stops_[i].previous) path.push_back(stops_[i].cell);
  std::ranges::reverse(path);
  return path;
}

std::vector<CardCell*> Ways::cellsWithin(int steps) const {
  std::vector<CardCell*> cells;
  for (const Stop& stop : stops_) {
    if (stop.steps > 0 && stop.steps <= steps) cells.push_back(stop.cell);
  }
  return cells;
}

}  // namespace battle
