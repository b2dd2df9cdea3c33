// The pictures to which frames are drawn. While the next one is drawn, the previous one is shown beneath the
// stage.
#pragma once

#include "runtime/graphics.h"

namespace gpu {

// Except for the constructor, all functions need the window's OpenGL context.
class FrameBuffers {
 public:
  struct Options {
    bool depthstencil = false, antialiasing = false;
  };
  enum class Target { next, shown };

  explicit FrameBuffers(Options options) : options_(options) {}

  void fit(int width, int height);  // creates empty frames if the stage's size has changed
  void free();
  void forget();  // called after the device was lost, and all its objects with it
  int width() const { return width_; }
  int height() const { return height_; }

  void bind(Target target) const;  // OpenGL then draws to this frame; with antialiasing only to the next one
  void showNext();                 // ends the next frame, and exchanges it with the shown one
  unsigned shownTexture() const { return shown_.texture; }

 private:
  unsigned createRenderBuffer(unsigned format) const;

  const Options options_;
  int width_ = 0, height_ = 0;
  runtime::Layer next_, shown_;
  // With antialiasing, frames are drawn to this frame buffer, and then copied to `next_`.
  unsigned multisampledFrame_ = 0, multisampledColors_ = 0;
  unsigned depthAndStencil_ = 0;
};

}  // namespace gpu
