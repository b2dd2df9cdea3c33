#include "runtime/statistics.h"

#include <cmath>

#include "runtime/application.h"

namespace runtime {

Statistics::Statistics(Application& application, FontPtr font)
    : TextField(std::move(font), "", {}),
      frame_(application.stage.frame.add(
          [this, &application](double seconds) { count(application, seconds); })) {
  touchable = false;
}

void Statistics::count(const Application& application, double seconds) {
  ++turns_;
  seconds_ += seconds;
  if (seconds_ < 1) return;
  setText(std::to_string(std::lround(turns_ / seconds_)) + " turns a second, " +
          std::to_string(application.framesDrawn() - drawnBefore_) + " drawn");
  drawnBefore_ = application.framesDrawn();
  seconds_ = 0;
  turns_ = 0;
}

}  // namespace runtime
