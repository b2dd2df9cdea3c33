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
  // Returns false if nothing has changed, so that nothing was drawn. `now` is in milliseconds.
  bool draw(const Stage& stage, double now);
  bool isVisible() const;                // false if it is minimised
  void setIcon(const PicturePtr& icon);  // in its title bar and the system's lists of windows
  PicturePtr draw(const DisplayObject& object, int width, int height, const Matrix& place);
  // Limit in bytes for the graphics memory of pictures. If they take more, those that haven't been shown for
  // some seconds are removed. They are decoded again when they are needed.
  std::size_t pictureMemory = 56 << 20;
  // Shows a texture as the stage's background, or none if `texture` is 0. It must belong to the window's
  // OpenGL context and be as large as the stage. Its point (`left`, `top`) is shown in the stage's top left
  // corner, and the texture wraps around. Call this again whenever its content changes.
  void setBackdrop(unsigned texture, int left = 0, int top = 0);
  void makeCurrent();  // lets other code draw in the window's OpenGL context

  // Increases with each new OpenGL context. A phone may replace it at any time, which destroys its content.
  int deviceNumber() const;
  void loseDevice();  // replaces the OpenGL context, for tests

 private:
  struct Surface;
  struct Screen;
  struct Memory;
  std::unique_ptr<Surface> surface_;
};

}  // namespace runtime
