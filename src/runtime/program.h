// Starts programs with a window: start options, and error messages if they can't start.
#pragma once

#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "runtime/application.h"

namespace runtime {

// Creates what the program shows and returns its owner, which lives until the program ends. Gets the
// arguments that aren't start options.
using SceneFactory =
    std::function<std::shared_ptr<void>(Application& application, const std::vector<std::string>& arguments)>;

// A wrong start option. Only reported on standard error, since the user is working in a terminal.
struct WrongOption : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Runs the program and returns its exit code, 2 if it can't start or continue. Standard error then tells why,
// and for users who have started the program by an icon, so does a message box. --help prints `help` and
// these start options:
//   --size 1920x1080      size of the window
//   --picture FILE.png    draws into this file instead of a window, which needs no display
//   --after 2.5           draws it this many seconds after the start, or after the program is ready
//   --user-folder FOLDER  keeps the settings there
//   --system, --manufacturer, --language     simulate another device
//   --dpi 320             with this many dots per inch
//   --insets 80,0,80,40   and with these parts of its screen covered: left, top, right, bottom
int runProgram(int argc, char** argv, const std::string& title, const SceneFactory& scene,
               const char* help = "");

// Keeps the program running if its output can't be written, because the reader of a pipe has gone or a file
// has reached the system's size limit.
void ignoreOutputSignals();

}  // namespace runtime
