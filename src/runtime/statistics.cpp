#include "runtime/statistics.h"

#include <cmath>

#include "runtime/application.h"

namespace runtime {

Statistics::Statistics(Application& application, FontPtr font) : TextField(std::move(font), "", {}) {
  touchable = false;  // so that it doesn't cover buttons
  const auto onFrame = [this, &application](double seconds) { countTurn(application, seconds); };
  frame_ = application.stage.frame.add(onFrame);
}

// Called in each turn, with the seconds since the last one. Updates the text once a second.
void Statistics::countTurn(const Application& application, double seconds) {
  ++turns_;
  seconds_ += seconds;
  if (seconds_ < 1) return;

  const long turnsPerSecond = std::lround(turns_ / seconds_);
  const int framesDrawn = application.framesDrawn() - framesDrawnBefore_;
  setText(std::to_string(turnsPerSecond) + " turns a second, " + std::to_string(framesDrawn) + " drawn");
  framesDrawnBefore_ = application.framesDrawn();
  seconds_ = 0;
  turns_ = 0;
}

}  // namespace runtime
