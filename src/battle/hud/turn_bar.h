// One side's half of the turn clock: a bar for the remaining time, and a lamp for each phase.
#pragma once

#include <array>

#include "runtime/container.h"
#include "runtime/image.h"

namespace battle {

class Game;

class TurnBar : public runtime::Container {
 public:
  // The player's half extends to the left of the clock's middle, the opponent's to the right.
  TurnBar(Game& game, int team);

  void ShowTurn(int phase);  // shows the full bar, and lights the lamps of the phases up to this one
  void ShowNoTurn();         // hides the bar, and turns off the lamps
  void HideGlow();

  // These two are called in each frame, the second one only while the turn's time is running.
  void BrightenLamps(double seconds);
  void Shrink(double shareOfTimeLeft, double seconds);

 private:
  runtime::Image& AddPicture(const char* picture, double x, double y);

  Game& game_;
  runtime::Image* bar_ = nullptr;
  runtime::Image* glow_ = nullptr;  // at the end of the bar
  std::array<runtime::Image*, 3> lamps_{};
  int litLamps_ = 0;
};

}  // namespace battle
