#include "core/screen_lengths.h"

#include <algorithm>

namespace core {

static constexpr double centimetersPerInch = 2.54;

double PixelsToCentimeters(double pixels, double dpi) { return pixels * centimetersPerInch / dpi; }
double CentimetersToPixels(double centimeters, double dpi) {
  return centimeters / (centimetersPerInch / dpi);
}

double EvalGlobalScaleFactor(double stageHeight, double dpi) {
  // Dialogs are designed for a stage of 720 pixels. With this scale, they take up the same part of any stage.
  const double sameShare = stageHeight / 720;

  // On a physically tall screen, this would be larger than necessary. The taller it is, the smaller is this
  // scale, which is 1 for a screen of 38.1 cm.
  const double screenHeight = PixelsToCentimeters(stageHeight, dpi);
  const double forTallScreens = 38.1 / screenHeight;
  const double smallest = sameShare / 2;
  return std::clamp(forTallScreens, smallest, sameShare);
}

}  // namespace core
