// Marks the parts of the stage that must be redrawn.
#pragma once

#include <vector>

#include "runtime/frame.h"

namespace runtime {

// The stage is divided into small square cells. Boxes are in pixels.
class MarkedCells {
 public:
  void clear(int width, int height);  // removes all marks, and adapts to a stage of this size
  void mark(const Frame::Box& box);   // marks the cells that the box touches
  void findBoxes();                   // sets `boxes` and `numMarked`, once all cells are marked

  int numCells() const { return static_cast<int>(isMarked_.size()); }
  int numMarked() const { return numMarked_; }
  // Cover the marked cells, and don't overlap
  const std::vector<Frame::Box>& boxes() const { return boxes_; }
  bool contain(const Frame::Box& box) const;  // whether all cells that the box touches are marked

 private:
  void addRun(const Frame::Box& run);

  int columns_ = 0, rows_ = 0, numMarked_ = 0;
  std::vector<char> isMarked_;  // row by row
  std::vector<Frame::Box> boxes_;
};

}  // namespace runtime
