#include "runtime/frame.h"

#include <algorithm>
#include <cmath>

namespace runtime {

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

bool Frame::Batch::drawsLike(const Batch& other) const {
  return page == other.page && layer == other.layer && blend == other.blend &&
         recoloringBlock == other.recoloringBlock && effect == other.effect;
}

bool Frame::Batch::acceptsQuadsOf(const Batch& next) const {
  if (page != next.page || layer != next.layer) return false;
  if (blend != next.blend || clip != next.clip) return false;
  if (effect.kind != Effect::none || next.effect.kind != Effect::none) return false;
  // A recoloured batch also accepts plain quads, since each quad says whether it is recoloured.
  return !next.isRecolored() || next.recoloringBlock == recoloringBlock;
}

void Frame::clear() {
  removeQuads();
  recolorings.clear();
  clips.clear();
}

void Frame::removeQuads() {
  numQuads = 0;
  batches.clear();
}

void Frame::startLike(const Frame& other) {
  clear();
  recolorings = other.recolorings;
  clips = other.clips;
}

void Frame::addToBatchLike(const Batch& like, const Quad& quad) {
  // A batch that clears its layer must stay without quads.
  const bool fitsLastBatch =
      !batches.empty() && !batches.back().clearsLayer() && batches.back().acceptsQuadsOf(like);
  if (!fitsLastBatch) beginBatch(like);
  add(quad);
}

void Frame::removeAfter(const End& end) {
  numQuads = end.numQuads;
  batches.resize(end.numBatches);
}

void Frame::appendQuads(const Frame& other, int first, int end) {
  for (const Batch& batch : other.batches) {
    if (batch.clearsLayer()) {
      // Such a batch has no quads of its own. Its `firstQuad` is the first quad of the next batch.
      const bool isInRange = first <= batch.firstQuad && batch.firstQuad < end;
      if (isInRange) beginBatch(batch);
      continue;
    }

    const int endOfBatch = batch.firstQuad + batch.numQuads;
    const int firstCopied = std::max(first, batch.firstQuad);
    const int endCopied = std::min(end, endOfBatch);
    for (int i = firstCopied; i < endCopied; ++i) addToBatchLike(batch, other.quads[i]);
  }
}

void Frame::beginBatch(Batch batch) {
  batch.firstQuad = numQuads;
  batch.numQuads = 0;
  batches.push_back(batch);
}

void Frame::add(const Quad& quad) {
  const bool isFull = numQuads == static_cast<int>(quads.size());
  if (isFull) {
    quads.resize(std::max<std::size_t>(256, 2 * quads.size()));
    owners.resize(quads.size());
  }
  quads[numQuads] = quad;
  owners[numQuads] = static_cast<int>(batches.size()) - 1;  // index of the last batch
  ++numQuads;
  ++batches.back().numQuads;
}

Frame::Box Frame::boundsOf(int quad) const {
  const auto& [topLeft, topRight, bottomLeft, bottomRight] = quads[quad];  // maybe rotated or mirrored
  const float left = std::min({topLeft.x, topRight.x, bottomLeft.x, bottomRight.x});
  const float top = std::min({topLeft.y, topRight.y, bottomLeft.y, bottomRight.y});
  const float right = std::max({topLeft.x, topRight.x, bottomLeft.x, bottomRight.x});
  const float bottom = std::max({topLeft.y, topRight.y, bottomLeft.y, bottomRight.y});

  const Box& clip = clips[batchOf(quad).clip];
  const auto limited = [](float edge, int least, int most) {
    return static_cast<int>(std::clamp(edge, float(least), float(most)));
  };
  return {.left = limited(std::floor(left), clip.left, clip.right),
          .top = limited(std::floor(top), clip.top, clip.bottom),
          .right = limited(std::ceil(right), clip.left, clip.right),
          .bottom = limited(std::ceil(bottom), clip.top, clip.bottom)};
}

std::span<const Recoloring> Frame::recoloringsOf(const Batch& batch) const {
  if (!batch.isRecolored()) return {};
  const std::span<const Recoloring> all(recolorings);
  const std::size_t first = static_cast<std::size_t>(batch.recoloringBlock) * recoloringsPerBlock;
  const std::size_t numUntilEnd = all.size() - first;
  // The last block may be shorter.
  const std::size_t count = std::min<std::size_t>(recoloringsPerBlock, numUntilEnd);
  return all.subspan(first, count);
}

}  // namespace runtime
