#include "runtime/application.h"

#include <SDL2/SDL.h>
#include <sys/utsname.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <stdexcept>
#include <string_view>
#include <thread>
#include <utility>

#include "runtime/file.h"
#include "runtime/window.h"

namespace runtime {

// The language of the environment's locale: "en-US" for "en_US.UTF-8", "en" for "C" or if none is set.
static std::string systemLanguage() {
  std::string_view locale;
  for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {  // the first one that is set counts
    const char* value = std::getenv(variable);
    if (value && locale.empty()) locale = value;
  }
  const bool hasCountry = locale.size() > 4 && locale[2] == '_';
  if (!hasCountry) return "en";
  return std::string(locale.substr(0, 2)) + "-" + std::string(locale.substr(3, 2));
}

Device Device::here() {
  Device device;
  utsname system{};
  uname(&system);
  device.operatingSystem = system.sysname;
  std::getline(std::ifstream("/sys/devices/virtual/dmi/id/sys_vendor"), device.manufacturer);
  device.language = systemLanguage();
#ifndef NDEBUG
  device.debug = true;
#endif
  return device;
}

// The device of the options. If they don't set the screen's size or resolution, they are the display's.
static Device withScreen(const Application::Options& options) {
  SDL_DisplayMode display{};
  float displayResolution = 0;
  if (options.display == Application::Display::window && SDL_InitSubSystem(SDL_INIT_VIDEO) == 0) {
    SDL_GetDesktopDisplayMode(0, &display);
    SDL_GetDisplayDPI(0, &displayResolution, nullptr, nullptr);
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
  }

  Device device = options.device;
  if (device.screenWidth <= 0 || device.screenHeight <= 0) {
    device.screenWidth = display.w > 0 ? display.w : options.width;
    device.screenHeight = display.h > 0 ? display.h : options.height;
  }
  if (device.dotsPerInch <= 0) device.dotsPerInch = displayResolution > 0 ? displayResolution : 96;
  return device;
}

static std::unique_ptr<Window> makeWindow(const Application::Options& options) {
  if (options.display == Application::Display::none) return nullptr;
  if (options.display == Application::Display::offscreen) return std::make_unique<Window>();
  return std::make_unique<Window>(options.title, options.width, options.height);
}

Application::Application(Options options)
    : window_(makeWindow(options)),
      errors(log),
      device(withScreen(options)),
      clock(options.clock ? std::move(options.clock) : std::make_shared<SystemClock>()),
      timers(*clock, errors),
      clips(errors),
      stage(errors, options.width, options.height),
      mixer(*clock, errors, options.sound),
      network(errors),
      folder_(options.folder.empty() ? std::filesystem::read_symlink("/proc/self/exe").parent_path()
                                     : options.folder),
      userFolder_(std::move(options.userFolder)),
      lastTurn_(clock->milliseconds()) {
  if (options.sound && mixer.silent()) log.write("No sound device: the game continues without sound.");
}

Application::~Application() {
  stage.removeChildren();
  // Some objects may just have been passed to `destroyLater`. They still use this application's members.
  destroyObjects();
}

void Application::turn() {
  timers.beginTurn();
  receiveData();
  const bool isClosedByUser = window_ && window_->pollEvents(stage);
  if (isClosedByUser) quit();
  if (!canExecuteInBackground && !stage.isActive()) return;
  const bool isBackKeyUnhandled = stage.deliverInput();
  if (isBackKeyUnhandled && device.isPhone()) quit();
  timers.turn();

  const double now = clock->milliseconds(), seconds = (now - lastTurn_) / 1000;
  lastTurn_ = now;
  clips.advance(seconds);
  stage.frame.dispatch(errors, seconds);
  mixer.completeFinished();
  if (window_) {
    errors.guard([&] {
      if (window_->draw(stage, now)) ++framesDrawn_;
    });
  }
  destroyObjects();
}

void Application::receiveData() {
  network.serve();
  poll.dispatch(errors);  // the listeners read sockets or load assets; `errors` logs their exceptions
}

void Application::destroyObjects() {
  while (!objectsToDestroy_.empty()) {  // repeated, because the destructors may add objects
    auto objects = std::exchange(objectsToDestroy_, {});
    objects.clear();
  }
  const auto calls = std::exchange(afterDestruction_, {});
  for (const auto& call : calls) errors.guard(call);
}

static constexpr std::chrono::milliseconds inputInterval(16);  // for handling input at low frame rates

int Application::run() {
  using namespace std::chrono;
  auto nextTurn = steady_clock::now();
  while (!quitting_) {
    const auto earliestInputTurn = steady_clock::now() + inputInterval;
    turn();

    const duration<double> turnLength(1 / std::clamp(frameRate, 1.0, 1000.0));
    nextTurn += duration_cast<steady_clock::duration>(turnLength);
    nextTurn = std::max(nextTurn, steady_clock::now());  // a late turn isn't made up for by faster ones
    const bool isInputWaiting = receiveDataUntil(nextTurn, earliestInputTurn);
    if (isInputWaiting) nextTurn = steady_clock::now();  // begins early to handle it
  }
  quitting_ = false;  // so that `run` can be called again
  return exitCode_;
}

// Receives data until `nextTurn`. From `earliestInputTurn` on, returns true as soon as input is waiting.
bool Application::receiveDataUntil(Time nextTurn, Time earliestInputTurn) {
  using namespace std::chrono;
  const auto millisecondsLeft = [&] {
    return duration<double, std::milli>(nextTurn - steady_clock::now()).count();
  };
  while (!quitting_ && millisecondsLeft() >= 1) {
    // Arriving data ends this wait, but input doesn't. So it is limited, to look for input regularly.
    network.wait(std::min<double>(millisecondsLeft(), inputInterval.count()));
    if (millisecondsLeft() > 0) receiveData();  // otherwise the next turn does it
    const bool mayHandleInput = window_ && steady_clock::now() >= earliestInputTurn;
    if (mayHandleInput && window_->hasEvents()) return true;
  }
  // Less than a millisecond is left, and `Network::wait` only waits for whole ones.
  if (!quitting_) std::this_thread::sleep_until(nextTurn);
  return false;
}

void Application::quit(int exitCode) {
  quitting_ = true;
  exitCode_ = exitCode;
}

static std::filesystem::path pathInEnvironment(const char* variable) {
  const char* value = std::getenv(variable);
  return value ? value : "";
}

std::filesystem::path Application::userFile(const std::string& name) const {
  if (!userFolder_.empty()) return userFolder_ / name;
  std::filesystem::path dataFolder = pathInEnvironment("XDG_DATA_HOME");
  if (dataFolder.empty()) dataFolder = pathInEnvironment("HOME") / ".local/share";
  const std::filesystem::path folder = dataFolder / "Morvane";
  std::error_code ignored;  // ignored here, because writing a file to the folder will report the error
  create_directories(folder, ignored);
  return folder / name;
}

std::string Application::readText(const std::string& name) const { return readFile(file(name)); }

PicturePtr Application::draw(const DisplayObject& object, int width, int height, const Matrix& place) {
  return window_ ? window_->draw(object, width, height, place) : std::make_shared<Picture>(width, height);
}

PicturePtr Application::snapshot() { return draw(stage, stage.stageWidth(), stage.stageHeight()); }

}  // namespace runtime
