#include "runtime/renderer.h"

#include <GLES3/gl3.h>

#include <utility>

#include "runtime/stage.h"

namespace runtime {

Renderer::Renderer()
    : stillPictures_(pages_,
                     [this](const Frame& quads, const Frame::Box& box) { return drawPicture(quads, box); }) {}

// Draws the stage, unless it looks the same as in the last frame. Returns whether anything was drawn.
bool Renderer::draw(const Stage& stage, double now, std::size_t pictureMemory) {
  const int width = stage.stageWidth();
  const int height = stage.stageHeight();
  const bool hasSameSize = layers_ && layers_->width() == width && layers_->height() == height;
  if (!hasSameSize) {
    layers_.emplace(width, height);
    showsLastFrame_ = false;
  }
  pages_.beginFrame(pictureMemory);

  const bool showedLastFrame = std::exchange(showsLastFrame_, false);  // in case that an object throws below
  // Collects what all objects draw, and compares it with the last frame.
  const Canvas::Background background = backgroundOf(stage);
  const bool hasChanged = canvas_.collect(stage, /*place=*/{}, width, height, &background);
  const bool mustDraw = hasChanged || !showedLastFrame;
  if (mustDraw) {
    painter_.begin(*layers_);
    const bool isComparisonPaused = now < compareAgainAt_;
    if (showedLastFrame && !isComparisonPaused) {
      paintChanges(now);
    } else {
      paintWholeStage();
    }
  }
  showsLastFrame_ = true;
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

// Only draws what has changed since the last frame, which the output layer still shows.
void Renderer::paintChanges(double now) {
  changes_.find(canvas_.previousFrame(), canvas_.frame());
  const Frame& wholeFrame = stillPictures_.withPictures(changes_);
  const Frame* const changedParts = patches_.find(changes_, wholeFrame);
  if (changedParts) {
    painter_.paint(*changedParts, *layers_, Layers::output);
    return;
  }

  painter_.paint(wholeFrame, *layers_, Layers::output);
  if (!changes_.isMostlyNew()) return;
  // The next frames will hardly resemble each other, either.
  compareAgainAt_ = now + 333;  // milliseconds
  stillPictures_.clear();
}

// Draws the quads into a layer, and copies this box of it into a new picture.
TexturePtr Renderer::drawPicture(const Frame& quads, const Frame::Box& box) {
  constexpr int spareLayer = 1;  // only filters use it, and these quads have none
  painter_.clear(*layers_, spareLayer, box);
  painter_.paint(quads, *layers_, spareLayer);  // leaves the layer's frame buffer bound
  return pages_.copyFromFramebuffer(box.left, box.top, box.right - box.left, box.bottom - box.top);
}

// Drivers copy the memory without drawing if the scissor test is off.
void Renderer::copyToWindow() {
  constexpr int window = 0;
  const int width = layers_->width();
  const int height = layers_->height();
  glBindFramebuffer(GL_READ_FRAMEBUFFER, layers_->findOrMake(Layers::output).frameBuffer);
  glBindFramebuffer(GL_DRAW_FRAMEBUFFER, window);
  glDisable(GL_SCISSOR_TEST);
  // Swaps top and bottom, because OpenGL counts a window's rows from below.
  glBlitFramebuffer(0, 0, width, height, 0, height, width, 0, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

}  // namespace runtime
