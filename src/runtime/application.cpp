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

Device Device::here() {
  Device device;
  utsname system{};
  uname(&system);
  device.operatingSystem = system.sysname;
  std::getline(std::ifstream("/sys/devices/virtual/dmi/id/sys_vendor"), device.manufacturer);
  device.language = "en";
  for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* value = std::getenv(name);
    const std::string_view locale = value ? value : "";
    if (locale.empty()) continue;
    if (locale.size() > 4 && locale[2] == '_')  // "en_US.UTF-8" becomes "en-US"
      device.language = std::string(locale.substr(0, 2)) + "-" + std::string(locale.substr(3, 2));
    break;
  }
#ifndef NDEBUG
  device.debug = true;
#endif
  return device;
}

static Device completed(const Application::Options& options) {
  Device device = options.device;
  SDL_DisplayMode screen{};
  float dotsPerInch = 0;
  if (options.display == Application::Display::window && SDL_InitSubSystem(SDL_INIT_VIDEO) == 0) {
    SDL_GetDesktopDisplayMode(0, &screen);
    SDL_GetDisplayDPI(0, &dotsPerInch, nullptr, nullptr);
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
  }
  if (device.screenWidth <= 0 || device.screenHeight <= 0) {
    device.screenWidth = screen.w > 0 ? screen.w : options.width;
    device.screenHeight = screen.h > 0 ? screen.h : options.height;
  }
  if (device.dotsPerInch <= 0) device.dotsPerInch = dotsPerInch > 0 ? dotsPerInch : 96;
  return device;
}

static std::unique_ptr<Window> makeWindow(const Application::Options& options) {
  switch (options.display) {
    case Application::Display::window:
      return std::make_unique<Window>(options.title, options.width, options.height);
    case Application::Display::offscreen:
      return std::make_unique<Window>();
    default:
      return nullptr;
  }
}

Application::Application(Options options)
    : window_(makeWindow(options)),
      errors(log),
      device(completed(options)),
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
  freeReleased();
}

void Application::turn() {
  timers.beginTurn();
  serve();
  if (window_ && window_->pollEvents(stage)) quit();
  if (!canExecuteInBackground && !stage.isActive()) return;
  if (stage.deliverInput() && device.isPhone()) quit();
  timers.turn();

  const double now = clock->milliseconds(), seconds = (now - lastTurn_) / 1000;
  lastTurn_ = now;
  clips.advance(seconds);
  stage.frame.dispatch(errors, seconds);
  mixer.completeFinished();
  if (window_) errors.guard([&] { framesDrawn_ += window_->draw(stage, now); });
  freeReleased();
}

void Application::serve() {
  network.serve();
  poll.dispatch(errors);
}

void Application::freeReleased() {
  while (!released_.empty()) std::exchange(released_, {}).clear();
  for (const auto& call : std::exchange(afterRelease_, {})) errors.guard(call);
}

int Application::run() {
  using namespace std::chrono;
  constexpr milliseconds patience(16);  // longest delay of input, even at a lower frame rate
  auto next = steady_clock::now();
  while (!quitting_) {
    const auto answer = steady_clock::now() + patience;
    turn();
    next += duration_cast<steady_clock::duration>(duration<double>(1 / std::clamp(frameRate, 1.0, 1000.0)));
    next = std::max(next, steady_clock::now());  // a late turn isn't made up for by faster ones
    const auto left = [&] { return duration<double, std::milli>(next - steady_clock::now()).count(); };
    while (!quitting_ && left() >= 1) {
      network.wait(std::min<double>(left(), patience.count()));
      if (left() > 0) serve();
      if (window_ && steady_clock::now() >= answer && window_->hasEvents()) next = steady_clock::now();
    }
    if (!quitting_) std::this_thread::sleep_until(next);
  }
  quitting_ = false;
  return exitCode_;
}

void Application::quit(int exitCode) {
  quitting_ = true;
  exitCode_ = exitCode;
}

std::filesystem::path Application::userFile(const std::string& name) const {
  if (!userFolder_.empty()) return userFolder_ / name;
  const auto of = [](const char* variable) -> std::filesystem::path {
    const char* value = std::getenv(variable);
    return value ? value : "";
  };
  const std::filesystem::path data = of("XDG_DATA_HOME"),
                              folder = (data.empty() ? of("HOME") / ".local/share" : data) / "Morvane";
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
