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
  // A way may end at `goalOnly`, but never leads over it.
  Ways(CardCell& start, const IsWalkable& isWalkable, const CardCell* goalOnly = nullptr);

  std::vector<CardCell*> to(const CardCell& goal) const;  // without the start; empty: there is no way
  std::vector<CardCell*> within(int steps) const;         // the nearest first, without the start

 private:
  struct Stop {
    CardCell* cell;
    int from;  // index of the previous stop
    int steps;
  };
  int find(const CardCell& cell) const;  // index in `stops_`; -1: not reached

  std::vector<Stop> stops_;  // the nearest first
};

}  // namespace battle
