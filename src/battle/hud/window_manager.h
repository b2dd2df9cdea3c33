// Opens and closes the battle's windows, and finds them by their class.
#pragma once

#include <utility>
#include <vector>

#include "battle/board/ui_component.h"
#include "battle/game.h"

namespace battle {

class WindowManager : public runtime::Container {
 public:
  template <class T, class... Arguments>
  T* OpenWindow(Arguments&&... arguments) {
    T* window = game_.make<T>(std::forward<Arguments>(arguments)...);
    ShowWindow(window);
    return window;
  }
  template <class T>
  T* GetWindow() const {  // the oldest open window of this class, or null
    for (Window* window : windows_) {
      if (auto* match = dynamic_cast<T*>(window)) return match;
    }
    return nullptr;
  }
  template <class T>
  std::vector<T*> GetWindows() const {  // oldest first
    std::vector<T*> matches;
    for (Window* window : windows_) {
      if (auto* match = dynamic_cast<T*>(window)) matches.push_back(match);
    }
    return matches;
  }
  template <class T>
  bool HasWindow() const {
    return GetWindow<T>() != nullptr;
  }
  // Whether a window is open that keeps cards from showing their description
  bool HasAnyActiveWindow() const;

  template <class T>
  void CloseWindow() {
    if (T* window = GetWindow<T>()) CloseWindow(window);
  }
  void CloseWindow(Window* window);  // does nothing if the window is closed already
  void CloseAllWindows();
  // Closes the windows that don't stay open under a message box.
  void CloseWindowsForMessageBox(const Window* except = nullptr);

 protected:
  explicit WindowManager(Game& game) : game_(game) {}

  Game& game_;
  runtime::Container* windowsLayer_ = nullptr;  // in front of everything else; only exists during the battle

 private:
  void ShowWindow(Window* window);

  std::vector<Window*> windows_;  // oldest first
};

}  // namespace battle
