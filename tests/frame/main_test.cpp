#include "battle/main.h"

#include <malloc.h>
#include <nlohmann/json.hpp>

#include "battle/board/scene.h"
#include "battle/card_info.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_tools.h"
#include "battle/modes/mode_base.h"
#include "battle/replay_data.h"
#include "battle/user.h"
#include "battle_fixture.h"
#include "bridge/battle_kinds.h"
#include "host/sessions.h"
#include "host/willing_lobby.h"
#include "runtime/keys.h"

namespace battle {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

struct MainTest : BattleTest {
  host::Sessions sessions{application};
  host::WillingLobby lobby{application};
  std::vector<std::string> commands;  // names of the commands that the last battle has sent to the lobby
  runtime::Record argumentsOfFirstCommand;
  bridge::BattleAssets assets;  // the lobby's cache, which later battles reuse
  std::unique_ptr<Main> main;

  MainTest() {
    lobby.commandReceived = [this](const std::string& command, const runtime::Record& arguments) {
      commands.push_back(command);
      if (commands.size() == 1) argumentsOfFirstCommand = arguments;
    };
    lobby.onClosed = [this] { main.reset(); };
  }
  void startBattle(const std::string& kind = "practice") {
    session = sessions.make(kind);
    startBattle(session);
  }
  void startBattle(const bridge::Session& given) {
    commands.clear();
    log.clear();
    main = std::make_unique<Main>(application, application.stage, lobby, given, assets);
  }
  void closeBattle() { main.reset(); }
  bool hasLoaded() const {
    return std::find(commands.begin(), commands.end(), "loading.finish") != commands.end();
  }
  // Runs until the battle has loaded, or has been closed because of an error.
  void finishLoading() {
    for (int i = 0; i < 1000 && main && !hasLoaded(); ++i) runFrame();
  }
};

TEST_F(MainTest, eachLoadedAssetIsReportedToTheLobby) {
  startBattle();
  EXPECT_THAT(commands, IsEmpty())
      << "a battle should send nothing while it is created, since the lobby may answer by closing it";
  finishLoading();
  ASSERT_TRUE(hasLoaded());

  const auto loadedAssets = std::count(commands.begin(), commands.end(), "loading.resource_loaded");
  EXPECT_GT(loadedAssets, 100) << "a battle needs several hundred";
  EXPECT_EQ(commands.front(), "loading.start");
  EXPECT_EQ(argumentsOfFirstCommand, runtime::Record::array({loadedAssets + 1}))
      << "loading.start should contain the length of the lobby's progress bar, which counts one step more";
  EXPECT_EQ(commands.back(), "loading.finish");
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(MainTest, everyKindOfBattleStarts) {
  for (const bridge::BattleRow& battle : bridge::battles) {
    SCOPED_TRACE(battle.name);
    startBattle(battle.name);
    finishLoading();
    ASSERT_TRUE(main && hasLoaded()) << testing::PrintToString(log);
    EXPECT_FALSE(main->game().scene.cells.empty());

    wait(/*seconds=*/2);
    closeBattle();
    EXPECT_EQ(application.stage.numChildren(), 0) << "a closed battle should leave nothing on the screen";
    EXPECT_THAT(errors, IsEmpty());
  }
}

// Each battle is destroyed one frame later than the one before it, until one has loaded completely.
TEST_F(MainTest, battleCanBeDestroyedAtAnyPointOfItsStart) {
  bool hasLastOneLoaded = false;
  for (int frames = 0; !hasLastOneLoaded; ++frames) {
    startBattle();
    for (int i = 0; i < frames; ++i) runFrame();
    hasLastOneLoaded = hasLoaded();
    closeBattle();

    const std::size_t commandsBefore = commands.size();
    runFrame();
    EXPECT_EQ(commands.size(), commandsBefore) << "a destroyed battle should send no more commands";
  }
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(MainTest, failedStartIsLoggedAndReportedToTheLobbyAsARetreat) {
  const auto expectFailedStart = [&](const std::string& loggedText) {
    SCOPED_TRACE(loggedText);
    startBattle(session);
    finishLoading();
    EXPECT_FALSE(main) << "the lobby should have closed the battle";
    EXPECT_THAT(commands, Not(Contains("loading.finish")));
    EXPECT_EQ(commands.back(), "localsession.retreat");
    EXPECT_THAT(log, Contains(HasSubstr(loggedText)));
  };

  session = sessions.make();
  session.cardDatabase = nullptr;
  expectFailedStart("card database");

  session = sessions.make();
  session.gameplayImages.erase("card_armed");
  expectFailedStart("card_armed");

  session = sessions.make();
  session.gameMode = "team_pvp";  // can't be played yet
  expectFailedStart("team_pvp");

  session = sessions.make();
  session.gameMode = "replay";  // without a recorded duel
  expectFailedStart("replay");

  session = sessions.make();
  session.gameMode = "mortal";  // duels would use another map instead
  session.map_filename = "mode_nowhere";
  expectFailedStart("there is no map mode_nowhere");

  session = sessions.make();
  session.my_hp = 2'000'000'000;
  expectFailedStart("my_hp: 2000000000");

  session = sessions.make();
  constexpr int units = 0;                             // the position of this kind of cards
  session.enemy_grinds[units]["c_red_pirate"] = {-1};  // upgrades can't be negative
  expectFailedStart("enemy_grinds, c_red_pirate");

  session = sessions.make();
  session.gameMode = "power";  // is played without spells
  session.my_hand = {"d_red_flame"};
  expectFailedStart("d_red_flame is no unit");
}

TEST_F(MainTest, invalidMapIsReportedWithItsError) {
  startBattle();
  finishLoading();  // fills the cache of assets, to which the invalid maps are added
  struct Fault {
    const char* cellAttributes;  // of the map's only cell
    const char* error;
  };
  for (const Fault& fault : {Fault{R"(x="0" y="0" type="0" team="9")", "team: 9 is not from 0 to 1"},
                             Fault{R"(x="zero" y="0" type="0")", "x: \"zero\" is no whole number"},
                             Fault{"", "has no cells"}}) {  // a cell without a type is ignored
    closeBattle();
    const std::string cell = "<cell " + std::string(fault.cellAttributes) + "/>";
    const auto map = std::make_shared<pugi::xml_document>();
    map->load_string(("<map><cells>" + cell + "</cells></map>").c_str());
    assets.files->addXml("invalid_map", map);
    session.map_filename = "invalid_map";

    startBattle(session);
    finishLoading();

    EXPECT_THAT(commands, Contains("localsession.retreat")) << "the lobby should close the battle";
    EXPECT_THAT(log, Contains(testing::AllOf(HasSubstr("map invalid_map"), HasSubstr(fault.error))));
  }
}

TEST_F(MainTest, deckContainsTheSessionsCardsExceptForTheHand) {
  constexpr int units = 0, weapons = 3;  // positions of these kinds of cards in decks
  session = sessions.make();
  session.my_cards = {};
  session.my_cards[units] = {{"c_red_pyroman", /*count=*/2}, {"c_unknown", 1}};
  session.my_cards[weapons] = {{"w_red_hatchet", 1}};
  session.my_hand = {"c_red_pyroman", "c_yellow_imp"};  // the imp isn't among the player's cards
  startBattle(session);
  finishLoading();

  const auto& deck = main->game().user.deck();
  EXPECT_THAT(deck[units], testing::SizeIs(1)) << "the other pyromancer";
  EXPECT_THAT(deck[weapons], testing::SizeIs(1));
  EXPECT_THAT(log, Contains("Main.SetDecks() not found card c_unknown in LobbyConnection.my_cards"));
}

TEST_F(MainTest, upgradesOfCardsFollowTheSession) {
  constexpr int units = 0;  // the position of this kind of cards
  session = sessions.make();
  session.my_grinds[units]["c_blue_naga"] = {1, 2, 3, 4};  // upgrades of its four corners
  startBattle(session);
  finishLoading();
  EXPECT_THAT(main->game().user.grinds()[units].at("c_blue_naga"), ElementsAre(1, 2, 3, 4));
}

// The pictures that a battle needs for its cards are packed into two atlases.
TEST_F(MainTest, atlasesContainThePicturesOfTheSessionsCards) {
  constexpr int units = 0;  // the position of this kind of cards in decks
  session = sessions.make();
  session.my_cards = {};
  session.my_cards[units] = {{"c_red_pyroman", /*count=*/1}};
  session.my_hand = {"c_yellow_imp"};
  sessions.drawPlayers(session);  // adds pictures such as "my_name"
  startBattle(session);
  finishLoading();

  const runtime::TextureAtlas& unitAtlas = *main->game().CACHE.unitAtlas;
  const runtime::TextureAtlas& spellAtlas = *main->game().CACHE.spellAtlas;
  EXPECT_TRUE(unitAtlas.get("c_red_pyroman"));
  EXPECT_TRUE(unitAtlas.get("c_yellow_imp")) << "cards that are only in the hand need a picture, too";
  EXPECT_TRUE(spellAtlas.get("d_red_flame")) << "the pyromancer's skill needs the picture of its flames";

  const char* digitSeven = "params_7";  // for the values of cards
  EXPECT_TRUE(unitAtlas.get(digitSeven));
  EXPECT_TRUE(spellAtlas.get(digitSeven));

  ASSERT_TRUE(session.gameplayImages.contains("my_name"));
  EXPECT_FALSE(unitAtlas.get("my_name")) << "this picture doesn't belong to a card";
}

TEST_F(MainTest, secondBattleStartsAtOnceWithTheLoadedAssets) {
  startBattle();
  finishLoading();
  closeBattle();
  const auto atlasOfFirstBattle = assets.unitAtlas;

  startBattle(session);  // with the same cards
  runFrame();

  EXPECT_THAT(commands, ElementsAre("loading.start", "loading.finish")) << "no asset should be loaded again";
  EXPECT_EQ(main->game().CACHE.unitAtlas, atlasOfFirstBattle);
}

TEST_F(MainTest, battleContinuesWhenAnotherOneIsClosed) {
  startBattle();
  finishLoading();
  host::WillingLobby secondLobby(application);
  secondLobby.commandReceived = [](const auto&...) {};  // by default, it prints the commands
  auto second = std::make_unique<Main>(application, application.stage, secondLobby, session, assets);
  runFrame();  // loads the battle at once, since all assets are cached
  EXPECT_FALSE(second->game().scene.cells.empty());

  closeBattle();        // the first one
  wait(/*seconds=*/4);  // its pending calls would come now
  EXPECT_FALSE(second->game().isDestroyed());
  EXPECT_FALSE(second->game().scene.cells.empty());
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(MainTest, memoryDoesNotGrowOverAHundredBattles) {
  session = sessions.make();
  const auto playShortBattles = [&](int number) {
    for (int i = 0; i < number; ++i) {
      startBattle(session);
      finishLoading();
      EXPECT_TRUE(hasLoaded());
      wait(/*seconds=*/1);
      closeBattle();
      runFrame();  // frees its memory
    }
  };
  playShortBattles(2);                                    // they fill caches
  const std::size_t memoryBefore = mallinfo2().uordblks;  // bytes

  playShortBattles(98);

  constexpr std::size_t tolerance = 50000;  // bytes for all battles together
  EXPECT_LT(mallinfo2().uordblks, memoryBefore + tolerance);
}

TEST_F(MainTest, backKeyDoesNotReachTheLobbyDuringABattle) {
  startBattle();
  finishLoading();
  int keysInLobby = 0;
  const auto lobbysListener = application.stage.keyDown.add([&](runtime::KeyEvent&) { ++keysInLobby; });

  application.stage.pressKey(runtime::keyBack);
  application.stage.pressKey('a');
  runFrame();
  EXPECT_EQ(keysInLobby, 1) << "only the letter should reach the lobby";

  closeBattle();
  application.stage.pressKey(runtime::keyBack);
  runFrame();
  EXPECT_EQ(keysInLobby, 1 + 1) << "after the battle, the back key should reach the lobby again";
}

struct ReplayRestartTest : MainTest {
  ReplayRestartTest() {
    session = sessions.make("replay");
    session.language = "en";
    // A recorded duel. "gamestart" contains the names, health and ratings of both players.
    session.replayContent =
        runtime::share({{"gamestart", {{"nm", {"Ann", "Bob"}}, {"hp", {3, 4}}, {"r", {5, 6}}}},
                        {"p1_init_hand", "c_red_pirate,c_blue_naga"},
                        {"p2_init_hand", "c_green_golem"},
                        {"p1_init_skills", ""},
                        {"p2_init_skills", ""},
                        {"p1_init_grinds", {{"units", runtime::Record::object()}}},
                        {"p2_init_grinds", {{"units", runtime::Record::object()}}},
                        {"creation", 0},
                        {"initial_seed", 7},
                        {"map", "l1_morv_5x5"},
                        {"first_turn", 0},
                        {"result", "P1_VICTORY"},
                        {"log", ""}});
    startBattle(session);
    finishLoading();
  }
  // Clears the battle and starts it again, as the restart button does.
  void restart() {
    Game& game = main->game();
    const auto restartBattle = game.restartFunction;  // copied, because ClearAll resets it
    game.ClearAll(/*restarting=*/true);
    EXPECT_TRUE(game.isDestroyed());
    EXPECT_FALSE(game.isDestroying()) << "otherwise the battle couldn't restart";
    restartBattle();
    runFrame();
  }
};

TEST_F(ReplayRestartTest, replayRestartsWithoutTheLobby) {
  ASSERT_TRUE(hasLoaded()) << testing::PrintToString(log);
  const Game& game = main->game();
  const auto atlas = game.CACHE.unitAtlas;
  for (int restarts = 0; restarts < 2; ++restarts) {
    commands.clear();
    restart();
    EXPECT_THAT(commands, IsEmpty()) << "the lobby shouldn't notice the restart";
    EXPECT_TRUE(game.lobby.isEmulation()) << "further commands should have no effect";
    EXPECT_FALSE(game.isDestroyed());
    EXPECT_FALSE(game.scene.cells.empty());
    EXPECT_EQ(game.user.name(), "Ann") << "the players of the recorded duel should be shown again";
    EXPECT_EQ(game.SplitText("Exit;Выход"), "Exit") << "the language should still be English";
    EXPECT_EQ(game.CACHE.unitAtlas, atlas) << "the pictures should be reused";
  }
  EXPECT_THAT(errors, IsEmpty());
}

// The lobby plays the music, and keeps the setting after the replay.
TEST_F(ReplayRestartTest, soundButtonOfARestartedReplayAlsoSwitchesTheLobbysSound) {
  restart();
  Game& game = main->game();
  constexpr int indexOfSound = 2;  // after the two zoom buttons
  auto& soundButton = dynamic_cast<UIButton&>(game.gui.GetWindow<WindowTools>()->childAt(indexOfSound));
  const bool wasSoundOn = lobby.sound_on();
  soundButton.callback();  // called for a tap
  EXPECT_NE(game.isSoundsOn(), wasSoundOn);
  EXPECT_NE(lobby.sound_on(), wasSoundOn);
}

TEST_F(ReplayRestartTest, restartedReplayCanStillBeClosed) {
  restart();
  main->game().mode->Exit();  // called when the player closes the replay
  EXPECT_FALSE(main) << "the lobby should have been asked to destroy the battle";
  EXPECT_THAT(errors, IsEmpty());
}

}  // namespace
}  // namespace battle
