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
  // The table is a text: basE91 of a zlib stream. A broken one throws std::runtime_error. That of an atlas
  // names its frames.
  FrameLayout(std::string_view table, runtime::Point pictureSize, bool named = false);

  int numFrames() const { return static_cast<int>(frames_.size()); }
  double duration() const { return duration_; }      // of all frames, in seconds
  runtime::Point fullSize() const { return full_; }  // of a whole frame, in the picture's pixels
  int element(const std::string& name) const;        // the first frame for an unknown name

  // The frame's part of the picture, as shares of its size
  const runtime::Rectangle& texture(int frame) const { return frames_.at(frame).texture; }
  // Where it lies within a whole frame, from the first frame's part, in sizes of that
  const runtime::Point& offset(int frame) const { return frames_.at(frame).offset; }
  // Where that part is drawn when a whole frame fills the box. What is empty around it is left out.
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
