// Passes the input of an SDL window to the stage.
#pragma once

#include <SDL.h>

#include <string>

#include "runtime/geometry.h"

namespace runtime {

class DisplayObject;
class Stage;

// Keys, clicks and touches, and the clipboard that keys copy to.
class WindowInput {
 public:
  // These are called in each turn, in this order.
  void updateSize(SDL_Window& window, Stage& stage);
  void shareCopiedText(const Stage& stage);            // passes the stage's clipboard to the system
  void deliver(const SDL_Event& event, Stage& stage);  // called for each event
  // Opens and closes a phone's on-screen keyboard, which keeps the edited field visible.
  void updateKeyboard(Stage& stage);

 private:
  void deliverButton(const SDL_MouseButtonEvent& event, Stage& stage) const;
  void deliverFinger(const SDL_TouchFingerEvent& event, Stage& stage) const;
  void deliverKey(const SDL_KeyboardEvent& event, Stage& stage);
  Point inPixels(int x, int y) const;

  int pixelWidth_ = 0, pixelHeight_ = 0;        // size of the window
  double pixelsPerUnit_ = 1;                    // per unit in which SDL measures positions in the window
  const DisplayObject* editedField_ = nullptr;  // the field that the keyboard is open for
  std::string systemClipboard_;                 // the system's text when it was last read or written
  bool isCommandHeld_ = false;  // whether Ctrl is held, so that keys are shortcuts and not text
};

}  // namespace runtime
