#include "runtime/marked_cells.h"

#include <algorithm>
#include <cstring>

namespace runtime {

static constexpr int cellSize = 8;  // in pixels

// The columns and rows of the cells that a box touches. `right` and `bottom` are after the last ones.
static inline Frame::Box cellsOf(const Frame::Box& box) {
  return {.left = box.left / cellSize,
          .top = box.top / cellSize,
          .right = (box.right + cellSize - 1) / cellSize,  // rounded up
          .bottom = (box.bottom + cellSize - 1) / cellSize};
}

void MarkedCells::clear(int width, int height) {
  const Frame::Box cells = cellsOf({0, 0, width, height});
  columns_ = cells.right;
  rows_ = cells.bottom;
  isMarked_.assign(static_cast<std::size_t>(columns_) * rows_, false);
}

void MarkedCells::mark(const Frame::Box& box) {
  const Frame::Box cells = cellsOf(box);
  for (int row = cells.top; row < cells.bottom; ++row) {
    const auto firstCell = isMarked_.begin() + row * columns_ + cells.left;
    std::fill_n(firstCell, cells.right - cells.left, true);
  }
}

void MarkedCells::findBoxes() {
  boxes_.clear();
  numMarked_ = 0;
  for (int row = 0; row < rows_; ++row) {
    const auto rowStart = isMarked_.begin() + row * columns_;
    const auto rowEnd = rowStart + columns_;
    auto runStart = std::find(rowStart, rowEnd, true);
    while (runStart != rowEnd) {
      const auto runEnd = std::find(runStart, rowEnd, false);
      const int firstColumn = static_cast<int>(runStart - rowStart);
      const int endColumn = static_cast<int>(runEnd - rowStart);
      numMarked_ += endColumn - firstColumn;
      addRun({.left = firstColumn * cellSize,
              .top = row * cellSize,
              .right = endColumn * cellSize,
              .bottom = (row + 1) * cellSize});
      runStart = std::find(runEnd, rowEnd, true);
    }
  }
}

// Adds a run of marked cells in a row. If the row above has the same run, its box grows downwards.
void MarkedCells::addRun(const Frame::Box& run) {
  const auto isSameRunAbove = [&](const Frame::Box& box) {
    return box.bottom == run.top && box.left == run.left && box.right == run.right;
  };
  const auto boxAbove = std::ranges::find_if(boxes_, isSameRunAbove);
  if (boxAbove == boxes_.end()) {
    boxes_.push_back(run);
  } else {
    boxAbove->bottom = run.bottom;
  }
}

// Searches each row for a cell that isn't marked.
bool MarkedCells::contain(const Frame::Box& box) const {
  const Frame::Box cells = cellsOf(box);
  for (int row = cells.top; row < cells.bottom; ++row) {
    const char* const firstCell = isMarked_.data() + row * columns_ + cells.left;
    const bool hasUnmarkedCell = std::memchr(firstCell, false, cells.right - cells.left);
    if (hasUnmarkedCell) return false;
  }
  return true;
}

}  // namespace runtime
