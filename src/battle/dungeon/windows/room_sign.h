// The plate in the upper right corner of the screen. It shows the number of the room, and below it the prompt
// "ATTACK" when the hero has walked and may still attack.
#pragma once

#include "battle/board/ui_component.h"

namespace battle {

class RoomSign : public UIComponent {
 public:
  explicit RoomSign(Game& game) : UIComponent(game) { touchable = false; }

  void ShowRoom(int number);
  void ShowPrompt(bool on);

  void Added() override;
  void StageResized() override;

 private:
  runtime::TextField *roomNumber_ = nullptr, *prompt_ = nullptr;
};

}  // namespace battle
