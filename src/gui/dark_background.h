// Darkens everything below a dialog, and keeps the pointer away from it.
//
// While the background fades, everything below it would have to be drawn in each frame, which takes too long
// on a large stage. So a snapshot of the stage replaces the lobby's content there until the fade is over.
#pragma once

#include <memory>

#include "runtime/image.h"
#include "runtime/shape.h"

namespace gui {

class BlockerWidget;
class Gui;

class DarkBackground {
 public:
  static constexpr int none = -1;

  // `layer` is the background's z-order, and `contentLayer` that of the object that a snapshot may replace.
  // With `none` there are no snapshots.
  DarkBackground(Gui& gui, int layer, int contentLayer);
  ~DarkBackground();
  DarkBackground(const DarkBackground&) = delete;

  void show();  // covers the stage, but is still transparent
  void hide();
  void setDarkness(double strength);      // from 0 to 1, while it is shown
  void stretchTo(int width, int height);  // after the stage's size has changed

 private:
  void addSnapshot(int stageWidth, int stageHeight);

  Gui& gui_;
  const int contentLayer_;
  const std::shared_ptr<BlockerWidget> cover_;  // contains the snapshot and, above it, the dark area
  runtime::Shape& darkArea_;
  std::shared_ptr<runtime::Image> snapshot_;  // null on a small stage, and while the background is hidden
};

}  // namespace gui
