#include "runtime/program.h"

#include <SDL_messagebox.h>

#include <chrono>
#include <csignal>
#include <iostream>
#include <stdexcept>

#include "runtime/lists.h"
#include "runtime/start_options.h"
#include "runtime/window.h"

namespace runtime {

namespace {

// Destroys what the program has shown, and waits until its last requests are sent, such as a player's logout.
void endProgram(Application& application, Scene scene) {
  constexpr double longestWait = 500;  // milliseconds
  scene.owner.reset();
  application.network.finish(longestWait);
}

// Runs the program without a window until the picture is due, and saves the picture. Returns the exit code.
int drawPicture(StartOptions options, const SceneFactory& createScene) {
  constexpr double turnLength = 1000 / 60.;  // milliseconds
  const auto clock = std::make_shared<ManualClock>();
  clock->startedAt = SystemClock().unixTime();
  options.application.display = Application::Display::offscreen;
  options.application.clock = clock;
  Application application(options.application);
  Scene scene = createScene(application, options.others);
  const auto isReady = [&scene] { return !scene.isReady || scene.isReady(); };

  // A program that isn't ready yet waits for a server, in real time. Others run as fast as they can.
  const bool isRealTime = !isReady();
  const double delay = options.seconds * 1000;
  double millisecondsReady = 0;  // how long the program has been ready
  while (millisecondsReady <= delay) {
    const auto turnStart = std::chrono::steady_clock::now();
    application.turn();
    if (isRealTime) application.network.wait(turnLength);
    const std::chrono::duration<double, std::milli> realTime = std::chrono::steady_clock::now() - turnStart;
    const double timePassed = isRealTime ? realTime.count() : turnLength;
    clock->advance(timePassed);
    if (isReady()) millisecondsReady += timePassed;
  }
  application.snapshot()->save(options.picture);
  endProgram(application, std::move(scene));
  return 0;
}

// Makes the game quit when its terminal is closed, unless it was started with `nohup`. SIGHUP is turned into
// SIGTERM, which SDL reports as an event.
void quitWhenTerminalCloses() {
  const auto previousHandler = std::signal(SIGHUP, [](int) { std::raise(SIGTERM); });
  const bool hasNohup = previousHandler == SIG_IGN;    // `nohup` makes the program ignore SIGHUP
  if (hasNohup) std::signal(SIGHUP, previousHandler);  // restores that
}

// Breaks a text into short lines, because message boxes don't wrap it and cut off what is wider than the
// screen.
std::string withLineBreaks(std::string text) {
  constexpr std::size_t longestLine = 60;
  std::size_t lineStart = 0;
  while (text.size() - lineStart > longestLine) {
    const std::size_t lineEnd = lineStart + longestLine;
    const std::size_t lastBlank = text.rfind(' ', lineEnd);
    const bool hasBlank = lastBlank != text.npos && lastBlank >= lineStart;
    if (!hasBlank) break;  // the rest stays as it is
    text[lastBlank] = '\n';
    lineStart = lastBlank + 1;
  }
  return text;
}

// Runs the program until the user closes it. Returns the exit code.
int runInWindow(StartOptions options, const SceneFactory& createScene) {
  options.application.display = Application::Display::window;
  options.application.sound = true;
  Application application(options.application);
  quitWhenTerminalCloses();
  Scene scene = createScene(application, options.others);
  const int exitCode = application.run();
  endProgram(application, std::move(scene));
  return exitCode;
}

// Writes the error to standard error. Programs with a window also show a message box if there is a display,
// since the user may have started them by an icon. `title` is the program's name.
void reportError(const std::string& title, const std::exception& error, bool hasWindow) {
  std::string message = error.what();
  const bool isDisplayMissing = dynamic_cast<const NoDisplay*>(&error) != nullptr;
  if (isDisplayMissing) message += "; start with --picture FILE.png to draw into a file instead";
  std::cerr << title << ": " << message << std::endl;

  const bool isWrongOption = dynamic_cast<const WrongOption*>(&error) != nullptr;  // typed in a terminal
  const bool needsMessageBox = hasWindow && !isWrongOption && !isDisplayMissing;
  if (!needsMessageBox) return;
  const std::string text = withLineBreaks(message);
  SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, title.c_str(), text.c_str(), /*window=*/nullptr);
}

}  // namespace

// Sets an empty handler instead of SIG_IGN, because programs started by this one would inherit ignored
// signals.
void ignoreOutputSignals() {
  const auto doNothing = [](int) {};
  std::signal(SIGPIPE, doNothing);  // the reader of a pipe has ended
  std::signal(SIGXFSZ, doNothing);  // a file has reached the size limit
}

int runProgram(int argc, char** argv, const std::string& title, const SceneFactory& scene, const char* help) {
  const std::vector<std::string> arguments(argv + 1, argv + argc);  // without the program's name
  if (holds(arguments, "--help")) {
    std::cout << help << StartOptions::help;
    return 0;
  }
  bool hasWindow = false;
  try {
    StartOptions options = StartOptions::parse(arguments);
    options.application.title = title;
    hasWindow = options.picture.empty();
    if (hasWindow) return runInWindow(std::move(options), scene);
    return drawPicture(std::move(options), scene);
  } catch (const std::exception& error) {
    reportError(title, error, hasWindow);
    return 2;
  }
}

}  // namespace runtime
