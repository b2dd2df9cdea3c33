#include "battle/modes/view_travel.h"

#include <algorithm>
#include <utility>

#include "battle/board/scene.h"
#include "battle/game.h"

namespace battle {

namespace {

constexpr double viewSpeed = 9;      // share of the remaining way per second
constexpr int arrivalDistance = 10;  // pixels

}  // namespace

ViewTravel::ViewTravel(Game& game, std::function<void()> onArrival)
    : game_(game), onArrival_(std::move(onArrival)) {}

void ViewTravel::JumpTo(runtime::Point place) {
  place_ = place;
  game_.scene.FocusTo(static_cast<int>(place.x), static_cast<int>(place.y));
}

void ViewTravel::TravelTo(runtime::Point goal) {
  goal_ = goal;
  frameListener_ = game_.application.stage.frame.add([this](double seconds) { Update(seconds); });
}

// Called in each frame until the view has arrived.
void ViewTravel::Update(double seconds) {
  const int distance = FMath::Dist(place_.x, place_.y, goal_.x, goal_.y);
  const bool isThere = distance <= arrivalDistance;
  if (!isThere) {
    const runtime::Point remainingWay = goal_ - place_;
    const double share = std::min(1.0, viewSpeed * seconds);
    return JumpTo(place_ + remainingWay * share);
  }

  JumpTo(goal_);
  frameListener_.remove();  // this function isn't called any more
  onArrival_();
}

}  // namespace battle
