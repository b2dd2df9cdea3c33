// Caches groups of unchanging quads as pictures, wherever a picture is cheaper to draw than its quads.
#pragma once

#include <functional>
#include <vector>

#include "runtime/frame_changes.h"
#include "runtime/texture_pages.h"

namespace runtime {

// Objects that haven't changed for some frames are drawn into a picture once. Where something moves over
// them, it is faster to draw the picture again than all the objects.
class StillPictures {
 public:
  // Draws the quads, and returns a picture of what they show in this box of the stage.
  using DrawPicture = std::function<TexturePtr(const Frame& quads, const Frame::Box& box)>;

  StillPictures(TexturePages& pages, DrawPicture drawPicture)
      : pages_(pages), drawPicture_(std::move(drawPicture)) {}

  // Returns the new frame, with each picture as a single quad in place of the quads that it shows. To be
  // called for each frame of the stage, or `clear` if a frame is skipped.
  const Frame& withPictures(const FrameChanges& changes);
  void clear();

 private:
  struct Still {
    // The picture replaces the quads from `firstQuad` up to, but not including, `endQuad`.
    int firstQuad, endQuad;
    Frame::Box box;
    double areaOfQuads = 0;   // the sum of their areas; larger than that of the box if they overlap
    TexturePtr picture = {};  // drawn when the group of quads is complete
  };

  void updateAges(const FrameChanges& changes);
  void keepUnchanged(const FrameChanges& changes);
  static bool isUnchanged(const Still& still, const FrameChanges& changes);
  void findNew(const Frame& frame);
  void addStills(const Frame& frame, int first, int end);
  bool isStill(const Frame& frame, int quad) const;
  void addFollowingQuads(Still& still, const Frame& frame, int end) const;
  TexturePtr draw(const Still& still, const Frame& frame);
  void addPicture(const Still& still, Frame::Batch::Blend blend);

  TexturePages& pages_;
  const DrawPicture drawPicture_;
  std::vector<int> ages_, previousAges_;  // for each quad, the number of frames since it last changed
  std::vector<Still> stills_;             // from back to front
  // These only keep their memory from frame to frame.
  std::vector<Still> newStills_;     // replaces `stills_` at the end of `findNew`
  Frame frameWithPictures_, quads_;  // the result of `withPictures`, and the input of `drawPicture_`
};

}  // namespace runtime
