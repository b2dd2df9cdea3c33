// Input from a mouse, or from fingers that slip, are lifted late or rest on the display.
#pragma once

#include <functional>
#include <optional>
#include <random>

#include "lobby/client.h"

namespace lobby {

class Hands {
 public:
  // `runFrame` runs one frame of the devices, which takes the given number of milliseconds.
  Hands(std::mt19937& random, std::function<void(double)> runFrame)
      : random_(random), runFrame_(std::move(runFrame)) {}

  void use(Client& client, bool isClumsy);  // touches this client from now on; a mouse is never clumsy

  void tap(runtime::Point place);  // waits first if the lobby still ignores taps in this place
  void tapAgain();                 // taps the same place again, without waiting
  void swipe(runtime::Point from);
  void restThumb();  // puts a thumb on the display's edge, where it stays
  void liftThumb();  // does nothing if no thumb rests on the display
  bool isThumbResting() const { return thumb_.has_value(); }

 private:
  static constexpr int mouseId = 0, fingerId = 1, thumbId = 2;  // for the stage, which numbers fingers from 1
  int pointerId() const { return hasFingers_ ? fingerId : mouseId; }
  double randomShare() { return std::uniform_real_distribution()(random_); }  // 0 to 1
  runtime::Point randomOffset(double distance);
  void pressAndRelease(runtime::Point place);
  void maybeHold();

  std::mt19937& random_;
  const std::function<void(double)> runFrame_;
  Client* client_ = nullptr;
  bool hasFingers_ = false, isClumsy_ = false;
  double frameDuration_ = 10;  // in milliseconds
  runtime::Point lastTap_;
  std::optional<runtime::Point> thumb_;  // where the thumb rests; not set if it doesn't
};

}  // namespace lobby
