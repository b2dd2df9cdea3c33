#include "runtime/frame_changes.h"

#include <algorithm>
#include <cstring>

namespace runtime {

// Compares the quads of both frames in their order. Where they differ, it skips the quads that were added or
// removed.
void FrameChanges::find(const Frame& last, const Frame& now) {
  this->last = &last;
  this->now = &now;
  constexpr int most = 8;  // how many quads to look ahead for the next match
  const bool sameColors = now.recolorings == last.recolorings;
  const auto isSame = [&](int i, int j) {
    if (i >= now.numQuads || j >= last.numQuads) return false;
    const Frame::Quad &quad = now.quads[i], &before = last.quads[j];
    if (quad[0].x != before[0].x || std::memcmp(&quad, &before, sizeof quad) != 0) return false;
    const Frame::Batch &batch = now.batchOf(i), &batchBefore = last.batchOf(j);
    return batch.drawsLike(batchBefore) && now.clips[batch.clip] == last.clips[batchBefore.clip] &&
           (batch.block < 0 || sameColors);
  };
  const auto ahead = [](auto&& fits) {
    int distance = 1;
    while (distance <= most && !fits(distance)) ++distance;
    return distance;
  };
  places.assign(last.quads.size(), -1);
  isNew.assign(now.quads.size(), true);
  for (int i = 0, j = 0; i < now.numQuads && j < last.numQuads;) {
    if (isSame(i, j)) {
      isNew[i] = false;
      places[j++] = i++;
      continue;
    }
    const int come = ahead([&](int distance) { return isSame(i + distance, j); });
    const int gone = ahead([&](int distance) { return isSame(i, j + distance); });
    const bool isOther = come > most && gone > most;
    if (isOther || come <= gone) i += isOther ? 1 : come;
    if (isOther || gone < come) j += isOther ? 1 : gone;
  }
}

bool FrameChanges::isMostlyNew() const {
  return std::count(isNew.begin(), isNew.begin() + now->numQuads, true) > now->numQuads * 9L / 10;
}

}  // namespace runtime
