#include "runtime/patches.h"

#include <algorithm>

namespace runtime {

namespace {

constexpr int side = 8;  // of a cell, in pixels

bool isUpright(const Frame::Quad& quad) {
  return quad[0].x == quad[2].x && quad[0].y == quad[1].y && quad[1].x == quad[3].x && quad[2].y == quad[3].y;
}

// What lies in the box of an upright quad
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
  numMarked_ = 0;
  markQuads(*changes.last, [&](int quad) { return changes.places[quad] < 0; });
  markQuads(*changes.now, [&](int quad) { return changes.isNew[quad]; });
  completeTurned(shown);
  if (isTooMuch()) return shown;
  makeBoxes();
  cut(shown);
  return cut_;
}

template <class Differs>
void Patches::markQuads(const Frame& frame, Differs differs) {
  bool sourceDiffers = false;  // of the filter whose work comes next
  for (int i = 0; i < frame.numQuads; ++i) {
    const Frame::Batch& batch = frame.batchOf(i);
    if (batch.layer > 0) {
      sourceDiffers = sourceDiffers || differs(i);
      continue;
    }
    if (batch.effect.kind == Frame::Effect::none) sourceDiffers = false;
    if (sourceDiffers || differs(i)) mark(areaOf(frame, i));
  }
}

// What is turned can't be cut, so where a part of it differs, all of it does.
void Patches::completeTurned(const Frame& shown) {
  for (bool goesOn = true; goesOn && !isTooMuch();) {
    goesOn = false;
    for (int i = 0; i < shown.numQuads; ++i) {
      if (isUpright(shown.quads[i]) || shown.batchOf(i).layer > 0) continue;
      const Area area = areaOf(shown, i);
      const int marked = numMarked(area), all = (area.right - area.left) * (area.bottom - area.top);
      if (marked == 0 || marked == all) continue;
      mark(area);
      goesOn = true;
    }
  }
}

// Runs of cells, which grow downwards while the next row has the same.
void Patches::makeBoxes() {
  boxes_.clear();
  for (int row = 0; row < rows_; ++row) {
    const auto line = cells_.begin() + row * columns_, end = line + columns_;
    for (auto from = std::find(line, end, true), to = from; from != end; from = std::find(to, end, true)) {
      to = std::find(from, end, false);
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
    // A filter looks at everything beneath it, but has nothing to do if its own work stays.
    const int numQuads = cut_.numQuads;
    const std::size_t numBatches = cut_.batches.size();
    bool isSeen = false;
    for (; batch != shown.batches.end() && isFilters(*batch); ++batch) {
      isSeen |= cut(shown, *batch) && batch->layer == 0;
    }
    if (!isSeen) cut_.numQuads = numQuads, cut_.batches.resize(numBatches);
  }
}

bool Patches::cut(const Frame& shown, const Frame::Batch& batch) {
  cut_.open(batch);
  for (int i = batch.firstQuad; i < batch.firstQuad + batch.numQuads; ++i) {
    const Frame::Quad& quad = shown.quads[i];
    if (batch.layer > 0 || !isUpright(quad)) {
      if (batch.layer > 0 || numMarked(areaOf(shown, i)) > 0) cut_.add(quad);
      continue;
    }
    const auto [left, right] = std::minmax(quad[0].x, quad[3].x);
    const auto [top, bottom] = std::minmax(quad[0].y, quad[3].y);
    for (const Frame::Box& box : boxes_) {
      if (left < box.right && right > box.left && top < box.bottom && bottom > box.top) {
        cut_.add(partOf(quad, box));
      }
    }
  }
  if (batch.opensLayer() || cut_.batches.back().numQuads > 0) return true;
  cut_.batches.pop_back();
  return false;
}

// Cells

Patches::Area Patches::areaOf(const Frame& frame, int quad) {
  const Frame::Box box = frame.boundsOf(quad);
  return {box.left / side, box.top / side, (box.right + side - 1) / side, (box.bottom + side - 1) / side};
}

int Patches::numMarked(const Area& area) const {
  int number = 0;
  for (int row = area.top; row < area.bottom; ++row) {
    const auto line = cells_.begin() + row * columns_;
    number += static_cast<int>(std::count(line + area.left, line + area.right, true));
  }
  return number;
}

void Patches::mark(const Area& area) {
  numMarked_ += (area.right - area.left) * (area.bottom - area.top) - numMarked(area);
  for (int row = area.top; row < area.bottom; ++row) {
    std::fill_n(cells_.begin() + row * columns_ + area.left, area.right - area.left, true);
  }
}

}  // namespace runtime
