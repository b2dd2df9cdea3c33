// Shows developers which step of the resolution is running.
#pragma once

#include <array>

#include "battle/board/ui_component.h"

namespace battle {

class DebugProcs : public UIComponent {
 public:
  enum Stage { spells, assists, skills, comparison, endSkills, resolved, numStages };

  explicit DebugProcs(Game& game) : UIComponent(game) {}
  void Switch(Stage stage);  // lights only the lamp of this stage; numStages for none

  void Added() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  struct Lamp {
    runtime::Image* icon = nullptr;
    runtime::Image* flash = nullptr;  // lights up when the stage begins, then fades
  };
  std::array<Lamp, numStages> lamps_;  // by stage
};

}  // namespace battle
