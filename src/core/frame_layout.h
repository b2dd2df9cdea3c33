// Where the frames of an animation or an atlas lie in their picture, and where each is drawn.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/geometry.h"

namespace core {

class FrameLayout {
 public:
  // The table is a zlib stream, encoded as basE91. With `named` it contains the frames' names, as for
  // atlases. A broken table throws std::runtime_error.
  FrameLayout(std::string_view table, runtime::Point pictureSize, bool named = false);

  int numFrames() const { return static_cast<int>(frames_.size()); }
  double duration() const { return duration_; }      // of all frames, in seconds
  runtime::Point fullSize() const { return full_; }  // of a whole frame, in the picture's pixels
  int element(const std::string& name) const;        // a frame's index; 0 for an unknown name

  // The frame's part of the picture, as fractions of the picture's size
  const runtime::Rectangle& texture(int frame) const { return frames_.at(frame).texture; }
  // Its offset from the first frame's part, in units of that part's size
  const runtime::Point& offset(int frame) const { return frames_.at(frame).offset; }
  // Where to draw that part if a whole frame, with its empty edges, fills the box.
  runtime::Rectangle place(int frame, const runtime::Rectangle& box) const;

 private:
  struct Frame {
    runtime::Rectangle texture;
    runtime::Point offset;
  };

  runtime::Point picture_, full_;
  runtime::Rectangle first_;  // the first frame's part within the whole frame, in pixels
  double duration_ = 0;
  std::vector<Frame> frames_;
  std::map<std::string, int> names_;
};

}  // namespace core
