// Caches groups of unchanging quads as pictures, wherever drawing the picture is cheaper than drawing the
// quads.
#pragma once

#include <vector>

#include "runtime/frame_changes.h"
#include "runtime/texture_pages.h"

namespace runtime {

class StillPictures {
 public:
  struct Still {
    int first, end;  // the picture replaces the quads from `first` up to, but not including, `end`
    Frame::Box box;
    TexturePtr picture;  // null until the renderer has drawn it
  };

  void follow(const FrameChanges& changes);
  void forget();
  std::vector<Still>& stills() { return stills_; }  // from back to front
  const Frame& quadsOf(const Still& still, const Frame& now);
  // Returns the frame with the pictures in place of their quads.
  const Frame& shorten(const Frame& now, TexturePages& pages);

 private:
  void keep(const FrameChanges& changes);
  void findMore(const Frame& now, int first, int end);

  std::vector<int> ages_, lastAges_;  // for each quad, the number of frames since it last changed
  std::vector<Still> stills_, found_;
  Frame short_, part_;
};

}  // namespace runtime
