#include "battle/hud/window_tools.h"

namespace battle {

struct WindowTools::Bar {
  bool pass = false;
};
WindowTools::WindowTools(Game& game) : Window(game), bar_(std::make_shared<Bar>()) {}
void WindowTools::BlockAll() {}
void WindowTools::UnblockButtons() {}
void WindowTools::BlockPass() { bar_->pass = false; }
void WindowTools::UnblockPass() { bar_->pass = true; }
void WindowTools::UnlockEmotions() {}
void WindowTools::BlockPlay() {}
void WindowTools::UnblockPlay() {}
void WindowTools::UnblockZoom() {}
void WindowTools::ResetZoomStep() {}
bool WindowTools::canPass() const { return bar_->pass; }
void WindowTools::Surrender() {}
void WindowTools::Added() { Window::Added(); }
void WindowTools::Removed() { Window::Removed(); }
void WindowTools::Update(double) {}
void WindowTools::StageResized() {}

}  // namespace battle
