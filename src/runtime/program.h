// The way into every program with a window: its start options, and what becomes of it without a display.
#pragma once

#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "runtime/application.h"

namespace runtime {

// Makes what the program shows and returns its owner, who lives until the program ends. Gets the arguments
// that are no start options.
using SceneFactory =
    std::function<std::shared_ptr<void>(Application& application, const std::vector<std::string>& arguments)>;

// Whoever writes options reads the answer in the same place.
struct WrongOption : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Gives the exit code, 2 for what can't start or go on. Why stands on standard error and, for whoever has
// started the program from an icon, in a message box of the system. --help prints what the program says of
// itself and these start options:
//   --size 1920x1080      of the window
//   --picture FILE.png    draws into this file instead, which needs no display
//   --after 2.5           draws it that many seconds after the start, or after the program is ready
//   --user-folder FOLDER  keeps the settings there
//   --system, --manufacturer, --language     play another device
//   --dpi 320             with this many dots per inch
//   --insets 80,0,80,40   and these parts of its screen covered: left, top, right, bottom
int runProgram(int argc, char** argv, const std::string& title, const SceneFactory& scene,
               const char* help = "");

// Who reads the log may go away, and a file may grow as long as the system lets it. Then writing fails, which
// would otherwise end the program.
void ignoreOutputSignals();

}  // namespace runtime
