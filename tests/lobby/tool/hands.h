// Input from a mouse, or from fingers that slip, are lifted late or rest on the display.
#pragma once

#include <functional>
#include <optional>
#include <random>

#include "lobby/client.h"

namespace lobby {

class Hands {
 public:
  // `turn` runs one frame of the devices, which takes the given number of milliseconds.
  Hands(std::mt19937& random, std::function<void(double)> turn) : random_(random), turn_(std::move(turn)) {}

  void take(Client& client, bool is_clumsy);  // touches this client from now on; a mouse is never clumsy
  double frame() const { return frame_; }     // duration of a frame in milliseconds; some phones are slow

  void tap(runtime::Point place);  // waits first if the lobby still ignores taps in this place
  void tapAgain();                 // taps the same place again, without waiting
  void swipe(runtime::Point from);
  bool restThumb();  // puts a thumb on the display's edge, or lifts it; returns true if it rests there
  void letGo();      // lifts the resting thumb

 private:
  static constexpr int mouse = 0, finger = 1, thumb = 2;
  int pointer() const { return has_fingers_ ? finger : mouse; }
  double share() { return std::uniform_real_distribution()(random_); }
  void touch(runtime::Point place);
  runtime::Point near(runtime::Point place, double reach);

  std::mt19937& random_;
  const std::function<void(double)> turn_;
  Client* client_ = nullptr;
  bool has_fingers_ = false, is_clumsy_ = false;
  double frame_ = 10;
  runtime::Point last_;
  std::optional<runtime::Point> thumb_;
};

}  // namespace lobby
