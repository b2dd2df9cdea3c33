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
    keptCallbacks.push_back([events] { events(bridge::Chat{1}); });
    WillingLobby::LoadingProcess_OnFinish(events);
  }
  void Tutorial_RegisterNextStepHandler(bridge::Callback<bridge::FirstDuelStep> nextStep) override {
    keptCallbacks.push_back([nextStep] { nextStep(bridge::FirstDuelStep::turns); });
    WillingLobby::Tutorial_RegisterNextStepHandler(nextStep);
  }
  void acknowledge(AnswerCallback answer) override {
    keptCallbacks.push_back([answer] { answer(true); });
    WillingLobby::acknowledge(answer);
  }
  std::vector<std::function<void()>> keptCallbacks;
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
    void* library = dlopen(application.files.path("libbattle.so").c_str(), RTLD_LAZY | RTLD_NOLOAD);
    if (library) dlclose(library);
    return library != nullptr;
  }

  // Returns the session for a short battle.
  bridge::Session sessionFor(const std::string& kind) {
    application.random.seed(5);
    bridge::Session session = sessions.make(kind);
    session.my_hp = session.enemy_hp = 1;
    session.turn_timeout = 60;  // seconds
    if (kind == "pvp") {
      session.turn_timeout = 4;
      session.map_filename = "tutorial";  // a map so small that the player can fill it alone
    }
    sessions.drawPlayers(session);
    return session;
  }

  void tapSomewhere(runtime::Random& random) {
    const runtime::Point place = randomTap(random, playsOnlyCards);
    const bool isLongPress = random.next() < 0.1;
    const int framesUntilRelease = isLongPress ? 60 : 1;
    application.stage.press(place);
    for (int i = 0; i < framesUntilRelease; ++i) turn();
    application.stage.release(place);
  }

  std::set<std::string> playToTheEndAndExpectCleanup(const std::string& kind) {
    const std::string noCommand;
    return destroyDuringAndExpectCleanup(kind, noCommand);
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
    for (int frame = 0; frame < 9000 && battle; ++frame) {
      const bool isPlayerAway = !playsOnlyCards && frame % 2000 < 900;  // sometimes runs out of time
      if (frame % 5 == 0 && !isPlayerAway) tapSomewhere(random);
      const bool skipsOpponentsTurn = kind == "pvp" && frame % 300 == 299;  // nobody plays for the opponent
      if (skipsOpponentsTurn) lobby.push(bridge::EnemySkip{});
      turn();
    }

    battle.reset();
    turn();
    EXPECT_FALSE(isModuleLoaded()) << kind << ": " << lastCommand;
    EXPECT_EQ(application.stage.numChildren(), 0) << kind << ": " << lastCommand;
    for (const auto& callback : lobby.keptCallbacks)
      callback();  // must do nothing, since the battle has ended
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
    const std::set<std::string> commands = playToTheEndAndExpectCleanup(kind);
    EXPECT_THAT(commands, testing::Contains("loading.finish")) << kind;
    for (const std::string& command : commands) destroyDuringAndExpectCleanup(kind, command);
    testedCommands.insert(commands.begin(), commands.end());
  };

  for (const bridge::BattleRow& battle : bridge::battles) destroyDuringEachCommand(battle.name);
  // In the duel "pvp", a tap on the tool bar has let the player retreat. Without such taps, the duel is
  // played to its end, and also sends "multiplayerpvp.endgame_check".
  playsOnlyCards = true;
  destroyDuringEachCommand("pvp");

  EXPECT_THAT(testedCommands,
              testing::IsSupersetOf({"loading.start", "loading.resource_loaded", "loading.finish",
                                     "check.enemy_bootstrap", "bootstrap.finished", "multiplayerpvp.turn",
                                     "multiplayerpvp.skip_turn", "multiplayerpvp.anim_done",
                                     "multiplayerpvp.endgame_check", "multiplayerpvp.chat",
                                     "multiplayerpvp.retreat", "multiplayerpvp.finish", "localsession.finish",
                                     "localsession.retreat", "tutorial.setup", "tutorial.setarrow",
                                     "tutorial.stepactioncomplete", "set.sound_on", "console.log"}));
  // Destroying the callbacks that the battles have passed to the lobby shouldn't cause errors either.
  lobby.keptCallbacks.clear();
  EXPECT_THAT(errors, testing::IsEmpty());
}

// The cleanup that is expected includes the unloading of the module.
TEST_F(BattleModuleTest, moduleIsUnloadedIfTheBattleIsDestroyedWhileLoading) {
  const std::string beforeFirstFile = "loading.start", afterFirstFile = "loading.resource_loaded";
  for (const std::string& command : {beforeFirstFile, afterFirstFile}) {
    assets = {};  // empties the cache, so that the battle loads its files again
    const std::set<std::string> commands = destroyDuringAndExpectCleanup(/*kind=*/"practice", command);
    EXPECT_THAT(commands, testing::Contains(command)) << "the battle should be destroyed during this command";
  }
}

// A copy of the application's folder, in which one card's picture is missing, and another one can't be read.
struct FolderWithFaultyPictures {
  const std::string cardWithoutPicture = "c_red_knight", cardWithBrokenPicture = "c_yellow_imp";

  FolderWithFaultyPictures() {
    std::filesystem::remove_all(path);  // left over from a test run that was killed
    std::filesystem::create_directories(path / "assets/cards");
    const std::filesystem::path assets = applicationFolder() / "assets";
    for (const char* name : {"data", "sounds"}) {
      std::filesystem::create_symlink(assets / name, path / "assets" / name);
    }
    for (const auto& picture : std::filesystem::directory_iterator(assets / "cards")) {
      const std::string card = picture.path().stem();
      const std::filesystem::path copy = path / "assets/cards" / picture.path().filename();
      if (card == cardWithoutPicture) continue;
      if (card == cardWithBrokenPicture) {
        std::ofstream(copy) << "no picture";
      } else {
        std::filesystem::create_symlink(picture.path(), copy);
      }
    }
  }
  ~FolderWithFaultyPictures() { std::filesystem::remove_all(path); }

  const std::filesystem::path path =
      std::filesystem::path(testing::TempDir()) / ("morvane_cards_" + std::to_string(getpid()));
};

TEST(LoadFiles, missingAndBrokenCardPicturesAreLoggedAndReplaced) {
  const FolderWithFaultyPictures folder;
  runtime::Application application{{.folder = folder.path}};
  std::string log;
  application.log.sink = [&](const std::string& line) { log += line + "\n"; };

  const bridge::Session session = loadFiles(application);

  const int usualWidth = session.cardImages.at("c_red_monk")->width();
  for (const std::string& card : {folder.cardWithoutPicture, folder.cardWithBrokenPicture}) {
    SCOPED_TRACE(card);
    EXPECT_THAT(log, testing::HasSubstr(card + ".png"));
    ASSERT_TRUE(session.cardImages.contains(card));
    EXPECT_EQ(session.cardImages.at(card)->width(), usualWidth)
        << "the replacement should be as wide as the picture of another card";
  }
}

}  // namespace
}  // namespace host
