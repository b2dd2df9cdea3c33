// Lowers the frame rate while nothing happens.
#pragma once

#include <vector>

#include "runtime/application.h"

namespace runtime {

// For scenes in which often nothing moves but the weather. After two calm seconds the loop runs at the lower
// frame rate. It returns to the usual rate when the user touches the stage or presses a key, or when the
// scene isn't calm any more.
class IdleFrameRate {
 public:
  IdleFrameRate(Application& application, double frameRate);
  ~IdleFrameRate() { restoreUsualRate(); }
  IdleFrameRate(const IdleFrameRate&) = delete;

  void lowerWhileCalm(bool isCalm);  // call this in each turn; `isCalm` is true if only the background moves
  void restoreUsualRate();
  double idleMilliseconds() const { return application_.clock->milliseconds() - lastActivity_; }

 private:
  Application& application_;
  const double idleRate_;
  double usualRate_ = 0;  // 0 while the loop runs at its usual rate
  double lastActivity_;   // when the last input arrived or the scene was last not calm, in milliseconds
  std::vector<Listener> listeners_;
};

}  // namespace runtime
