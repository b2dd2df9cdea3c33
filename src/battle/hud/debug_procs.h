// Developers see which step of the resolution is running.
#pragma once

#include <array>

#include "battle/board/ui_component.h"

namespace battle {

class DebugProcs : public UIComponent {
 public:
  explicit DebugProcs(Game& game) : UIComponent(game) {}
  void Switch(int stage = -1);  // 0 spells, 1 assists, 2 skills, 3 comparison, 4 end skills, 5 end

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  struct Light {
    runtime::Image* icon = nullptr;
    runtime::Image* flash = nullptr;
  };
  std::array<Light, 6> lights_;
};

}  // namespace battle
