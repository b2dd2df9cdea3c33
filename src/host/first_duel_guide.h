// Shows the steps of the player's first duel one after another, as the lobby's lesson would do.
#pragma once

#include "bridge/lobby_connection.h"
#include "runtime/timer.h"

namespace host {

// Most steps end after some seconds. But an arrow points at what the player has to use in the next step, so
// the step after an arrow waits for the player.
class FirstDuelGuide {
 public:
  using ShowStep = bridge::Callback<bridge::FirstDuelStep>;

  explicit FirstDuelGuide(runtime::Timers& timers) : timers_(timers) {}

  void start(ShowStep showStep);  // lets the battle show the first step
  void stop() { nextStep_.cancel(); }
  void arrowShown() { hasArrow_ = true; }  // by the current step
  void actionCompleted();  // the player has done what a step asks for, or the pirate has fallen

 private:
  void runStep(bridge::FirstDuelStep step);

  runtime::Timers& timers_;
  runtime::DelayedCall nextStep_;
  ShowStep showStep_;
  bridge::FirstDuelStep step_ = bridge::FirstDuelStep::over;
  bool hasArrow_ = false;        // whether the current step has shown an arrow
  bool waitsForAction_ = false;  // whether the current step lasts until `actionCompleted`
};

}  // namespace host
