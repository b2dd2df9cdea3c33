#include "lobby/kingdom/home_frame_rate.h"

namespace lobby {

static constexpr double calm_frame_rate = 10;  // frames per second, enough for countdowns

HomeFrameRate::HomeFrameRate(runtime::Application& application)
    : application_(application), idle_rate_(application, calm_frame_rate) {}

void HomeFrameRate::update(bool is_lobby_visible) {
  const bool is_moving = detectMotion();
  idle_rate_.lowerWhileCalm(/*isCalm=*/is_lobby_visible && !is_moving);
}

// Frames are only drawn if something has changed. A single one may only update a countdown, but two in a row
// mean that something moves.
bool HomeFrameRate::detectMotion() {
  const int drawn_in_total = application_.framesDrawn();
  const bool is_drawn = drawn_in_total != drawn_in_total_;
  drawn_in_total_ = drawn_in_total;
  if (is_drawn) {
    ++drawn_in_a_row_;
  } else {
    drawn_in_a_row_ = 0;
  }
  return drawn_in_a_row_ >= 2;
}

}  // namespace lobby
