// The turn clock: the remaining time, and a lamp for each phase.
#pragma once

#include <array>

#include "battle/board/ui_component.h"
#include "runtime/timer.h"

namespace battle {

class UITurnTime : public UIComponent {
 public:
  explicit UITurnTime(Game& game, double x = 0, double y = 0);

  void Start(Done onTimeUp);  // calls `onTimeUp` when no time is left, unless the clock is stopped first
  void Stop();
  void Pause();
  void Resume();
  runtime::Timer turnTimer;  // counts the elapsed seconds

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  void AddSide(int team);
  void AddTime();
  void ShowWhoseTurnItIs();
  void Tick();
  void ShowTime();
  void LightLamps(double seconds);
  void BlinkTime(double seconds);
  void ShrinkBar(double seconds);  // shortens the bar of the side whose turn it is
  int movingTeam() const;

  struct Side {
    runtime::Image* bar = nullptr;
    runtime::Image* glow = nullptr;          // at the end of the bar
    std::array<runtime::Image*, 3> lamps{};  // one for each phase
    int litLamps = 0;
  };
  std::array<Side, 2> sides_;  // by team
  runtime::TextField* timeText_ = nullptr;
  runtime::Image* waitingCircle_ = nullptr;  // rotates while the clock is stopped
  double countdownBegan_ = 0;                // milliseconds; the time of the last Start or Resume
  int countdownFrom_ = 0;                    // seconds left at that time; 0 if the turn isn't limited
  int secondsLeft_ = 0;
  bool isTimeFading_ = true;  // false while the blinking time gets brighter
  Done onTimeUp_;
};

}  // namespace battle
