// The turn clock: the time that is left, and a lamp for each phase.
#pragma once

#include <array>

#include "battle/board/ui_component.h"
#include "runtime/timer.h"

namespace battle {

class UITurnTime : public UIComponent {
 public:
  explicit UITurnTime(Game& game, double x = 0, double y = 0);

  void Start(Done timeIsUp);  // unless somebody stops it first
  void Stop();
  void Pause();
  void Resume();
  runtime::Timer turnTimer;  // its count: the seconds elapsed

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  void Tick();
  void Shrink(double seconds);  // the mover's bar
  double share() const { return maximum_ > 0 ? double(remaining_) / maximum_ : 0; }

  struct Side {
    runtime::Image* bar = nullptr;
    runtime::Image* glow = nullptr;
    std::array<runtime::Image*, 3> lamps{};
    int lit = 0;
  };
  std::array<Side, 2> sides_;
  runtime::TextField* text_ = nullptr;
  runtime::Image* circle_ = nullptr;  // turns while somebody is waited for
  double startedAt_ = 0;
  int maximum_ = 0, remaining_ = 0;
  bool fades_ = true;
  Done timeIsUp_;
};

}  // namespace battle
