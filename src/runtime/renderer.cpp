#include "runtime/renderer.h"

#include <GLES3/gl3.h>

#include "runtime/stage.h"

namespace runtime {

// Draws the stage, unless it looks the same as in the last frame. Returns whether anything was drawn.
bool Renderer::draw(const Stage& stage, double now, std::size_t pictureMemory) {
  const int width = stage.stageWidth();
  const int height = stage.stageHeight();
  const bool hasSameSize = layers_ && layers_->width() == width && layers_->height() == height;
  if (!hasSameSize) {
    layers_.emplace(width, height);
    hasLastFrame_ = false;
  }
  pages_.beginFrame(pictureMemory);

  const bool canReuseLastFrame = hasLastFrame_;
  hasLastFrame_ = false;  // stays false if an object throws while it is drawn
  // Collects what all objects draw, and compares it with the last frame.
  const Canvas::Background background = backgroundOf(stage);
  const bool differsFromLastFrame = canvas_.collect(stage, /*place=*/{}, width, height, &background);
  const bool mustDraw = differsFromLastFrame || !canReuseLastFrame || isRedrawRequested_;
  if (mustDraw) {
    painter_.begin(*layers_);
    // `paintChanges` sets this time if most of a frame has changed, since comparing frames is useless then.
    const bool isComparisonPaused = now < compareAgainAt_;
    if (canReuseLastFrame && !isComparisonPaused) {
      paintChanges(now);
    } else {
      paintWholeStage();
    }
    isRedrawRequested_ = false;
  }
  hasLastFrame_ = true;
  return mustDraw;
}

// Draws an object into a new picture. `place` maps the object's own space to the picture.
PicturePtr Renderer::draw(const DisplayObject& object, int width, int height, const Matrix& place) {
  pages_.freeUnused();
  const Stage* stage = object.stage();
  const bool isStageItself = &object == stage;
  if (isStageItself) {
    const Canvas::Background background = backgroundOf(*stage);
    pictureCanvas_.collect(object, place, width, height, &background);
  } else {
    pictureCanvas_.collect(object, place, width, height);
  }

  Layers layers(width, height);
  painter_.begin(layers);
  painter_.clear(layers, Layers::output, /*box=*/{0, 0, width, height});
  painter_.paint(pictureCanvas_.frame(), layers, Layers::output);
  return layers.readOutput();
}

void Renderer::setBackdrop(unsigned texture, int left, int top) {
  const int nextVersion = backdrop_.contentVersion + 1;  // makes the next frame draw it again
  backdrop_ = {.color = {}, .texture = texture, .contentVersion = nextVersion, .left = left, .top = top};
}

// Returns the texture from `setBackdrop`, or the stage's plain colour if there is none.
Canvas::Background Renderer::backgroundOf(const Stage& stage) const {
  const bool hasBackdrop = backdrop_.texture != 0;
  if (hasBackdrop) return backdrop_;
  return {.color = Color(stage.clearColor)};
}

void Renderer::paintWholeStage() {
  stillPictures_.clear();  // they are only valid if each frame is compared with the last one
  painter_.paint(canvas_.frame(), *layers_, Layers::output);
}

// Only draws what has changed since the previous frame, which the output layer still shows.
void Renderer::paintChanges(double now) {
  const Frame& frame = canvas_.frame();
  changes_.find(canvas_.previousFrame(), frame);
  // Objects that haven't changed for some frames are drawn into pictures once. Where something moves over
  // them, it is faster to draw the picture again than all the objects.
  stillPictures_.update(changes_);
  for (StillPictures::Still& still : stillPictures_.stills()) {
    if (!still.picture) makePicture(still);
  }
  const Frame& wholeFrame = stillPictures_.withPictures(frame, pages_);

  // Returns `wholeFrame` itself if drawing all of it is as fast.
  const Frame& frameToPaint = patches_.changedParts(changes_, wholeFrame);
  painter_.paint(frameToPaint, *layers_, Layers::output);

  const bool isPaintedWhole = &frameToPaint == &wholeFrame;
  const bool wasComparisonUseless = isPaintedWhole && changes_.isMostlyNew();
  if (wasComparisonUseless) {
    compareAgainAt_ = now + 333;  // milliseconds; until then, `draw` paints the whole stage
    stillPictures_.clear();
  }
}

// Draws the quads of a still picture into a layer, and copies the picture from there.
void Renderer::makePicture(StillPictures::Still& still) {
  constexpr int spareLayer = 1;  // only filters use it, and these quads have none
  painter_.clear(*layers_, spareLayer, still.box);
  painter_.paint(stillPictures_.quadsOf(still, canvas_.frame()), *layers_, spareLayer);

  const auto& [left, top, right, bottom] = still.box;
  still.picture = pages_.copyFromFramebuffer(left, top, right - left, bottom - top);
}

// Copies the output layer, which `Painter::paint` has left bound, to the window. The scissor test is switched
// off, because drivers then just copy the memory.
void Renderer::copyToWindow() const {
  constexpr int window = 0;
  const int width = layers_->width();
  const int height = layers_->height();
  glBindFramebuffer(GL_DRAW_FRAMEBUFFER, window);
  glDisable(GL_SCISSOR_TEST);
  // Swaps top and bottom, because OpenGL counts a window's rows from below.
  glBlitFramebuffer(0, 0, width, height, 0, height, width, 0, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

}  // namespace runtime
