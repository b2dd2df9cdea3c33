// Finds the parts of a frame that differ from the last one, so that only these are redrawn.
#pragma once

#include "runtime/frame_changes.h"
#include "runtime/marked_cells.h"

namespace runtime {

class Patches {
 public:
  // Returns what must be drawn to turn the last frame into the new one, or all of `wholeFrame` if that is as
  // fast. `wholeFrame` looks like the new frame, but may have fewer quads, see StillPictures.
  const Frame& changedParts(const FrameChanges& changes, const Frame& wholeFrame);

 private:
  void markChanges(const FrameChanges& changes);
  template <class Differs>
  void markQuads(const Frame& frame, Differs differs);
  void collectParts(const Frame& wholeFrame);
  void addFilter(const Frame& wholeFrame, std::size_t firstBatch, std::size_t endBatch);
  void addParts(const Frame& wholeFrame, const Frame::Batch& batch);
  void addMarkedParts(const Frame& wholeFrame, int quad, const Frame::Batch& batch);

  MarkedCells changedCells_;
  Frame parts_;  // what must be redrawn
};

}  // namespace runtime
