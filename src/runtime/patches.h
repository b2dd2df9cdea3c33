// Finds the parts of a frame that differ from the last one, so that only these are redrawn.
#pragma once

#include <vector>

#include "runtime/frame_changes.h"

namespace runtime {

class Patches {
 public:
  // Returns what must be drawn to turn the last frame into the new one, or all of `wholeFrame` if that is as
  // fast. `wholeFrame` looks like the new frame, but may have fewer quads, see StillPictures.
  const Frame& changedParts(const FrameChanges& changes, const Frame& wholeFrame);

 private:
  struct Cells {  // a box of cells, from column `left` up to `right`, and from row `top` up to `bottom`
    int left, top, right, bottom;
  };

  void markChangedCells(const FrameChanges& changes);
  template <class Differs>
  void markQuads(const Frame& frame, Differs differs);
  void coverMarkedCells();
  void addMarkedRun(const Frame::Box& run);
  void collectParts(const Frame& wholeFrame);
  void addFilter(const Frame& wholeFrame, std::size_t firstBatch, std::size_t endBatch);
  void addParts(const Frame& wholeFrame, const Frame::Batch& batch);
  void addMarkedParts(const Frame& wholeFrame, int quad, const Frame::Batch& batch);

  static Cells cellsOf(const Frame& frame, int quad);
  bool areAllMarked(const Cells& cells) const;
  void markCells(const Cells& cells);

  int columns_ = 0, rows_ = 0, numMarkedCells_ = 0;
  std::vector<char> cells_;              // for each cell of the target, whether something differs there
  std::vector<Frame::Box> markedBoxes_;  // cover the marked cells, and don't overlap
  Frame parts_;                          // what must be redrawn
};

}  // namespace runtime
