// Moves the view across the board to another place, a little in each frame.
#pragma once

#include <functional>

#include "runtime/geometry.h"
#include "runtime/signal.h"

namespace battle {

class Game;

class ViewTravel {
 public:
  ViewTravel(Game& game, std::function<void()> onArrival);

  // Both get a point of the board, which is then in the middle of the view.
  void JumpTo(runtime::Point place);
  void TravelTo(runtime::Point goal);  // calls `onArrival` in the end
  void Clear() { frameListener_.remove(); }

 private:
  void Update(double seconds);

  Game& game_;
  const std::function<void()> onArrival_;
  runtime::Point place_, goal_;
  runtime::Listener frameListener_;  // subscribed while the view is moving
};

}  // namespace battle
