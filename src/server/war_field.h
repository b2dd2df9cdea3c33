// The field of a clan war: a few hexagons, some of which nobody can enter.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "core/hex.h"

namespace server {

class WarField {
 public:
  using Cell = core::OffsetCoord;

  // `packed` is the field in the format of clients: the compressed file of a tile editor.
  explicit WarField(const std::string& packed);
  WarField(int size, std::vector<bool> free) : size_(size), free_(std::move(free)) {}  // cells row by row

  std::size_t indexOf(Cell cell) const { return static_cast<std::size_t>(cell.row * size_ + cell.col); }
  bool isFree(Cell cell) const;               // false if it is blocked, or not on the field
  std::vector<Cell> around(Cell cell) const;  // its free neighbours
  // Returns the number of steps to each cell, by the cell's index. It is `unreachable`, which is more than
  // any path has, if no path leads there.
  std::vector<int> stepsFrom(Cell start) const;
  static constexpr int unreachable = 1 << 16;
  bool isConnected() const;  // whether paths lead from each free cell to all others

 private:
  int size_;  // as many columns as rows
  std::vector<bool> free_;
};

// A new field, on which both teams meet in the third turn
struct DrawnField {
  int size;
  std::string land;  // "sand", "grass", "lava" or "snow"
  std::string packed;
  std::vector<WarField::Cell> starts;  // of the blue team, then of the red one
};
using PickRandom = std::function<std::uint32_t(std::size_t end)>;  // returns a random number below `end`
DrawnField drawField(std::size_t teamSize, const PickRandom& pick);

}  // namespace server
