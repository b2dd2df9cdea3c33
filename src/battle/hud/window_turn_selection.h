// The coin toss that decides who begins. Duels open it when both players are ready.
#pragma once

#include "battle/board/ui_component.h"
#include "runtime/clip.h"

namespace battle {

class WindowTurnSelection : public Window {
 public:
  WindowTurnSelection(Game& game, Done onClosed);  // `onClosed` is called whenever the window closes

  void SetTurnSide(int side);  // decides which side begins

  bool staysUnderMessageBox() const override { return true; }
  bool countsAsActive() const override { return false; }
  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  void AddBackground();
  bool tossForPlayer() const;
  void Decide(bool playerBegins);
  void Spin(double seconds);
  bool hasPassedFinalFace(int previous, int current) const;
  void Rest(double seconds);
  void Tremble();
  void ChooseByKey();  // lets developers choose the side with the keys 1 and 2

  Done onClosed_;
  runtime::Image* darkness_ = nullptr;
  runtime::Clip* coin_ = nullptr;  // each frame shows another face of the spinning coin
  int finalFace_ = 0;              // the frame at which the coin stops
  int previousFace_ = 0;
  enum class State { waitingForKey, spinning, landed };  // the coin also spins while it waits
  State state_ = State::spinning;
  double secondsSinceLanding_ = 0;
};

}  // namespace battle
