// Developers see which step of the resolution is running.
#pragma once

#include "battle/hud/ui_component.h"

namespace battle {

class DebugProcs : public UIComponent {
 public:
  explicit DebugProcs(Game& game);
  void Switch(int stage = -1);  // 0 spells, 1 assists, 2 skills, 3 comparison, 4 end skills, 5 end
};

}  // namespace battle
