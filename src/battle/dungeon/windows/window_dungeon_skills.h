// The hero's four skills at the top of the screen, with their charges. A tap arms or disarms a skill, and a
// long press explains it. The rules are in DungeonSkillsManager.
#pragma once

#include <array>

#include "battle/board/ui_button.h"
#include "battle/dungeon/dungeon.h"

namespace battle {

class ModeDungeon;

class WindowDungeonSkills : public Window {
 public:
  WindowDungeonSkills(Game& game, ModeDungeon& mode);

  bool staysUnderMessageBox() const override { return true; }
  bool countsAsActive() const override { return false; }

  void ShowSkills();  // called when the player has chosen a hero

  void Added() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  struct Slot {
    UIButton* button = nullptr;
    runtime::Image* highlight = nullptr;  // shown while the skill is armed
    runtime::TextField* charges = nullptr;
  };
  void AddSlot(int index);
  runtime::Image& AddGlow(double scale, double alpha);
  void ToggleSkill(int slot);
  void UpdateSlot(int index);
  void SkillDescription(int slot);

  ModeDungeon& mode_;
  std::array<Slot, 4> slots_;
  runtime::Image* chargeFlash_ = nullptr;  // shown on the skill that has just received a charge
};

}  // namespace battle
