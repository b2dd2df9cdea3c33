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

// The part of an axis-aligned quad that is in the box.
Frame::Quad partOf(const Frame::Quad& quad, const Frame::Box& box) {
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

// The batches of a filter first draw its input, and then its result. Returns the index of the first batch
// after them.
std::size_t endOfFilter(const std::vector<Frame::Batch>& batches, std::size_t firstBatch) {
  std::size_t i = firstBatch;
  while (i < batches.size() && batches[i].isFilterInput()) ++i;
  while (i < batches.size() && batches[i].isFilterResult()) ++i;
  return i;
}

}  // namespace

const Frame& Patches::changedParts(const FrameChanges& changes, const Frame& wholeFrame) {
  markChanges(changes);
  const bool isMostlyChanged = changedCells_.numMarked() > changedCells_.numCells() * 3 / 4;
  if (isMostlyChanged) return wholeFrame;

  collectParts(wholeFrame);  // into `parts_`
  // Redrawing only some boxes takes more batches, because a rotated quad needs one for each box. As a rough
  // limit, the extra batches may take as long as drawing every cell once.
  constexpr int cellsPerBatch = 40;  // starting a batch takes a driver as long as drawing this many cells
  const auto numExtraBatches = std::ssize(parts_.batches) - std::ssize(wholeFrame.batches);
  const bool isWholeFrameFaster = numExtraBatches > changedCells_.numCells() / cellsPerBatch;
  return isWholeFrameFaster ? wholeFrame : parts_;
}

// Marks the cells where a quad of the last frame was removed, or the new frame has a new one.
void Patches::markChanges(const FrameChanges& changes) {
  const Frame::Box& target = changes.newFrame->clips[Frame::wholeTarget];  // the box of the whole stage
  changedCells_.clear(target.right, target.bottom);
  const auto isRemoved = [&](int oldQuad) { return changes.newIndexOfOld[oldQuad] < 0; };
  const auto isNew = [&](int newQuad) { return changes.isNew[newQuad]; };
  markQuads(*changes.oldFrame, isRemoved);
  markQuads(*changes.newFrame, isNew);
  changedCells_.findBoxes();
}

// Marks the cells of all quads that differ. Each filter has two groups of quads: first its input, which isn't
// visible itself, and then its result. If any quad of the input differs, the whole result is marked.
template <class Differs>
void Patches::markQuads(const Frame& frame, Differs differs) {
  bool inputDiffers = false;  // whether the input of the latest filter differs
  for (int i = 0; i < frame.numQuads; ++i) {
    const Frame::Batch& batch = frame.batchOf(i);
    if (batch.isFilterInput()) {
      const bool isFirstOfFilter = i == 0 || !frame.batchOf(i - 1).isFilterInput();
      if (isFirstOfFilter) inputDiffers = false;  // forgets the previous filter
      if (differs(i)) inputDiffers = true;
    } else {
      const bool showsChangedInput = inputDiffers && batch.isFilterResult();
      if (showsChangedInput || differs(i)) changedCells_.mark(frame.boundsOf(i));
    }
  }
}

// Collects the quads and parts of quads that are in marked cells, in `parts_`.
void Patches::collectParts(const Frame& wholeFrame) {
  parts_.startLike(wholeFrame);
  const std::vector<Frame::Batch>& batches = wholeFrame.batches;
  std::size_t i = 0;
  while (i < batches.size()) {
    const bool beginsFilter = batches[i].isFilterInput() || batches[i].isFilterResult();
    if (beginsFilter) {
      const std::size_t end = endOfFilter(batches, i);
      addFilter(wholeFrame, i, end);
      i = end;
    } else {
      addParts(wholeFrame, batches[i]);
      ++i;
    }
  }
}

// Adds the batches of one filter, from `firstBatch` up to `endBatch`, unless no part of its result must be
// redrawn.
void Patches::addFilter(const Frame& wholeFrame, std::size_t firstBatch, std::size_t endBatch) {
  const Frame::End endBefore = parts_.end();
  bool isResultRedrawn = false;
  for (std::size_t i = firstBatch; i < endBatch; ++i) {
    const Frame::Batch& batch = wholeFrame.batches[i];
    const int numQuadsBeforeBatch = parts_.numQuads;
    addParts(wholeFrame, batch);
    const bool hasParts = parts_.numQuads > numQuadsBeforeBatch;
    if (hasParts && batch.isFilterResult()) isResultRedrawn = true;
  }
  if (!isResultRedrawn) parts_.removeAfter(endBefore);  // the input isn't needed, either
}

// Adds the batch's quads to `parts_`, as far as they are in marked cells.
void Patches::addParts(const Frame& wholeFrame, const Frame::Batch& batch) {
  if (batch.clearsLayer()) {  // has no quads, but must be there before the quads of the next batches
    parts_.beginBatch(batch);
    return;
  }

  const int endQuad = batch.firstQuad + batch.numQuads;
  for (int i = batch.firstQuad; i < endQuad; ++i) {
    // A filter needs all of its input, since it also reads around the pixels that it draws.
    if (batch.isFilterInput() || changedCells_.contain(wholeFrame.boundsOf(i))) {
      parts_.addToBatchLike(batch, wholeFrame.quads[i]);
    } else {
      addMarkedParts(wholeFrame, i, batch);
    }
  }
}

// Adds the parts of the quad that are in marked cells.
void Patches::addMarkedParts(const Frame& wholeFrame, int quadIndex, const Frame::Batch& batch) {
  const Frame::Quad& quad = wholeFrame.quads[quadIndex];
  const Frame::Box bounds = wholeFrame.boundsOf(quadIndex);
  for (const Frame::Box& box : changedCells_.boxes()) {
    if (!overlap(bounds, box)) continue;
    if (isAxisAligned(quad)) {
      parts_.addToBatchLike(batch, partOf(quad, box));
      continue;
    }

    // A rotated quad can't be cut, but it can be clipped. For this, `parts_` gets a new clip, after those
    // of the whole frame.
    const Frame::Box& oldClip = wholeFrame.clips[batch.clip];
    const auto indexOfNewClip = static_cast<int>(parts_.clips.size());
    parts_.clips.push_back(intersection(box, oldClip));
    Frame::Batch clippedBatch = batch;
    clippedBatch.clip = indexOfNewClip;
    parts_.addToBatchLike(clippedBatch, quad);
  }
}

}  // namespace runtime
