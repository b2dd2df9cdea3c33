// One running program: its loop, its stage and everything that the two share.
#pragma once

#include <array>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "runtime/clip.h"
#include "runtime/clock.h"
#include "runtime/log.h"
#include "runtime/mixer.h"
#include "runtime/network.h"
#include "runtime/random.h"
#include "runtime/stage.h"
#include "runtime/timer.h"

namespace runtime {

class Window;

// Facts about the device. Start options override them, so that a phone's branches can be tried on a desktop.
struct Device {
  std::string operatingSystem, manufacturer, language;
  int screenWidth = 0, screenHeight = 0;     // 0: the display's, or the stage's size without a display
  double dotsPerInch = 0;                    // 0: the display's, or 96 without a display
  std::array<unsigned, 4> safeAreaInsets{};  // left, top, right, bottom, in pixels of the stage
  bool debug = false;

  bool isPhone() const { return operatingSystem == "Android" || operatingSystem == "iOS"; }

  static Device here();
};

class Application {
  std::unique_ptr<Window> window_;  // created first, because it throws if there is no display

 public:
  enum class Display {
    none,       // draws nothing: for tests and tools
    offscreen,  // draws into memory, for pictures
    window
  };
  struct Options {
    std::string title = "Morvane";
    Display display = Display::none;
    int width = 1280, height = 720;
    bool sound = false;
    std::shared_ptr<Clock> clock = {};  // null: the system's clock
    Device device = Device::here();
    std::filesystem::path folder = {};      // empty: the folder of the program file
    std::filesystem::path userFolder = {};  // empty: the system's folder for user data
  };

  explicit Application(Options options);
  ~Application();
  Application(const Application&) = delete;

  // One turn, in this order: finished loads and responses, input, timers, clips and the frame event, sounds,
  // drawing, destroying what was released.
  void turn();
  int run();  // takes turns at the frame rate until `quit`; returns the exit code
  void quit(int exitCode = 0);

  // Keeps an object alive until the end of this turn, for objects that are destroyed while their own code is
  // still running.
  void release(std::shared_ptr<void> object) { released_.push_back(std::move(object)); }
  // Called after everything released in this turn has been destroyed.
  void afterRelease(std::function<void()> call) { afterRelease_.push_back(std::move(call)); }

  // Paths of files in the application folder, and in the user's own folder
  std::filesystem::path file(const std::string& name) const { return folder_ / name; }
  std::filesystem::path userFile(const std::string& name) const;
  std::string readText(const std::string& name) const;  // throws std::runtime_error naming the file

  // Draws an object's content into a picture, without the object's own transformation, alpha and colour.
  // `place` maps the object's space to the picture. Without a display the picture is empty.
  PicturePtr draw(const DisplayObject& object, int width, int height, const Matrix& place = {});
  PicturePtr snapshot();                            // what the stage shows now
  Window* window() const { return window_.get(); }  // null without a display

  Log log;
  Errors errors;
  const Device device;
  const std::shared_ptr<const Clock> clock;
  Random random;
  double frameRate = 60;               // turns per second
  bool canExecuteInBackground = true;  // false: the loop pauses while the stage isn't active
  // False while the program is still starting, for example while it connects to a server. With --picture,
  // such a program runs in real time, and the delay before the picture begins when this becomes true.
  bool isReady = true;

  Timers timers;
  Clips clips;
  Stage stage;
  Mixer mixer;
  Network network;
  // Dispatched first in each turn, and between two turns as soon as data arrives. Used for loading assets and
  // receiving data in small steps.
  Signal<> poll;
  // Dispatched when an iPhone's push service has assigned its token to this device.
  Signal<const std::string& /*token*/> pushSubscribed;

  bool draws() const { return window_ != nullptr; }
  int framesDrawn() const { return framesDrawn_; }  // frames in which nothing changed aren't drawn

 private:
  void serve();
  void freeReleased();

  std::filesystem::path folder_, userFolder_;
  int framesDrawn_ = 0;
  std::vector<std::shared_ptr<void>> released_;
  std::vector<std::function<void()>> afterRelease_;
  double lastTurn_;
  bool quitting_ = false;
  int exitCode_ = 0;
};

}  // namespace runtime
