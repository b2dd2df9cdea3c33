// The light over a cell in which the selected card can be placed. It pulses while it is on, and fades out
// afterwards.
#pragma once

#include "runtime/image.h"

namespace battle {

class CellLight : public runtime::Image {
 public:
  explicit CellLight(runtime::TexturePtr picture);

  bool isOn() const { return isOn_; }
  void SwitchOn();
  void SwitchOff() { isOn_ = false; }
  void Update(double seconds);  // to be called in each frame while the light is visible

 private:
  void Pulse(double seconds);
  void FadeOut(double seconds);

  bool isOn_ = false, isBrightening_ = false;
};

}  // namespace battle
