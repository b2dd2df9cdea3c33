// Runs a part of the lobby's interface without a window, on clocks that only tests advance.
#pragma once

#include <gmock/gmock.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>

#include "gui/gui.h"
#include "tests/folders.h"

using namespace std::chrono_literals;
using Seconds = std::chrono::duration<double>;
using Milliseconds = std::chrono::duration<double, std::milli>;

// A temporary application folder. It contains the pictures and styles of the game, but only the layouts that
// the test writes.
struct LayoutFolder {
  LayoutFolder() {
    std::filesystem::remove_all(path);  // removes the folder of a run that was killed
    std::filesystem::create_directories(path / "assets/layouts");
    for (const char* shared : {"assets/gui", "assets/cards", "assets/layouts/theme.xml"}) {
      std::filesystem::create_symlink(applicationFolder() / shared, path / shared);
    }
  }
  ~LayoutFolder() { std::filesystem::remove_all(path); }
  void writeLayout(const std::string& name, const std::string& layout) const {
    std::ofstream(path / "assets/layouts" / (name + ".xml")) << layout;
  }
  const std::filesystem::path path = testing::TempDir() + "/layouts" + std::to_string(getpid());
};

inline runtime::Device deviceWith(const std::string& system) {
  runtime::Device device;
  device.operatingSystem = system;
  return device;
}

// An empty stage of 800 by 600 in English, to which tests add the symbols and dialogs that they show. Nothing
// runs by itself: `runFrame` handles input and draws, and the game clock, which begins at 0, is advanced
// separately.
struct GuiFixture : testing::Test {
  explicit GuiFixture(const std::string& system = "Linux",
                      const std::filesystem::path& folder = applicationFolder())
      : application({.display = runtime::Application::Display::offscreen,
                     .width = 800,
                     .height = 600,
                     .clock = deviceClock,
                     .device = deviceWith(system),
                     .folder = folder}) {
    loop.clock.setGametime(0);
  }

  // The game clock controls animations. It advances in one step, without drawing a frame.
  void advanceGameClock(Seconds time) { loop.clock.advance(time.count()); }
  // Advances the game clock, and then calls the tasks that animate objects once.
  void runGameTasksAfter(Seconds time) {
    advanceGameClock(time);
    loop.task.executeAll();
  }
  // The device's clock measures the time between two taps. It advances without drawing a frame.
  void advanceDeviceClock(Milliseconds time) { deviceClock->advance(time.count()); }

  // Handles the input since the previous frame and draws, 20 ms later on the device's clock.
  void runFrame() {
    advanceDeviceClock(20ms);
    application.turn();
  }
  void runFrames(int count) {
    for (int i = 0; i < count; ++i) runFrame();
  }

  void movePointer(runtime::Point point) {
    application.stage.move(point);
    runFrame();
  }
  // Presses and releases the mouse button or finger, each in a frame of its own.
  void tap(runtime::Point point) {
    application.stage.press(point);
    runFrame();
    application.stage.release(point);
    runFrame();
  }
  void tap(const runtime::DisplayObject& object) { tap(object.globalBounds().center()); }

  const std::shared_ptr<runtime::ManualClock> deviceClock = std::make_shared<runtime::ManualClock>();
  runtime::Application application;
  runtime::HttpClient http{application};
  core::FrameLoop loop{*deviceClock, application.errors};
  const core::Language language{core::Language::english};
  gui::Gui gui{application, http, loop, language};
};
