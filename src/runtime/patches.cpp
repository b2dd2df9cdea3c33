#include "runtime/patches.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace runtime {

namespace {

constexpr int side = 8;  // size of a cell, in pixels

bool isUpright(const Frame::Quad& quad) {
  return quad[0].x == quad[2].x && quad[0].y == quad[1].y && quad[1].x == quad[3].x && quad[2].y == quad[3].y;
}

bool overlap(const Frame::Box& one, const Frame::Box& other) {
  return one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom;
}

Frame::Box shared(const Frame::Box& one, const Frame::Box& other) {
  return {std::max(one.left, other.left), std::max(one.top, other.top), std::min(one.right, other.right),
          std::min(one.bottom, other.bottom)};
}

// The part of an axis-aligned quad that is in the box.
Frame::Quad partOf(const Frame::Quad& quad, const Frame::Box& box) {
  const Frame::Corner &first = quad[0], &last = quad[3];
  Frame::Quad part = quad;
  for (Frame::Corner& corner : part) {
    corner.x = std::clamp(corner.x, float(box.left), float(box.right));
    corner.y = std::clamp(corner.y, float(box.top), float(box.bottom));
    corner.u = first.u + (last.u - first.u) * ((corner.x - first.x) / (last.x - first.x));
    corner.v = first.v + (last.v - first.v) * ((corner.y - first.y) / (last.y - first.y));
  }
  return part;
}

}  // namespace

const Frame& Patches::cut(const FrameChanges& changes, const Frame& shown) {
  const Frame::Box& whole = shown.clips.front();
  columns_ = (whole.right + side - 1) / side;
  rows_ = (whole.bottom + side - 1) / side;
  cells_.assign(static_cast<std::size_t>(columns_) * rows_, false);
  markQuads(*changes.oldFrame, [&](int quad) { return changes.newIndices[quad] < 0; });
  markQuads(*changes.newFrame, [&](int quad) { return changes.isNew[quad]; });
  makeBoxes();
  if (numMarked_ > static_cast<int>(cells_.size()) * 3 / 4) return shown;
  cut(shown);
  // Redrawing only some boxes takes more batches, because a rotated quad needs one for each box. Starting a
  // batch takes a driver as long as drawing this many cells.
  constexpr int cellsPerBatch = 40;
  const int numMore = static_cast<int>(cut_.batches.size()) - static_cast<int>(shown.batches.size());
  return numMore > static_cast<int>(cells_.size()) / cellsPerBatch ? shown : cut_;
}

template <class Differs>
void Patches::markQuads(const Frame& frame, Differs differs) {
  // Whether the current group of quads belongs to a filter's layer, and whether any quad of the group
  // differs.
  bool isSource = false, sourceDiffers = false;
  for (int i = 0; i < frame.numQuads; ++i) {
    const Frame::Batch& batch = frame.batchOf(i);
    const bool wasSource = std::exchange(isSource, batch.layer > 0);
    if (isSource) {
      sourceDiffers = (wasSource && sourceDiffers) || differs(i);
    } else if (differs(i) || (sourceDiffers && batch.effect.kind != Frame::Effect::none)) {
      mark(areaOf(frame, i));
    }
  }
}

// Covers the marked cells with boxes. Each run of marked cells in a row becomes a box, which grows downwards
// as long as the next row has the same run.
void Patches::makeBoxes() {
  boxes_.clear();
  numMarked_ = 0;
  for (int row = 0; row < rows_; ++row) {
    const auto line = cells_.begin() + row * columns_, end = line + columns_;
    for (auto from = std::find(line, end, true), to = from; from != end; from = std::find(to, end, true)) {
      to = std::find(from, end, false);
      numMarked_ += static_cast<int>(to - from);
      const Frame::Box run{int(from - line) * side, row * side, int(to - line) * side, (row + 1) * side};
      const auto above = std::ranges::find_if(boxes_, [&](const Frame::Box& box) {
        return box.bottom == run.top && box.left == run.left && box.right == run.right;
      });
      above == boxes_.end() ? boxes_.push_back(run) : void(above->bottom = run.bottom);
    }
  }
}

void Patches::cut(const Frame& shown) {
  const auto isFilters = [](const Frame::Batch& batch) {
    return batch.layer > 0 || batch.effect.kind != Frame::Effect::none;
  };
  cut_.begin(shown);
  for (auto batch = shown.batches.begin(); batch != shown.batches.end();) {
    if (!isFilters(*batch)) {
      cut(shown, *batch++);
      continue;
    }
    // A filter reads everything in its layers, so these are drawn whole. But if its result is outside of the
    // boxes that are redrawn, all of its batches are left out.
    const int numQuads = cut_.numQuads;
    const std::size_t numBatches = cut_.batches.size();
    bool isDone = false, isSeen = false;
    for (; batch != shown.batches.end() && isFilters(*batch) && !(isDone && batch->layer > 0); ++batch) {
      isDone = batch->layer == 0;
      isSeen |= cut(shown, *batch) && isDone;
    }
    if (!isSeen) cut_.numQuads = numQuads, cut_.batches.resize(numBatches);
  }
}

bool Patches::cut(const Frame& shown, const Frame::Batch& batch) {
  if (batch.clearsLayer()) cut_.open(batch);
  const int before = cut_.numQuads;
  for (int i = batch.firstQuad; i < batch.firstQuad + batch.numQuads; ++i) {
    const Frame::Quad& quad = shown.quads[i];
    const Area area = areaOf(shown, i);
    if (batch.layer > 0 || isMarked(area)) {
      cut_.add(quad, batch);
      continue;
    }
    const Frame::Box bounds = shown.boundsOf(i);
    for (const Frame::Box& box : boxes_) {
      if (!overlap(bounds, box)) continue;
      if (isUpright(quad)) {
        cut_.add(partOf(quad, box), batch);
      } else {  // a rotated quad can't be cut, but it can be clipped
        Frame::Batch clipped = batch;
        clipped.clip = static_cast<int>(cut_.clips.size());
        cut_.clips.push_back(shared(box, shown.clips[batch.clip]));
        cut_.add(quad, clipped);
      }
    }
  }
  return cut_.numQuads > before;
}

// Cells

Patches::Area Patches::areaOf(const Frame& frame, int quad) {
  const Frame::Box box = frame.boundsOf(quad);
  return {box.left / side, box.top / side, (box.right + side - 1) / side, (box.bottom + side - 1) / side};
}

bool Patches::isMarked(const Area& area) const {
  for (int row = area.top; row < area.bottom; ++row) {
    const char* line = cells_.data() + row * columns_;
    if (std::memchr(line + area.left, false, area.right - area.left)) return false;
  }
  return true;
}

void Patches::mark(const Area& area) {
  for (int row = area.top; row < area.bottom; ++row) {
    std::fill_n(cells_.begin() + row * columns_ + area.left, area.right - area.left, true);
  }
}

}  // namespace runtime
