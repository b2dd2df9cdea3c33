// The size of things on the player's screen in centimetres, from which dialogs and maps get their scale.
// `dpi` are the screen's dots per inch, see runtime::Device.
#pragma once

namespace core {

double PixelsToCentimeters(double pixels, double dpi);
double CentimetersToPixels(double centimeters, double dpi);

// The scale of dialogs, which take up a smaller part of tall screens
double EvalGlobalScaleFactor(double stageHeight, double dpi);

}  // namespace core
