// Draws the display tree, and only what has changed since the last frame.
#pragma once

#include <optional>

#include "runtime/canvas.h"
#include "runtime/painter.h"
#include "runtime/patches.h"
#include "runtime/still_pictures.h"

namespace runtime {

// The OpenGL context that is current when it is created must also be current for every call.
class Renderer {
 public:
  Renderer();

  // Draws the stage, or returns false if nothing has changed. `now` is in milliseconds. The pictures' copies
  // may take up to `pictureMemory` bytes.
  bool draw(const Stage& stage, double now, std::size_t pictureMemory);
  // To be called after the stage was drawn: copies it from memory to the window.
  void copyToWindow();
  // Draws an object's content into a picture, see Application::draw.
  PicturePtr draw(const DisplayObject& object, int width, int height, const Matrix& place);
  // Draws the next frame even if nothing has changed, because the window has lost its content.
  void requestRedraw() { showsLastFrame_ = false; }
  void setBackdrop(unsigned texture, int left, int top);  // see Window::setBackdrop

 private:
  Canvas::Background backgroundOf(const Stage& stage) const;
  void paintWholeStage();
  void paintChanges(double now);
  TexturePtr drawPicture(const Frame& quads, const Frame::Box& box);

  Painter painter_;
  std::optional<Layers> layers_;  // of the stage
  TexturePages pages_;
  Canvas canvas_{pages_};
  Canvas pictureCanvas_{pages_};  // for pictures; `canvas_` keeps the stage's last frame for comparison
  FrameChanges changes_;
  StillPictures stillPictures_;
  Patches patches_;
  bool showsLastFrame_ = false;  // whether the window and the output layer show the stage's last frame
  // Until this time, all frames are painted whole, because most of their quads were changing. Comparing them
  // with the last one would only take time.
  double compareAgainAt_ = 0;
  Canvas::Background backdrop_;
};

}  // namespace runtime
