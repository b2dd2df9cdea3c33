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
  // `onInput` must be called first, because other listeners may stop the event.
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

// Raises the frame rate again if it was lowered, unless other code has changed it in the meantime.
void IdleFrameRate::restoreUsualRate() {
  const double usualRate = std::exchange(usualRate_, 0);  // 0 if the frame rate wasn't lowered
  const bool wasLowered = usualRate > 0;
  if (!wasLowered) return;
  const double loweredRate = std::min(idleRate_, usualRate);
  const bool isStillLowered = application_.frameRate == loweredRate;
  if (isStillLowered) application_.frameRate = usualRate;
}

}  // namespace runtime
