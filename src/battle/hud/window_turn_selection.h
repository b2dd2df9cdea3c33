// The coin toss: who begins.
#pragma once

#include "battle/board/ui_component.h"
#include "runtime/clip.h"

namespace battle {

class WindowTurnSelection : public Window {
 public:
  WindowTurnSelection(Game& game, Done ended);  // once it has closed, however that came

  void SetTurnSide(int side);  // the toss ends on that side

  bool staysUnderMessageBox() const override { return true; }
  bool countsAsActive() const override { return false; }
  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  void Spin(double seconds);
  void ChooseByKey();  // developers do with a key

  Done ended_;
  runtime::Image* darkness_ = nullptr;
  runtime::Clip* coin_ = nullptr;
  int face_ = 0, shownFace_ = 0;
  bool isChosen_ = true, hasLanded_ = false;
  double sinceLanding_ = 0;
};

}  // namespace battle
