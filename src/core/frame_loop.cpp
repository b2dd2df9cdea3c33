#include "core/frame_loop.h"

#include <utility>

namespace core {

FrameLoop::FrameLoop(const runtime::Clock& clock, runtime::Errors& errors)
    : task(this->clock, errors), errors_(errors), timer_(clock) {}

void FrameLoop::registerUpdateable(std::function<bool()> update) {
  updateables_.push_back(std::move(update));
}

void FrameLoop::frame() {
  if (tick) errors_.guard(tick);  // catches and logs errors
  enterFrame.dispatch(errors_);
  callUpdateables();

  isEndOfPause_ = isResuming();  // the timer forgets the pause when it measures it
  timer_.measure();
  task.executeAll();
  clock.advance(timer_.takeStep());

  const bool wasPaused = std::exchange(isEndOfPause_, false);
  if (wasPaused) resumed.dispatch(errors_);
}

bool FrameLoop::isResuming() const {
  constexpr double shortestPause = 5;  // seconds
  // The first frame includes the login, which may take long but isn't a pause.
  const bool isPaused = timer_.hasMeasured() && timer_.sinceLastFrame() > shortestPause;
  return isPaused || isEndOfPause_;
}

// Calls the newest function first. Functions that are registered by these calls wait for the next frame.
void FrameLoop::callUpdateables() {
  std::size_t i = updateables_.size();
  while (i > 0) {
    --i;
    // Taken out of the list, since the call may extend the list, which moves its elements in memory.
    std::function<bool()> update = std::move(updateables_[i]);
    bool continues = true;  // stays true if the call throws
    errors_.guard([&] { continues = update(); });
    if (continues) {
      updateables_[i] = std::move(update);
    } else {
      updateables_.erase(updateables_.begin() + static_cast<std::ptrdiff_t>(i));
    }
  }
}

}  // namespace core
