#include "runtime/frame_changes.h"

#include <algorithm>
#include <cstring>

namespace runtime {

// Where the frames differ, this many quads of one frame are skipped at most to find the next one that both
// have.
static constexpr int mostSkippedQuads = 8;

// Returns how many quads must be skipped until `matches` returns true. If there are too many, returns
// `mostSkippedQuads` + 1.
template <class Matches>
static int numQuadsToSkip(Matches matches) {
  int numSkipped = 1;
  while (numSkipped <= mostSkippedQuads && !matches(numSkipped)) ++numSkipped;
  return numSkipped;
}

// Whether both frames have these quads, and draw them alike.
static inline bool hasSameQuad(const Frame& newFrame, int newIndex, const Frame& oldFrame, int oldIndex,
                               bool hasSameRecolorings) {
  if (newIndex >= newFrame.numQuads() || oldIndex >= oldFrame.numQuads()) return false;
  const Frame::Quad& newQuad = newFrame.quads()[newIndex];
  const Frame::Quad& oldQuad = oldFrame.quads()[oldIndex];
  if (newQuad[0].x != oldQuad[0].x) return false;  // faster than comparing all numbers, and mostly enough
  if (std::memcmp(&newQuad, &oldQuad, sizeof newQuad) != 0) return false;

  const Frame::Batch& newBatch = newFrame.batchOf(newIndex);
  const Frame::Batch& oldBatch = oldFrame.batchOf(oldIndex);
  if (!newBatch.drawsLike(oldBatch)) return false;
  if (newFrame.clipOf(newBatch) != oldFrame.clipOf(oldBatch)) return false;
  return !newBatch.isRecolored() || hasSameRecolorings;
}

// Compares the quads of both frames in their order. Where they differ, it looks for the quads that were added
// to the new frame or removed from the old one, and skips them.
void FrameChanges::find(const Frame& oldFrame, const Frame& newFrame) {
  oldFrame_ = &oldFrame;
  newFrame_ = &newFrame;
  // All quads count as removed (-1) or new until the loop below finds them in the other frame.
  newIndices_.assign(oldFrame.numQuads(), -1);
  isNew_.assign(newFrame.numQuads(), true);

  const bool hasSameRecolorings = newFrame.recolorings() == oldFrame.recolorings();
  const auto isSame = [&](int newIndex, int oldIndex) {
    return hasSameQuad(newFrame, newIndex, oldFrame, oldIndex, hasSameRecolorings);
  };
  int newIndex = 0;
  int oldIndex = 0;
  while (newIndex < newFrame.numQuads() && oldIndex < oldFrame.numQuads()) {
    if (isSame(newIndex, oldIndex)) {
      isNew_[newIndex] = false;
      newIndices_[oldIndex] = newIndex;
      ++newIndex;
      ++oldIndex;
      continue;
    }

    // How many quads would have to be skipped in one of the frames, until both continue with the same quad.
    // More than `mostSkippedQuads` means that there is no such quad nearby.
    const int numAdded = numQuadsToSkip([&](int count) { return isSame(newIndex + count, oldIndex); });
    const int numRemoved = numQuadsToSkip([&](int count) { return isSame(newIndex, oldIndex + count); });
    const bool isReplaced = numAdded > mostSkippedQuads && numRemoved > mostSkippedQuads;
    if (isReplaced) {  // neither quad is found soon in the other frame
      ++newIndex;
      ++oldIndex;
    } else if (numAdded <= numRemoved) {
      newIndex += numAdded;  // skips the added quads
    } else {
      oldIndex += numRemoved;  // skips the removed quads
    }
  }
}

bool FrameChanges::isMostlyNew() const {
  const auto numNew = std::ranges::count(isNew_, true);
  return numNew > std::ssize(isNew_) * 9 / 10;
}

}  // namespace runtime
