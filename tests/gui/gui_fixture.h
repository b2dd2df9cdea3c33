// A lobby's interface without a window, on a clock that is turned by hand.
#pragma once

#include <gmock/gmock.h>

#include "gui/gui.h"

struct GuiFixture : testing::Test {
  explicit GuiFixture(const std::string& system = "Linux",
                      core::Language::Index index = core::Language::english)
      : application({.display = runtime::Application::Display::offscreen,
                     .width = 800,
                     .height = 600,
                     .clock = clock,
                     .device = {.operatingSystem = system},
                     .folder = APPLICATION_FOLDER}),
        language(index) {
    loop.clock.setGametime(0);
  }

  // What the frame loop does, in one step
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
  const core::Language language;
  gui::Gui gui{application, http, loop, language};
};
