#include "runtime/start_options.h"

#include <cstdio>
#include <functional>
#include <map>

#include "runtime/program.h"

namespace runtime {

const char* const StartOptions::help = R"(
  --size 1920x1080      size of the window
  --picture FILE.png    draws a picture into this file instead of opening a window
  --after 2.5           seconds from the start to the picture
  --user-folder FOLDER  folder for settings
  --language ru         language: ru or en
  --system Android      simulates a device with this system; also --manufacturer
  --dpi 320             resolution of its screen in dots per inch
  --insets 80,0,80,40   margins of its screen that a notch or bar covers: left, top, right, bottom
)";

namespace {

constexpr int largestSide = 8192;  // supported by every driver

// Stores the value of a start option. Returns false if it is invalid.
using OptionReader = std::function<bool(const std::string& value)>;

// For an option that is a text or a path, which mustn't be empty.
OptionReader textReader(auto& target) {
  return [&target](const std::string& value) {
    target = value;
    return !value.empty();
  };
}

// For an option that is a number, which mustn't be negative.
OptionReader numberReader(double& target) {
  return [&target](const std::string& value) {
    char rest = 0;  // only read if something follows the number, which is an error
    const int numRead = std::sscanf(value.c_str(), "%lf%c", &target, &rest);
    return numRead == 1 && target >= 0;
  };
}

// Reads a size such as "1920x1080".
bool readSize(const std::string& value, int& width, int& height) {
  char rest = 0;  // only read if something follows the size, which is an error
  // Only 5 digits are read, so that the numbers can't overflow.
  const int numRead = std::sscanf(value.c_str(), "%5dx%5d%c", &width, &height, &rest);
  if (numRead != 2) return false;
  const bool isTooSmall = width <= 0 || height <= 0;
  const bool isTooLarge = width > largestSide || height > largestSide;
  return !isTooSmall && !isTooLarge;
}

// Reads four margins such as "80,0,80,40".
bool readInsets(const std::string& value, Device& device) {
  char rest = 0;  // only read if something follows the margins, which is an error
  auto& [left, top, right, bottom] = device.safeAreaInsets;
  // Only 5 digits are read, so that the numbers can't overflow.
  const int numRead = std::sscanf(value.c_str(), "%5u,%5u,%5u,%5u%c", &left, &top, &right, &bottom, &rest);
  return numRead == 4;
}

}  // namespace

StartOptions StartOptions::parse(const std::vector<std::string>& arguments) {
  StartOptions options;
  Application::Options& application = options.application;
  Device& device = application.device;
  const auto sizeReader = [&application](const std::string& value) {
    return readSize(value, application.width, application.height);
  };
  const auto insetsReader = [&device](const std::string& value) { return readInsets(value, device); };
  const std::map<std::string, OptionReader> readers{
      {"--size", sizeReader},
      {"--picture", textReader(options.picture)},
      {"--after", numberReader(options.seconds)},
      {"--user-folder", textReader(application.userFolder)},
      {"--system", textReader(device.operatingSystem)},
      {"--manufacturer", textReader(device.manufacturer)},
      {"--language", textReader(device.language)},
      {"--dpi", numberReader(device.dotsPerInch)},
      {"--insets", insetsReader},
  };

  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const std::string& argument = arguments[i];
    const auto found = readers.find(argument);
    if (found == readers.end()) {
      options.others.push_back(argument);
      continue;
    }

    ++i;  // the next argument is the value
    const std::string value = i < arguments.size() ? arguments[i] : "";
    const OptionReader& readValue = found->second;
    const bool isValid = readValue(value);
    if (!isValid) throw WrongOption("invalid value for " + argument + ": \"" + value + "\"");
  }
  return options;
}

}  // namespace runtime
