// The hero's four skills at the top of the screen, with their charges: a tap arms one or releases it, a long
// press tells what it does. It shows what the skills engine says.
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

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  struct Slot {
    UIButton* button = nullptr;
    runtime::Image* highlight = nullptr;  // it is armed
    runtime::TextField* charges = nullptr;
  };
  void ShowHero();
  void SkillDescription(int slot);

  ModeDungeon& mode_;
  std::array<Slot, 4> slots_;
  runtime::Image* flash_ = nullptr;  // a charge has just been won
  int heroClass_ = nobody;           // whose skills are shown
};

}  // namespace battle
