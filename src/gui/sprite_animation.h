// A short animation. Its frames are parts of a single picture, or each frame has its own picture. A new frame
// is only displayed when `update` is called.
#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "core/frame_layout.h"
#include "core/playback.h"
#include "runtime/image.h"

namespace gui {

class SpriteAnimation : public runtime::Image {
 public:
  // `config` describes the frames in the text format of core::FrameLayout. If there is only one picture, it
  // contains all frames; otherwise each frame has its own. Throws std::runtime_error if the pictures don't
  // match the description.
  SpriteAnimation(const core::GameClock& clock, const std::vector<runtime::TexturePtr>& pictures,
                  std::string_view config);

  core::FrameBasedPlayback playback;  // the owner starts and stops it
  double duration() const { return playback.duration(); }

  // Returns a new animation with the same frames, which isn't playing yet.
  std::shared_ptr<SpriteAnimation> makeInstance() const;

  // Shows the current frame. The centre of the whole frame, including its empty edges, is at this position in
  // the parent. `frameSize` only changes the offset of the visible part, not its size. Scale and rotation are
  // reset whenever the visible part moves.
  void update(double centerX = 0, double centerY = 0, const std::optional<runtime::Point>& frameSize = {});

  // The first function returns the current frame's area on its picture, as fractions of the picture's size.
  // The second returns the frame's offset from the first frame, as fractions of the first frame's size.
  const runtime::Rectangle& currentFrameTexCoords() { return layout_.texture(playback.currentFrame()); }
  const runtime::Point& currentFrameOffset() { return layout_.offset(playback.currentFrame()); }
  // Returns where to draw the visible part of the current frame, so that the whole frame with its empty edges
  // fills the box.
  runtime::Rectangle extractCurrentFrameOutputRect(const runtime::Rectangle& box) {
    return layout_.place(playback.currentFrame(), box);
  }
  bool hitTest(runtime::Point inParent) const;  // whether the current frame is visible at this point

 private:
  SpriteAnimation(const core::GameClock& clock, std::vector<runtime::TexturePtr> pictures,
                  core::FrameLayout layout);
  void showFrame(int frame);

  const core::GameClock& clock_;
  const core::FrameLayout layout_;
  const std::vector<runtime::TexturePtr> pictures_;
  int shownFrame_ = -1;  // -1 until the first update
};

}  // namespace gui
