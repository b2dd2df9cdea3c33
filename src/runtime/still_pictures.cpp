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

void StillPictures::update(const FrameChanges& changes) {
  updateAges(changes);
  keepUnchanged(changes);  // removes all others from `stills_`

  // Looks for new groups of unchanging quads before, between and after those that were kept.
  const Frame& frame = *changes.newFrame;
  newStills_.clear();
  int searchStart = 0;
  for (Still& still : stills_) {
    addStills(frame, searchStart, still.firstQuad);
    searchStart = still.endQuad;
    newStills_.push_back(std::move(still));
  }
  addStills(frame, searchStart, frame.numQuads);
  stills_.swap(newStills_);
}

// Quads that the new frame shares with the old one become a frame older. The age of all others is 0.
void StillPictures::updateAges(const FrameChanges& changes) {
  const std::size_t numOldQuads = changes.newIndexOfOld.size();
  previousAges_.swap(ages_);
  previousAges_.resize(numOldQuads);  // adds zeros if `clear` has removed the ages
  ages_.assign(changes.newFrame->quads.size(), 0);
  for (std::size_t i = 0; i < numOldQuads; ++i) {
    const int newIndex = changes.newIndexOfOld[i];
    const bool isRemoved = newIndex < 0;
    if (!isRemoved) ages_[newIndex] = previousAges_[i] + 1;
  }
}

void StillPictures::clear() {
  stills_.clear();
  ages_.clear();
}

// Whether the new frame contains all quads of the picture, one after the other as in the old frame.
static bool isUnchanged(const StillPictures::Still& still, const FrameChanges& changes) {
  const int newFirstQuad = changes.newIndexOfOld[still.firstQuad];
  const bool isFirstRemoved = newFirstQuad < 0;
  if (isFirstRemoved) return false;
  for (int i = still.firstQuad; i < still.endQuad; ++i) {
    const int expectedIndex = newFirstQuad + i - still.firstQuad;
    if (changes.newIndexOfOld[i] != expectedIndex) return false;
  }
  return true;
}

// Keeps the pictures whose quads are unchanged, with the indices that these have in the new frame.
void StillPictures::keepUnchanged(const FrameChanges& changes) {
  std::erase_if(stills_, [&](const Still& still) { return !isUnchanged(still, changes); });
  for (Still& still : stills_) {
    const int numQuads = still.endQuad - still.firstQuad;
    still.firstQuad = changes.newIndexOfOld[still.firstQuad];
    still.endQuad = still.firstQuad + numQuads;
  }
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

// Whether the quad's colours are added to those behind it. Canvas marks such quads in one of two ways.
static bool isAdditive(const Frame& frame, int quad) {
  const Frame::Corner& corner = frame.quads[quad].front();
  // If the quad is recoloured, the number of its recolouring is negative.
  const bool isRecoloredAdditive = corner.recoloring < 0;
  if (isRecoloredAdditive) return true;
  // Otherwise its alpha is 0, although it has a colour. In other quads, colours normally aren't larger
  // than alpha, because they are multiplied by alpha.
  return std::max({corner.red, corner.green, corner.blue}) > corner.alpha;
}

// Whether the quad covers an additive one before it.
static bool coversAdditive(const Frame& frame, int quad) {
  return isAdditive(frame, quad - 1) && !isAdditive(frame, quad);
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
    if (savedPixels > leastSavedPixels) newStills_.push_back(std::move(still));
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

const Frame& StillPictures::quadsOf(const Still& still, const Frame& frame) {
  quads_.startLike(frame);
  quads_.appendQuads(frame, still.firstQuad, still.endQuad);
  return quads_;
}

const Frame& StillPictures::withPictures(const Frame& frame, TexturePages& pages) {
  if (stills_.empty()) return frame;
  Frame& result = frameWithPictures_;  // a member, which keeps its memory
  result.startLike(frame);
  int nextQuad = 0;  // the first one that the result doesn't contain yet
  for (const Still& still : stills_) {
    result.appendQuads(frame, nextQuad, still.firstQuad);  // those before the picture stay as they are
    nextQuad = still.endQuad;

    const auto& [left, top, right, bottom] = still.box;
    const Rectangle box{double(left), double(top), double(right - left), double(bottom - top)};
    const TexturePages::Place& place = pages.findOrUpload(*still.picture);
    const std::array<float, 4> wholePicture = place.coordinatesOf({0, 0, box.width, box.height});
    // Adds a batch with a single quad, which shows the picture where its quads were.
    const Frame::Batch::Blend blend = frame.batchOf(still.firstQuad).blend;
    result.beginBatch({.blend = blend, .page = {place.page, Frame::Page::sharp}});
    result.add(makeQuad(/*place=*/{}, box, wholePicture, place.contentVersion));
  }
  result.appendQuads(frame, nextQuad, frame.numQuads);
  return result;
}

}  // namespace runtime
