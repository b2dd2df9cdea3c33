// A battle without a window, on a clock that is advanced by hand.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "battle/game.h"
#include "runtime/assets.h"
#include "tests/folders.h"

namespace battle {

struct BattleTest : testing::Test {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = applicationFolder()}};
  bridge::DetachedLobby lobby;
  bridge::Session session = bridge::Session::standAlone();
  std::shared_ptr<Game> game;
  std::vector<std::string> errors, log;

  BattleTest() {
    application.errors.handler = [this](const std::string& message) { errors.push_back(message); };
    application.log.sink = [this](const std::string& line) { log.push_back(line); };
  }

  void start() {
    game = std::make_shared<Game>(application, lobby, session);
    const auto assets = std::make_shared<runtime::Assets>(application);
    assets->enqueue("assets/maps");
    bool loaded = false;
    assets->load([&](double progress) { loaded = progress == 1; });
    while (!loaded) application.turn();
    application.stage.addChild(*game);
    game->Start(assets);
    turn();
  }
  void turn(double milliseconds = 20) {
    clock->advance(milliseconds);
    application.turn();
  }
};

}  // namespace battle
