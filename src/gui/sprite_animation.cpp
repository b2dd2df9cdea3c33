#include "gui/sprite_animation.h"

#include <cmath>
#include <stdexcept>

namespace gui {

static runtime::Point sizeOf(const std::vector<runtime::TexturePtr>& pictures) {
  if (pictures.empty() || !pictures[0]) throw std::runtime_error("an animation without a picture");
  return {pictures[0]->width(), pictures[0]->height()};
}

SpriteAnimation::SpriteAnimation(const core::GameClock& clock,
                                 const std::vector<runtime::TexturePtr>& pictures, std::string_view config)
    : SpriteAnimation(clock, pictures, core::FrameLayout(config, sizeOf(pictures))) {}

SpriteAnimation::SpriteAnimation(const core::GameClock& clock, std::vector<runtime::TexturePtr> pictures,
                                 core::FrameLayout layout)
    : playback(clock, layout.numFrames(), layout.duration()),
      clock_(clock),
      layout_(std::move(layout)),
      pictures_(std::move(pictures)) {
  if (pictures_.size() > 1 && static_cast<int>(pictures_.size()) < layout_.numFrames()) {
    throw std::runtime_error("an animation with fewer pictures than frames");
  }
  smoothing = false;
}

std::shared_ptr<SpriteAnimation> SpriteAnimation::makeInstance() const {
  return std::shared_ptr<SpriteAnimation>(new SpriteAnimation(clock_, pictures_, layout_));
}

bool SpriteAnimation::hitTest(runtime::Point inParent) const {
  const runtime::Rectangle& part = texture->region();
  const runtime::Point pixel =
      matrix().inverted() * inParent * texture->scale() + runtime::Point{part.x, part.y};
  return part.contains(pixel) &&
         texture->picture()->pixel(static_cast<int>(pixel.x), static_cast<int>(pixel.y)) >> 24 > 0;
}

void SpriteAnimation::update(double center_x, double center_y,
                             const std::optional<runtime::Point>& frame_size) {
  const int frame = playback.currentFrame();
  const runtime::Point full = frame_size.value_or(layout_.fullSize());
  const runtime::Rectangle place =
      layout_.place(frame, {center_x - full.x / 2, center_y - full.y / 2, full.x, full.y});
  if (position() != runtime::Point{place.x, place.y}) {
    setPosition({place.x, place.y});
    setScale(1);
    rotation = 0;
  }
  if (frame == rendered_frame_) return;
  rendered_frame_ = frame;
  const runtime::Texture& source = *pictures_[pictures_.size() > 1 ? frame : 0];
  const runtime::Rectangle& share = layout_.texture(frame);
  const runtime::Rectangle& whole = source.region();
  texture = std::make_shared<runtime::Texture>(
      source,
      runtime::Rectangle{std::round(share.x * whole.width), std::round(share.y * whole.height),
                         std::round(share.width * whole.width), std::round(share.height * whole.height)});
}

}  // namespace gui
