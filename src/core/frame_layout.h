// Where the frames of an animation or an atlas are in their picture, and where each of them is drawn. The
// picture only contains the visible part of each frame, without its empty edges.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/geometry.h"

namespace core {

class FrameLayout {
 public:
  // The table describes the frames. It is a zlib stream, encoded as basE91. With `named` it also contains the
  // frames' names, which atlases need. A broken table throws std::runtime_error.
  FrameLayout(std::string_view table, runtime::Point pictureSize, bool named = false);

  int numFrames() const { return static_cast<int>(frames_.size()); }
  double duration() const { return duration_; }          // of all frames, in seconds
  runtime::Point fullSize() const { return fullSize_; }  // of a frame with its empty edges, in pixels
  // Returns the frame with this name. An unknown name returns 0, so that the first frame replaces a missing
  // picture.
  int element(const std::string& name) const;

  // Where to draw the frame's visible part, so that the whole frame with its empty edges fills the box
  runtime::Rectangle place(int frame, const runtime::Rectangle& box) const;
  // The frame's visible part in the picture, as fractions of the picture's size
  const runtime::Rectangle& texture(int frame) const { return frames_.at(frame).texture; }
  // How far the frame's visible part is from that of the first frame, as fractions of the latter's size
  const runtime::Point& offset(int frame) const { return frames_.at(frame).offset; }

 private:
  struct Frame {
    runtime::Rectangle texture;      // see the function `texture`
    runtime::Point offset;           // see the function `offset`
    runtime::Rectangle visiblePart;  // within the whole frame, in pixels
  };

  runtime::Point fullSize_;
  double duration_ = 0;
  std::vector<Frame> frames_;
  std::map<std::string, int> frameIndexes_;  // by the frame's name
};

}  // namespace core
