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
  int screenWidth = 0, screenHeight = 0;     // 0: as the display says, or without one the stage's size
  double dotsPerInch = 0;                    // 0: as the display says, or without one 96
  std::array<unsigned, 4> safeAreaInsets{};  // left, top, right, bottom, in pixels of the stage
  bool debug = false;

  bool isPhone() const { return operatingSystem == "Android" || operatingSystem == "iOS"; }

  static Device here();
};

class Application {
  std::unique_ptr<Window> window_;  // comes first: without a display nothing else has to start

 public:
  enum class Display {
    none,       // nothing is drawn: tests and tools
    offscreen,  // drawn into memory, for pictures
    window
  };
  struct Options {
    std::string title = "Morvane";
    Display display = Display::none;
    int width = 1280, height = 720;
    bool sound = false;
    std::shared_ptr<Clock> clock = {};  // none: the system's
    Device device = Device::here();
    std::filesystem::path folder = {};      // none: where the program lies
    std::filesystem::path userFolder = {};  // none: as the system has it
  };

  explicit Application(Options options);
  ~Application();
  Application(const Application&) = delete;

  // One turn: loads and answers, input, timers, clips and the frame event, sounds, drawing, freeing.
  void turn();
  int run();  // turns at the frame rate until quit; gives the exit code
  void quit(int exitCode = 0);

  // Keeps an object alive until the end of this turn: what ends itself is still on the stack.
  void release(std::shared_ptr<void> object) { released_.push_back(std::move(object)); }
  // Runs once everything released in this turn is gone.
  void afterRelease(std::function<void()> call) { afterRelease_.push_back(std::move(call)); }

  // Files of the application folder, and those that the program keeps for its user
  std::filesystem::path file(const std::string& name) const { return folder_ / name; }
  std::filesystem::path userFile(const std::string& name) const;
  std::string readText(const std::string& name) const;  // throws std::runtime_error naming the file

  // An object's content as a picture; its own place, alpha and colour don't count. `place` leads from its
  // space to the picture. Without a display the picture is empty.
  PicturePtr draw(const DisplayObject& object, int width, int height, const Matrix& place = {});
  PicturePtr snapshot();                            // what the stage shows now
  Window* window() const { return window_.get(); }  // none without a display

  Log log;
  Errors errors;
  const Device device;
  const std::shared_ptr<const Clock> clock;
  Random random;
  double frameRate = 60;               // turns a second
  bool canExecuteInBackground = true;  // false: nothing happens until the stage is active again
  bool isReady = true;  // while it isn't, a picture that runProgram draws has to wait, in real time

  Timers timers;
  Clips clips;
  Stage stage;
  Mixer mixer;
  Network network;
  // For loads and answers that arrive bit by bit: dispatched first in each turn, and between two turns as
  // soon as something has come.
  Signal<> poll;
  // An iPhone's push service has named this device.
  Signal<const std::string& /*token*/> pushSubscribed;

  bool draws() const { return window_ != nullptr; }
  int framesDrawn() const { return framesDrawn_; }  // a frame in which nothing changed is not drawn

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
