// Finds the parts of a frame that differ from the last one, so that only these are redrawn.
#pragma once

#include "runtime/frame_changes.h"
#include "runtime/marked_cells.h"

namespace runtime {

// Marks the cells of the stage whose content has changed. Then collects everything that is drawn there: quads
// that cross the edge of the marked cells are cut or clipped.
class Patches {
 public:
  // Returns what must be drawn to turn the last frame into the new one, or null if it is as fast to draw all
  // of `wholeFrame`. That frame looks like the new one, but may have fewer quads, see StillPictures.
  const Frame* find(const FrameChanges& changes, const Frame& wholeFrame);

 private:
  void markChanges(const FrameChanges& changes);
  template <class Differs>
  void markQuads(const Frame& frame, Differs differs);
  void redrawGroup(const Frame& wholeFrame, std::size_t firstBatch, std::size_t endBatch);
  void redrawMarkedCells(const Frame& wholeFrame, const Frame::Batch& batch);
  void redrawCut(const Frame::Quad& quad, const Frame::Batch& batch, const Frame::Box& cells);

  MarkedCells changedCells_;
  Frame redrawn_;  // the result of `find`
};

}  // namespace runtime
