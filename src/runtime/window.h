// Shows the stage and receives input: a window on the screen, or just memory.
#pragma once

#include <memory>
#include <stdexcept>
#include <string>

#include "runtime/picture.h"

namespace runtime {

class DisplayObject;
class Stage;
struct Matrix;

struct NoDisplay : std::runtime_error {
  using std::runtime_error::runtime_error;
};

class Window {
 public:
  Window(const std::string& title, int width, int height);  // throws NoDisplay without a display
  Window();                                                 // off-screen, drawn by the software driver
  ~Window();
  Window(const Window&) = delete;

  bool pollEvents(Stage& stage);  // passes input and size to the stage; returns true if the user quits
  bool hasEvents();               // whether pollEvents has something to do
  // Returns false if nothing has changed, so that nothing was drawn. `now` is the stage's time in
  // milliseconds.
  bool draw(const Stage& stage, double now);
  bool isVisible() const;                // false if it is minimised
  void setIcon(const PicturePtr& icon);  // in its title bar and the system's lists of windows
  PicturePtr draw(const DisplayObject& object, int width, int height, const Matrix& place);
  // Graphics memory in bytes for pictures that the stage shows or has shown. If they take more, those that
  // weren't shown for some seconds are removed, and decoded again when they come back.
  std::size_t pictureMemory = 56 << 20;
  // From now on, the stage's background is this texture of the window's OpenGL context, which must be as
  // large as the stage; 0: no texture. `left` and `top` are the point of the texture that is shown in the
  // stage's top left corner; the texture wraps around. Call this again whenever its content changes.
  void setBackdrop(unsigned texture, int left = 0, int top = 0);
  void makeCurrent();  // for other code that draws in the context

  // A phone may destroy the OpenGL context with everything in it, and create a new one.
  int deviceNumber() const;  // grows with each new context
  void loseDevice();         // replaces the context, for tests

 private:
  struct Surface;
  struct Screen;
  struct Memory;
  std::unique_ptr<Surface> surface_;
};

}  // namespace runtime
