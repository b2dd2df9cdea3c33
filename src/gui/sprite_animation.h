// A short animation whose frames lie on one picture, or that plays a clip. It stands still unless it is
// updated.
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
  // The layout is a text, see core::FrameLayout. A single picture holds all frames; otherwise each has its
  // own. Whatever doesn't fit together throws std::runtime_error.
  SpriteAnimation(const core::GameClock& clock, const std::vector<runtime::TexturePtr>& pictures,
                  std::string_view config);

  core::FrameBasedPlayback playback;  // the owner starts and stops it
  double duration() const { return playback.duration(); }

  std::shared_ptr<SpriteAnimation> makeInstance() const;  // of the same frames; it stands still

  // Shows the frame that is due, with the middle of the whole picture at this place in the parent. A part
  // moves within a picture of another size, but it is shown at its own.
  void update(double center_x = 0, double center_y = 0, const std::optional<runtime::Point>& frame_size = {});

  // Where the frame that is due lies on its picture, as shares of its size, and how far from the first one's
  // place, in sizes of that
  const runtime::Rectangle& currentFrameTexCoords() { return layout_.texture(playback.currentFrame()); }
  const runtime::Point& currentFrameOffset() { return layout_.offset(playback.currentFrame()); }
  // Where the frame that is due would be drawn if a whole one filled the box
  runtime::Rectangle extractCurrentFrameOutputRect(const runtime::Rectangle& box) {
    return layout_.place(playback.currentFrame(), box);
  }
  bool hitTest(runtime::Point inParent) const;  // on a pixel of the frame that is shown

 private:
  SpriteAnimation(const core::GameClock& clock, std::vector<runtime::TexturePtr> pictures,
                  core::FrameLayout layout);

  const core::GameClock& clock_;
  const core::FrameLayout layout_;
  const std::vector<runtime::TexturePtr> pictures_;
  int rendered_frame_ = -1;
};

}  // namespace gui
