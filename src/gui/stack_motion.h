// How a dialog or a screen appears and disappears.
#pragma once

#include <memory>

#include "runtime/container.h"

namespace gui {

enum class InterstitialEffect {
  // zooms in or out in the middle of the stage; slides to the stage's corner when another element covers it
  fade,
  instantSwapWithCentering,  // appears in the middle of the stage immediately
  instantSwap                // stays where its owner has put it
};

// Moves one element during a transition, in which the upper element zooms and the lower one slides.
class StackMotion {
 public:
  enum Kind { zoomIn, zoomOut, slideIn, slideOut };

  StackMotion(const runtime::Stage& stage, runtime::Container& element, Kind kind, InterstitialEffect effect);

  // Places and scales the element for the progress of its motion, from 0 to 1. Its size is multiplied by
  // `globalScale`, as far as it fits on the stage.
  void apply(double progress, double globalScale) const;

 private:
  struct Pose {
    double scale = 1, alpha = 1;
    double cornerShare = 0;  // 0 in the stage's middle, 1 at its top left corner
  };
  Pose poseAt(double progress) const;

  const runtime::Stage& stage_;
  const std::shared_ptr<runtime::Container> element_;
  const Kind kind_;
  const InterstitialEffect effect_;
  runtime::Point size_, center_;  // the element's size and centre at the beginning of the motion
};

}  // namespace gui
