#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "battle/game.h"
#include "runtime/assets.h"
#include "tests/folders.h"

namespace battle {

// A battle without a window, a server or the real lobby. Time only passes in `runFrame` and `wait`. Tests
// change `session`, and then open the battle.
struct BattleTest : testing::Test {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = applicationFolder()}};
  bridge::DetachedLobby lobby;
  bridge::Session session = bridge::Session::standAlone();
  std::shared_ptr<Game> game;
  std::vector<std::string> errors;  // messages of uncaught exceptions
  std::vector<std::string> log;     // lines of the application's log

  BattleTest() {
    application.errors.handler = [this](const std::string& message) { errors.push_back(message); };
    application.log.sink = [this](const std::string& line) { log.push_back(line); };
  }

  // Loads the maps and starts the battle that `session` describes. Battles that begin with a coin toss show
  // it.
  void openBattle() {
    game = std::make_shared<Game>(application, lobby, session);
    const auto assets = std::make_shared<runtime::Assets>(application);
    assets->enqueue("assets/maps");
    bool loaded = false;
    assets->load([&](double progress) { loaded = progress == 1; });
    while (!loaded) application.turn();
    application.stage.addChild(*game);
    game->Start(assets);
    runFrame();
  }
  void runFrame(double milliseconds = 20) {
    clock->advance(milliseconds);
    application.turn();
  }
  void wait(double seconds) {
    const long numFrames = std::lround(seconds * 50);  // of 20 ms
    for (long i = 0; i < numFrames; ++i) runFrame();
  }
};

}  // namespace battle
