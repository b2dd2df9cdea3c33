// Where the stage is shown, and where input comes from: a window on the screen, or memory alone.
#pragma once

#include <memory>
#include <string>

#include "runtime/picture.h"

namespace runtime {

class Stage;

class Window {
 public:
  Window(const std::string& title, int width, int height);  // throws std::runtime_error without a display
  Window();                                                 // off-screen, drawn by the processor
  ~Window();
  Window(const Window&) = delete;

  bool pollEvents(Stage& stage);  // hands input and size on to the stage; true: the user wants to leave
  bool draw(const Stage& stage);  // false: nothing had changed, so nothing was drawn
  PicturePtr snapshot(const Stage& stage);  // what the stage shows now

 private:
  struct Surface;
  struct Screen;
  struct Memory;
  std::unique_ptr<Surface> surface_;
};

}  // namespace runtime
