#include "runtime/patches.h"

#include <algorithm>
#include <cstring>

namespace runtime {

namespace {

constexpr int cellSize = 8;  // in pixels

bool isAxisAligned(const Frame::Quad& quad) {
  return quad[0].x == quad[2].x && quad[0].y == quad[1].y && quad[1].x == quad[3].x && quad[2].y == quad[3].y;
}

bool overlap(const Frame::Box& one, const Frame::Box& other) {
  return one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom;
}

Frame::Box intersection(const Frame::Box& one, const Frame::Box& other) {
  return {std::max(one.left, other.left), std::max(one.top, other.top), std::min(one.right, other.right),
          std::min(one.bottom, other.bottom)};
}

// The part of an axis-aligned quad that is in the box.
Frame::Quad partOf(const Frame::Quad& quad, const Frame::Box& box) {
  const Frame::Corner &topLeft = quad[0], &bottomRight = quad[3];
  Frame::Quad part = quad;
  for (Frame::Corner& corner : part) {
    corner.x = std::clamp(corner.x, float(box.left), float(box.right));
    corner.y = std::clamp(corner.y, float(box.top), float(box.bottom));
    const float shareX = (corner.x - topLeft.x) / (bottomRight.x - topLeft.x);
    const float shareY = (corner.y - topLeft.y) / (bottomRight.y - topLeft.y);
    corner.u = topLeft.u + (bottomRight.u - topLeft.u) * shareX;
    corner.v = topLeft.v + (bottomRight.v - topLeft.v) * shareY;
  }
  return part;
}

}  // namespace

const Frame& Patches::changedParts(const FrameChanges& changes, const Frame& wholeFrame) {
  markChangedCells(changes);
  coverMarkedCells();  // with `markedBoxes_`, and counts them
  const int numCells = static_cast<int>(cells_.size());
  const bool isMostlyChanged = numMarkedCells_ > numCells * 3 / 4;
  if (isMostlyChanged) return wholeFrame;

  collectParts(wholeFrame);  // those in `markedBoxes_`, into `parts_`
  // Redrawing only some boxes takes more batches, because a rotated quad needs one for each box. As a rough
  // limit, the extra batches may take as long as drawing every cell once.
  constexpr int cellsPerBatch = 40;  // starting a batch takes a driver as long as drawing this many cells
  const auto numExtraBatches = std::ssize(parts_.batches) - std::ssize(wholeFrame.batches);
  const bool isWholeFrameFaster = numExtraBatches > numCells / cellsPerBatch;
  return isWholeFrameFaster ? wholeFrame : parts_;
}

// Marks the cells where a quad of the last frame was removed, or the new frame has a new one.
void Patches::markChangedCells(const FrameChanges& changes) {
  const Frame::Box& target = changes.newFrame->clips[Frame::wholeTarget];
  columns_ = (target.right + cellSize - 1) / cellSize;
  rows_ = (target.bottom + cellSize - 1) / cellSize;
  cells_.assign(static_cast<std::size_t>(columns_) * rows_, false);
  markQuads(*changes.oldFrame, [&](int oldQuad) { return changes.newIndexOfOld[oldQuad] < 0; });
  markQuads(*changes.newFrame, [&](int newQuad) { return changes.isNew[newQuad]; });
}

// Marks the cells of all quads that differ. The quads of a filter's input are only seen through those of its
// result, which follow them. So if any of the input differs, the result is marked.
template <class Differs>
void Patches::markQuads(const Frame& frame, Differs differs) {
  int i = 0;
  while (i < frame.numQuads) {
    bool inputDiffers = false;
    for (; i < frame.numQuads && frame.batchOf(i).isFilterInput(); ++i) {
      if (differs(i)) inputDiffers = true;
    }
    // The filter's result, and then quads without a filter, up to the input of the next one
    for (; i < frame.numQuads && !frame.batchOf(i).isFilterInput(); ++i) {
      const bool showsChangedInput = inputDiffers && frame.batchOf(i).isFilterResult();
      if (showsChangedInput || differs(i)) mark(areaOf(frame, i));
    }
  }
}

// Covers the marked cells with boxes, and counts them.
void Patches::coverMarkedCells() {
  markedBoxes_.clear();
  numMarkedCells_ = 0;
  for (int row = 0; row < rows_; ++row) {
    const auto rowStart = cells_.begin() + row * columns_, rowEnd = rowStart + columns_;
    auto runStart = std::find(rowStart, rowEnd, true);
    while (runStart != rowEnd) {
      const auto runEnd = std::find(runStart, rowEnd, false);
      numMarkedCells_ += static_cast<int>(runEnd - runStart);
      const int left = static_cast<int>(runStart - rowStart), right = static_cast<int>(runEnd - rowStart);
      addMarkedRun({left * cellSize, row * cellSize, right * cellSize, (row + 1) * cellSize});
      runStart = std::find(runEnd, rowEnd, true);
    }
  }
}

// Adds a run of marked cells in a row. If the row above has the same run, its box grows downwards.
void Patches::addMarkedRun(const Frame::Box& run) {
  const auto boxAbove = std::ranges::find_if(markedBoxes_, [&](const Frame::Box& box) {
    return box.bottom == run.top && box.left == run.left && box.right == run.right;
  });
  if (boxAbove == markedBoxes_.end()) {
    markedBoxes_.push_back(run);
  } else {
    boxAbove->bottom = run.bottom;
  }
}

void Patches::collectParts(const Frame& wholeFrame) {
  parts_.begin(wholeFrame);
  std::size_t batch = 0;
  while (batch < wholeFrame.batches.size()) {
    const Frame::Batch& next = wholeFrame.batches[batch];
    if (next.isFilterInput() || next.isFilterResult()) {
      batch = addFilter(wholeFrame, batch);
    } else {
      addParts(wholeFrame, next);
      ++batch;
    }
  }
}

// Adds the batches of one filter: first those that draw its input, then those that draw its result. Adds none
// of them if no part of the result must be redrawn. Returns the index of the batch after the filter.
std::size_t Patches::addFilter(const Frame& wholeFrame, std::size_t firstBatch) {
  const int numQuadsBefore = parts_.numQuads;
  const std::size_t numBatchesBefore = parts_.batches.size();
  const std::vector<Frame::Batch>& batches = wholeFrame.batches;
  std::size_t i = firstBatch;
  for (; i < batches.size() && batches[i].isFilterInput(); ++i) addParts(wholeFrame, batches[i]);
  bool isResultRedrawn = false;
  for (; i < batches.size() && batches[i].isFilterResult(); ++i) {
    if (addParts(wholeFrame, batches[i])) isResultRedrawn = true;
  }
  if (!isResultRedrawn) {  // removes the input again
    parts_.numQuads = numQuadsBefore;
    parts_.batches.resize(numBatchesBefore);
  }
  return i;
}

// Adds the batch's quads as far as they must be redrawn. Returns whether there are any.
bool Patches::addParts(const Frame& wholeFrame, const Frame::Batch& batch) {
  if (batch.clearsLayer()) {  // has no quads, but must be there before the quads of the next batches
    parts_.open(batch);
    return false;
  }
  const int numQuadsBefore = parts_.numQuads;
  for (int i = batch.firstQuad; i < batch.firstQuad + batch.numQuads; ++i) {
    // A filter needs all of its input, since it also reads around the pixels that it draws.
    if (batch.isFilterInput() || isAllMarked(areaOf(wholeFrame, i))) {
      parts_.addToBatchLike(batch, wholeFrame.quads[i]);
    } else {
      addMarkedParts(wholeFrame, i, batch);
    }
  }
  return parts_.numQuads > numQuadsBefore;
}

// Adds the parts of the quad that are in marked cells.
void Patches::addMarkedParts(const Frame& wholeFrame, int quadIndex, const Frame::Batch& batch) {
  const Frame::Quad& quad = wholeFrame.quads[quadIndex];
  const Frame::Box bounds = wholeFrame.boundsOf(quadIndex);
  for (const Frame::Box& box : markedBoxes_) {
    if (!overlap(bounds, box)) continue;
    if (isAxisAligned(quad)) {
      parts_.addToBatchLike(batch, partOf(quad, box));
    } else {  // a rotated quad can't be cut, but it can be clipped
      Frame::Batch clippedBatch = batch;
      clippedBatch.clip = static_cast<int>(parts_.clips.size());
      parts_.clips.push_back(intersection(box, wholeFrame.clips[batch.clip]));
      parts_.addToBatchLike(clippedBatch, quad);
    }
  }
}

// Cells

Patches::Area Patches::areaOf(const Frame& frame, int quad) {
  const Frame::Box box = frame.boundsOf(quad);
  return {box.left / cellSize, box.top / cellSize, (box.right + cellSize - 1) / cellSize,
          (box.bottom + cellSize - 1) / cellSize};
}

bool Patches::isAllMarked(const Area& area) const {
  for (int row = area.top; row < area.bottom; ++row) {
    const char* rowStart = cells_.data() + row * columns_;
    const bool hasUnmarkedCell = std::memchr(rowStart + area.left, false, area.right - area.left);
    if (hasUnmarkedCell) return false;
  }
  return true;
}

void Patches::mark(const Area& area) {
  for (int row = area.top; row < area.bottom; ++row) {
    std::fill_n(cells_.begin() + row * columns_ + area.left, area.right - area.left, true);
  }
}

}  // namespace runtime
