#include "runtime/still_pictures.h"

#include <algorithm>

namespace runtime {

static double areaOf(const Frame::Box& box) { return double(box.right - box.left) * (box.bottom - box.top); }

static Frame::Box unionOf(const Frame::Box& one, const Frame::Box& other) {
  return {.left = std::min(one.left, other.left),
          .top = std::min(one.top, other.top),
          .right = std::max(one.right, other.right),
          .bottom = std::max(one.bottom, other.bottom)};
}

const Frame& StillPictures::withPictures(const FrameChanges& changes) {
  updateAges(changes);
  keepUnchanged(changes);  // removes all others from `stills_`
  const Frame& frame = changes.newFrame();
  findNew(frame);
  if (stills_.empty()) return frame;

  frameWithPictures_.startLike(frame);
  int nextQuad = 0;  // the first one that the result doesn't contain yet
  for (const Still& still : stills_) {
    frameWithPictures_.appendQuads(frame, nextQuad, still.firstQuad);  // those before it stay as they are
    addPicture(still, frame.batchOf(still.firstQuad).blend);
    nextQuad = still.endQuad;
  }
  frameWithPictures_.appendQuads(frame, nextQuad, frame.numQuads());
  return frameWithPictures_;
}

// Adds a batch with a single quad, which shows the picture where its quads were.
void StillPictures::addPicture(const Still& still, Frame::Batch::Blend blend) {
  const auto& [left, top, right, bottom] = still.box;
  const Rectangle box{double(left), double(top), double(right - left), double(bottom - top)};
  const TexturePages::Place& place = pages_.findOrUpload(*still.picture);
  const std::array<float, 4> wholePicture = place.coordinatesOf({0, 0, box.width, box.height});
  frameWithPictures_.beginBatch({.blend = blend, .page = {place.page, Frame::Page::sharp}});
  frameWithPictures_.add(makeQuad(/*place=*/{}, box, wholePicture, place.contentVersion));
}

void StillPictures::clear() {
  stills_.clear();
  ages_.clear();
}

// Quads that the new frame shares with the old one become a frame older. The age of all others is 0.
void StillPictures::updateAges(const FrameChanges& changes) {
  const int numOldQuads = changes.oldFrame().numQuads();
  previousAges_.swap(ages_);
  previousAges_.resize(numOldQuads);  // adds zeros if `clear` has removed the ages
  ages_.assign(changes.newFrame().numQuads(), 0);
  for (int i = 0; i < numOldQuads; ++i) {
    if (!changes.isRemoved(i)) ages_[changes.newIndexOf(i)] = previousAges_[i] + 1;
  }
}

// Keeps the pictures whose quads are unchanged, with the indices that these have in the new frame.
void StillPictures::keepUnchanged(const FrameChanges& changes) {
  std::erase_if(stills_, [&](const Still& still) { return !isUnchanged(still, changes); });
  for (Still& still : stills_) {
    const int numQuads = still.endQuad - still.firstQuad;
    still.firstQuad = changes.newIndexOf(still.firstQuad);
    still.endQuad = still.firstQuad + numQuads;
  }
}

// Whether the new frame contains all quads of the picture, one after the other as in the old frame.
bool StillPictures::isUnchanged(const Still& still, const FrameChanges& changes) {
  if (changes.isRemoved(still.firstQuad)) return false;
  const int newFirstQuad = changes.newIndexOf(still.firstQuad);
  for (int i = still.firstQuad; i < still.endQuad; ++i) {
    const int expectedIndex = newFirstQuad + i - still.firstQuad;
    if (changes.newIndexOf(i) != expectedIndex) return false;
  }
  return true;
}

// Looks for new groups of unchanging quads before, between and after those that were kept.
void StillPictures::findNew(const Frame& frame) {
  newStills_.clear();
  int searchStart = 0;
  for (Still& still : stills_) {
    addStills(frame, searchStart, still.firstQuad);
    searchStart = still.endQuad;
    newStills_.push_back(std::move(still));
  }
  addStills(frame, searchStart, frame.numQuads());
  stills_.swap(newStills_);
}

// Whether the quad hasn't changed for some frames and can be drawn into a picture.
bool StillPictures::isStill(const Frame& frame, int quad) const {
  constexpr int leastAge = 4;  // in frames
  if (ages_[quad] < leastAge) return false;

  const Frame::Batch& batch = frame.batchOf(quad);
  if (batch.isFilterInput() || batch.isFilterResult()) return false;
  // The other blend modes need the colours behind the quad, which a separate picture doesn't contain.
  return batch.blend == Frame::Batch::normal || batch.blend == Frame::Batch::opaque;
}

// Whether the quad covers an additive one before it.
static bool coversAdditive(const Frame& frame, int quad) {
  const auto isAdditive = [&](int index) { return frame.quads()[index].front().isAdditive(); };
  return isAdditive(quad - 1) && !isAdditive(quad);
}

// Looks for groups of still quads from `first` up to `end`, and adds those that are worth a picture.
void StillPictures::addStills(const Frame& frame, int first, int end) {
  constexpr double leastSavedPixels = 100 * 100;
  int quad = first;
  while (quad < end) {
    if (!isStill(frame, quad)) {
      ++quad;
      continue;
    }
    Still still{.firstQuad = quad, .endQuad = quad + 1, .box = frame.boundsOf(quad)};
    still.areaOfQuads = areaOf(still.box);
    addFollowingQuads(still, frame, end);
    quad = still.endQuad;

    const double savedPixels = still.areaOfQuads - areaOf(still.box);
    if (savedPixels <= leastSavedPixels) continue;
    still.picture = draw(still, frame);
    newStills_.push_back(std::move(still));
  }
}

// Adds the following quads to a picture of one quad, while they are still, near, and look the same in it.
void StillPictures::addFollowingQuads(Still& still, const Frame& frame, int end) const {
  // An opaque quad is the stage's background itself.
  const bool hasBackground = frame.batchOf(still.firstQuad).blend == Frame::Batch::opaque;
  while (still.endQuad < end && isStill(frame, still.endQuad)) {
    const int quad = still.endQuad;
    // An additive quad brightens the background up to white, and the next quad may darken this white again. A
    // picture without the background doesn't know where white was reached, so it ends before the next quad.
    if (!hasBackground && coversAdditive(frame, quad)) break;

    const Frame::Box quadBox = frame.boundsOf(quad);
    const Frame::Box commonBox = unionOf(still.box, quadBox);
    const double areaOfQuads = still.areaOfQuads + areaOf(quadBox);
    const bool isMostlyEmpty = areaOf(commonBox) > areaOfQuads;  // the quad is far away
    if (isMostlyEmpty) break;

    still.box = commonBox;
    still.areaOfQuads = areaOfQuads;
    ++still.endQuad;
  }
}

TexturePtr StillPictures::draw(const Still& still, const Frame& frame) {
  quads_.startLike(frame);
  quads_.appendQuads(frame, still.firstQuad, still.endQuad);
  return drawPicture_(quads_, still.box);
}

}  // namespace runtime
