// Of a frame that follows another one, only what differs is painted anew.
#pragma once

#include <vector>

#include "runtime/frame_changes.h"

namespace runtime {

class Patches {
 public:
  // What is left of the new frame without what stays: all of it, if so much differs that it's as quick to
  // paint. `shown` may be a shorter way to paint the same.
  const Frame& cut(const FrameChanges& changes, const Frame& shown);

 private:
  struct Area {  // of cells
    int left, top, right, bottom;
  };

  template <class Differs>
  void markQuads(const Frame& frame, Differs differs);
  void makeBoxes();
  void cut(const Frame& shown);
  bool cut(const Frame& shown, const Frame::Batch& batch);  // whether anything is left of it

  static Area areaOf(const Frame& frame, int quad);
  bool isMarked(const Area& area) const;  // all of it
  void mark(const Area& area);

  int columns_ = 0, rows_ = 0, numMarked_ = 0;
  std::vector<char> cells_;        // of the target: whether something differs there
  std::vector<Frame::Box> boxes_;  // apart from each other, which hold all these cells
  Frame cut_;
};

}  // namespace runtime
