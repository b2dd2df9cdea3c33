// The start options of every program with a window.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "runtime/application.h"

namespace runtime {

struct StartOptions {
  Application::Options application;
  std::filesystem::path picture;    // the file into which a picture is drawn; empty: a window is opened
  double seconds = 1;               // until the picture is drawn, counted from when the program is ready
  std::vector<std::string> others;  // arguments that aren't start options

  // Throws WrongOption if the value of an option is missing or invalid.
  static StartOptions parse(const std::vector<std::string>& arguments);
  static const char* const help;  // describes the options
};

}  // namespace runtime
