// Opens the battle module as the lobby does, again and again.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <malloc.h>

#include <optional>

#include "host/hosted_battle.h"
#include "host/sessions.h"
#include "host/willing_lobby.h"

namespace host {
namespace {

struct BattleModuleTest : testing::Test {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.display = runtime::Application::Display::offscreen,
                                    .width = 320,
                                    .height = 180,
                                    .clock = clock,
                                    .folder = APPLICATION_FOLDER}};
  Sessions sessions{application};
  bridge::Session session = sessions.make();
  WillingLobby lobby{application};
  bridge::BattleAssets assets;

  BattleModuleTest() { sessions.drawPlayers(session); }
  void turn() {
    clock->advance(20);
    application.turn();
  }
  bool isOpen() const {
    void* library = dlopen(application.file("libbattle.so").c_str(), RTLD_LAZY | RTLD_NOLOAD);
    if (library) dlclose(library);
    return library != nullptr;
  }

  // Plays until the command comes and ends the battle inside it.
  void playUntil(const std::string& command) {
    std::optional<HostedBattle> battle(std::in_place, application, lobby, session, assets);
    lobby.heard = [&](const std::string& heard, const runtime::Record&) {
      if (heard == command) battle.reset();
    };
    for (int i = 0; i < 2000 && battle; ++i) turn();
    EXPECT_FALSE(battle) << command;
    EXPECT_FALSE(isOpen());
    EXPECT_EQ(application.stage.numChildren(), 0);
  }
};

// The loop goes on drawing on what the closed module has left.
TEST_F(BattleModuleTest, isGoneAfterTheTurnThatEndsTheBattle) {
  playUntil("loading.start");
  playUntil("loading.resource_loaded");
  playUntil("loading.finish");
  for (int i = 0; i < 3; ++i) turn();
}

}  // namespace
}  // namespace host
