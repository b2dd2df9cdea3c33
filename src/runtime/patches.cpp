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

// Whether the batch draws a filter's result into the target.
bool showsFilter(const Frame::Batch& batch) {
  return batch.layer == 0 && batch.effect.kind != Frame::Effect::none;
}

}  // namespace

const Frame& Patches::changedParts(const FrameChanges& changes, const Frame& wholeFrame) {
  const Frame::Box& target = wholeFrame.clips.front();  // the first clip is always the whole target
  columns_ = (target.right + cellSize - 1) / cellSize;
  rows_ = (target.bottom + cellSize - 1) / cellSize;
  cells_.assign(static_cast<std::size_t>(columns_) * rows_, false);
  const auto wasRemoved = [&](int oldQuad) { return changes.newIndices[oldQuad] < 0; };
  const auto isNew = [&](int newQuad) { return changes.isNew[newQuad]; };
  markQuads(*changes.oldFrame, wasRemoved);
  markQuads(*changes.newFrame, isNew);
  coverMarkedCells();  // with `boxes_`
  const int numCells = static_cast<int>(cells_.size());
  const bool isMostlyMarked = numMarked_ > numCells * 3 / 4;
  if (isMostlyMarked) return wholeFrame;

  collectParts(wholeFrame);  // into `parts_`
  // Redrawing only some boxes takes more batches, because a rotated quad needs one for each box. Starting a
  // batch takes a driver as long as drawing this many cells.
  constexpr int cellsPerBatch = 40;
  const auto numExtraBatches = std::ssize(parts_.batches) - std::ssize(wholeFrame.batches);
  const int mostExtraBatches = numCells / cellsPerBatch;
  return numExtraBatches > mostExtraBatches ? wholeFrame : parts_;
}

// Marks the cells of all quads that differ. Quads in a filter's layers are only seen through the filter,
// whose result follows them in the frame: if one of them differs, the result is marked instead.
template <class Differs>
void Patches::markQuads(const Frame& frame, Differs differs) {
  bool isInLayer = false, filterInputDiffers = false;
  for (int i = 0; i < frame.numQuads; ++i) {
    const Frame::Batch& batch = frame.batchOf(i);
    const bool wasInLayer = isInLayer;
    isInLayer = batch.layer > 0;
    if (isInLayer) {
      const bool beginsFilter = !wasInLayer;
      if (beginsFilter) filterInputDiffers = false;
      filterInputDiffers = filterInputDiffers || differs(i);
    } else {
      const bool showsChangedInput = filterInputDiffers && batch.effect.kind != Frame::Effect::none;
      if (showsChangedInput || differs(i)) mark(areaOf(frame, i));
    }
  }
}

// Covers the marked cells with boxes, and counts them.
void Patches::coverMarkedCells() {
  boxes_.clear();
  numMarked_ = 0;
  for (int row = 0; row < rows_; ++row) {
    const auto rowStart = cells_.begin() + row * columns_, rowEnd = rowStart + columns_;
    auto runStart = std::find(rowStart, rowEnd, true);
    while (runStart != rowEnd) {
      const auto runEnd = std::find(runStart, rowEnd, false);
      numMarked_ += static_cast<int>(runEnd - runStart);
      const int left = static_cast<int>(runStart - rowStart), right = static_cast<int>(runEnd - rowStart);
      cover({left * cellSize, row * cellSize, right * cellSize, (row + 1) * cellSize});
      runStart = std::find(runEnd, rowEnd, true);
    }
  }
}

// Covers a run of marked cells in a row. If the row above has the same run, its box grows downwards.
void Patches::cover(const Frame::Box& run) {
  const auto boxAbove = std::ranges::find_if(boxes_, [&](const Frame::Box& box) {
    return box.bottom == run.top && box.left == run.left && box.right == run.right;
  });
  if (boxAbove == boxes_.end()) {
    boxes_.push_back(run);
  } else {
    boxAbove->bottom = run.bottom;
  }
}

void Patches::collectParts(const Frame& wholeFrame) {
  parts_.begin(wholeFrame);
  std::size_t batch = 0;
  while (batch < wholeFrame.batches.size()) {
    const bool beginsFilter = wholeFrame.batches[batch].layer > 0 || showsFilter(wholeFrame.batches[batch]);
    if (beginsFilter) {
      batch = addFilter(wholeFrame, batch);
    } else {
      addParts(wholeFrame, wholeFrame.batches[batch]);
      ++batch;
    }
  }
}

// Adds the batches of one filter: first those that draw its layers, then those that show its result. A filter
// reads everything in its layers, so `addParts` adds all of their quads. But if its result is outside of the
// boxes that are redrawn, all of its batches are left out. Returns the index of the batch after the filter.
std::size_t Patches::addFilter(const Frame& wholeFrame, std::size_t firstBatch) {
  const int numQuadsBefore = parts_.numQuads;
  const std::size_t numBatchesBefore = parts_.batches.size();
  const std::vector<Frame::Batch>& batches = wholeFrame.batches;
  std::size_t i = firstBatch;
  for (; i < batches.size() && batches[i].layer > 0; ++i) addParts(wholeFrame, batches[i]);
  bool isResultRedrawn = false;
  for (; i < batches.size() && showsFilter(batches[i]); ++i) {
    if (addParts(wholeFrame, batches[i])) isResultRedrawn = true;
  }
  if (!isResultRedrawn) {
    parts_.numQuads = numQuadsBefore;
    parts_.batches.resize(numBatchesBefore);
  }
  return i;
}

// Adds the parts of the batch that must be redrawn. Returns whether there are any.
bool Patches::addParts(const Frame& wholeFrame, const Frame::Batch& batch) {
  if (batch.clearsLayer()) parts_.open(batch);
  const int numQuadsBefore = parts_.numQuads;
  for (int i = batch.firstQuad; i < batch.firstQuad + batch.numQuads; ++i) {
    const bool isRedrawnWhole = batch.layer > 0 || isMarked(areaOf(wholeFrame, i));
    if (isRedrawnWhole) {
      parts_.add(wholeFrame.quads[i], batch);
    } else {
      addPartsInBoxes(wholeFrame, i, batch);
    }
  }
  return parts_.numQuads > numQuadsBefore;
}

void Patches::addPartsInBoxes(const Frame& wholeFrame, int quadIndex, const Frame::Batch& batch) {
  const Frame::Quad& quad = wholeFrame.quads[quadIndex];
  const Frame::Box bounds = wholeFrame.boundsOf(quadIndex);
  for (const Frame::Box& box : boxes_) {
    if (!overlap(bounds, box)) continue;
    if (isAxisAligned(quad)) {
      parts_.add(partOf(quad, box), batch);
    } else {  // a rotated quad can't be cut, but it can be clipped
      Frame::Batch clippedBatch = batch;
      clippedBatch.clip = static_cast<int>(parts_.clips.size());
      parts_.clips.push_back(intersection(box, wholeFrame.clips[batch.clip]));
      parts_.add(quad, clippedBatch);
    }
  }
}

// Cells

Patches::Area Patches::areaOf(const Frame& frame, int quad) {
  const Frame::Box box = frame.boundsOf(quad);
  return {box.left / cellSize, box.top / cellSize, (box.right + cellSize - 1) / cellSize,
          (box.bottom + cellSize - 1) / cellSize};
}

bool Patches::isMarked(const Area& area) const {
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
