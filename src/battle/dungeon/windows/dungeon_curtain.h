// Darkens the screen between two rooms, and shows texts beside the board: the room's number, and a reminder
// to attack.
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

  void Darken(std::function<void()> onDark);  // calls `onDark` when the screen is black, then brightens it
  void Brighten();                            // brightens the screen, starting with black
  void ShowRoom(int number);
  void ShowPrompt(bool on);

  void Added() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  runtime::Shape* darkness_ = nullptr;
  runtime::Image* plate_ = nullptr;  // the picture behind the room's number
  runtime::TextField *roomNumber_ = nullptr, *prompt_ = nullptr;
  std::function<void()> onDark_;  // set while the screen is darkening
};

}  // namespace battle
