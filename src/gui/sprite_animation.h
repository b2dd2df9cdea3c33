// A short animation, whose frames are all on one picture or each on its own. It only changes when `update` is
// called.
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
  // `config` is the frame layout as a text, see core::FrameLayout. A single picture contains all frames;
  // otherwise each frame has its own. Throws std::runtime_error if they don't fit together.
  SpriteAnimation(const core::GameClock& clock, const std::vector<runtime::TexturePtr>& pictures,
                  std::string_view config);

  core::FrameBasedPlayback playback;  // the owner starts and stops it
  double duration() const { return playback.duration(); }

  std::shared_ptr<SpriteAnimation> makeInstance() const;  // with the same frames, but not playing

  // Shows the current frame. The centre of the whole frame, including its empty edges, is at this position in
  // the parent. `frame_size` only changes the offset of the visible part, not its size.
  void update(double center_x = 0, double center_y = 0, const std::optional<runtime::Point>& frame_size = {});

  // Where the current frame is on its picture, as fractions of its size, and its offset from the first
  // frame's place, in units of the first frame's size
  const runtime::Rectangle& currentFrameTexCoords() { return layout_.texture(playback.currentFrame()); }
  const runtime::Point& currentFrameOffset() { return layout_.offset(playback.currentFrame()); }
  // Where to draw the current frame if a whole one fills the box
  runtime::Rectangle extractCurrentFrameOutputRect(const runtime::Rectangle& box) {
    return layout_.place(playback.currentFrame(), box);
  }
  bool hitTest(runtime::Point inParent) const;  // whether the current frame has a visible pixel there

 private:
  SpriteAnimation(const core::GameClock& clock, std::vector<runtime::TexturePtr> pictures,
                  core::FrameLayout layout);

  const core::GameClock& clock_;
  const core::FrameLayout layout_;
  const std::vector<runtime::TexturePtr> pictures_;
  int rendered_frame_ = -1;
};

}  // namespace gui
