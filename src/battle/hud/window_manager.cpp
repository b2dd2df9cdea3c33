#include "battle/hud/window_manager.h"

#include <algorithm>

#include "battle/board/scene.h"

namespace battle {

void WindowManager::ShowWindow(Window* window) {
  windows_.push_back(window);
  if (windowsLayer_) game_.scene.Add(window, windowsLayer_);
}

bool WindowManager::HasAnyActiveWindow() const {
  for (const Window* window : windows_) {
    if (window->countsAsActive()) return true;
  }
  return false;
}

void WindowManager::CloseWindow(Window* window) {
  const auto place = std::find(windows_.begin(), windows_.end(), window);
  const bool isOpen = place != windows_.end();
  if (!isOpen) return;
  windows_.erase(place);
  game_.scene.Remove(window);
  game_.discard(*window);  // frees it at the end of the loop iteration
}

void WindowManager::CloseAllWindows() {
  const std::vector<Window*> openWindows = windows_;  // a copy, because CloseWindow changes the list
  for (Window* window : openWindows) CloseWindow(window);
}

void WindowManager::CloseWindowsForMessageBox(const Window* except) {
  const std::vector<Window*> openWindows = windows_;  // a copy, because CloseWindow changes the list
  for (Window* window : openWindows) {
    const bool staysOpen = window == except || window->staysUnderMessageBox();
    if (!staysOpen) CloseWindow(window);
  }
}

}  // namespace battle
