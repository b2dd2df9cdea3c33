// A window on the screen.
#pragma once

#include <SDL.h>

#include <memory>
#include <string>

#include "runtime/window.h"
#include "runtime/window_input.h"

namespace runtime {

// Opened by SDL. The stage gets its size and input, and decides whether it fills the screen.
class ScreenWindow : public Window {
 public:
  ScreenWindow(const std::string& title, int width, int height);  // throws NoDisplay without a display
  ~ScreenWindow() override;

  bool pollEvents(Stage& stage) override;
  bool hasEvents() override;
  bool isVisible() const override;
  void setIcon(const PicturePtr& icon) override;
  void makeCurrent() override;

 private:
  void open(const std::string& title, int width, int height);
  void close();
  void deliverWindowEvent(const SDL_WindowEvent& event, Stage& stage);
  void applySettings(const Stage& stage);
  void renewContext() override;
  void showFrame() override;

  SDL_Window* window_ = nullptr;
  SDL_GLContext context_ = nullptr;
  WindowInput input_;
  std::unique_ptr<SDL_Cursor, decltype(&SDL_FreeCursor)> handCursor_{nullptr, SDL_FreeCursor};
  bool isFullScreen_ = false, isHandShown_ = false;
};

}  // namespace runtime
