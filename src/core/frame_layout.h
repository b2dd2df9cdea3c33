// Where the frames of an animation or an atlas are in their picture, and where each of them is drawn.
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
  double duration() const { return duration_; }            // of all frames, in seconds
  runtime::Point fullSize() const { return fullPixels_; }  // of a frame with its empty edges, in pixels
  int element(const std::string& name) const;              // a frame's index; 0 for an unknown name

  // The frame's part of the picture, as fractions of the picture's size
  const runtime::Rectangle& texture(int frame) const { return frames_.at(frame).texture; }
  // The offset of the frame's visible part from the first frame's one, as fractions of the latter's size
  const runtime::Point& offset(int frame) const { return frames_.at(frame).offset; }
  // Where to draw the frame's visible part, so that the whole frame with its empty edges fills the box
  runtime::Rectangle place(int frameIndex, const runtime::Rectangle& box) const;

 private:
  struct Frame {
    runtime::Rectangle texture;
    runtime::Point offset;
  };

  runtime::Point picturePixels_, fullPixels_;
  // Position and size of the first frame's visible part within the whole frame, in pixels
  runtime::Rectangle firstVisiblePixels_;
  double duration_ = 0;
  std::vector<Frame> frames_;
  std::map<std::string, int> frameIndexes_;  // by the frame's name
};

}  // namespace core
