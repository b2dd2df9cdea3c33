// Where the stage is shown, and where input comes from: a window on the screen, or memory alone.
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
  Window();                                                 // off-screen, drawn by the processor
  ~Window();
  Window(const Window&) = delete;

  bool pollEvents(Stage& stage);  // hands input and size on to the stage; true: the user wants to leave
  bool hasEvents();               // for pollEvents
  // False: nothing had changed, so nothing was drawn. The time is the stage's, in milliseconds.
  bool draw(const Stage& stage, double now);
  bool isVisible() const;                // false: it is minimised
  void setIcon(const PicturePtr& icon);  // in its title bar and the system's lists of windows
  PicturePtr draw(const DisplayObject& object, int width, int height, const Matrix& place);
  // Bytes for pictures that the stage shows or has shown. Where they take more, those that weren't shown for
  // some seconds are decoded again when they come back.
  std::size_t pictureMemory = 56 << 20;
  // A texture of this window's OpenGL context, as large as the stage, which it fills beneath its tree from
  // now on; 0: none. The stage's corner shows this place of it, and it goes on from its other end. To be
  // called again whenever it shows something new.
  void setBackdrop(unsigned texture, int left = 0, int top = 0);
  void makeCurrent();  // for whoever else draws in the context

  // A phone may take the context away with all that lies in it, and give a new one.
  int deviceNumber() const;  // counts them
  void loseDevice();         // on purpose, to see what comes back

 private:
  struct Surface;
  struct Screen;
  struct Memory;
  std::unique_ptr<Surface> surface_;
};

}  // namespace runtime
