// Caches groups of unchanging quads as pictures, wherever a picture is cheaper to draw than its quads.
#pragma once

#include <vector>

#include "runtime/frame_changes.h"
#include "runtime/texture_pages.h"

namespace runtime {

class StillPictures {
 public:
  struct Still {
    // The picture replaces the quads from `firstQuad` up to, but not including, `endQuad`.
    int firstQuad, endQuad;
    Frame::Box box;
    double areaOfQuads = 0;   // the sum of their areas; larger than that of the box if they overlap
    TexturePtr picture = {};  // null until the renderer has drawn it
  };

  // To be called for each new frame, or `clear` if a frame is skipped.
  void update(const FrameChanges& changes);
  void clear();
  std::vector<Still>& stills() { return stills_; }  // from back to front
  // Returns a frame with only those quads that the picture will replace.
  const Frame& quadsOf(const Still& still, const Frame& frame);
  // Returns the frame, with each still picture as a single quad in place of the quads that it shows.
  const Frame& withPictures(const Frame& frame, TexturePages& pages);

 private:
  void updateAges(const FrameChanges& changes);
  void keepUnchanged(const FrameChanges& changes);
  void addStills(const Frame& frame, int first, int end);
  bool isStill(const Frame& frame, int quad) const;
  void addFollowingQuads(Still& still, const Frame& frame, int end) const;

  std::vector<int> ages_, previousAges_;  // for each quad, the number of frames since it last changed
  std::vector<Still> stills_;
  std::vector<Still> newStills_;     // replaces `stills_` at the end of `update`
  Frame frameWithPictures_, quads_;  // the results of `withPictures` and `quadsOf`
};

}  // namespace runtime
