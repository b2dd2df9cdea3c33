// Pictures of what stays as it is while other things move, wherever one is less to paint than its quads.
#pragma once

#include <vector>

#include "runtime/frame_changes.h"
#include "runtime/texture_pages.h"

namespace runtime {

class StillPictures {
 public:
  struct Still {
    int first, end;  // of the quads that it shows
    Frame::Box box;
    TexturePtr picture;  // for whoever paints it to fill in
  };

  void follow(const FrameChanges& changes);
  void forget();
  std::vector<Still>& stills() { return stills_; }  // from below to above
  const Frame& quadsOf(const Still& still, const Frame& now);
  // The frame with the pictures in place of their quads
  const Frame& shorten(const Frame& now, TexturePages& pages);

 private:
  void keep(const FrameChanges& changes);
  void findMore(const Frame& now, int first, int end);

  std::vector<int> ages_, lastAges_;  // of the quads, in frames
  std::vector<Still> stills_, found_;
  Frame short_, part_;
};

}  // namespace runtime
