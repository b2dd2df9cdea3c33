#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "battle/main.h"
#include "battle/modes/mode_base.h"
#include "battle/user.h"
#include "host/willing_lobby.h"
#include "runtime/assets.h"
#include "tests/folders.h"

namespace battle {

// A battle with its interface, in a stage of 1280 x 720 without a window. Time only passes in `runFrame`,
// `wait` and the functions that tap. Both players have the same 6 cards in their hands (3 units, a spell, a
// weapon and an offering) and 7 in their decks. The player has the first turn. Uncaught exceptions fail the
// test.
struct HudTest : testing::Test {
  struct Lobby : host::WillingLobby {
    using WillingLobby::WillingLobby;
    bool isOpponentReady = true;  // false: the opponent's game is still loading
    bool enemyBootstrapAlreadyFinished() override { return isOpponentReady; }
  };

  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application;
  Lobby lobby{application};
  std::vector<std::string> sentCommands;  // by the battle to the lobby
  std::vector<std::string> errors;        // messages of uncaught exceptions
  std::vector<std::string> log;           // lines of the application's log
  bridge::Session session = bridge::Session::standAlone();
  bridge::BattleAssets assets;
  std::unique_ptr<Main> main;

  explicit HudTest(bool forDevelopers = false)
      : application({.clock = clock, .device = device(forDevelopers), .folder = applicationFolder()}) {
    application.random.seed(1);
    application.errors.handler = [this](const std::string& message) { errors.push_back(message); };
    application.log.sink = [this](const std::string& line) { log.push_back(line); };
    lobby.commandReceived = [this](const std::string& command, const runtime::Record&) {
      sentCommands.push_back(command);
    };

    static const auto cards = bridge::loadCardDatabase(application.files.path("assets/data/cards.json"));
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

  // Opens a battle and waits until its interface is ready. The coin toss has only begun.
  void openBattle(const std::string& mode = "practice") {
    session.gameMode = mode;
    assets.files = std::make_shared<runtime::Assets>(application);
    for (const char* folder : {"assets/ui", "assets/enviroment", "assets/maps", "assets/fonts"})
      assets.files->enqueue(folder);
    bool ready = false;
    assets.files->load([&](double progress) { ready = progress == 1; });
    while (!ready) application.turn();
    const runtime::Texture picture(std::make_shared<runtime::Picture>(90, 90));
    auto atlas = std::make_shared<runtime::TextureAtlas>(picture);
    for (const auto& file : std::filesystem::directory_iterator(application.files.path("assets/cards"))) {
      atlas->add(file.path().stem(), {0, 0, 90, 90});
    }
    assets.unitAtlas = assets.spellAtlas = atlas;
    main = std::make_unique<Main>(application, application.stage, lobby, session, assets);
    while (!gui().side(0).layer) {
      if (game().isDestroyed()) throw std::runtime_error("the battle can't start");
      runFrame();
    }
  }
  // Opens a battle and waits until the first turn has begun.
  void startBattle(const std::string& mode = "practice") {
    openBattle(mode);
    ASSERT_TRUE(waitUntil([this] { return game().mode->turnsTotal > 0; }));
    wait(0.1);
  }

  void closeBattle() { main.reset(); }

  Game& game() { return main->game(); }
  GUI& gui() { return game().gui; }
  UICardsHub& hand() { return *gui().myHub(); }
  UICardsHub& enemyHand() { return *gui().enemyHub(); }
  WindowTools& toolBar() { return *gui().GetWindow<WindowTools>(); }
  int numMessageBoxes() { return static_cast<int>(gui().GetWindows<WindowPlask>().size()); }

  void runFrame(double milliseconds = 1000.0 / 60) {
    clock->advance(milliseconds);
    application.turn();
  }
  void wait(double seconds) {
    for (double end = clock->milliseconds() + seconds * 1000; clock->milliseconds() < end;) runFrame();
  }
  // Returns false if this takes too long.
  bool waitUntil(const std::function<bool()>& reached, double seconds = 20) {
    for (const double end = clock->milliseconds() + seconds * 1000; !reached(); runFrame()) {
      if (clock->milliseconds() > end) return false;
    }
    return true;
  }

  // Buttons of the tool bar, and of message boxes with one or two buttons
  static constexpr runtime::Point passButton{840, 670};
  static constexpr runtime::Point yesButton{510, 550}, noButton{770, 550}, closeButton{640, 550};

  // Enables the pass button, as if the player had waited for two turns.
  void allowPassing() {
    game().mode->turnsForPass = 2;
    toolBar().UnblockPass();
  }
  // Opens the question whether to retreat, and waits until it can be answered.
  void askWhetherToRetreat() {
    toolBar().Surrender();
    wait(1.5);
  }

  // Where an object's origin is in the stage. For cards and cells, this is their middle.
  static runtime::Point placeOf(const runtime::DisplayObject& object) { return object.localToGlobal({}); }
  static runtime::Point middleOf(const runtime::DisplayObject& object) {
    return object.globalBounds().center();
  }
  void hold(runtime::Point place, double seconds) {
    application.stage.press(place);
    wait(seconds);
    application.stage.release(place);
    wait(0.05);
  }
  void tap(runtime::Point place) { hold(place, 0.05); }
  void tap(const runtime::DisplayObject& object) { tap(placeOf(object)); }
  void drag(runtime::Point from, runtime::Point to) {
    application.stage.press(from);
    wait(0.05);
    application.stage.move(to);
    wait(0.05);
    application.stage.release(to);
  }
};

}  // namespace battle
