#include "runtime/idle_frame_rate.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace runtime {

IdleFrameRate::IdleFrameRate(Application& application, double frameRate)
    : application_(application), idleRate_(frameRate), lastActivity_(application.clock->milliseconds()) {
  const auto onInput = [this](auto&) {
    lastActivity_ = application_.clock->milliseconds();
    restoreUsualRate();
  };
  // So it is called before listeners that might stop the event.
  constexpr int highestPriority = std::numeric_limits<int>::max();
  listeners_.push_back(application.stage.pointerFilter.add(onInput, highestPriority));
  listeners_.push_back(application.stage.keyDown.add(onInput, highestPriority));
}

void IdleFrameRate::lowerWhileCalm(bool isCalm) {
  constexpr double calmTime = 2000;  // milliseconds before the frame rate is lowered
  if (!isCalm) lastActivity_ = application_.clock->milliseconds();
  if (idleMilliseconds() < calmTime) return restoreUsualRate();
  const bool isLoweredAlready = usualRate_ > 0;
  if (isLoweredAlready) return;
  usualRate_ = application_.frameRate;
  application_.frameRate = std::min(idleRate_, usualRate_);
}

// Does nothing if other code has changed the frame rate in the meantime.
void IdleFrameRate::restoreUsualRate() {
  const double usualRate = std::exchange(usualRate_, 0);
  const bool wasLowered = usualRate > 0;
  if (!wasLowered) return;
  const double loweredRate = std::min(idleRate_, usualRate);
  const bool isStillLowered = application_.frameRate == loweredRate;
  if (isStillLowered) application_.frameRate = usualRate;
}

}  // namespace runtime
