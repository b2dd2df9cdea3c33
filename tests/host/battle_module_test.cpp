// Opens the battle module repeatedly, as the lobby does.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <nlohmann/json.hpp>
#include <optional>
#include <set>

#include "bridge/battle_kinds.h"
#include "host/hosted_battle.h"
#include "host/sessions.h"
#include "host/willing_lobby.h"
#include "random_taps.h"
#include "tests/folders.h"

namespace host {
namespace {

// Keeps all callbacks that the battle passes to it, and calls them long after the battle has ended.
struct HoardingLobby : WillingLobby {
  using WillingLobby::WillingLobby;

  void LoadingProcess_OnFinish(EventCallback events) override {
    hoard.push_back([events] { events(bridge::Chat{1}); });
    WillingLobby::LoadingProcess_OnFinish(events);
  }
  void Tutorial_RegisterNextStepHandler(bridge::Callback<bridge::FirstDuelStep> nextStep) override {
    hoard.push_back([nextStep] { nextStep(bridge::FirstDuelStep::turns); });
    WillingLobby::Tutorial_RegisterNextStepHandler(nextStep);
  }
  void acknowledge(AnswerCallback answer) override {
    hoard.push_back([answer] { answer(true); });
    WillingLobby::acknowledge(answer);
  }
  std::vector<std::function<void()>> hoard;
};

struct BattleModuleTest : testing::Test {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = applicationFolder()}};
  Sessions sessions{application};
  HoardingLobby lobby{application};
  bridge::BattleAssets assets;
  std::vector<std::string> errors;
  bool playsOnlyCards = false;  // true: taps never hit the tool bar, so the player doesn't retreat

  BattleModuleTest() {
    application.log.sink = [](const std::string&) {};
    application.errors.handler = [this](const std::string& message) { errors.push_back(message); };
  }

  void turn() {
    clock->advance(20);
    application.turn();
  }
  bool isModuleLoaded() const {
    void* library = dlopen(application.file("libbattle.so").c_str(), RTLD_LAZY | RTLD_NOLOAD);
    if (library) dlclose(library);
    return library != nullptr;
  }

  bridge::Session sessionFor(const std::string& kind) {
    application.random.seed(5);
    bridge::Session session = sessions.make(kind);
    session.my_hp = session.enemy_hp = 1;
    session.turn_timeout = kind == "pvp" ? 4 : 60;
    if (kind == "pvp") session.map_filename = "tutorial";  // a map so small that the player can fill it alone
    sessions.drawPlayers(session);
    return session;
  }

  void tapSomewhere(runtime::Random& random) {
    const runtime::Point place = randomTap(random, playsOnlyCards);
    application.stage.press(place);
    for (int held = random.next() < 0.1 ? 60 : 1; held > 0; --held) turn();
    application.stage.release(place);
  }

  std::set<std::string> playToTheEnd(const std::string& kind) {
    return destroyDuringAndExpectCleanup(kind, "");
  }
  // Plays until the battle is closed, or destroys it inside the first command called `lastCommand`. Returns
  // the names of all commands. Checks that the battle then sends nothing, and that it leaves nothing behind.
  std::set<std::string> destroyDuringAndExpectCleanup(const std::string& kind,
                                                      const std::string& lastCommand) {
    const bridge::Session session = sessionFor(kind);
    std::set<std::string> commands;
    std::optional<HostedBattle> battle(std::in_place, application, lobby, session, assets);
    lobby.commandReceived = [&](const std::string& command, const runtime::Record&) {
      EXPECT_TRUE(battle) << kind << ": " << command << " after " << lastCommand;
      commands.insert(command);
      if (command == lastCommand) battle.reset();
    };
    lobby.onClosed = [&] { battle.reset(); };
    runtime::Random random;
    random.seed(3);
    for (int i = 0; i < 9000 && battle; ++i) {
      const bool isAway = !playsOnlyCards && i % 2000 < 900;  // sometimes the player runs out of time
      if (i % 5 == 0 && !isAway) tapSomewhere(random);
      if (kind == "pvp" && i % 300 == 299) lobby.push(bridge::EnemySkip{});
      turn();
    }
    battle.reset();
    turn();
    EXPECT_FALSE(isModuleLoaded()) << kind << ": " << lastCommand;
    EXPECT_EQ(application.stage.numChildren(), 0) << kind << ": " << lastCommand;
    for (const auto& call : lobby.hoard) call();  // must do nothing, since the battle has ended
    turn();
    return commands;
  }
};

// Plays each kind of battle to the end, and then again for each command that it has sent to the lobby. The
// lobby destroys these battles during the command. Nothing may be left of them, and no more commands may
// follow.
TEST_F(BattleModuleTest, lobbyMayDestroyTheBattleDuringAnyCommand) {
  std::set<std::string> testedCommands;
  const auto destroyDuringEachCommand = [&](const std::string& kind) {
    const auto commands = playToTheEnd(kind);
    EXPECT_THAT(commands, testing::Contains("loading.finish")) << kind;
    for (const std::string& command : commands) destroyDuringAndExpectCleanup(kind, command);
    testedCommands.insert(commands.begin(), commands.end());
  };
  for (const bridge::BattleRow& battle : bridge::battles) destroyDuringEachCommand(battle.name);
  playsOnlyCards = true;  // so that a duel also ends without a retreat
  destroyDuringEachCommand("pvp");
  EXPECT_THAT(testedCommands,
              testing::IsSupersetOf({"loading.start", "loading.resource_loaded", "loading.finish",
                                     "check.enemy_bootstrap", "bootstrap.finished", "multiplayerpvp.turn",
                                     "multiplayerpvp.skip_turn", "multiplayerpvp.anim_done",
                                     "multiplayerpvp.endgame_check", "multiplayerpvp.chat",
                                     "multiplayerpvp.retreat", "multiplayerpvp.finish", "localsession.finish",
                                     "localsession.retreat", "tutorial.setup", "tutorial.setarrow",
                                     "tutorial.stepactioncomplete", "set.sound_on", "console.log"}));
  lobby.hoard.clear();  // the battles' callbacks; destroying them shouldn't cause errors either
  EXPECT_THAT(errors, testing::IsEmpty());
}

// The lobby destroys a battle when it begins to load its files, and another one after the first file.
// The cleanup that is expected includes the unloading of the module.
TEST_F(BattleModuleTest, moduleIsUnloadedIfTheBattleIsDestroyedWhileLoading) {
  for (const char* command : {"loading.start", "loading.resource_loaded"}) {
    assets = {};  // empties the cache, so that the battle loads its files again
    destroyDuringAndExpectCleanup("practice", command);
  }
}

// In a copy of the application's folder, the knight's picture is missing and the imp's can't be read.
TEST(LoadFiles, missingAndBrokenCardPicturesAreLoggedAndReplaced) {
  namespace fs = std::filesystem;
  const fs::path folder = fs::path(testing::TempDir()) / ("morvane_cards_" + std::to_string(getpid()));
  const fs::path assets = applicationFolder() / "assets";
  fs::remove_all(folder);  // left over from a test run that was killed
  fs::create_directories(folder / "assets/cards");
  for (const char* name : {"data", "sounds"}) fs::create_symlink(assets / name, folder / "assets" / name);
  for (const auto& card : fs::directory_iterator(assets / "cards")) {
    const std::string name = card.path().stem();
    const fs::path copy = folder / "assets/cards" / card.path().filename();
    if (name == "c_yellow_imp") std::ofstream(copy) << "no picture";
    if (name != "c_yellow_imp" && name != "c_red_knight") fs::create_symlink(card.path(), copy);
  }
  runtime::Application application{{.folder = folder}};
  std::string log;
  application.log.sink = [&](const std::string& line) { log += line + "\n"; };
  const bridge::Session session = loadFiles(application);
  for (const char* card : {"c_red_knight", "c_yellow_imp"}) {
    EXPECT_THAT(log, testing::HasSubstr(std::string(card) + ".png"));
    ASSERT_TRUE(session.cardImages.contains(card));
    EXPECT_EQ(session.cardImages.at(card)->width(), session.cardImages.at("c_red_monk")->width())
        << "the replacement should be as wide as the picture of another card";
  }
  fs::remove_all(folder);
}

}  // namespace
}  // namespace host
