#include "battle/dungeon/ways.h"

#include <algorithm>

#include "battle/cards/card_cell.h"

namespace battle {

Ways::Ways(CardCell& start, const IsWalkable& isWalkable, const CardCell* goalOnly) {
  stops_.push_back({&start, -1, 0});
  for (int i = 0; i < static_cast<int>(stops_.size()); ++i) {
    const Stop stop = stops_[i];
    if (stop.cell == goalOnly) continue;
    for (CardCell* next : stop.cell->connections) {
      if (next && find(*next) < 0 && (next == goalOnly || isWalkable(*next))) {
        stops_.push_back({next, i, stop.steps + 1});
      }
    }
  }
}

int Ways::find(const CardCell& cell) const {
  const auto stop = std::ranges::find(stops_, &cell, &Stop::cell);
  return stop == stops_.end() ? -1 : static_cast<int>(stop - stops_.begin());
}

std::vector<CardCell*> Ways::pathTo(const CardCell& goal) const {
  std::vector<CardCell*> way;
  for (int i = find(goal); i > 0; i = stops_[i].from) way.push_back(stops_[i].cell);
  std::ranges::reverse(way);
  return way;
}

std::vector<CardCell*> Ways::cellsWithin(int steps) const {
  std::vector<CardCell*> cells;
  for (const Stop& stop : stops_) {
    if (stop.steps > 0 && stop.steps <= steps) cells.push_back(stop.cell);
  }
  return cells;
}

}  // namespace battle
