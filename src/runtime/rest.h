// Fewer turns of the loop while nobody does anything.
#pragma once

#include <vector>

#include "runtime/application.h"

namespace runtime {

// For whoever shows a scene in which, at times, nothing but the weather moves. After two calm seconds the
// loop turns at the lower rate, until somebody touches the stage or the scene gets lively.
class Rest {
 public:
  Rest(Application& application, double frameRate);
  ~Rest() { end(); }
  Rest(const Rest&) = delete;

  void turn(bool isCalm);  // to be called in each turn
  void end();              // at the usual rate again
  double calmFor() const { return application_.clock->milliseconds() - lively_; }

 private:
  Application& application_;
  const double frameRate_;
  double usualRate_ = 0;  // 0: the loop doesn't rest
  double lively_;         // when something happened last
  std::vector<Listener> listeners_;
};

}  // namespace runtime
