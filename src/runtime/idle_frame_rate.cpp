#include "runtime/idle_frame_rate.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace runtime {

IdleFrameRate::IdleFrameRate(Application& application, double frameRate)
    : application_(application), frameRate_(frameRate), lively_(application.clock->milliseconds()) {
  constexpr int first = std::numeric_limits<int>::max();  // called before listeners that might stop the event
  const auto wake = [this](auto&) {
    lively_ = application_.clock->milliseconds();
    end();
  };
  listeners_.push_back(application.stage.pointerFilter.add(wake, first));
  listeners_.push_back(application.stage.keyDown.add(wake, first));
}

void IdleFrameRate::turn(bool isCalm) {
  constexpr double patience = 2000;
  if (!isCalm) lively_ = application_.clock->milliseconds();
  if (idleMilliseconds() < patience) return end();
  if (usualRate_ > 0) return;
  usualRate_ = application_.frameRate;
  application_.frameRate = std::min(frameRate_, usualRate_);
}

// Restores the usual frame rate, unless other code has changed it in the meantime.
void IdleFrameRate::end() {
  const double usual = std::exchange(usualRate_, 0);
  if (usual > 0 && application_.frameRate == std::min(frameRate_, usual)) application_.frameRate = usual;
}

}  // namespace runtime
