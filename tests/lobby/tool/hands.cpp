/*
 * Plays a player's taps, swipes and resting thumb as presses, moves and releases on the stage of
 * the current client. Between these events it runs frames through `runFrame_`, so the game can
 * react to each one before the next. `use` must come first, because the other gestures need its
 * client and frame duration.
 */
#include "hands.h"

#include <cmath>
#include <numbers>

namespace lobby {

using runtime::Point;

void Hands::use(Client& client, bool isClumsy) {
  client_ = &client;
  hasFingers_ = client.device.mobile();
  isClumsy_ = isClumsy && hasFingers_;
  // Only forgets the thumb: `client_` is already the new client, whose stage never got that press.
  thumb_.reset();

  frameDuration_ = 10;
  if (isClumsy_) {
    const bool isFastPhone = randomShare() < 0.5;
    frameDuration_ = isFastPhone ? 1000 / 60. : 200;
  }
}

// Returns the way to a point at this distance, in a random direction.
Point Hands::randomOffset(double distance) {
  const double angle = 2 * std::numbers::pi * randomShare();
  return {distance * std::cos(angle), distance * std::sin(angle)};
}

void Hands::tap(Point place) {
  while (client_->gui.taps.ignores(place)) runFrame_(frameDuration_);
  pressAndRelease(place);
}

// Unlike `tap`, doesn't wait until the place is no longer ignored, so the second tap can come too
// early for the game.
void Hands::tapAgain() { pressAndRelease(lastTap_); }

void Hands::pressAndRelease(Point place) {
  runtime::Stage& stage = client_->application.stage;
  // Kept before a slip changes `place`, so that `tapAgain` aims at the intended point.
  lastTap_ = place;
  stage.press(place, pointerId());
  runFrame_(frameDuration_);

  if (isClumsy_) {
    maybeHold();
    const bool slips = randomShare() < 0.5;
    if (slips) {
      const double millimetre = stage.stageHeight() / 70.;  // if the phone's display is 70 mm high
      const double distance = millimetre * randomShare();
      place = place + randomOffset(distance);
      stage.move(place, pointerId());
      const bool isLiftedLater = randomShare() < 0.5;
      if (isLiftedLater) runFrame_(frameDuration_);
    }
  }
  stage.release(place, pointerId());
  runFrame_(frameDuration_);
}

// Sometimes lets the finger rest on the display for up to 0.4 s.
void Hands::maybeHold() {
  const bool holds = randomShare() < 0.2;
  if (!holds) return;
  const double milliseconds = 400 * randomShare();
  // Rounds up to whole frames: 250 ms at 200 ms per frame takes two frames, thus 400 ms.
  for (double left = milliseconds; left > 0; left -= frameDuration_) runFrame_(frameDuration_);
}

// Swipes in a random direction, over 10 to 60% of the display's height.
void Hands::swipe(Point from) {
  runtime::Stage& stage = client_->application.stage;
  const double distance = stage.stageHeight() * (0.1 + 0.5 * randomShare());
  const Point way = randomOffset(distance);
  const int steps = 2 + static_cast<int>(6 * randomShare());

  stage.press(from, pointerId());
  const bool restsFirst = randomShare() < 0.7;
  if (restsFirst) runFrame_(frameDuration_);
  for (int step = 1; step <= steps; ++step) {
    // Reaches exactly 1 in the last step, so the release happens where the last move ended.
    const double shareOfWay = double(step) / steps;
    stage.move(from + way * shareOfWay, pointerId());
    runFrame_(frameDuration_);
  }
  stage.release(from + way, pointerId());
  runFrame_(frameDuration_);
}

void Hands::restThumb() {
  runtime::Stage& stage = client_->application.stage;
  const bool isLeft = randomShare() < 0.5;
  const double x = isLeft ? 2 : stage.stageWidth() - 3;
  const double y = stage.stageHeight() * (0.5 + 0.4 * randomShare());  // in the lower half
  thumb_ = {x, y};
  // Stays pressed during later gestures until `liftThumb` releases it at the same point.
  stage.press(*thumb_, thumbId);
  runFrame_(frameDuration_);
}

void Hands::liftThumb() {
  if (!thumb_) return;
  client_->application.stage.release(*thumb_, thumbId);
  thumb_.reset();
  runFrame_(frameDuration_);
}

}  // namespace lobby
