// hud_gallery: shows the interface of real battles scene by scene. Keys: N next, L the other language.
// hud_gallery --pictures FOLDER [SCENE]: saves the scenes whose names start with SCENE as PNG files, in both
// languages and for four screens. Needs no display.
// hud_gallery --sheet FILE.png SCENE: draws these scenes side by side. For example, "dung_" draws all rooms
// of the dungeon.
// hud_gallery --words: describes in words what the scenes show.
// hud_gallery --check: reports what doesn't grow with the screen, and Russian texts for English players.
#include <cstdio>
#include <map>
#include <nlohmann/json.hpp>
#include <optional>
#include <set>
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
#include "battle/skills/skill.h"
#include "battle/user.h"
#include "description.h"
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
    lobby_.commandReceived = [](const std::string&, const runtime::Record&) {};  // prints no commands
    application.random.seed(2);  // so that each scene always looks the same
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
    const int numFrames = static_cast<int>(seconds * 1000 / frame);
    for (int i = 0; i < numFrames; ++i) RunFrame();
  }
  // Throws if the battle ends before the condition is true, or if this takes more than a minute.
  void RunUntil(const std::function<bool()>& isReached) {
    constexpr int mostFrames = 3600;
    int numFrames = 0;
    while (!isReached()) {
      const bool isTooLate = numFrames > mostFrames || game().isDestroyed();
      if (isTooLate) throw std::runtime_error("the battle didn't reach this scene");
      RunFrame();
      ++numFrames;
    }
  }
  // Until the battle is loaded, and its interface exists
  void RunUntilBuilt() {
    RunUntil([this] { return game().gui.side(0).layer != nullptr; });
  }
  // Until the mode has started, before the first turn
  void RunUntilStarted() {
    RunUntil([this] { return game().mode && game().mode->isStarted; });
  }
  void RunUntilFirstTurn() {
    RunUntil([this] { return game().mode && game().mode->turnsTotal > 0; });
    Run(/*seconds=*/0.5);
  }

  // These press and release the pointer, and let the game react.
  void Press(runtime::Point place) {
    application_.stage.press(place);
    Run(/*seconds=*/0.05);
  }
  void Release(runtime::Point place) {
    application_.stage.release(place);
    Run(/*seconds=*/0.05);
  }
  void Tap(runtime::Point place) {
    Press(place);
    Release(place);
  }
  // Taps a button of the tool bar, and waits until a box has opened.
  void TapTool(int index) {
    const auto& toolBar = *game().gui.GetWindow<WindowTools>();
    Tap(placeOf(toolBar.childAt(index)));
    Run(/*seconds=*/1.5);
  }
  // Returns the object's position on the stage.
  static runtime::Point placeOf(const runtime::DisplayObject& object) { return object.localToGlobal({}); }

  enum Team { PLAYER, ENEMY };
  // Places a unit on a cell at once, without the usual animation.
  CardObjectUnit& PlaceUnit(const char* id, int cell, Team team) {
    const CardInfo& card = *game().cards.find(id);
    auto* unit = game().make<CardObjectUnit>(card, /*x=*/0.0, /*y=*/0.0, team);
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

// A scene that the gallery shows
struct Exhibit {
  std::string name;
  const char* mode;  // the kind of battle, such as "practice"
  std::function<void(Stage&)> reachScene;
  std::function<void(bridge::Session&)> prepareSession = {};  // called before the battle starts
};

// Cards with long descriptions
const std::vector<std::string> wordyCards = {"c_red_musketer",  "c_red_knight",      "d_green_vines",
                                             "w_green_needler", "sp_green_offering", "c_green_druid"};

// Gives these cards to the player, with unlocked skills.
void holdWordyCards(bridge::Session& session) {
  session.my_hand = wordyCards;
  session.my_skilled_units = wordyCards;
  for (const std::string& id : wordyCards) bridge::add(session.my_cards, id);
}

// Returns a function that presses a card of the hand until its description has opened.
std::function<void(Stage&)> showDescription(int cardIndex) {
  return [cardIndex](Stage& stage) {
    stage.RunUntilFirstTurn();
    const CardObject& card = *stage.game().gui.myHub()->list().at(cardIndex);
    stage.Press(Stage::placeOf(card));
    stage.Run(/*seconds=*/2);
  };
}

// Returns a function that ends the battle with this result, such as "victory".
std::function<void(Stage&)> endBattle(const char* result) {
  return [result](Stage& stage) {
    stage.RunUntilFirstTurn();
    stage.game().mode->Endgame(result);
    stage.Run(/*seconds=*/2.5);
  };
}

// Returns a function that taps a button of the tool bar, and then waits.
std::function<void(Stage&)> tapTool(int index, double secondsToWait = 0) {
  return [index, secondsToWait](Stage& stage) {
    stage.RunUntilFirstTurn();
    stage.TapTool(index);
    stage.Run(secondsToWait);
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
    const Stage::Team team = i % 2 == 0 ? Stage::PLAYER : Stage::ENEMY;
    CardObjectUnit& unit = stage.PlaceUnit(cards[i], cell, team);
    game.gui.turnLog.Add(unit);
    units.push_back(&unit);
  }
  const CardObject& cardInHand = *game.gui.myHub()->list()[3];
  game.gui.turnLog.Add(cardInHand);
  game.user.ChangeHealth(-1);
  game.mode->turnsForPass = 2;  // if it is 0, the Pass button stays disabled
  game.gui.GetWindow<WindowTools>()->UnblockPass();

  CardObjectUnit& druid = *units[2];
  const auto weaken = [&](int lossPerCorner, const char* element) {
    druid.debuffs.Debuff(lossPerCorner, element, /*callback=*/{});
    stage.Run(/*seconds=*/1);
  };
  druid.equipment.EquipWeapon(*game.cards.find("w_green_needler"), /*power=*/2);
  weaken(2, "fire");
  weaken(1, "water");
  stage.Press(Stage::placeOf(druid));  // opens its description
  stage.Run(/*seconds=*/1);
}

// Places two units in the top row, and presses the second one until its description opens. Its skill is used
// up.
void describeUnitAtTop(Stage& stage) {
  stage.RunUntilFirstTurn();
  stage.PlaceUnit("c_yellow_lich", /*cell=*/0, Stage::ENEMY);
  CardObjectUnit& described = stage.PlaceUnit("c_green_druid", /*cell=*/1, Stage::PLAYER);
  stage.Run(/*seconds=*/0.5);
  described.skill->Clear();
  stage.Press(Stage::placeOf(described));
  stage.Run(/*seconds=*/1);
}

// Shows how the battle opens: the coin toss, or the first words of a lesson.
void showOpening(Stage& stage) {
  stage.RunUntilBuilt();
  stage.Run(/*seconds=*/3);
}

void showTurnBanner(Stage& stage) {
  stage.RunUntilStarted();
  stage.Run(/*seconds=*/0.8);
}

void showFirstTurn(Stage& stage) {
  stage.RunUntilFirstTurn();
  stage.Run(/*seconds=*/1);
}

void letEnemyBegin(bridge::Session& session) { session.first_turn_is_mine = false; }

// The computer opponent poses as a player, and the player has a long name.
void useBotOpponent(bridge::Session& session) {
  session.my_skilled_units = {"c_green_druid"};
  session.duelBotMode = true;
  session.my_name = "Morgan of the Northern Marches";
}

// Lets the session replay a duel with a single skipped turn, in the format of the game server.
void useSampleReplay(bridge::Session& session) {
  const std::string playersHand = runtime::join(session.my_hand, ",");
  const std::string opponentsHand = runtime::join(session.enemy_hand, ",");
  session.replayContent =
      runtime::share({{"gamestart", {{"nm", {"Ann", "Bob"}}, {"hp", {4, 4}}, {"r", {120, 1345}}}},
                      {"p1_init_hand", playersHand},
                      {"p2_init_hand", opponentsHand},
                      {"p1_init_skills", ""},
                      {"p2_init_skills", ""},
                      {"creation", 1766400000000},
                      {"initial_seed", 5},
                      {"map", "l1_morv_5x5"},
                      {"first_turn", 0},
                      {"result", "P1_VICTORY"},
                      {"log", "1,0,skip"}});
}

// Lets the dungeon begin with this room, such as "dung_3". A boss or a treasure is in the rooms made for it.
void useRoom(bridge::Session& session, const std::string& room) {
  constexpr int firstRoom = 0;
  constexpr int nowhere = -1;
  const bool hasTreasure = room == "dung_treasure";
  runtime::Record config = {{"first_room", room},
                            {"boss_encounter_room", nowhere},
                            {"chest_encounter_room", hasTreasure ? firstRoom : nowhere}};

  const std::map<std::string, const char*> bosses = {{"dung_boss_fire", "c_red_cerberus"},
                                                     {"dung_boss_water", "c_blue_unicorn"},
                                                     {"dung_boss_earth", "c_green_cobra"},
                                                     {"dung_boss_air", "c_yellow_skeleton"}};
  const auto boss = bosses.find(room);
  if (boss != bosses.end()) {
    config["boss"] = boss->second;
    config["boss_encounter_room"] = firstRoom;
  }
  session.dungeonConfig = runtime::share(config);
}

// Enters the first room with the first hero. In a boss's room, a window then shows the boss's card.
void enterRoom(Stage& stage, bool closesBossCard) {
  stage.RunUntilStarted();
  Game& game = stage.game();
  dynamic_cast<ModeDungeon&>(*game.mode).ChooseHero(knight);
  game.gui.CloseWindow<WindowDungeonCardSelect>();
  if (closesBossCard) game.gui.CloseWindow<WindowDungeonBossCard>();
  stage.RunUntil([&] { return game.mode->isAtRest(); });
  stage.Run(/*seconds=*/2);
}

// Shows a room of the dungeon as the hero enters it.
Exhibit roomExhibit(const std::string& room) {
  Exhibit exhibit;
  exhibit.name = room;
  exhibit.mode = "dungeon";
  exhibit.prepareSession = [room](bridge::Session& session) { useRoom(session, room); };
  exhibit.reachScene = [](Stage& stage) { enterRoom(stage, /*closesBossCard=*/true); };
  return exhibit;
}

// Shows the window with the card of the room's boss.
Exhibit bossCardExhibit(const std::string& room) {
  Exhibit exhibit;
  exhibit.name = "boss_card";
  exhibit.mode = "dungeon";
  exhibit.prepareSession = [room](bridge::Session& session) { useRoom(session, room); };
  exhibit.reachScene = [](Stage& stage) { enterRoom(stage, /*closesBossCard=*/false); };
  return exhibit;
}

// Selects a weapon in the hand, so that the board shows which unit can use it.
void showWeaponTargets(Stage& stage) {
  stage.RunUntilFirstTurn();
  stage.PlaceUnit("c_green_druid", /*cell=*/4, Stage::PLAYER);
  stage.PlaceUnit("c_yellow_lich", /*cell=*/1, Stage::ENEMY);
  const CardObject& weapon = *stage.game().gui.myHub()->list().at(3);
  stage.Tap(Stage::placeOf(weapon));
  stage.Run(/*seconds=*/1);
}

void enablePassButton(Stage& stage) {
  stage.RunUntilFirstTurn();
  stage.game().mode->turnsForPass = 2;  // if it is 0, the button stays disabled
  stage.game().gui.GetWindow<WindowTools>()->UnblockPass();
  stage.Run(/*seconds=*/0.5);
}

// Taps the first entry of a side's log: the player's is at the left edge of the screen, the opponent's at the
// right edge.
void tapLog(Stage& stage, Stage::Team team) {
  const Game& game = stage.game();
  const auto [leftInset, topInset, rightInset, bottomInset] = game.session.safeAreaInsets;
  const double distance = 278 * game.screenScaleFactor;  // from the edge
  const double y = 50 * game.screenScaleFactor;
  if (team == Stage::PLAYER) {
    stage.Tap({distance + leftInset, y});
  } else {
    stage.Tap({game.screenWidth - distance - rightInset, y});
  }
}

void describeLoggedCard(Stage& stage) {
  stage.RunUntilFirstTurn();
  Game& game = stage.game();
  game.gui.turnLog.Add(*game.gui.myHub()->list()[5]);
  stage.Run(/*seconds=*/0.1);
  tapLog(stage, Stage::PLAYER);
  stage.Run(/*seconds=*/1);
}

void explainLoggedPass(Stage& stage) {
  stage.RunUntilFirstTurn();
  stage.game().gui.turnLog.AddPass(Stage::ENEMY);
  stage.Run(/*seconds=*/0.1);
  tapLog(stage, Stage::ENEMY);
  stage.Run(/*seconds=*/1.5);
}

void waitForOpponent(Stage& stage) {
  stage.lobby().isOpponentReady = false;
  stage.RunUntilBuilt();
  stage.Run(/*seconds=*/5);
}

void winWithFullBoard(Stage& stage) {
  stage.RunUntilFirstTurn();
  for (int cell = 0; cell < 9; ++cell) {
    const Stage::Team team = cell % 2 == 0 ? Stage::PLAYER : Stage::ENEMY;
    stage.PlaceUnit("c_red_knight", cell, team);
  }
  stage.game().mode->Endgame("victory");
  stage.Run(/*seconds=*/1.5);
}

// Shows the fireworks of a victory in which the opponent has lost all health.
void showFireworks(Stage& stage) {
  stage.RunUntilFirstTurn();
  stage.game().enemy.ChangeHealth(-99);
  stage.game().mode->Endgame("victory");
  stage.Run(/*seconds=*/4);
}

void openEmoteWindow(Stage& stage) {
  stage.RunUntilFirstTurn();
  stage.game().gui.OpenWindow<WindowEmotes>();
  stage.Run(/*seconds=*/1.5);
}

// Shows an emote of each side.
void showEmoteBubbles(Stage& stage) {
  stage.RunUntilFirstTurn();
  stage.game().gui.side(0).message->Show(/*emote=*/3);
  stage.game().gui.side(1).message->Show(/*emote=*/5);
  stage.Run(/*seconds=*/1);
}

// Shows the window in which the player chooses a hero of the dungeon.
void showHeroChoice(Stage& stage) {
  stage.RunUntilBuilt();
  stage.Run(/*seconds=*/2);
}

void showNextHero(Stage& stage) {
  showHeroChoice(stage);
  stage.game().gui.GetWindow<WindowDungeonCardSelect>()->Turn(/*direction=*/1);
  stage.Run(/*seconds=*/2);
}

// The player owns only one hero, and has to hire the others.
void ownOneHero(bridge::Session& session) { session.dungeonConfig = runtime::share({{"heroes", {"air"}}}); }

// Arms the hero's first skill.
void armSkill(Stage& stage) {
  stage.RunUntilStarted();
  auto& mode = dynamic_cast<ModeDungeon&>(*stage.game().mode);
  mode.ChooseHero(knight);
  stage.game().gui.CloseWindowsForMessageBox();
  stage.RunUntil([&] { return mode.isAtRest(); });
  mode.skills.SetCharges({3, 1, 0, 0});
  mode.skills.PlayerActivateSkill(0);
  stage.Run(/*seconds=*/1);
}

// Positions in the tool bar, which has other buttons in trials and replays
constexpr int retreatTool = 2;
constexpr int trialsRetreatTool = 0;
constexpr int replaysPlayTool = 3;
constexpr int replaysRestartTool = 4;
constexpr int replaysExitTool = 5;

const Exhibit exhibits[] = {
    {"coin_mine", "practice", showOpening},
    {"coin_enemys", "practice", showOpening, letEnemyBegin},
    {"banner_mine", "practice", showTurnBanner},
    {"banner_enemys", "practice", showTurnBanner, letEnemyBegin},
    {"duel", "bossduel", showFullDuel, useBotOpponent},
    {"tooltip_top", "bossduel", describeUnitAtTop, useBotOpponent},
    {"weapon_targets", "practice", showWeaponTargets, holdWordyCards},
    {"pass_available", "practice", enablePassButton},
    {"describe_unit", "practice", showDescription(0), holdWordyCards},
    {"describe_unit2", "practice", showDescription(1), holdWordyCards},
    {"describe_spell", "practice", showDescription(2), holdWordyCards},
    {"describe_weapon", "practice", showDescription(3), holdWordyCards},
    {"describe_special", "practice", showDescription(4), holdWordyCards},
    {"describe_log", "practice", describeLoggedCard, holdWordyCards},
    {"box_waiting", "pvp", waitForOpponent},
    {"box_retreat", "practice", tapTool(retreatTool)},
    {"box_retreat_trial", "power", tapTool(trialsRetreatTool)},
    {"box_restart", "replay", tapTool(replaysRestartTool), useSampleReplay},
    {"box_exit", "replay", tapTool(replaysExitTool), useSampleReplay},
    {"box_replay_result", "replay", tapTool(replaysPlayTool, /*secondsToWait=*/4), useSampleReplay},
    {"box_pass", "practice", explainLoggedPass},
    {"result_victory", "practice", endBattle("victory")},
    {"result_full_board", "practice", winWithFullBoard},
    {"result_fireworks", "practice", showFireworks},
    {"result_defeat", "pvp", endBattle("defeat")},
    {"result_defeat_practice", "practice", endBattle("defeat")},
    {"result_enemy_retreat", "pvp", endBattle("enemy_retreat")},
    {"result_not_started", "pvp", endBattle("not_started")},
    {"result_draw", "practice", endBattle("draw")},
    {"result_connection", "pvp", endBattle("lost_connection")},
    {"result_afk", "pvp", endBattle("afk")},
    {"result_enemy_afk", "pvp", endBattle("enemy_afk")},
    {"emote_window", "bossduel", openEmoteWindow, useBotOpponent},
    {"emote_bubbles", "bossduel", showEmoteBubbles, useBotOpponent},
    {"replay", "replay", showFirstTurn, useSampleReplay},
    {"power", "power", showFirstTurn},
    {"raid", "raid", showFirstTurn},
    {"titan", "titan", showFirstTurn},
    {"mortal", "mortal", showFirstTurn},
    {"tutorial", "tutorial", showOpening},
    {"hero_choice", "dungeon", showHeroChoice},
    {"hero_to_hire", "dungeon", showNextHero, ownOneHero},
    {"skill_armed", "dungeon", armSkill},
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

  std::optional<double> randomShare;  // see RandomNumbers::always

  // Plays a new battle until it shows this scene. `insets` are the covered margins of the screen: left, top,
  // right, bottom.
  Stage& Show(const Exhibit& exhibit, const std::string& language, std::array<unsigned, 4> insets = {}) {
    stage_.reset();
    application_.random.seed(1);  // so that each scene always has the same cards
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
    stage_->game().random.always = randomShare;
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
  std::array<unsigned, 4> insets;  // covered margins: left, top, right, bottom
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
    const std::string size = std::to_string(screen.width) + "x" + std::to_string(screen.height);
    for (const Exhibit& exhibit : exhibits) {
      if (!exhibit.name.starts_with(prefix)) continue;
      for (const std::string language : {"en", "ru"}) {
        gallery.Show(exhibit, language, screen.insets);
        const std::string file = exhibit.name + "_" + language + "_" + size + ".png";
        application.snapshot()->save(folder / file);
      }
    }
  }
}

// Saves one picture with the scenes whose names begin with `prefix`.
void saveSheet(const std::filesystem::path& file, const std::string& prefix) {
  constexpr int width = 640;  // of each scene on the sheet
  constexpr int height = 360;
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

  constexpr int columns = 4;
  const int numPictures = static_cast<int>(pictures.size());
  const int rows = (numPictures + columns - 1) / columns;  // rounded up
  constexpr runtime::Picture::Pixel black = 0xFF000000;
  runtime::Picture sheet(columns * width, rows * height, black);
  for (int i = 0; i < numPictures; ++i) {
    const int column = i % columns;
    const int row = i / columns;
    sheet.copy(*pictures[i], column * width, row * height);
  }
  sheet.save(file);
}

// Describes all scenes as English players see them on a screen of this size.
std::vector<Description> describeScenes(int screenWidth, int screenHeight) {
  const auto clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application({.width = screenWidth, .height = screenHeight, .clock = clock});
  Gallery gallery(application, clock);
  std::vector<Description> scenes;
  for (const Exhibit& exhibit : exhibits) {
    Stage& stage = gallery.Show(exhibit, "en");
    scenes.push_back(describe(stage.game()));
  }
  return scenes;
}

// Hides all cards on the board and in the hands.
void hideCards(Game& game) {
  for (Entity* entity : game.scene.entityList()) {
    const bool isCard = dynamic_cast<CardFigure*>(entity);
    if (isCard) entity->visible = false;
  }
}

// Prints the texts and pictures of each scene, unless an earlier scene has the same. Leaves out what depends
// on the values of cards, and the turn's clock.
void printWords() {
  setenv("TZ", "UTC", /*overwrite=*/1);  // replays show local time
  tzset();
  const auto clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application({.clock = clock, .device = {}});
  application.log.sink = [](const std::string&) {};  // only the description is printed
  Gallery gallery(application, clock);
  gallery.randomShare = 0.6;  // so that nothing differs by chance
  std::set<std::string> printedWords;
  for (const Exhibit& exhibit : exhibits) {
    std::printf("%s\n", exhibit.name.c_str());
    Game& game = gallery.Show(exhibit, "en").game();
    hideCards(game);
    for (const Part& part : describe(game)) {
      const bool isCardValue = part.words.find("<params_") != std::string::npos;  // a digit
      const bool isClock = part.words.starts_with("UITurnTime > \"");             // such as "02:58"
      if (isCardValue || isClock) continue;
      const bool isNew = printedWords.insert(part.words).second;
      if (isNew) std::printf("  %s\n", part.words.c_str());
    }
  }
}

// Shows each scene on a screen of 1280 x 720, and on one of twice the size, where everything must be twice as
// large. Prints the faults, and returns whether there are none.
bool checkScenes() {
  const std::vector<Description> expectedScenes = describeScenes(1280, 720);
  const std::vector<Description> scenes = describeScenes(2560, 1440);
  std::set<std::string> faults;
  const auto report = [&](const Exhibit& exhibit, const std::string& fault) {
    const bool isNew = faults.insert(fault).second;  // many scenes have the same fault
    if (isNew) std::printf("%s %s\n", exhibit.name.c_str(), fault.c_str());
  };

  for (std::size_t i = 0; i < scenes.size(); ++i) {
    const std::string difference = differenceBetween(expectedScenes[i], scenes[i]);
    const std::string russianText = russianTextIn(scenes[i]);
    if (!difference.empty())
      report(exhibits[i], "doesn't grow with the screen, see Game::screenScaleFactor:\n" + difference);
    if (!russianText.empty()) report(exhibits[i], "shows Russian to English players:\n  " + russianText);
  }
  return faults.empty();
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
  bool isRussian = false;
  bool wasKeyPressed = false;
  const auto keyListener = application.stage.keyDown.add([&](const runtime::KeyEvent& event) {
    if (event.code == 'N') {
      scene = (scene + 1) % std::size(exhibits);
    } else if (event.code == 'L') {
      isRussian = !isRussian;
    } else {
      return;
    }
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

static constexpr char help[] =
    "Shows the interface of battles scene by scene. Keys: N next scene, L other language.\n"
    "hud_gallery --pictures FOLDER [SCENE]   draws them into FOLDER; SCENE: only names with this prefix\n"
    "hud_gallery --sheet FILE.png SCENE      draws the scenes with this prefix side by side\n"
    "hud_gallery --words                     describes in words what the scenes show\n"
    "hud_gallery --check                     reports what doesn't grow with the screen, and Russian texts\n";

int main(int count, char** words) {
  const std::vector<std::string> arguments(words + 1, words + count);
  try {
    if (arguments.empty()) {
      showInWindow();
    } else if (arguments[0] == "--pictures" && arguments.size() > 1) {
      const std::string& folder = arguments[1];
      const std::string prefix = arguments.size() > 2 ? arguments[2] : "";  // "" for all scenes
      savePictures(folder, prefix);
    } else if (arguments[0] == "--words") {
      printWords();
    } else if (arguments[0] == "--check") {
      return checkScenes() ? 0 : 1;
    } else if (arguments[0] == "--sheet" && arguments.size() == 3) {
      const std::string& file = arguments[1];
      const std::string& prefix = arguments[2];
      saveSheet(file, prefix);
    } else {
      std::fputs(help, stderr);
      return 2;
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "hud_gallery: %s\n", error.what());
    return 2;
  }
}
