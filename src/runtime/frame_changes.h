// The differences between two successive frames.
#pragma once

#include <vector>

#include "runtime/frame.h"

namespace runtime {

struct FrameChanges {
  // Compares two frames, and sets the members below. Both frames must exist as long as this object is used.
  void find(const Frame& oldFrame, const Frame& newFrame);
  bool isMostlyNew() const;  // whether over 90% of the quads are new

  const Frame *oldFrame = nullptr, *newFrame = nullptr;
  // For each quad of the old frame, its index in the new frame, or -1 if it was removed. Ascending.
  std::vector<int> newIndexOfOld;
  std::vector<char> isNew;  // for each quad of the new frame, whether it is missing in the old one
};

}  // namespace runtime
