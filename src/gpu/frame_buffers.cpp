#include "gpu/frame_buffers.h"

#include <GLES3/gl3.h>

#include <utility>

namespace gpu {

void FrameBuffers::fit(int width, int height) {
  if (width_ == width && height_ == height) return;

  free();
  width_ = width;
  height_ = height;
  // Multisampled colours can only be copied to the same format.
  const int format = options_.antialiasing ? GL_RGBA : runtime::blueFirst;
  next_ = runtime::Layer::make(width, height, format);
  shown_ = runtime::Layer::make(width, height, format);
  if (options_.antialiasing) {
    glGenFramebuffers(1, &multisampledFrame_);
    multisampledColors_ = createRenderBuffer(GL_RGBA8);
  }
  if (options_.depthstencil) depthAndStencil_ = createRenderBuffer(GL_DEPTH24_STENCIL8);
}

// Creates a buffer as large as the stage, which can be drawn to, but not used as a texture. Returns its
// OpenGL name.
unsigned FrameBuffers::createRenderBuffer(unsigned format) const {
  const int samplesPerPixel = options_.antialiasing ? 4 : 0;
  unsigned buffer = 0;
  glGenRenderbuffers(1, &buffer);
  glBindRenderbuffer(GL_RENDERBUFFER, buffer);
  glRenderbufferStorageMultisample(GL_RENDERBUFFER, samplesPerPixel, format, width_, height_);
  return buffer;
}

void FrameBuffers::free() {
  next_.free();
  shown_.free();
  glDeleteFramebuffers(1, &multisampledFrame_);
  glDeleteRenderbuffers(1, &multisampledColors_);
  glDeleteRenderbuffers(1, &depthAndStencil_);
}

void FrameBuffers::forget() {
  width_ = 0;  // lets `fit` create the frames again
  height_ = 0;
  next_ = {};
  shown_ = {};
  multisampledFrame_ = 0;
  multisampledColors_ = 0;
  depthAndStencil_ = 0;
}

// The other buffers are attached each time: they are replaced when the stage's size changes, and both frames
// share one depth buffer.
void FrameBuffers::bind(Target target) const {
  if (options_.antialiasing) {
    glBindFramebuffer(GL_FRAMEBUFFER, multisampledFrame_);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, multisampledColors_);
  } else {
    const runtime::Layer& frame = target == Target::next ? next_ : shown_;
    glBindFramebuffer(GL_FRAMEBUFFER, frame.frameBuffer);
  }
  if (options_.depthstencil) {
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, depthAndStencil_);
  }
}

void FrameBuffers::showNext() {
  if (options_.antialiasing) {
    // Reduces the samples of each pixel to one colour. Copies from `multisampledFrame_`, which `bind` has
    // bound for drawing and for reading.
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, next_.frameBuffer);
    glBlitFramebuffer(0, 0, width_, height_, 0, 0, width_, height_, GL_COLOR_BUFFER_BIT, GL_NEAREST);
  }
  std::swap(next_, shown_);
}

}  // namespace gpu
