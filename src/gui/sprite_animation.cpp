/*
 * Shows an animation by giving an image a new texture for each frame. The public constructor turns
 * the description into a layout and hands it to the private constructor, which `makeInstance` also
 * calls, so that copies needn't read the description again. The owner has to call `update`
 * regularly: it asks `playback` for the frame, moves the image and, if the frame has changed, lets
 * `showFrame` cut it out of its picture. `hitTest` depends on the position set there.
 */
#include "gui/sprite_animation.h"

#include <cmath>
#include <stdexcept>

namespace gui {

// Returns the size of the first picture.
static runtime::Point sizeOf(const std::vector<runtime::TexturePtr>& pictures) {
  if (pictures.empty() || !pictures[0]) throw std::runtime_error("an animation without a picture");
  return {pictures[0]->width(), pictures[0]->height()};
}

SpriteAnimation::SpriteAnimation(const core::GameClock& clock,
                                 const std::vector<runtime::TexturePtr>& pictures, std::string_view config)
    : SpriteAnimation(clock, pictures, core::FrameLayout(config, sizeOf(pictures))) {}

// `playback` is declared before `layout_`, so it reads the layout before that is moved away. Keep
// this order of the members.
SpriteAnimation::SpriteAnimation(const core::GameClock& clock, std::vector<runtime::TexturePtr> pictures,
                                 core::FrameLayout layout)
    : playback(clock, layout.numFrames(), layout.duration()),
      clock_(clock),
      layout_(std::move(layout)),
      pictures_(std::move(pictures)) {
  const int numPictures = static_cast<int>(pictures_.size());
  const bool hasPictureForEachFrame = numPictures > 1;  // otherwise one picture contains all frames
  // For 4 frames, 3 pictures are too few, but 5 are accepted. A single picture skips this check.
  if (hasPictureForEachFrame && numPictures < layout_.numFrames()) {
    throw std::runtime_error("an animation with fewer pictures than frames");
  }
  smoothing = false;
}

std::shared_ptr<SpriteAnimation> SpriteAnimation::makeInstance() const {
  // `make_shared` can't call this constructor, which is private.
  return std::shared_ptr<SpriteAnimation>(new SpriteAnimation(clock_, pictures_, layout_));
}

bool SpriteAnimation::hitTest(runtime::Point inParent) const {
  const runtime::Point inFrame = matrix().inverted() * inParent;
  return isVisibleAt(inFrame);
}

void SpriteAnimation::update(double centerX, double centerY, const std::optional<runtime::Point>& frameSize) {
  const int frame = playback.currentFrame();
  const runtime::Point size = frameSize.value_or(layout_.fullSize());
  // With the centre at (0, 0) and a size of 40 x 20, the box begins at (-20, -10).
  const runtime::Rectangle wholeFrame{centerX - size.x / 2, centerY - size.y / 2, size.x, size.y};
  // The pictures only contain the visible part of each frame, without its empty edges.
  const runtime::Rectangle visiblePart = layout_.place(frame, wholeFrame);
  const runtime::Point corner{visiblePart.x, visiblePart.y};
  if (position() != corner) {
    setPosition(corner);
    setScale(1);
    rotation = 0;
  }
  // Creates a texture only when the frame changes, not in each update.
  if (frame != shownFrame_) showFrame(frame);
}

// Shows the part of the pictures that contains this frame.
void SpriteAnimation::showFrame(int frame) {
  shownFrame_ = frame;
  const bool hasPictureForEachFrame = pictures_.size() > 1;
  const int pictureIndex = hasPictureForEachFrame ? frame : 0;
  const runtime::Texture& picture = *pictures_[pictureIndex];
  const double width = picture.region().width;  // pixels
  const double height = picture.region().height;
  const runtime::Rectangle& part = layout_.texture(frame);  // fractions of the picture's size
  // Rounds to whole pixels: a part that begins at 0.333 of a width of 100 begins at pixel 33.
  const runtime::Rectangle pixels{std::round(part.x * width), std::round(part.y * height),
                                  std::round(part.width * width), std::round(part.height * height)};
  texture = std::make_shared<runtime::Texture>(picture, pixels);
}

}  // namespace gui
