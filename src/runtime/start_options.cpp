#include "runtime/start_options.h"

#include <array>
#include <charconv>
#include <cstdio>
#include <functional>
#include <map>
#include <span>
#include <system_error>

#include "runtime/program.h"
#include "runtime/text.h"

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

constexpr unsigned largestSide = 8192;  // supported by every driver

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

// Reads whole numbers, such as "80,0,80,40". Returns false unless there are as many as `numbers` has, and
// none is larger than any screen.
bool readPixels(const std::string& value, const char* separator, std::span<unsigned> numbers) {
  const std::vector<std::string> parts = split(value, separator);
  if (parts.size() != numbers.size()) return false;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const char* const begin = parts[i].data();
    const char* const end = begin + parts[i].size();
    const std::from_chars_result result = std::from_chars(begin, end, numbers[i]);
    const bool isNumber = result.ec == std::errc() && result.ptr == end;
    if (!isNumber || numbers[i] > largestSide) return false;
  }
  return true;
}

// Reads a size such as "1920x1080".
bool readSize(const std::string& value, int& width, int& height) {
  std::array<unsigned, 2> size{};
  if (!readPixels(value, "x", size)) return false;
  width = static_cast<int>(size[0]);
  height = static_cast<int>(size[1]);
  return width > 0 && height > 0;
}

}  // namespace

StartOptions StartOptions::parse(const std::vector<std::string>& arguments) {
  StartOptions options;
  Application::Options& application = options.application;
  Device& device = application.device;
  const auto sizeReader = [&application](const std::string& value) {
    return readSize(value, application.width, application.height);
  };
  const auto insetsReader = [&device](const std::string& value) {
    return readPixels(value, ",", device.safeAreaInsets);
  };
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
