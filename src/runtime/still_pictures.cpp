#include "runtime/still_pictures.h"

#include <algorithm>

namespace runtime {

static double areaOf(const Frame::Box& box) { return double(box.right - box.left) * (box.bottom - box.top); }

static Frame::Box unionOf(const Frame::Box& one, const Frame::Box& other) {
  return {std::min(one.left, other.left), std::min(one.top, other.top), std::max(one.right, other.right),
          std::max(one.bottom, other.bottom)};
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

void StillPictures::updateAges(const FrameChanges& changes) {
  previousAges_.swap(ages_);
  previousAges_.resize(changes.newIndexOfOld.size());
  ages_.assign(changes.newFrame->quads.size(), 0);
  for (std::size_t i = 0; i < changes.newIndexOfOld.size(); ++i) {
    const int newIndex = changes.newIndexOfOld[i];
    if (newIndex >= 0) ages_[newIndex] = previousAges_[i] + 1;
  }
}

void StillPictures::clear() {
  stills_.clear();
  ages_.clear();
}

// Keeps the pictures whose quads are unchanged and still adjacent.
void StillPictures::keepUnchanged(const FrameChanges& changes) {
  std::erase_if(stills_, [&](const Still& still) {
    const int newFirst = changes.newIndexOfOld[still.firstQuad];
    if (newFirst < 0) return true;
    for (int i = still.firstQuad; i < still.endQuad; ++i) {
      const bool isInPlace = changes.newIndexOfOld[i] == newFirst + i - still.firstQuad;
      if (!isInPlace) return true;
    }
    return false;
  });
  for (Still& still : stills_) {
    const int numQuads = still.endQuad - still.firstQuad;
    still.firstQuad = changes.newIndexOfOld[still.firstQuad];
    still.endQuad = still.firstQuad + numQuads;
  }
}

// Whether the quad hasn't changed for some frames and can be drawn into a picture.
bool StillPictures::isStill(const Frame& frame, int quad) const {
  constexpr int patience = 4;  // frames
  if (ages_[quad] < patience) return false;
  const Frame::Batch& batch = frame.batchOf(quad);
  const bool coversBackground = batch.blend == Frame::Batch::normal || batch.blend == Frame::Batch::opaque;
  // Filters use other layers than 0, and effects.
  return coversBackground && batch.layer == 0 && batch.effect.kind == Frame::Effect::none;
}

// Whether the quad's colours are added to those behind it.
static bool isAdditive(const Frame& frame, int quad) {
  const Frame::Corner& corner = frame.quads[quad].front();
  const bool isRecoloredAdditive = corner.recoloring < 0;  // negative numbers mark additive quads
  if (isRecoloredAdditive) return true;
  // Additive quads without recolouring have alpha 0. Premultiplied colours normally aren't larger than alpha.
  return std::max({corner.red, corner.green, corner.blue}) > corner.alpha;
}

// Looks for groups of still quads from `first` up to `end`, and adds those that are worth a picture.
void StillPictures::addStills(const Frame& frame, int first, int end) {
  constexpr double worthwhile = 100 * 100;  // a picture must save at least this many pixels
  while (first < end) {
    if (!isStill(frame, first)) {
      ++first;
      continue;
    }
    Still still{.firstQuad = first, .endQuad = first + 1, .box = frame.boundsOf(first)};
    still.areaOfQuads = areaOf(still.box);
    addFollowingQuads(still, frame, end);
    first = still.endQuad;
    const double savedPixels = still.areaOfQuads - areaOf(still.box);
    if (savedPixels > worthwhile) newStills_.push_back(std::move(still));
  }
}

// Adds the following quads to a picture of one quad, while they are still, near, and look the same in it.
void StillPictures::addFollowingQuads(Still& still, const Frame& frame, int end) const {
  // An opaque quad is the stage's background itself.
  const bool hasBackground = frame.batchOf(still.firstQuad).blend == Frame::Batch::opaque;
  const auto coversAdditive = [&](int i) { return isAdditive(frame, i - 1) && !isAdditive(frame, i); };
  for (; still.endQuad < end && isStill(frame, still.endQuad); ++still.endQuad) {
    // An additive quad brightens the background up to white, and the next quad may darken this white again. A
    // picture without the background doesn't know where white was reached, so it ends before the next quad.
    if (!hasBackground && coversAdditive(still.endQuad)) break;
    const Frame::Box quadBox = frame.boundsOf(still.endQuad), commonBox = unionOf(still.box, quadBox);
    const double areaOfQuads = still.areaOfQuads + areaOf(quadBox);
    const bool isMostlyEmpty = areaOf(commonBox) > areaOfQuads;  // the quad is far away
    if (isMostlyEmpty) break;
    still.box = commonBox;
    still.areaOfQuads = areaOfQuads;
  }
}

const Frame& StillPictures::quadsOf(const Still& still, const Frame& frame) {
  quads_.begin(frame);
  quads_.append(frame, still.firstQuad, still.endQuad);
  return quads_;
}

const Frame& StillPictures::withPictures(const Frame& frame, TexturePages& pages) {
  if (stills_.empty()) return frame;
  Frame& result = frameWithPictures_;
  result.begin(frame);
  int nextQuad = 0;  // the first one that the result doesn't contain yet
  for (const Still& still : stills_) {
    result.append(frame, nextQuad, still.firstQuad);  // those before the picture stay as they are
    nextQuad = still.endQuad;

    const auto& [left, top, right, bottom] = still.box;
    const Rectangle box{double(left), double(top), double(right - left), double(bottom - top)};
    const TexturePages::Place& place = pages.findOrUpload(*still.picture);
    const std::array<float, 4> wholePicture = place.coordinatesOf({0, 0, box.width, box.height});
    // A batch with a single quad, which shows the picture where its quads were
    result.open({.blend = frame.batchOf(still.firstQuad).blend, .page = {place.page, Frame::Page::sharp}});
    result.add(makeQuad(/*place=*/{}, box, wholePicture, place.contentVersion));
  }
  result.append(frame, nextQuad, frame.numQuads);
  return result;
}

}  // namespace runtime
