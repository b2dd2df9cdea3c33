// Hides the board while one room is replaced by the next: the screen darkens, and brightens again.
#pragma once

#include <functional>

#include "battle/board/ui_component.h"

namespace runtime {
class Shape;
}

namespace battle {

class DungeonCurtain : public UIComponent {
 public:
  explicit DungeonCurtain(Game& game) : UIComponent(game) { touchable = false; }

  // Darkens the screen, and calls `onDark` when it is black. After that, the screen brightens.
  void Close(std::function<void()> onDark);

  void Added() override;  // the screen is black at first, and brightens
  void Update(double seconds) override;
  void StageResized() override;

 private:
  runtime::Shape* darkness_ = nullptr;
  std::function<void()> onDark_;  // set while the screen is darkening
};

}  // namespace battle
