#include "battle/hud/window_tools.h"

namespace battle {

struct WindowTools::Bar {};
WindowTools::WindowTools(Game& game) : Window(game) {}
void WindowTools::BlockAll() {}
void WindowTools::UnblockButtons() {}
void WindowTools::BlockPass() {}
void WindowTools::UnblockPass() {}
void WindowTools::UnlockEmotions() {}
void WindowTools::BlockPlay() {}
void WindowTools::UnblockPlay() {}
void WindowTools::UnblockZoom() {}
void WindowTools::ResetZoomStep() {}
bool WindowTools::canPass() const { return {}; }
void WindowTools::Surrender() {}
void WindowTools::Added() { Window::Added(); }
void WindowTools::Removed() { Window::Removed(); }
void WindowTools::Update(double) {}
void WindowTools::StageResized() {}

}  // namespace battle
