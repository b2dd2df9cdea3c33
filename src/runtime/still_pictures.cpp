#include "runtime/still_pictures.h"

#include <algorithm>

namespace runtime {

static double areaOf(const Frame::Box& box) { return double(box.right - box.left) * (box.bottom - box.top); }

static Frame::Box unionOf(const Frame::Box& one, const Frame::Box& other) {
  return {std::min(one.left, other.left), std::min(one.top, other.top), std::max(one.right, other.right),
          std::max(one.bottom, other.bottom)};
}

void StillPictures::follow(const FrameChanges& changes) {
  const Frame& now = *changes.newFrame;
  lastAges_.swap(ages_);
  lastAges_.resize(changes.newIndices.size());
  ages_.assign(now.quads.size(), 0);
  for (std::size_t i = 0; i < changes.newIndices.size(); ++i) {
    if (changes.newIndices[i] >= 0) ages_[changes.newIndices[i]] = lastAges_[i] + 1;
  }
  keep(changes);
  found_.clear();
  int next = 0;
  for (Still& still : stills_) {
    findMore(now, next, still.first);
    next = still.end;
    found_.push_back(std::move(still));
  }
  findMore(now, next, now.numQuads);
  stills_.swap(found_);
}

void StillPictures::forget() {
  stills_.clear();
  ages_.clear();
}

// Keeps the pictures whose quads are unchanged and still adjacent.
void StillPictures::keep(const FrameChanges& changes) {
  std::erase_if(stills_, [&](Still& still) {
    const int first = changes.newIndices[still.first];
    for (int i = still.first; i < still.end; ++i) {
      if (first < 0 || changes.newIndices[i] != first + i - still.first) return true;
    }
    still.end += first - still.first;
    still.first = first;
    return false;
  });
}

void StillPictures::findMore(const Frame& now, int first, int end) {
  constexpr int patience = 4;
  constexpr double worthwhile = 100 * 100;  // a picture must save at least this many pixels
  const auto stays = [&](int i) {
    const Frame::Batch& batch = now.batchOf(i);
    const bool isOver = batch.blend == Frame::Batch::normal || batch.blend == Frame::Batch::opaque;
    return ages_[i] >= patience && isOver && batch.layer == 0 && batch.effect.kind == Frame::Effect::none;
  };
  const auto addsLight = [&](int i) {
    const Frame::Corner& corner = now.quads[i].front();
    return corner.recoloring < 0 || std::max({corner.red, corner.green, corner.blue}) > corner.alpha;
  };
  while (first < end) {
    if (!stays(first)) {
      ++first;
      continue;
    }
    Still still{first, first + 1, now.boundsOf(first), {}};
    double toPaint = areaOf(still.box);
    const bool isGround = now.batchOf(first).blend == Frame::Batch::opaque;
    for (; still.end < end && stays(still.end); ++still.end) {
      // Ends the picture before a quad that covers additive ones. On the stage, an additive quad and its
      // background are limited to white before the next quad covers them. A picture without that background
      // can't reproduce this.
      if (!isGround && addsLight(still.end - 1) && !addsLight(still.end)) break;
      const Frame::Box box = now.boundsOf(still.end), both = unionOf(still.box, box);
      if (areaOf(both) > toPaint + areaOf(box)) break;  // this quad is too far from the others
      still.box = both;
      toPaint += areaOf(box);
    }
    first = still.end;
    if (toPaint - areaOf(still.box) > worthwhile) found_.push_back(std::move(still));
  }
}

const Frame& StillPictures::quadsOf(const Still& still, const Frame& now) {
  part_.begin(now);
  part_.append(now, still.first, still.end);
  return part_;
}

const Frame& StillPictures::shorten(const Frame& now, TexturePages& pages) {
  if (stills_.empty()) return now;
  short_.begin(now);
  int next = 0;
  for (const Still& still : stills_) {
    const auto& [left, top, right, bottom] = still.box;
    const Rectangle box{double(left), double(top), double(right - left), double(bottom - top)};
    const TexturePages::Place& place = pages.findOrUpload(*still.picture);
    short_.append(now, next, still.first);
    short_.open({.blend = now.batchOf(still.first).blend, .page = {place.page, Frame::Page::sharp}});
    short_.add(makeQuad({}, box, place.part({0, 0, box.width, box.height}), place.upload));
    next = still.end;
  }
  short_.append(now, next, now.numQuads);
  return short_;
}

}  // namespace runtime
