#include "hands.h"

#include <cmath>
#include <numbers>

namespace lobby {

using runtime::Point;

void Hands::take(Client& client, bool is_clumsy) {
  client_ = &client;
  has_fingers_ = client.device.mobile();
  is_clumsy_ = is_clumsy && has_fingers_;
  frame_ = !is_clumsy_ ? 10 : share() < 0.5 ? 1000 / 60. : 200;
  thumb_.reset();
}

Point Hands::near(Point place, double reach) {
  const double angle = 2 * std::numbers::pi * share();
  return place + Point{reach * std::cos(angle), reach * std::sin(angle)};
}

void Hands::tap(Point place) {
  while (client_->gui.ignoresTap(place)) turn_(frame_);
  touch(place);
}

void Hands::tapAgain() { touch(last_); }

void Hands::touch(Point place) {
  runtime::Stage& stage = client_->application.stage;
  last_ = place;
  stage.press(place, pointer());
  turn_(frame_);
  if (is_clumsy_) {
    const double millimetre = stage.stageHeight() / 70.;
    for (double left = share() < 0.2 ? 400 * share() : 0; left > 0; left -= frame_) turn_(frame_);
    if (share() < 0.5) {
      place = near(place, millimetre * share());
      stage.move(place, pointer());
      if (share() < 0.5) turn_(frame_);
    }
  }
  stage.release(place, pointer());
  turn_(frame_);
}

void Hands::swipe(Point from) {
  runtime::Stage& stage = client_->application.stage;
  const double height = stage.stageHeight();
  const Point way = near({}, height * (0.1 + 0.5 * share()));
  const int steps = 2 + static_cast<int>(6 * share());
  stage.press(from, pointer());
  if (share() < 0.7) turn_(frame_);
  for (int step = 1; step <= steps; ++step) {
    stage.move(from + way * (double(step) / steps), pointer());
    turn_(frame_);
  }
  stage.release(from + way, pointer());
  turn_(frame_);
}

bool Hands::restThumb() {
  if (!is_clumsy_) return false;
  runtime::Stage& stage = client_->application.stage;
  if (thumb_) return letGo(), false;
  thumb_ = {share() < 0.5 ? 2. : stage.stageWidth() - 3., stage.stageHeight() * (0.5 + 0.4 * share())};
  stage.press(*thumb_, thumb);
  turn_(frame_);
  return true;
}

void Hands::letGo() {
  if (!thumb_) return;
  client_->application.stage.release(*thumb_, thumb);
  thumb_.reset();
  turn_(frame_);
}

}  // namespace lobby
