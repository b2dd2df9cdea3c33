#include "runtime/frame.h"

#include <algorithm>
#include <cmath>

namespace runtime {

Frame::Quad makeQuad(const Matrix& place, const Rectangle& box, const std::array<float, 4>& part,
                     int version) {
  const Point topLeft = place * Point{box.x, box.y};
  const auto x = static_cast<float>(topLeft.x), y = static_cast<float>(topLeft.y);
  // The steps on the stage from the left to the right corners, and from the upper to the lower ones
  const auto rightX = float(place.a * box.width), rightY = float(place.b * box.width);
  const auto downX = float(place.c * box.height), downY = float(place.d * box.height);
  const auto& [partLeft, partTop, partRight, partBottom] = part;
  Frame::Quad quad;
  for (int i = 0; i < 4; ++i) {
    const bool isRight = i & 1, isLower = i & 2;
    quad[i] = {.x = x + isRight * rightX + isLower * downX,
               .y = y + isRight * rightY + isLower * downY,
               .u = isRight ? partRight : partLeft,
               .v = isLower ? partBottom : partTop,
               .version = version};  // of the page's content, for comparing frames
  }
  return quad;
}

bool Frame::Batch::drawsLike(const Batch& other) const {
  return page == other.page && layer == other.layer && blend == other.blend &&
         recoloringBlock == other.recoloringBlock && effect == other.effect;
}

bool Frame::Batch::acceptsQuadsOf(const Batch& next) const {
  // A recoloured batch also accepts plain quads, since each quad says whether it is recoloured.
  return page == next.page && layer == next.layer && blend == next.blend && clip == next.clip &&
         effect.kind == Effect::none && next.effect.kind == Effect::none &&
         (!next.isRecolored() || next.recoloringBlock == recoloringBlock);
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

void Frame::begin(const Frame& like) {
  clear();
  recolorings = like.recolorings;
  clips = like.clips;
}

void Frame::addToBatchLike(const Batch& like, const Quad& quad) {
  // A batch that clears its layer must stay without quads.
  const bool fitsLastBatch =
      !batches.empty() && !batches.back().clearsLayer() && batches.back().acceptsQuadsOf(like);
  if (!fitsLastBatch) open(like);
  add(quad);
}

void Frame::append(const Frame& other, int first, int end) {
  for (const Batch& batch : other.batches) {
    if (batch.clearsLayer()) {  // has no quads; `firstQuad` is the one that follows it
      const bool isInRange = first <= batch.firstQuad && batch.firstQuad < end;
      if (isInRange) open(batch);
    } else {
      const int firstCopied = std::max(first, batch.firstQuad);
      const int endCopied = std::min(end, batch.firstQuad + batch.numQuads);
      for (int i = firstCopied; i < endCopied; ++i) addToBatchLike(batch, other.quads[i]);
    }
  }
}

void Frame::open(Batch batch) {
  batch.firstQuad = numQuads;
  batch.numQuads = 0;
  batches.push_back(batch);
}

void Frame::add(const Quad& quad) {
  if (numQuads == static_cast<int>(quads.size())) {
    quads.resize(std::max<std::size_t>(256, 2 * quads.size()));
    owners.resize(quads.size());
  }
  quads[numQuads] = quad;
  owners[numQuads] = static_cast<int>(batches.size()) - 1;
  ++numQuads;
  ++batches.back().numQuads;
}

Frame::Box Frame::boundsOf(int quad) const {
  const Box& clip = clips[batchOf(quad).clip];
  const auto [left, right] = std::ranges::minmax(quads[quad], {}, &Corner::x);
  const auto [top, bottom] = std::ranges::minmax(quads[quad], {}, &Corner::y);
  const auto between = [](float place, int least, int most) {
    return static_cast<int>(std::clamp(place, float(least), float(most)));
  };
  return {between(std::floor(left.x), clip.left, clip.right),
          between(std::floor(top.y), clip.top, clip.bottom),
          between(std::ceil(right.x), clip.left, clip.right),
          between(std::ceil(bottom.y), clip.top, clip.bottom)};
}

std::span<const Frame::Recoloring> Frame::recoloringsOf(const Batch& batch) const {
  if (!batch.isRecolored()) return {};
  const std::span all(recolorings);
  const std::size_t first = static_cast<std::size_t>(batch.recoloringBlock) * recoloringsPerBlock;
  return all.subspan(first, std::min<std::size_t>(recoloringsPerBlock, all.size() - first));
}

}  // namespace runtime
