// The differences between two successive frames.
#pragma once

#include <vector>

#include "runtime/frame.h"

namespace runtime {

class FrameChanges {
 public:
  // Compares two frames. Both must exist as long as the functions below are used.
  void find(const Frame& oldFrame, const Frame& newFrame);

  const Frame& oldFrame() const { return *oldFrame_; }
  const Frame& newFrame() const { return *newFrame_; }
  bool isNew(int newQuad) const { return isNew_[newQuad]; }  // whether it is missing in the old frame
  bool isRemoved(int oldQuad) const { return newIndexOf(oldQuad) < 0; }
  // The quad's index in the new frame, or -1 if it was removed. Quads never change their order.
  int newIndexOf(int oldQuad) const { return newIndices_[oldQuad]; }
  bool isMostlyNew() const;  // whether over 90% of the new frame's quads are new

 private:
  const Frame *oldFrame_ = nullptr, *newFrame_ = nullptr;
  std::vector<int> newIndices_;  // for each quad of the old frame
  std::vector<char> isNew_;      // for each quad of the new frame
};

}  // namespace runtime
