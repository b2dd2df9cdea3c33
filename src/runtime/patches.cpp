#include "runtime/patches.h"

#include <algorithm>

namespace runtime {

namespace {

bool isAxisAligned(const Frame::Quad& quad) {
  const auto& [topLeft, topRight, bottomLeft, bottomRight] = quad;
  return topLeft.x == bottomLeft.x && topLeft.y == topRight.y && topRight.x == bottomRight.x &&
         bottomLeft.y == bottomRight.y;
}

bool overlap(const Frame::Box& one, const Frame::Box& other) {
  return one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom;
}

Frame::Box intersection(const Frame::Box& one, const Frame::Box& other) {
  return {.left = std::max(one.left, other.left),
          .top = std::max(one.top, other.top),
          .right = std::min(one.right, other.right),
          .bottom = std::min(one.bottom, other.bottom)};
}

// Cuts off what is outside the box. The quad must be axis-aligned.
Frame::Quad cutTo(const Frame::Box& box, const Frame::Quad& quad) {
  const Frame::Corner& topLeft = quad[0];
  const Frame::Corner& bottomRight = quad[3];
  Frame::Quad part = quad;
  for (Frame::Corner& corner : part) {
    corner.x = std::clamp(corner.x, float(box.left), float(box.right));
    corner.y = std::clamp(corner.y, float(box.top), float(box.bottom));
    // The texture coordinates move by the same share as the corner.
    const float shareX = (corner.x - topLeft.x) / (bottomRight.x - topLeft.x);
    const float shareY = (corner.y - topLeft.y) / (bottomRight.y - topLeft.y);
    corner.u = topLeft.u + (bottomRight.u - topLeft.u) * shareX;
    corner.v = topLeft.v + (bottomRight.v - topLeft.v) * shareY;
  }
  return part;
}

// Divides the frame into groups of batches that depend on each other, and calls `handle` with the first batch
// of each group and the one after its last. The batches of a filter are a group: first those that draw its
// input, which isn't visible itself, and then those that draw the result. Any other batch is alone.
template <class Handle>
void forEachGroup(const Frame& frame, Handle handle) {
  const std::vector<Frame::Batch>& batches = frame.batches();
  std::size_t first = 0;
  while (first < batches.size()) {
    std::size_t end = first;
    while (end < batches.size() && batches[end].isFilterInput()) ++end;
    while (end < batches.size() && batches[end].isFilterResult()) ++end;
    const bool isFilter = end > first;
    if (!isFilter) ++end;
    handle(first, end);
    first = end;
  }
}

}  // namespace

const Frame* Patches::find(const FrameChanges& changes, const Frame& wholeFrame) {
  markChanges(changes);
  const bool isMostlyChanged = changedCells_.numMarked() > changedCells_.numCells() * 3 / 4;
  if (isMostlyChanged) return nullptr;

  redrawn_.startLike(wholeFrame);
  forEachGroup(wholeFrame, [&](std::size_t firstBatch, std::size_t endBatch) {
    redrawGroup(wholeFrame, firstBatch, endBatch);
  });
  // Redrawing only some boxes takes more batches, because a rotated quad needs one for each box. As a rough
  // limit, the extra batches may take as long as drawing every cell once.
  constexpr int cellsPerBatch = 40;  // starting a batch takes a driver as long as drawing this many cells
  const auto numExtraBatches = std::ssize(redrawn_.batches()) - std::ssize(wholeFrame.batches());
  const bool isWholeFrameFaster = numExtraBatches > changedCells_.numCells() / cellsPerBatch;
  return isWholeFrameFaster ? nullptr : &redrawn_;
}

// Marks the cells where a quad of the last frame was removed, or the new frame has a new one.
void Patches::markChanges(const FrameChanges& changes) {
  const Frame::Box& stage = changes.newFrame().clip(Frame::wholeTarget);
  changedCells_.clear(stage.right, stage.bottom);
  markQuads(changes.oldFrame(), [&](int quad) { return changes.isRemoved(quad); });
  markQuads(changes.newFrame(), [&](int quad) { return changes.isNew(quad); });
  changedCells_.findBoxes();
}

// Marks the cells of all visible quads that differ. If any quad of a filter's input differs, its whole result
// is marked.
template <class Differs>
void Patches::markQuads(const Frame& frame, Differs differs) {
  forEachGroup(frame, [&](std::size_t firstBatch, std::size_t endBatch) {
    bool inputDiffers = false;
    for (std::size_t i = firstBatch; i < endBatch; ++i) {
      const Frame::Batch& batch = frame.batches()[i];
      for (int quad = batch.firstQuad; quad < batch.endQuad(); ++quad) {
        if (!inputDiffers && !differs(quad)) continue;
        if (batch.isFilterInput()) {
          inputDiffers = true;
        } else {
          changedCells_.mark(frame.boundsOf(quad));
        }
      }
    }
  });
}

// Adds what the group draws in marked cells.
void Patches::redrawGroup(const Frame& wholeFrame, std::size_t firstBatch, std::size_t endBatch) {
  const Frame::End endBefore = redrawn_.end();
  bool isVisible = false;
  for (std::size_t i = firstBatch; i < endBatch; ++i) {
    const Frame::Batch& batch = wholeFrame.batches()[i];
    if (batch.isFilterInput()) {
      // A filter needs all of its input, since it also reads around the pixels that it draws.
      redrawn_.append(wholeFrame, batch);
      continue;
    }
    const int numQuadsBefore = redrawn_.numQuads();
    redrawMarkedCells(wholeFrame, batch);
    if (redrawn_.numQuads() > numQuadsBefore) isVisible = true;
  }
  if (!isVisible) redrawn_.removeAfter(endBefore);  // the input isn't needed, either
}

// Adds the batch's quads as far as they are in marked cells.
void Patches::redrawMarkedCells(const Frame& wholeFrame, const Frame::Batch& batch) {
  for (int i = batch.firstQuad; i < batch.endQuad(); ++i) {
    const Frame::Quad& quad = wholeFrame.quads()[i];
    const Frame::Box bounds = wholeFrame.boundsOf(i);
    if (changedCells_.contain(bounds)) {
      redrawn_.addToBatchLike(batch, quad);
      continue;
    }
    for (const Frame::Box& cells : changedCells_.boxes()) {
      if (overlap(bounds, cells)) redrawCut(quad, batch, cells);
    }
  }
}

// Adds the part of the quad that is in these cells.
void Patches::redrawCut(const Frame::Quad& quad, const Frame::Batch& batch, const Frame::Box& cells) {
  if (isAxisAligned(quad)) {
    redrawn_.addToBatchLike(batch, cutTo(cells, quad));
    return;
  }
  // A rotated quad can't be cut, but it can be clipped.
  Frame::Batch clippedBatch = batch;
  clippedBatch.clip = redrawn_.findOrAdd(intersection(cells, redrawn_.clipOf(batch)));
  redrawn_.addToBatchLike(clippedBatch, quad);
}

}  // namespace runtime
