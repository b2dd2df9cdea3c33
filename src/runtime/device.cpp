#include "runtime/device.h"

#include <SDL2/SDL.h>
#include <sys/utsname.h>

#include <cstdlib>
#include <fstream>

#include "runtime/text.h"

namespace runtime {

// The locale of the environment, such as "en_US.UTF-8"; "" if none is set.
static std::string systemLocale() {
  for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {  // an earlier one overrides the others
    const char* value = std::getenv(variable);
    const bool isSet = value && *value != '\0';
    if (isSet) return value;
  }
  return "";
}

// The language of the system, such as "en-US" for the locale "en_US.UTF-8", or "ru" without a country. It is
// "en" for locales without a language, such as "C".
static std::string systemLanguage() {
  std::string locale = systemLocale();
  const std::string region = locale.substr(0, locale.find('.'));  // such as "en_US"
  const bool hasRegion = !region.empty() && region != "C" && region != "POSIX";
  // On some desktops, users choose their languages apart from their region. The first one is preferred.
  const char* languages = std::getenv("LANGUAGE");  // such as "ru:en"
  const bool hasOwnLanguages = languages && *languages != '\0';
  if (hasRegion && hasOwnLanguages) locale = split(languages, ":")[0];

  const std::string language = locale.substr(0, locale.find_first_of("_.@"));
  if (language.size() != 2) return "en";
  const bool hasCountry = locale.size() > 4 && locale[2] == '_';
  if (!hasCountry) return language;
  const std::string country = locale.substr(3, 2);
  return language + "-" + country;
}

Device Device::here() {
  Device device;
  utsname system{};
  uname(&system);
  device.operatingSystem = system.sysname;  // such as "Linux"
  std::ifstream manufacturerFile("/sys/devices/virtual/dmi/id/sys_vendor");
  std::getline(manufacturerFile, device.manufacturer);  // stays empty if the file doesn't exist
  device.language = systemLanguage();
#ifndef NDEBUG
  device.debug = true;
#endif
  return device;
}

Device Device::withScreen(bool hasWindow, int stageWidth, int stageHeight) const {
  SDL_DisplayMode display{};  // all 0 if there is no display
  float displayResolution = 0;
  bool hasDisplay = false;
  if (hasWindow) hasDisplay = SDL_InitSubSystem(SDL_INIT_VIDEO) == 0;
  if (hasDisplay) {
    constexpr int firstDisplay = 0;
    SDL_GetDesktopDisplayMode(firstDisplay, &display);
    SDL_GetDisplayDPI(firstDisplay, &displayResolution, /*hdpi=*/nullptr, /*vdpi=*/nullptr);
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
  }

  Device device = *this;
  const bool hasSize = device.screenWidth > 0 && device.screenHeight > 0;
  if (!hasSize) {
    device.screenWidth = display.w > 0 ? display.w : stageWidth;
    device.screenHeight = display.h > 0 ? display.h : stageHeight;
  }
  constexpr double usualResolution = 96;
  const bool hasResolution = device.dotsPerInch > 0;
  if (!hasResolution) device.dotsPerInch = displayResolution > 0 ? displayResolution : usualResolution;
  return device;
}

}  // namespace runtime
