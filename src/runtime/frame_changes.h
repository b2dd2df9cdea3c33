// How a frame came out of the one before it.
#pragma once

#include <vector>

#include "runtime/frame.h"

namespace runtime {

struct FrameChanges {
  // Both have to last as long as this is used.
  void find(const Frame& last, const Frame& now);
  bool isMostlyNew() const;  // hardly a quad stays

  const Frame *last = nullptr, *now = nullptr;
  std::vector<int> places;  // of the last one's quads in the new one, in rising order; -1: it has gone
  std::vector<char> isNew;  // for each quad of the new one
};

}  // namespace runtime
