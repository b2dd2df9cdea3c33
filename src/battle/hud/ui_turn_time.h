// The turn clock: the remaining time, and a lamp for each phase.
#pragma once

#include <array>

#include "battle/board/ui_component.h"
#include "runtime/timer.h"

namespace battle {

class UITurnTime : public UIComponent {
 public:
  explicit UITurnTime(Game& game, double x = 0, double y = 0);

  void Start(Done timeIsUp);  // calls `timeIsUp` when no time is left, unless the clock is stopped first
  void Stop();
  void Pause();
  void Resume();
  runtime::Timer turnTimer;  // counts the elapsed seconds

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  void Tick();
  void Shrink(double seconds);  // shortens the bar of the side whose turn it is
  double share() const { return maximum_ > 0 ? double(remaining_) / maximum_ : 0; }

  struct Side {
    runtime::Image* bar = nullptr;
    runtime::Image* glow = nullptr;
    std::array<runtime::Image*, 3> lamps{};
    int lit = 0;
  };
  std::array<Side, 2> sides_;
  runtime::TextField* text_ = nullptr;
  runtime::Image* circle_ = nullptr;  // rotates while the clock is stopped
  double startedAt_ = 0;
  int maximum_ = 0, remaining_ = 0;
  bool fades_ = true;
  Done timeIsUp_;
};

}  // namespace battle
