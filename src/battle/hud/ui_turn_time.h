// The turn clock: the remaining time, and on each side of it the side's TurnBar.
#pragma once

#include <array>

#include "battle/board/ui_component.h"
#include "runtime/timer.h"

namespace battle {

class TurnBar;

class UITurnTime : public UIComponent {
 public:
  explicit UITurnTime(Game& game, double x = 0, double y = 0);

  void Start(Done onTimeUp);  // calls `onTimeUp` when no time is left, unless the clock is stopped first
  void Stop();
  // These two are for developers' tools. Resume begins a new countdown from the time that was left, so its
  // bar is full again. It also starts a clock that was stopped.
  void Pause();
  void Resume();
  const runtime::Timer& turnTimer() const { return timer_; }  // counts the seconds of the turn

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  void AddTime();
  void ShowWhoseTurnItIs();
  void Tick();
  void ShowTime();
  void BlinkTime(double seconds);
  void ShrinkBar(double seconds);
  TurnBar& barOfMovingSide() const;

  runtime::Timer timer_;
  std::array<TurnBar*, 2> bars_{};  // by team
  runtime::TextField* timeText_ = nullptr;
  runtime::Image* waitingCircle_ = nullptr;  // rotates while the clock is stopped
  double countdownBegan_ = 0;                // milliseconds; the time of the last Start or Resume
  int countdownFrom_ = 0;                    // seconds left at that time; 0 if the turn isn't limited
  int secondsLeft_ = 0;
  bool isTimeFading_ = true;  // false while the blinking time gets brighter
  Done onTimeUp_;
};

}  // namespace battle
