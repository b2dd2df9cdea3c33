// Records how effects look, frame by frame.
#pragma once

#include <string>
#include <vector>

#include "battle/board/entity.h"
#include "runtime/canvas.h"

// Draws a single effect. The result is valid until the canvas is used again.
const runtime::Frame& drawAlone(const battle::Entity& effect, runtime::Canvas& canvas);

class Recording {
 public:
  explicit Recording(runtime::Canvas& canvas) : canvas_(canvas) {}

  void AddFrame(const std::vector<battle::Entity*>& effects);  // records how these look now
  // Finds the first frame that isn't the same in both recordings, which must have the same length. Returns
  // the class of the effect that differs, such as "AirBurst, from frame 12", or "" if there is none.
  std::string DifferenceFrom(const Recording& other) const;

 private:
  struct Look {
    std::string effect;  // the name of its class
    runtime::Frame drawing;
  };
  static bool areSame(const Look& one, const Look& other);

  runtime::Canvas& canvas_;
  std::vector<std::vector<Look>> frames_;  // for each frame, the look of each effect
};
