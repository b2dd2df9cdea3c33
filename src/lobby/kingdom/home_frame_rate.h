// Saves power while nothing moves on the home screen: frames are then drawn less often.
#pragma once

#include "runtime/idle_frame_rate.h"

namespace lobby {

class HomeFrameRate {
 public:
  explicit HomeFrameRate(runtime::Application& application);

  // Call this in each frame. While the lobby is hidden, the view that hides it decides how often to draw.
  void update(bool is_lobby_visible);

 private:
  bool detectMotion();

  runtime::Application& application_;
  runtime::IdleFrameRate idle_rate_;
  int drawn_in_total_ = 0;  // number of frames since the game's start, at the last call
  int drawn_in_a_row_ = 0;
};

}  // namespace lobby
