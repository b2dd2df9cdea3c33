#include "battle/game.h"

#include <gtest/gtest.h>

#include "battle/board/scene.h"
#include "battle/cards/card_info.h"
#include "battle/user.h"
#include "runtime/assets.h"

namespace battle {
namespace {

// A battle without a window on a clock that is turned by hand.
struct GameTest : testing::Test {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = APPLICATION_FOLDER}};
  bridge::LobbyConnection lobby;
  bridge::Session session = bridge::Session::standAlone();
  std::shared_ptr<Game> game;

  void start() {
    game = std::make_shared<Game>(application, lobby, session);
    const auto assets = std::make_shared<runtime::Assets>(application);
    assets->enqueue("assets/maps");
    bool loaded = false;
    assets->load([&](double progress) { loaded = progress == 1; });
    while (!loaded) application.turn();
    application.stage.addChild(*game);
    game->Start(assets);
  }
  void turn(double milliseconds = 20) {
    clock->advance(milliseconds);
    application.turn();
  }
};

struct Walker : Entity {
  using Entity::Entity;
  void Update(double seconds) override { walked += seconds; }
  double walked = 0;
};

TEST_F(GameTest, movesTheSceneByTheTimeThatHasPassed) {
  start();
  auto* walker = game->make<Walker>();
  walker->setUpdatable(true);
  game->scene.Add(walker);

  turn(5000);  // the first frame only reads the clock
  EXPECT_EQ(walker->walked, 0);
  turn(40);
  EXPECT_DOUBLE_EQ(walker->walked, 0.04);
  game->gamespeed = 0.5;
  turn(40);
  EXPECT_DOUBLE_EQ(walker->walked, 0.06);
  turn(0.2);
  EXPECT_DOUBLE_EQ(walker->walked, 0.0605);

  game->ClearAll();
  turn();
  EXPECT_DOUBLE_EQ(walker->walked, 0.0605);
}

}  // namespace
}  // namespace battle
