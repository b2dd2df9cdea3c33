#include "runtime/window.h"

#include <malloc.h>

#include <cstdlib>

#include "runtime/renderer.h"

namespace runtime {

// Prepares the process for drawing.
Window::Window() {
  // Mesa's software driver wakes all its threads in every frame. So more than four would take longer.
  setenv("LP_NUM_THREADS", "4", /*overwrite=*/false);
  // Makes the allocator return the memory of large pictures to the system as soon as it is freed.
  constexpr int largeSize = 1 << 20;  // bytes
  mallopt(M_MMAP_THRESHOLD, largeSize);
  mallopt(M_TRIM_THRESHOLD, largeSize);
}

Window::~Window() = default;

bool Window::draw(const Stage& stage, double now) {
  if (!isVisible()) return false;
  makeCurrent();
  const bool hasDrawn = renderer_->draw(stage, now, pictureMemory);
  if (hasDrawn) showFrame();
  return hasDrawn;
}

PicturePtr Window::draw(const DisplayObject& object, int width, int height, const Matrix& place) {
  makeCurrent();
  return renderer_->draw(object, width, height, place);
}

void Window::setBackdrop(unsigned texture, int left, int top) {
  makeCurrent();
  renderer_->setBackdrop(texture, left, top);
}

void Window::loseDevice() {
  makeCurrent();
  renewContext();
  renewRenderer();
}

// Destroys the old renderer first: the new context may reuse the OpenGL names of the old one, so the old
// renderer would delete objects of the new one.
void Window::renewRenderer() {
  renderer_.reset();
  renderer_ = std::make_unique<Renderer>();
  ++deviceNumber_;  // shows other code that its OpenGL objects are lost
}

}  // namespace runtime
