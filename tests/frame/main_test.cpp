#include "battle/main.h"

#include <malloc.h>
#include <nlohmann/json.hpp>

#include "battle/board/scene.h"
#include "battle/card_info.h"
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
  std::vector<std::string> said;
  runtime::Record first;  // arguments of the first command
  bridge::BattleAssets assets;
  std::unique_ptr<Main> main;

  MainTest() {
    lobby.commandReceived = [this](const std::string& command, const runtime::Record& arguments) {
      said.push_back(command);
      if (said.size() == 1) first = arguments;
    };
    lobby.onClosed = [this] { main.reset(); };
  }
  void start(const std::string& kind = "practice") {
    session = sessions.make(kind);
    start(session);
  }
  void start(const bridge::Session& given) {
    main = std::make_unique<Main>(application, application.stage, lobby, given, assets);
  }
  bool finished() const { return std::find(said.begin(), said.end(), "loading.finish") != said.end(); }
  void load() {
    for (int i = 0; i < 1000 && main && !finished(); ++i) runFrame();
  }
};

TEST_F(MainTest, eachLoadedAssetIsReportedToTheLobby) {
  start();
  EXPECT_THAT(said, IsEmpty()) << "the lobby has no handle yet";
  load();
  ASSERT_TRUE(finished());
  const auto loaded = std::count(said.begin(), said.end(), "loading.resource_loaded");
  EXPECT_GT(loaded, 100);
  EXPECT_EQ(said.front(), "loading.start");
  EXPECT_EQ(first, runtime::Record::array({loaded + 1}));
  EXPECT_EQ(said.back(), "loading.finish");
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(MainTest, everyKindOfBattleStarts) {
  for (const bridge::BattleRow& battle : bridge::battles) {
    SCOPED_TRACE(battle.name);
    said.clear();
    start(battle.name);
    load();
    ASSERT_TRUE(main && finished()) << testing::PrintToString(log);
    EXPECT_FALSE(main->game().scene.cells.empty());
    wait(2);
    main.reset();
    EXPECT_EQ(application.stage.numChildren(), 0);
    EXPECT_THAT(errors, IsEmpty());
  }
}

TEST_F(MainTest, battleCanBeDestroyedAtAnyPointOfItsStart) {
  for (int turns = 0; !finished(); ++turns) {
    said.clear();
    start();
    for (int i = 0; i < turns; ++i) runFrame();
    main.reset();
    const std::size_t before = said.size();
    runFrame();
    EXPECT_EQ(said.size(), before);
  }
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(MainTest, failedStartIsLoggedAndReportedToTheLobbyAsARetreat) {
  struct Fault {
    const char* said;
    void (*make)(bridge::Session&);
  };
  for (const Fault& fault :
       {Fault{"card database", [](auto& session) { session.cardDatabase = nullptr; }},
        Fault{"card_armed", [](auto& session) { session.gameplayImages.erase("card_armed"); }},
        Fault{"team_pvp", [](auto& session) { session.gameMode = "team_pvp"; }},
        Fault{"replay", [](auto& session) { session.gameMode = "replay"; }},
        Fault{"there is no map mode_nowhere",
              [](auto& session) {
                session.gameMode = "mortal";
                session.map_filename = "mode_nowhere";
              }},
        Fault{"my_hp: 2000000000", [](auto& session) { session.my_hp = 2'000'000'000; }},
        Fault{"enemy_grinds, c_red_pirate",
              [](auto& session) { session.enemy_grinds[0]["c_red_pirate"] = {-1}; }},
        Fault{"d_red_flame is no unit", [](auto& session) {
                session.gameMode = "power";
                session.my_hand = {"d_red_flame"};
              }}}) {
    said.clear(), log.clear();
    session = sessions.make();
    fault.make(session);
    start(session);
    load();
    EXPECT_FALSE(main) << fault.said;
    EXPECT_THAT(said, Not(Contains("loading.finish")));
    EXPECT_EQ(said.back(), "localsession.retreat");
    EXPECT_THAT(log, Contains(HasSubstr(fault.said)));
  }
}

TEST_F(MainTest, invalidMapIsReportedWithItsError) {
  start();
  load();
  for (const auto& [attributes, fault] :
       {std::pair{R"(x="0" y="0" type="0" team="9")", "team: 9 is not from 0 to 1"},
        {R"(x="zero" y="0" type="0")", "x: \"zero\" is no whole number"},
        {"", "has no cells"}}) {  // as in a truncated file
    main.reset();
    said.clear(), log.clear();
    const auto map = std::make_shared<pugi::xml_document>();
    map->load_string(("<map><cells><cell " + std::string(attributes) + "/></cells></map>").c_str());
    assets.files->addXml("mended", map);
    session.map_filename = "mended";
    start(session);
    load();
    EXPECT_THAT(said, Contains("localsession.retreat"));
    EXPECT_THAT(log, Contains(testing::AllOf(HasSubstr("map mended"), HasSubstr(fault))));
  }
}

TEST_F(MainTest, decksAreFilledFromTheSession) {
  session = sessions.make();
  session.my_cards = {};
  session.my_cards[0] = {{"c_red_pyroman", 2}, {"c_unknown", 1}};
  session.my_cards[3] = {{"w_red_hatchet", 1}};
  session.my_hand = {"c_red_pyroman", "c_yellow_imp"};
  session.my_grinds[0]["c_blue_naga"] = {1, 2, 3, 4};
  start(session);
  load();
  const User& user = main->game().user;
  EXPECT_THAT(user.DECK[0], testing::SizeIs(1))
      << "one of the two copies is in the hand, so one should be in the deck";
  EXPECT_THAT(user.DECK[3], testing::SizeIs(1));
  EXPECT_EQ(user.GRINDS[0].at("c_blue_naga")[3], 4);
  EXPECT_THAT(log, Contains("Main.SetDecks() not found card c_unknown in LobbyConnection.my_cards"));

  const Cache& cache = main->game().CACHE;
  EXPECT_TRUE(cache.unitAtlas->get("c_red_pyroman"));
  EXPECT_TRUE(cache.unitAtlas->get("c_yellow_imp")) << "cards that are only in the hand need a picture, too";
  EXPECT_TRUE(cache.unitAtlas->get("params_7") && cache.spellAtlas->get("params_7"));
  EXPECT_TRUE(cache.spellAtlas->get("d_red_flame"))
      << "the pyromancer's skill needs the picture of its flames";
  EXPECT_FALSE(cache.unitAtlas->get("my_name"));
}

TEST_F(MainTest, secondBattleStartsAtOnceWithTheLoadedAssets) {
  start();
  load();
  main.reset();
  said.clear();
  const auto atlas = assets.unitAtlas;
  start(session);
  runFrame();
  EXPECT_THAT(said, ElementsAre("loading.start", "loading.finish"));
  EXPECT_EQ(main->game().CACHE.unitAtlas, atlas);
}

TEST_F(MainTest, twoBattlesRunSideBySide) {
  start();
  load();
  host::WillingLobby other(application);
  other.commandReceived = [](const std::string&, const runtime::Record&) {};
  auto second = std::make_unique<Main>(application, application.stage, other, session, assets);
  runFrame();
  runFrame();
  EXPECT_FALSE(second->game().scene.cells.empty());
  main.reset();
  wait(4);
  EXPECT_FALSE(second->game().isDestroyed());
  EXPECT_FALSE(second->game().scene.cells.empty());
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(MainTest, memoryDoesNotGrowOverAHundredBattles) {
  start();
  load();
  std::size_t afterTheSecond = 0;
  for (int i = 1; i <= 100; ++i) {
    main.reset();
    said.clear();
    log.clear();
    runFrame();
    if (i == 2) afterTheSecond = mallinfo2().uordblks;
    if (i == 100) {
      EXPECT_LT(mallinfo2().uordblks, afterTheSecond + 50000);
    }
    start(session);
    wait(1);
  }
}

TEST_F(MainTest, backKeyDoesNotReachTheLobbyDuringABattle) {
  start();
  load();
  int heard = 0;
  const auto listener = application.stage.keyDown.add([&](runtime::KeyEvent&) { ++heard; });
  application.stage.pressKey(runtime::keyBack);
  application.stage.pressKey('a');
  runFrame();
  EXPECT_EQ(heard, 1);
  main.reset();
  application.stage.pressKey(runtime::keyBack);
  runFrame();
  EXPECT_EQ(heard, 2);
}

TEST_F(MainTest, replayRestartsInPlace) {
  session = sessions.make("replay");
  session.language = "en";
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
  start(session);
  load();
  ASSERT_TRUE(finished()) << testing::PrintToString(log);
  Game& game = main->game();
  const auto atlas = game.CACHE.unitAtlas;
  for (int i = 0; i < 2; ++i) {
    said.clear();
    const auto restart = game.restartFunction;
    game.ClearAll(true);
    EXPECT_TRUE(game.isDestroyed() && !game.isDestroying());
    restart();
    runFrame();
    EXPECT_THAT(said, IsEmpty());
    EXPECT_TRUE(game.lobby.isEmulation());
    EXPECT_FALSE(game.isDestroyed());
    EXPECT_EQ(game.user.name, "Ann");
    EXPECT_EQ(game.SplitText("Exit;Выход"), "Exit");
    EXPECT_EQ(game.CACHE.unitAtlas, atlas);
    EXPECT_FALSE(game.scene.cells.empty());
  }
  game.ClearAll();
  game.lobby.SendAfterTeardown(&Lobby::Commands::LocalSession_Retreat, nullptr);
  EXPECT_FALSE(main);
  EXPECT_THAT(errors, IsEmpty());
}

}  // namespace
}  // namespace battle
