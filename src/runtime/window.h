// Shows the stage and receives input: a window on the screen, or just memory.
#pragma once

#include <memory>
#include <stdexcept>
#include <string>

#include "runtime/picture.h"

namespace runtime {

class DisplayObject;
class Renderer;
class Stage;
struct Matrix;

struct NoDisplay : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// An OpenGL context and the renderer that uses it. There are two kinds: ScreenWindow and OffscreenWindow.
class Window {
 public:
  virtual ~Window();
  Window(const Window&) = delete;

  // Passes input and size to the stage. Returns true if the user quits.
  virtual bool pollEvents(Stage&) { return false; }
  virtual bool hasEvents() { return false; }  // whether pollEvents has something to do

  // Returns false if nothing has changed, so that nothing was drawn. `now` is in milliseconds.
  bool draw(const Stage& stage, double now);
  PicturePtr draw(const DisplayObject& object, int width, int height, const Matrix& place);
  virtual bool isVisible() const { return true; }  // false if it is minimised
  virtual void setIcon(const PicturePtr&) {}       // in its title bar and the system's lists of windows
  // Limit in bytes for the graphics memory of pictures. If they take more, those that haven't been shown for
  // some seconds are removed. They are decoded again when they are needed.
  std::size_t pictureMemory = 56 << 20;
  // Shows a texture as the stage's background, or none if `texture` is 0. It must belong to the window's
  // OpenGL context and be as large as the stage. Its point (`left`, `top`) is shown in the stage's top left
  // corner, and the texture wraps around. Call this again whenever its content changes.
  void setBackdrop(unsigned texture, int left = 0, int top = 0);
  virtual void makeCurrent() = 0;  // lets other code draw in the window's OpenGL context

  // Increases with each new OpenGL context. A phone may replace it at any time, which destroys its content.
  int deviceNumber() const { return deviceNumber_; }
  void loseDevice();  // replaces the OpenGL context, such as after standby

 protected:
  Window();
  virtual void renewContext() = 0;  // replaces the OpenGL context if possible, and makes it current
  virtual void showFrame() = 0;     // called when a frame has been drawn

  // The renderer belongs to a context. So subclasses create it after the context, and destroy it before.
  std::unique_ptr<Renderer> renderer_;
  void renewRenderer();  // called when the context was replaced

 private:
  int deviceNumber_ = 0;
};

}  // namespace runtime
