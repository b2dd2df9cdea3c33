#include "host/first_duel_guide.h"

#include <utility>

namespace host {

// Returns the step that follows in the player's first duel.
static bridge::FirstDuelStep stepAfter(bridge::FirstDuelStep step) {
  using enum bridge::FirstDuelStep;
  if (step == victory) return over;  // the last step, although it has the lowest number
  const int nextNumber = static_cast<int>(step) + 1;
  return bridge::FirstDuelStep{nextNumber};
}

void FirstDuelGuide::start(ShowStep showStep) {
  showStep_ = std::move(showStep);
  runStep(bridge::FirstDuelStep::sides);
}

void FirstDuelGuide::actionCompleted() {
  if (waitsForAction_) runStep(stepAfter(step_));
}

void FirstDuelGuide::runStep(bridge::FirstDuelStep step) {
  using enum bridge::FirstDuelStep;
  constexpr double readingTime = 3000;  // milliseconds
  const bool previousStepHadArrow = hasArrow_;
  hasArrow_ = false;

  step_ = step;
  const bool waitsForFight = step == pirateFalls;  // the battle reports when the pirate has fallen
  waitsForAction_ = previousStepHadArrow || waitsForFight;
  const bool endsByItself = step != over && !waitsForAction_;
  if (endsByItself) {
    const auto runNextStep = [this, step] { runStep(stepAfter(step)); };
    nextStep_ = runtime::DelayedCall(timers_, readingTime, runNextStep);
  }
  showStep_(step);  // if the step has an arrow, the battle reports it during this call
}

}  // namespace host
