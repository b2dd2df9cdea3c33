// hud_gallery: shows the interface of real battles scene by scene. Keys: N next, L the other language.
// hud_gallery --pictures FOLDER [SCENE]: saves the scenes whose names start with SCENE as PNG files, in both
// languages and for four screens. Needs no display.
// hud_gallery --sheet FILE.png SCENE: draws these scenes side by side. For example, "dung_" draws all rooms
// of the dungeon.
#include <cstdio>
#include <map>
#include <nlohmann/json.hpp>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/windows/window_dungeon_boss_card.h"
#include "battle/dungeon/windows/window_dungeon_card_select.h"
#include "battle/game.h"
#include "battle/hud/emotes.h"
#include "battle/hud/gui.h"
#include "battle/hud/side_status.h"
#include "battle/hud/ui_card_loged.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_tools.h"
#include "battle/main.h"
#include "battle/modes/mode_base.h"
#include "battle/user.h"
#include "host/sessions.h"
#include "host/willing_lobby.h"
#include "runtime/text.h"

namespace {

using namespace battle;

constexpr double frame = 1000.0 / 60;  // milliseconds

// A battle that is played until it shows a scene
class Stage {
 public:
  Stage(runtime::Application& application, runtime::ManualClock& clock, const bridge::Session& session,
        bridge::BattleAssets& assets)
      : application_(application), clock_(clock), lobby_(application) {
    lobby_.commandReceived = [](const std::string&, const runtime::Record&) {};
    application.random.seed(2);
    main_ = std::make_shared<Main>(application, application.stage, lobby_, session, assets);
    game().alpha = 0;  // skips drawing until the scene is reached
  }
  ~Stage() {
    application_.stage.release({});  // the scene may have left the pointer pressed
    application_.destroyLater(std::move(main_));
    application_.turn();  // destroys what was released
  }

  Game& game() { return main_->game(); }

  struct Lobby : host::WillingLobby {
    using WillingLobby::WillingLobby;
    bool enemyBootstrapAlreadyFinished() override { return isOpponentReady; }
    bool isOpponentReady = true;
  };
  Lobby& lobby() { return lobby_; }

  void Run(double seconds) {
    for (int frames = static_cast<int>(seconds * 1000 / frame); frames > 0; --frames) RunFrame();
  }
  void RunUntil(const std::function<bool()>& isReached) {
    constexpr int mostFrames = 3600;
    for (int frames = 0; !isReached(); ++frames) {
      if (frames > mostFrames || game().isDestroyed())
        throw std::runtime_error("the battle didn't reach this scene");
      RunFrame();
    }
  }
  void RunUntilBuilt() {
    RunUntil([this] { return game().gui.playerLayer != nullptr; });
  }
  void RunUntilStarted() {
    RunUntil([this] { return game().mode && game().mode->isStarted; });
  }
  void RunUntilFirstTurn() {
    RunUntil([this] { return game().mode && game().mode->turnsTotal > 0; });
    Run(0.5);
  }

  void Press(runtime::Point place) {
    application_.stage.press(place);
    Run(0.05);
  }
  void Release(runtime::Point place) {
    application_.stage.release(place);
    Run(0.05);
  }
  void Tap(runtime::Point place) {
    Press(place);
    Release(place);
  }
  void TapTool(int index) {
    Tap(placeOf(game().gui.GetWindow<WindowTools>()->childAt(index)));
    Run(1.5);
  }
  static runtime::Point placeOf(const runtime::DisplayObject& object) { return object.localToGlobal({}); }

  enum Team { PLAYER, ENEMY };
  CardObjectUnit& PlaceUnit(const char* id, int cell, Team team) {
    auto* unit = game().make<CardObjectUnit>(*game().cards.find(id), 0.0, 0.0, team);
    unit->TakeCell(*game().scene.unitCells.at(cell));
    unit->setPosition(unit->parentCell->position());
    game().scene.Add(unit, game().scene.unitsContainer);
    unit->SetupInCell({.silent = true, .calcImmediately = false});
    return *unit;
  }

 private:
  void RunFrame() {
    clock_.advance(frame);
    application_.turn();
  }

  runtime::Application& application_;
  runtime::ManualClock& clock_;
  Lobby lobby_;
  std::shared_ptr<Main> main_;
};

struct Exhibit {
  std::string name;
  const char* mode;
  std::function<void(Stage&)> reachScene;
  std::function<void(bridge::Session&)> prepareSession = {};
};

const std::vector<std::string> wordyCards = {"c_red_musketer",  "c_red_knight",      "d_green_vines",
                                             "w_green_needler", "sp_green_offering", "c_green_druid"};

void holdWordyCards(bridge::Session& session) {
  session.my_hand = wordyCards;
  session.my_skilled_units = wordyCards;
  for (const std::string& id : wordyCards) bridge::add(session.my_cards, id);
}

// Returns a function that presses a card of the hand until its description has opened.
std::function<void(Stage&)> showDescription(int card) {
  return [card](Stage& stage) {
    stage.RunUntilFirstTurn();
    stage.Press(Stage::placeOf(*stage.game().gui.myHub->list.at(card)));
    stage.Run(2);
  };
}

// Returns a function that ends the battle with this result.
std::function<void(Stage&)> endBattle(const char* type) {
  return [type](Stage& stage) {
    stage.RunUntilFirstTurn();
    stage.game().mode->Endgame(type);
    stage.Run(2.5);
  };
}

// Returns a function that taps a button of the tool bar.
std::function<void(Stage&)> tapTool(int index, double seconds = 0) {
  return [=](Stage& stage) {
    stage.RunUntilFirstTurn();
    stage.TapTool(index);
    stage.Run(seconds);
  };
}

// Shows a duel with as much as possible at once: units of both players, the log, the Pass button, and the
// description of a weakened unit with a weapon.
void showFullDuel(Stage& stage) {
  stage.RunUntilFirstTurn();
  Game& game = stage.game();
  constexpr const char* cards[] = {"c_red_knight",  "c_blue_titan", "c_green_druid",
                                   "c_yellow_lich", "c_red_pirate", "c_blue_naga"};
  std::vector<CardObjectUnit*> units;
  for (int i = 0; i < 6; ++i) {
    const int cell = i + 1;
    CardObjectUnit& unit = stage.PlaceUnit(cards[i], cell, i % 2 ? Stage::ENEMY : Stage::PLAYER);
    game.gui.Log(unit);
    units.push_back(&unit);
  }
  const CardObject& cardInHand = *game.gui.myHub->list[3];
  game.gui.Log(cardInHand);
  game.user.ChangeHealth(-1);
  game.mode->turnsForPass = 2;  // if it is 0, the Pass button stays disabled
  game.gui.GetWindow<WindowTools>()->UnblockPass();

  CardObjectUnit& druid = *units[2];
  const auto weaken = [&](int lossPerCorner, const char* element) {
    druid.Debuff(lossPerCorner, element, /*callback=*/{});
    stage.Run(1);
  };
  druid.EquipWeapon(*game.cards.find("w_green_needler"), /*power=*/2);
  weaken(2, "fire");
  weaken(1, "water");
  stage.Press(Stage::placeOf(druid));  // opens its description
  stage.Run(1);
}

// Places two units in the top row, and presses the second one until its description opens.
void describeUnitAtTop(Stage& stage) {
  stage.RunUntilFirstTurn();
  stage.PlaceUnit("c_yellow_lich", 0, Stage::ENEMY);
  CardObjectUnit& described = stage.PlaceUnit("c_green_druid", 1, Stage::PLAYER);
  stage.Run(0.5);
  stage.Press(Stage::placeOf(described));
  stage.Run(1);
}

void showOpening(Stage& stage) {
  stage.RunUntilBuilt();
  stage.Run(3);
}

void showTurnBanner(Stage& stage) {
  stage.RunUntilStarted();
  stage.Run(0.8);
}

void showFirstTurn(Stage& stage) {
  stage.RunUntilFirstTurn();
  stage.Run(1);
}

void letEnemyBegin(bridge::Session& session) { session.first_turn_is_mine = false; }

void useBotOpponent(bridge::Session& session) {
  session.my_skilled_units = {"c_green_druid"};
  session.duelBotMode = true;
  session.my_name = "Morgan of the Northern Marches";
}

void useSampleReplay(bridge::Session& session) {
  const auto join = [](const std::vector<std::string>& cards) { return runtime::join(cards, ","); };
  session.replayContent =
      runtime::share({{"gamestart", {{"nm", {"Ann", "Bob"}}, {"hp", {4, 4}}, {"r", {120, 1345}}}},
                      {"p1_init_hand", join(session.my_hand)},
                      {"p2_init_hand", join(session.enemy_hand)},
                      {"p1_init_skills", ""},
                      {"p2_init_skills", ""},
                      {"creation", 1766400000000},
                      {"initial_seed", 5},
                      {"map", "l1_morv_5x5"},
                      {"first_turn", 0},
                      {"result", "P1_VICTORY"},
                      {"log", "1,0,skip"}});
}

void useRoom(bridge::Session& session, const std::string& map) {
  const std::map<std::string, const char*> bosses = {{"dung_boss_fire", "c_red_cerberus"},
                                                     {"dung_boss_water", "c_blue_unicorn"},
                                                     {"dung_boss_earth", "c_green_cobra"},
                                                     {"dung_boss_air", "c_yellow_skeleton"}};
  constexpr int firstRoom = 0, nowhere = -1;
  runtime::Record config = {{"first_room", map},
                            {"boss_encounter_room", nowhere},
                            {"chest_encounter_room", map == "dung_treasure" ? firstRoom : nowhere}};
  if (const auto boss = bosses.find(map); boss != bosses.end()) {
    config["boss"] = boss->second;
    config["boss_encounter_room"] = firstRoom;
  }
  session.dungeonConfig = runtime::share(config);
}

// Enters the first room with the first hero.
void enterRoom(Stage& stage, bool closesBossCard) {
  stage.RunUntilStarted();
  dynamic_cast<ModeDungeon&>(*stage.game().mode).ChooseHero(0);
  stage.game().gui.CloseWindow<WindowDungeonCardSelect>();
  if (closesBossCard) stage.game().gui.CloseWindow<WindowDungeonBossCard>();
  stage.RunUntil([&] { return stage.game().mode->isAtRest(); });
  stage.Run(2);
}

// Shows a room of the dungeon as the hero enters it.
Exhibit roomExhibit(const std::string& map) {
  const auto reachScene = [](Stage& stage) { enterRoom(stage, /*closesBossCard=*/true); };
  return {map, "dungeon", reachScene, [map](bridge::Session& session) { useRoom(session, map); }};
}

// Shows the window with the card of the room's boss.
Exhibit bossCardExhibit(const std::string& map) {
  const auto reachScene = [](Stage& stage) { enterRoom(stage, /*closesBossCard=*/false); };
  return {"boss_card", "dungeon", reachScene, [map](bridge::Session& session) { useRoom(session, map); }};
}

const Exhibit exhibits[] = {
    {"coin_mine", "practice", showOpening},
    {"coin_enemys", "practice", showOpening, letEnemyBegin},
    {"banner_mine", "practice", showTurnBanner},
    {"banner_enemys", "practice", showTurnBanner, letEnemyBegin},
    {"duel", "bossduel", showFullDuel, useBotOpponent},
    {"tooltip_top", "bossduel", describeUnitAtTop, useBotOpponent},
    {"weapon_targets", "practice",
     [](Stage& stage) {
       stage.RunUntilFirstTurn();
       stage.PlaceUnit("c_green_druid", 4, Stage::PLAYER);
       stage.PlaceUnit("c_yellow_lich", 1, Stage::ENEMY);
       stage.Tap(Stage::placeOf(*stage.game().gui.myHub->list.at(3)));
       stage.Run(1);
     },
     holdWordyCards},
    {"pass_available", "practice",
     [](Stage& stage) {
       stage.RunUntilFirstTurn();
       stage.game().mode->turnsForPass = 2;
       stage.game().gui.GetWindow<WindowTools>()->UnblockPass();
       stage.Run(0.5);
     }},
    {"describe_unit", "practice", showDescription(0), holdWordyCards},
    {"describe_unit2", "practice", showDescription(1), holdWordyCards},
    {"describe_spell", "practice", showDescription(2), holdWordyCards},
    {"describe_weapon", "practice", showDescription(3), holdWordyCards},
    {"describe_special", "practice", showDescription(4), holdWordyCards},
    {"describe_log", "practice",
     [](Stage& stage) {
       stage.RunUntilFirstTurn();
       Game& game = stage.game();
       game.gui.Log(*game.gui.myHub->list[5]);
       stage.Run(0.1);
       stage.Tap(
           {278 * game.screenScaleFactor + game.session.safeAreaInsets[0], 50 * game.screenScaleFactor});
       stage.Run(1);
     },
     holdWordyCards},
    {"box_waiting", "pvp",
     [](Stage& stage) {
       stage.lobby().isOpponentReady = false;
       stage.RunUntilBuilt();
       stage.Run(5);
     }},
    {"box_retreat", "practice", tapTool(2)},
    {"box_restart", "replay", tapTool(4), useSampleReplay},
    {"box_exit", "replay", tapTool(5), useSampleReplay},
    {"box_replay_result", "replay", tapTool(3, 4), useSampleReplay},
    {"box_pass", "practice",
     [](Stage& stage) {
       stage.RunUntilFirstTurn();
       Game& game = stage.game();
       game.gui.LogPass(1);
       stage.Run(0.1);
       stage.Tap({game.screenWidth - 278 * game.screenScaleFactor - game.session.safeAreaInsets[2],
                  50 * game.screenScaleFactor});
       stage.Run(1.5);
     }},
    {"result_victory", "practice", endBattle("victory")},
    {"result_full_board", "practice",
     [](Stage& stage) {
       stage.RunUntilFirstTurn();
       for (int cell = 0; cell < 9; ++cell)
         stage.PlaceUnit("c_red_knight", cell, cell % 2 ? Stage::ENEMY : Stage::PLAYER);
       stage.game().mode->Endgame("victory");
       stage.Run(1.5);
     }},
    {"result_fireworks", "practice",
     [](Stage& stage) {
       stage.RunUntilFirstTurn();
       stage.game().enemy.ChangeHealth(-99);
       stage.game().mode->Endgame("victory");
       stage.Run(4);
     }},
    {"result_defeat", "pvp", endBattle("defeat")},
    {"result_defeat_practice", "practice", endBattle("defeat")},
    {"result_enemy_retreat", "pvp", endBattle("enemy_retreat")},
    {"result_not_started", "pvp", endBattle("not_started")},
    {"result_draw", "practice", endBattle("draw")},
    {"result_connection", "pvp", endBattle("lost_connection")},
    {"result_afk", "pvp", endBattle("afk")},
    {"result_enemy_afk", "pvp", endBattle("enemy_afk")},
    {"emote_window", "bossduel",
     [](Stage& stage) {
       stage.RunUntilFirstTurn();
       stage.game().gui.OpenWindow<WindowEmotes>();
       stage.Run(1.5);
     },
     useBotOpponent},
    {"emote_bubbles", "bossduel",
     [](Stage& stage) {
       stage.RunUntilFirstTurn();
       stage.game().gui.messages[0]->Show(3);
       stage.game().gui.messages[1]->Show(5);
       stage.Run(1);
     },
     useBotOpponent},
    {"replay", "replay", showFirstTurn, useSampleReplay},
    {"power", "power", showFirstTurn},
    {"raid", "raid", showFirstTurn},
    {"titan", "titan", showFirstTurn},
    {"mortal", "mortal", showFirstTurn},
    {"tutorial", "tutorial", showOpening},
    {"hero_choice", "dungeon",
     [](Stage& stage) {
       stage.RunUntilBuilt();
       stage.Run(2);
     }},
    {"hero_to_hire", "dungeon",
     [](Stage& stage) {
       stage.RunUntilBuilt();
       stage.Run(2);
       stage.game().gui.GetWindow<WindowDungeonCardSelect>()->Turn(1);
       stage.Run(2);
     },
     [](bridge::Session& session) {
       session.dungeonConfig = runtime::share({{"heroes", {"air"}}});
     }},
    {"skill_armed", "dungeon",
     [](Stage& stage) {
       stage.RunUntilStarted();
       auto& mode = dynamic_cast<ModeDungeon&>(*stage.game().mode);
       mode.ChooseHero(0);
       stage.game().gui.CloseWindowsForMessageBox();
       stage.RunUntil([&] { return mode.isAtRest(); });
       mode.skills.skillsCharges = {3, 1, 0, 0};
       mode.skills.PlayerActivateSkill(0);
       stage.Run(1);
     }},
    bossCardExhibit("dung_boss_air"),
    roomExhibit("dung_0"),
    roomExhibit("dung_1"),
    roomExhibit("dung_2"),
    roomExhibit("dung_3"),
    roomExhibit("dung_4"),
    roomExhibit("dung_5"),
    roomExhibit("dung_6"),
    roomExhibit("dung_7"),
    roomExhibit("dung_8"),
    roomExhibit("dung_9"),
    roomExhibit("dung_10"),
    roomExhibit("dung_11"),
    roomExhibit("dung_12"),
    roomExhibit("dung_13"),
    roomExhibit("dung_14"),
    roomExhibit("dung_boss_fire"),
    roomExhibit("dung_boss_water"),
    roomExhibit("dung_boss_earth"),
    roomExhibit("dung_boss_air"),
    roomExhibit("dung_treasure"),
};

// Opens scenes, each in a battle of its own.
class Gallery {
 public:
  Gallery(runtime::Application& application, std::shared_ptr<runtime::ManualClock> clock)
      : application_(application), clock_(std::move(clock)), sessions_(application) {}

  Stage& Show(const Exhibit& exhibit, const std::string& language, std::array<unsigned, 4> insets = {}) {
    stage_.reset();
    application_.random.seed(1);
    session_ = sessions_.make(exhibit.mode);
    const bool isRussian = language == "ru";
    session_.language = language;
    session_.my_name = isRussian ? "Следопыт" : "Pathfinder";
    session_.enemy_name = isRussian ? "Хранитель леса" : "Keeper of the Grove";
    session_.my_rating = 1204;
    session_.enemy_rating = 987;
    session_.safeAreaInsets = insets;
    if (exhibit.prepareSession) exhibit.prepareSession(session_);
    sessions_.drawPlayers(session_);
    stage_ = std::make_unique<Stage>(application_, *clock_, session_, assets_);
    exhibit.reachScene(*stage_);
    stage_->game().alpha = 1;  // draws the battle from now on
    return *stage_;
  }

 private:
  runtime::Application& application_;
  const std::shared_ptr<runtime::ManualClock> clock_;
  host::Sessions sessions_;
  bridge::Session session_;
  bridge::BattleAssets assets_;
  std::unique_ptr<Stage> stage_;
};

struct Screen {
  int width, height;
  std::array<unsigned, 4> insets;
};
constexpr Screen screens[] = {
    {1280, 720, {}}, {1024, 768, {}}, {1600, 720, {80, 0, 80, 40}}, {2400, 1080, {120, 0, 120, 60}}};

// Saves the scenes whose names begin with `prefix`, in both languages and for all screens.
void savePictures(const std::filesystem::path& folder, const std::string& prefix) {
  const auto clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application({.display = runtime::Application::Display::offscreen, .clock = clock});
  Gallery gallery(application, clock);
  std::filesystem::create_directories(folder);
  for (const Screen& screen : screens) {
    application.stage.resize(screen.width, screen.height);
    for (const Exhibit& exhibit : exhibits) {
      if (!exhibit.name.starts_with(prefix)) continue;
      for (const char* language : {"en", "ru"}) {
        gallery.Show(exhibit, language, screen.insets);
        const std::string size = std::to_string(screen.width) + "x" + std::to_string(screen.height);
        application.snapshot()->save(folder / (exhibit.name + "_" + language + "_" + size + ".png"));
      }
    }
  }
}

// Saves one picture with the scenes whose names begin with `prefix`.
void saveSheet(const std::filesystem::path& file, const std::string& prefix) {
  constexpr int width = 640, height = 360, columns = 4;
  const auto clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application({.display = runtime::Application::Display::offscreen, .clock = clock});
  application.stage.resize(2 * width, 2 * height);
  Gallery gallery(application, clock);
  std::vector<runtime::PicturePtr> pictures;
  for (const Exhibit& exhibit : exhibits) {
    if (!exhibit.name.starts_with(prefix)) continue;
    gallery.Show(exhibit, "en");
    pictures.push_back(application.snapshot()->scaled(width, height));
  }
  const int count = static_cast<int>(pictures.size()), rows = (count + columns - 1) / columns;
  runtime::Picture sheet(columns * width, rows * height, 0xFF000000);
  for (int i = 0; i < count; ++i) {
    const int column = i % columns, row = i / columns;
    sheet.copy(*pictures[i], column * width, row * height);
  }
  sheet.save(file);
}

// Shows the scenes in a window. A key ends the application's loop, as closing the window does, but then the
// next scene or the other language is shown.
void showInWindow() {
  const auto clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application({.title = "Interface",
                                    .display = runtime::Application::Display::window,
                                    .sound = true,
                                    .clock = clock});
  Gallery gallery(application, clock);
  std::size_t scene = 0;
  bool isRussian = false, wasKeyPressed = false;
  const auto keyListener = application.stage.keyDown.add([&](const runtime::KeyEvent& event) {
    if (event.code != 'N' && event.code != 'L') return;
    if (event.code == 'N') scene = (scene + 1) % std::size(exhibits);
    if (event.code == 'L') isRussian = !isRussian;
    wasKeyPressed = true;
    application.quit();
  });
  do {
    wasKeyPressed = false;
    gallery.Show(exhibits[scene], isRussian ? "ru" : "en");
    const auto clockListener = application.poll.add([&] { clock->advance(frame); });
    application.run();
  } while (wasKeyPressed);
}

}  // namespace

int main(int count, char** words) {
  const std::vector<std::string> arguments(words + 1, words + count);
  try {
    if (arguments.empty()) {
      showInWindow();
    } else if (arguments[0] == "--pictures" && arguments.size() > 1) {
      savePictures(arguments[1], arguments.size() > 2 ? arguments[2] : "");
    } else if (arguments[0] == "--sheet" && arguments.size() == 3) {
      saveSheet(arguments[1], arguments[2]);
    } else {
      std::fprintf(
          stderr,
          "Shows the interface of battles scene by scene. Keys: N next scene, L other language.\n"
          "hud_gallery --pictures FOLDER [SCENE]   draws them into FOLDER; SCENE: only names with this prefix\n"
          "hud_gallery --sheet FILE.png SCENE      draws the scenes with this prefix side by side\n");
      return 2;
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "hud_gallery: %s\n", error.what());
    return 2;
  }
}
