/*
 * Collects quads in drawing order and groups neighbours that are drawn alike into batches. Each
 * batch covers a continuous range of quads, and a parallel list leads from each quad back to its
 * batch. Batches name clips and recolourings by their index in the frame's own lists, so quads can
 * be copied only between frames whose lists agree, which `startLike` arranges. Start a frame with
 * `clear` or `startLike` before adding to it, since a new object has no clip yet.
 */
#include "runtime/frame.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace runtime {

// Only the upper left corner goes through the whole matrix. The edges are differences between
// corners, in which the translation cancels out, so a to d are enough. With a = 2, tx = 10 and a
// box from x = 1 with width 4, the left corners are at 12 and the right ones at 12 + 8 = 20.
Frame::Quad makeQuad(const Matrix& place, const Rectangle& box, const std::array<float, 4>& part,
                     int version) {
  const Point topLeft = place * Point{box.x, box.y};
  const auto x = static_cast<float>(topLeft.x);
  const auto y = static_cast<float>(topLeft.y);
  // The way on the stage from the left corners to the right ones
  const auto rightX = static_cast<float>(place.a * box.width);
  const auto rightY = static_cast<float>(place.b * box.width);
  // The way from the upper corners to the lower ones
  const auto downX = static_cast<float>(place.c * box.height);
  const auto downY = static_cast<float>(place.d * box.height);

  const auto& [left, top, right, bottom] = part;
  using Corner = Frame::Corner;
  return {
      Corner{.x = x, .y = y, .u = left, .v = top, .version = version},
      Corner{.x = x + rightX, .y = y + rightY, .u = right, .v = top, .version = version},
      Corner{.x = x + downX, .y = y + downY, .u = left, .v = bottom, .version = version},
      Corner{.x = x + rightX + downX, .y = y + rightY + downY, .u = right, .v = bottom, .version = version}};
}

// Leaves out the clip because its index can stand for different boxes in two frames. `hasSameQuad`
// compares the boxes themselves.
bool Frame::Batch::drawsLike(const Batch& other) const {
  return page == other.page && layer == other.layer && blend == other.blend &&
         recoloringBlock == other.recoloringBlock && effect == other.effect;
}

// Not symmetric: a batch with block 2 accepts plain quads and those of block 2, but a plain batch
// accepts no recoloured quads, as it has no block to offer them.
bool Frame::Batch::acceptsQuadsOf(const Batch& next) const {
  if (page != next.page || layer != next.layer) return false;
  if (blend != next.blend || clip != next.clip) return false;
  // Even equal effects aren't merged, so each quad that `addToBatchLike` adds with an effect gets
  // its own batch.
  if (effect.kind != Effect::none || next.effect.kind != Effect::none) return false;
  // A recoloured batch also accepts plain quads, since each quad says whether it is recoloured.
  return !next.isRecolored() || next.recoloringBlock == recoloringBlock;
}

// Building a frame

void Frame::clear(const Box& target) {
  removeQuads();
  recolorings_.clear();
  clips_.assign(1, target);  // its index is `wholeTarget`
}

void Frame::startLike(const Frame& other) {
  removeQuads();
  // Copied in the same order, so that the indices in the other frame's batches mean the same here.
  recolorings_ = other.recolorings_;
  clips_ = other.clips_;
}

// Returns the value's index in the list, after adding it if it is new.
template <class Value>
static int indexInList(std::vector<Value>& list, const Value& value) {
  const auto found = std::ranges::find(list, value);
  // Must be computed before `push_back`, which may invalidate the iterator. A value that is new to
  // a list of three gets index 3.
  const auto index = static_cast<int>(found - list.begin());
  if (found == list.end()) list.push_back(value);
  return index;
}

int Frame::findOrAdd(const Box& clip) { return indexInList(clips_, clip); }

// The index determines block and number: index 70 is in block 70 / 64 = 1, where its number is 70
// - 64 + 1 = 7.
int Frame::findOrAdd(const Recoloring& recoloring) { return indexInList(recolorings_, recoloring); }

void Frame::beginBatch(Batch batch) {
  // Replaces the range of the given batch, which may come from another frame where its quads have
  // other indices.
  batch.firstQuad = numQuads();
  batch.numQuads = 0;
  batches_.push_back(batch);
}

// Needs a batch to add to, so `beginBatch` must have been called since the frame was last emptied.
void Frame::add(const Quad& quad) {
  quads_.push_back(quad);
  batchIndices_.push_back(static_cast<int>(batches_.size()) - 1);  // the last batch
  ++batches_.back().numQuads;
}

void Frame::addToBatchLike(const Batch& like, const Quad& quad) {
  // Looks only at the last batch. Joining an earlier one would change the order of the quads.
  const bool fitsLastBatch = !batches_.empty() && batches_.back().acceptsQuadsOf(like);
  if (!fitsLastBatch) beginBatch(like);
  add(quad);
}

void Frame::append(const Frame& other, const Batch& batch) {
  if (batch.effect.kind == Effect::clear) beginBatch(batch);  // has no quads
  for (int i = batch.firstQuad; i < batch.endQuad(); ++i) addToBatchLike(batch, other.quads_[i]);
}

void Frame::appendQuads(const Frame& other, int first, int end) {
  for (const Batch& batch : other.batches_) {
    if (batch.effect.kind == Effect::clear) {
      // Such a batch has no quads of its own. Its `firstQuad` is the first quad of the next batch.
      const bool isInRange = first <= batch.firstQuad && batch.firstQuad < end;
      if (isInRange) beginBatch(batch);
      continue;
    }

    // The overlap of both ranges. For quads 4 to 10 and a wanted range of 6 to 20, it is 6 to 10.
    // Without an overlap, the start isn't below the end and the loop copies nothing.
    const int firstCopied = std::max(first, batch.firstQuad);
    const int endCopied = std::min(end, batch.endQuad());
    for (int i = firstCopied; i < endCopied; ++i) addToBatchLike(batch, other.quads_[i]);
  }
}

// Clips and recolourings stay, so indices that were returned by `findOrAdd` remain valid.
void Frame::removeAfter(const End& end) {
  quads_.resize(end.numQuads);
  batchIndices_.resize(end.numQuads);
  batches_.resize(end.numBatches);
}

// Reading it

Frame::Box Frame::boundsOf(int quad) const {
  const auto& [topLeft, topRight, bottomLeft, bottomRight] = quads_[quad];  // maybe rotated or mirrored
  const float left = std::min({topLeft.x, topRight.x, bottomLeft.x, bottomRight.x});
  const float top = std::min({topLeft.y, topRight.y, bottomLeft.y, bottomRight.y});
  const float right = std::max({topLeft.x, topRight.x, bottomLeft.x, bottomRight.x});
  const float bottom = std::max({topLeft.y, topRight.y, bottomLeft.y, bottomRight.y});

  const Box& clip = clipOf(batchOf(quad));
  // Limits the edge while it is still a float, since converting one beyond the range of int is
  // undefined. The clip's edges must be in order, as `std::clamp` requires.
  const auto limited = [](float edge, int least, int most) {
    return static_cast<int>(std::clamp(edge, float(least), float(most)));
  };
  // Rounds outwards to include partly covered pixels: 2.3 to 7.1 becomes 2 to 8. A quad beside its
  // clip gets an empty box on the clip's edge.
  return {.left = limited(std::floor(left), clip.left, clip.right),
          .top = limited(std::floor(top), clip.top, clip.bottom),
          .right = limited(std::ceil(right), clip.left, clip.right),
          .bottom = limited(std::ceil(bottom), clip.top, clip.bottom)};
}

std::span<const Recoloring> Frame::recoloringsOf(const Batch& batch) const {
  if (!batch.isRecolored()) return {};
  const std::span<const Recoloring> all(recolorings_);
  // With 70 recolourings, block 1 starts at 64 and has 6 entries. The returned span points into
  // the frame's list, so adding a recolouring may invalidate it.
  const std::size_t first = static_cast<std::size_t>(batch.recoloringBlock) * recoloringsPerBlock;
  const std::size_t numUntilEnd = all.size() - first;
  // The last block may be shorter.
  const std::size_t count = std::min<std::size_t>(recoloringsPerBlock, numUntilEnd);
  return all.subspan(first, count);
}

bool Frame::looksLike(const Frame& other) const {
  if (numQuads() != other.numQuads()) return false;
  if (batches_ != other.batches_ || clips_ != other.clips_) return false;
  if (recolorings_ != other.recolorings_) return false;
  // Compares bytes, which works because `Corner` has no padding. This includes `version`, so
  // changed page content counts as a difference.
  return quads_.empty() || std::memcmp(quads_.data(), other.quads_.data(), quads_.size() * sizeof(Quad)) == 0;
}

}  // namespace runtime
