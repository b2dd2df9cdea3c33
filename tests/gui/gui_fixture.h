// A lobby's interface without a window, on a clock that tests advance.
#pragma once

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "gui/gui.h"
#include "tests/folders.h"

// An application folder with its own layouts beside the real pictures and styles
struct LayoutFolder {
  LayoutFolder() {
    std::filesystem::remove_all(path);  // removes the folder of a run that was killed
    std::filesystem::create_directories(path / "assets/layouts");
    for (const char* shared : {"assets/gui", "assets/cards", "assets/layouts/theme.xml"}) {
      std::filesystem::create_symlink(applicationFolder() / shared, path / shared);
    }
  }
  ~LayoutFolder() { std::filesystem::remove_all(path); }
  void write(const std::string& name, const std::string& layout) const {
    std::ofstream(path / "assets/layouts" / (name + ".xml")) << layout;
  }
  const std::filesystem::path path = testing::TempDir() + "/layouts" + std::to_string(getpid());
};

inline runtime::Device deviceWith(const std::string& system) {
  runtime::Device device;
  device.operatingSystem = system;
  return device;
}

struct GuiFixture : testing::Test {
  explicit GuiFixture(const std::string& system = "Linux",
                      const std::filesystem::path& folder = applicationFolder())
      : application({.display = runtime::Application::Display::offscreen,
                     .width = 800,
                     .height = 600,
                     .clock = clock,
                     .device = deviceWith(system),
                     .folder = folder}) {
    loop.clock.setGametime(0);
  }

  // Advances the game clock in one step, instead of running the frame loop.
  void pass(double seconds) { loop.clock.advance(seconds); }
  void turn() {
    clock->advance(20);
    application.turn();
  }
  void move(runtime::Point place) {
    application.stage.move(place);
    turn();
  }
  void press(runtime::Point place) {
    application.stage.press(place);
    turn();
    application.stage.release(place);
    turn();
  }

  const std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application;
  runtime::HttpClient http{application};
  core::FrameLoop loop{*clock, application.errors};
  const core::Language language{core::Language::english};
  gui::Gui gui{application, http, loop, language};
};
