// A battle with its interface, without a window, on a clock that is advanced by hand.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/main.h"
#include "battle/modes/mode_base.h"
#include "battle/user.h"
#include "host/willing_lobby.h"
#include "runtime/assets.h"
#include "tests/folders.h"

namespace battle {

struct HudTest : testing::Test {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application;
  host::WillingLobby lobby{application};
  std::vector<std::string> commands, errors, log;
  bridge::Session session = bridge::Session::standAlone();
  bridge::BattleAssets assets;
  std::unique_ptr<Main> main;

  explicit HudTest(bool forDevelopers = false)
      : application({.clock = clock, .device = device(forDevelopers), .folder = applicationFolder()}) {
    application.random.seed(1);
    application.errors.handler = [this](const std::string& message) { errors.push_back(message); };
    application.log.sink = [this](const std::string& line) { log.push_back(line); };
    lobby.commandReceived = [this](const std::string& command, const runtime::Record&) {
      commands.push_back(command);
    };

    static const auto cards = bridge::loadCardDatabase(application.file("assets/data/cards.json"));
    session.cardDatabase = cards;
    session.language = "en";
    session.map_filename = "mode_practice";
    session.my_hand = {"c_red_knight", "c_blue_titan",  "c_green_druid",
                       "d_red_flame",  "w_red_cleaver", "sp_green_offering"};
    session.enemy_hand = session.my_hand;
    for (auto* deck : {&session.my_cards, &session.enemy_cards}) {
      (*deck)[0] = {{"c_red_knight", 2}, {"c_blue_titan", 3}, {"c_green_druid", 3}};
      (*deck)[1] = {{"d_red_flame", 2}};
      (*deck)[2] = {{"sp_green_offering", 1}};
      (*deck)[3] = {{"w_red_cleaver", 2}};
    }
  }
  static runtime::Device device(bool forDevelopers) {
    runtime::Device device;
    device.debug = forDevelopers;
    return device;
  }
  ~HudTest() override {
    main.reset();
    application.turn();
    EXPECT_THAT(errors, testing::IsEmpty());
  }

  // Starts a battle and runs until its interface is ready; no turn has begun yet.
  void start(const std::string& mode = "practice") {
    session.gameMode = mode;
    assets.files = std::make_shared<runtime::Assets>(application);
    for (const char* folder : {"assets/ui", "assets/enviroment", "assets/maps", "assets/fonts"})
      assets.files->enqueue(folder);
    bool ready = false;
    assets.files->load([&](double progress) { ready = progress == 1; });
    while (!ready) application.turn();
    const runtime::Texture picture(std::make_shared<runtime::Picture>(90, 90));
    auto atlas = std::make_shared<runtime::TextureAtlas>(picture);
    for (const auto& file : std::filesystem::directory_iterator(application.file("assets/cards"))) {
      atlas->add(file.path().stem(), {0, 0, 90, 90});
    }
    assets.unitAtlas = assets.spellAtlas = atlas;
    main = std::make_unique<Main>(application, application.stage, lobby, session, assets);
    while (!gui().playerLayer) {
      if (game().isDestroyed()) throw std::runtime_error("the battle can't start");
      turn();
    }
  }
  void startTurn(const std::string& mode = "practice") {
    start(mode);
    ASSERT_TRUE(until([this] { return game().mode->turnsTotal > 0; }));
    run(0.1);
  }

  Game& game() { return main->game(); }
  GUI& gui() { return game().gui; }

  void turn() {
    clock->advance(1000.0 / 60);
    application.turn();
  }
  void run(double seconds) {
    for (double end = clock->milliseconds() + seconds * 1000; clock->milliseconds() < end;) turn();
  }
  bool until(const std::function<bool()>& reached, double seconds = 20) {
    for (const double end = clock->milliseconds() + seconds * 1000; !reached(); turn()) {
      if (clock->milliseconds() > end) return false;
    }
    return true;
  }

  static runtime::Point middleOf(const runtime::DisplayObject& object) {
    return object.globalBounds().center();
  }
  void tap(runtime::Point place, double held = 0.05) {
    application.stage.press(place);
    run(held);
    application.stage.release(place);
    run(0.05);
  }
};

}  // namespace battle
