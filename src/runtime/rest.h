// Lowers the frame rate while nothing happens.
#pragma once

#include <vector>

#include "runtime/application.h"

namespace runtime {

// For scenes in which sometimes only the weather moves. After two calm seconds the loop runs at the lower
// rate, until the user touches the stage or presses a key, or the scene isn't calm any more.
class Rest {
 public:
  Rest(Application& application, double frameRate);
  ~Rest() { end(); }
  Rest(const Rest&) = delete;

  void turn(bool isCalm);  // call this in each turn
  void end();              // returns to the usual rate
  double calmFor() const { return application_.clock->milliseconds() - lively_; }

 private:
  Application& application_;
  const double frameRate_;
  double usualRate_ = 0;  // 0 while the loop runs at its usual rate
  double lively_;         // time of the last event
  std::vector<Listener> listeners_;
};

}  // namespace runtime
