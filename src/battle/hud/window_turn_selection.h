// The coin toss, which shows who begins. Duels open it when both players are ready.
#pragma once

#include "battle/board/ui_component.h"
#include "runtime/clip.h"

namespace battle {

class WindowTurnSelection : public Window {
 public:
  // The coin lands on the side whose turn it is according to the mode. `onClosed` is called whenever the
  // window closes.
  WindowTurnSelection(Game& game, Done onClosed);

  // In the developers' harness, a key decides who begins. The coin spins until then.
  void SetTurnSide(int side);

  bool staysUnderMessageBox() const override { return true; }
  bool countsAsActive() const override { return false; }
  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  void AddBackground();
  int finalFace() const;
  void Spin(double seconds);
  bool hasPassedFinalFace(int previous, int current) const;
  void Rest(double seconds);
  void Tremble();
  void ChooseByKey();  // lets developers choose the side with the keys 1 and 2

  Done onClosed_;
  runtime::Image* darkness_ = nullptr;
  runtime::Clip* coin_ = nullptr;  // each frame shows another face of the spinning coin
  int previousFace_ = 0;
  enum class State { waitingForKey, spinning, landed };  // the coin also spins while it waits
  State state_ = State::spinning;
  double secondsSinceLanding_ = 0;
};

}  // namespace battle
