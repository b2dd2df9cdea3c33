// Runs a program with a window: reads its start options, and shows a message if it can't start.
#pragma once

#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "runtime/application.h"

namespace runtime {

// Everything that the program shows.
struct Scene {
  template <class Owner>
  Scene(std::shared_ptr<Owner> owner, std::function<bool()> isReady = {})
      : owner(std::move(owner)), isReady(std::move(isReady)) {}

  std::shared_ptr<void> owner;  // destroyed when the program ends
  // False while the program is still starting, for example while it connects to a server. The delay of the
  // start option --picture begins afterwards. Not set: it begins at once.
  std::function<bool()> isReady;
};
// `arguments` contains all arguments that aren't start options.
using SceneFactory =
    std::function<Scene(Application& application, const std::vector<std::string>& arguments)>;

// A wrong start option. Only reported on standard error, since the user is working in a terminal.
struct WrongOption : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Runs the program and returns its exit code, which is 2 after an error. The error is written to standard
// error. Users who have started the program by an icon also see it in a message box. --help prints `help` and
// the start options, which are listed in start_options.cpp. With --picture, the program draws a picture into
// a file instead of opening a window, so it needs no display.
int runProgram(int argc, char** argv, const std::string& title, const SceneFactory& scene,
               const char* help = "");

// Keeps the program running if its output can't be written, for example because the reader of a pipe has
// ended or a file has reached the system's size limit.
void ignoreOutputSignals();

}  // namespace runtime
