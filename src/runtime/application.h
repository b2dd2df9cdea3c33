// A running program: its loop, its stage, and the services that its parts share, such as timers and sounds.
#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "runtime/clip.h"
#include "runtime/clock.h"
#include "runtime/device.h"
#include "runtime/files.h"
#include "runtime/log.h"
#include "runtime/mixer.h"
#include "runtime/network.h"
#include "runtime/random.h"
#include "runtime/stage.h"
#include "runtime/timer.h"

namespace runtime {

class Window;

class Application {
  std::unique_ptr<Window> window_;  // created first, because it throws if there is no display

 public:
  enum class Display {
    none,       // draws nothing: for tests and tools
    offscreen,  // draws into memory instead of a window, for saving pictures
    window
  };
  struct Options {
    std::string title = "Morvane";
    Display display = Display::none;
    int width = 1280, height = 720;
    bool sound = false;
    std::shared_ptr<Clock> clock = {};  // null: the system's clock
    Device device = Device::here();
    std::filesystem::path folder = {}, userFolder = {};  // see `Files`
  };

  explicit Application(Options options);
  ~Application();
  Application(const Application&) = delete;

  // The loop

  // Runs one turn, in this order: finished loads and responses, input, timers, clips and the
  // frame event, sounds, drawing, destroying the objects passed to `destroyLater`.
  void turn();
  int run();  // runs the loop at the frame rate until `quit` is called; returns the exit code
  void quit(int exitCode = 0);
  double frameRate = 60;               // turns per second
  bool canExecuteInBackground = true;  // false: the loop pauses while the stage isn't active

  // Keeps an object alive until the end of this turn, to destroy objects whose own code may still be running.
  void destroyLater(std::shared_ptr<void> object) { objectsToDestroy_.push_back(std::move(object)); }
  // Calls the function once these objects have been destroyed.
  void afterDestruction(std::function<void()> call) { afterDestruction_.push_back(std::move(call)); }

  // Pictures. Without a display they are empty.

  bool draws() const { return window_ != nullptr; }
  Window* window() const { return window_.get(); }  // null for Display::none
  int framesDrawn() const { return framesDrawn_; }  // frames without a visible change aren't drawn or counted
  // Draws an object's content into a picture, without the object's own transformation, alpha and colour.
  // `place` maps the object's space to the picture.
  PicturePtr draw(const DisplayObject& object, int width, int height, const Matrix& place = {});
  PicturePtr snapshot();  // a picture of what the stage shows now

  // What the parts of the program share. Each may use those before it.

  Log log;
  Errors errors;
  const Device device;
  const std::shared_ptr<const Clock> clock;
  const Files files;
  Random random;
  Timers timers;
  Clips clips;
  Stage stage;
  Mixer mixer;
  Network network;
  // Dispatched first in each turn, and again when data arrives, for loading and receiving in small steps.
  Signal<> poll;
  void pollSoon() { network.wake(); }  // dispatches `poll` again before the next turn

 private:
  using Time = std::chrono::steady_clock::time_point;
  void renewGraphicsAfterStandby();
  void drawStage(double now);
  void receiveData();
  bool receiveDataUntil(Time nextTurn, Time earliestInputTurn);
  void destroyObjects();

  int framesDrawn_ = 0;
  std::vector<std::shared_ptr<void>> objectsToDestroy_;
  std::vector<std::function<void()>> afterDestruction_;
  double lastTurn_;       // in milliseconds of the clock
  double timeOnStandby_;  // the clock's `timeOnStandby` when it was last checked
  bool quitting_ = false;
  int exitCode_ = 0;
};

}  // namespace runtime
