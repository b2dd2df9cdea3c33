#include "runtime/frame_changes.h"

#include <algorithm>
#include <cstring>

namespace runtime {

// Returns how far ahead the quads match again, or `farthest` + 1 if they don't.
template <class Matches>
static int distanceToMatch(int farthest, Matches matches) {
  int distance = 1;
  while (distance <= farthest && !matches(distance)) ++distance;
  return distance;
}

// Compares the quads of both frames in their order. Where they differ, it looks for the quads that were added
// to the new frame or removed from the old one, and skips them.
void FrameChanges::find(const Frame& oldFrame, const Frame& newFrame) {
  this->oldFrame = &oldFrame;
  this->newFrame = &newFrame;
  // All quads count as removed (-1) or new until the loop below finds them in the other frame.
  newIndexOfOld.assign(oldFrame.quads.size(), -1);
  isNew.assign(newFrame.quads.size(), true);

  const bool hasSameRecolorings = newFrame.recolorings == oldFrame.recolorings;
  const auto isSame = [&](int newIndex, int oldIndex) {
    if (newIndex >= newFrame.numQuads || oldIndex >= oldFrame.numQuads) return false;
    const Frame::Quad &newQuad = newFrame.quads[newIndex], &oldQuad = oldFrame.quads[oldIndex];
    // The first comparison is only there because it is faster, and mostly enough.
    if (newQuad[0].x != oldQuad[0].x || std::memcmp(&newQuad, &oldQuad, sizeof newQuad) != 0) return false;
    const Frame::Batch &newBatch = newFrame.batchOf(newIndex), &oldBatch = oldFrame.batchOf(oldIndex);
    return newBatch.drawsLike(oldBatch) && newFrame.clips[newBatch.clip] == oldFrame.clips[oldBatch.clip] &&
           (!newBatch.isRecolored() || hasSameRecolorings);
  };

  constexpr int farthest = 8;  // how many quads to look ahead for the next match
  int newIndex = 0, oldIndex = 0;
  while (newIndex < newFrame.numQuads && oldIndex < oldFrame.numQuads) {
    if (isSame(newIndex, oldIndex)) {
      isNew[newIndex] = false;
      newIndexOfOld[oldIndex] = newIndex;
      ++newIndex;
      ++oldIndex;
      continue;
    }
    const int numAdded =
        distanceToMatch(farthest, [&](int distance) { return isSame(newIndex + distance, oldIndex); });
    const int numRemoved =
        distanceToMatch(farthest, [&](int distance) { return isSame(newIndex, oldIndex + distance); });
    const bool hasNoMatch = numAdded > farthest && numRemoved > farthest;
    if (hasNoMatch) {  // the quad was replaced by another one
      ++newIndex;
      ++oldIndex;
    } else if (numAdded <= numRemoved) {
      newIndex += numAdded;
    } else {
      oldIndex += numRemoved;
    }
  }
}

bool FrameChanges::isMostlyNew() const {
  const auto numNew = std::count(isNew.begin(), isNew.begin() + newFrame->numQuads, true);
  return numNew > newFrame->numQuads * 9L / 10;
}

}  // namespace runtime
