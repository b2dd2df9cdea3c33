// The device that the program runs on.
#pragma once

#include <array>
#include <string>

namespace runtime {

// Start options can override its properties, to test code for phones on a desktop.
struct Device {
  std::string operatingSystem, manufacturer, language;
  int screenWidth = 0, screenHeight = 0;     // 0: the size of the display, or of the stage without a display
  double dotsPerInch = 0;                    // 0: the display's resolution, or 96 without a display
  std::array<unsigned, 4> safeAreaInsets{};  // left, top, right, bottom, in pixels of the stage
  bool debug = false;

  bool isPhone() const { return operatingSystem == "Android" || operatingSystem == "iOS"; }

  static Device here();  // the device that runs the program, without its screen
  // Returns the device with the size and resolution of its screen, unless these are already set. Without a
  // window, the screen is as large as the stage.
  Device withScreen(bool hasWindow, int stageWidth, int stageHeight) const;
};

}  // namespace runtime
