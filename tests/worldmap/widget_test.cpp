#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <nlohmann/json.hpp>
#include <numbers>

#include "gui_fixture.h"
#include "lobby/worldmap/world_map_widget.h"
#include "lobby/worldmap/world_map_widget_clan_war.h"
#include "runtime/window.h"
#include "tests/folders.h"

namespace lobby {
namespace {

using core::Cell, runtime::Point;

// Keeps the tests from changing the user's own settings.
struct OwnSettings {
  OwnSettings() {
    std::filesystem::remove_all(folder);
    setenv("XDG_DATA_HOME", folder.c_str(), 1);
  }
  ~OwnSettings() { std::filesystem::remove_all(folder); }
  const std::filesystem::path folder = testing::TempDir() + "settings" + std::to_string(getpid());
};

// Waits until the loading picture no longer covers the map.
void awaitPictures(HexMapWidget& widget) {
  do {
    widget.update();
  } while (widget.numChildren() > 0);
}

// Returns what the application shows, pixel by pixel, after the map's textures have been loaded.
std::vector<std::uint32_t> pictureOf(runtime::Application& application, HexMapWidget& widget) {
  for (int i = 0; i < 30; ++i) widget.update();  // its textures are loaded one after another
  const runtime::PicturePtr shown = application.snapshot();
  return {shown->pixels(), shown->pixels() + shown->width() * shown->height()};
}

// The largest difference between two pictures of the same size: 0 to 255, in red, green or blue
int largestDifference(const std::vector<std::uint32_t>& a, const std::vector<std::uint32_t>& b) {
  int largest = 0;
  for (std::size_t i = 0; i < a.size(); ++i) {
    for (const int lowestBitOfColour : {0, 8, 16}) {  // blue, green and red
      const int colourOfA = a[i] >> lowestBitOfColour & 255;
      const int colourOfB = b[i] >> lowestBitOfColour & 255;
      largest = std::max(largest, std::abs(colourOfA - colourOfB));
    }
  }
  return largest;
}

// The player's world, of which only the castle in the middle has been explored: the cell (32, 32)
struct MapView : OwnSettings, GuiFixture {
  explicit MapView(const std::filesystem::path& folder = applicationFolder()) : GuiFixture("Linux", folder) {
    options.setAccountId("tester", "server");
  }
  ~MapView() override {
    if (widget) widget->removeFromParent();
  }

  // Opens the map, with the goblin of an event on one of its cells if `goblin` is set. Dead bosses can't be
  // revived.
  void open(std::optional<CustomObject> goblin = {}) {
    widget = std::make_shared<WorldMapWidget>(gui, options, rng, placeInTheMiddle);
    map = widget->fillupBossWorldmap(/*tile_seed=*/7, /*storage=*/{}, /*boss_ressurection_allowed=*/false,
                                     goblin);
    widget->discoverable_clicked = [this](int x, int y, const Cell&) { report("discover", x, y); };
    widget->encounter_touched = [this](const Cell&, int x, int y, std::uint32_t slot) {
      report("touch", x, y);
      EXPECT_EQ(slot, map->changes().findEncounterCellIndex(x, y));
    };
    widget->dead_boss_touched = [this](const Cell&, int x, int y) { report("revive", x, y); };
    widget->object_picked = [this](const CustomObject& picked) {
      report("goblin", picked.cell.col, picked.cell.row);
    };
    widget->idle_clicked = [this](const Cell&) { reported += nothingToDo; };
    application.stage.addChild(widget);
    EXPECT_EQ(reportOfTap(shownAt(32, 31)), "") << "the map isn't visible yet";
    awaitPictures(*widget);
  }
  static constexpr std::uint32_t blue = 1, green = 2;
  static CustomObject goblinAt(int x, int y, std::uint32_t colour = green) {
    return {.cell = {x, y}, .element = colour};
  }
  void close() {
    const std::weak_ptr<WorldMap> closedMap = map;
    widget->removeFromParent();
    widget.reset();
    map.reset();
    EXPECT_TRUE(closedMap.expired()) << "something still holds the map";
  }
  void report(const std::string& what, int x, int y) {
    reported += what + " " + std::to_string(x) + " " + std::to_string(y) + ";";
  }
  // Returns where the middle of a cell is shown while the castle is in the middle of the display.
  Point shownAt(int x, int y) const { return centerOf({x, y}) - centerOf(castle) + Point{400, 300}; }

  // The numbers that stand for encounters and states of cells in stored maps
  static constexpr std::uint32_t boss = 1, chest = 2, mine = 3;
  static constexpr std::uint32_t locked = 3, discovered = 4;
  // These change a cell: it is explored and empty, contains an encounter, or is blocked by a boss.
  void putEmptyCell(int x, int y) { put(x, y, {.tile_id = 1, .state = discovered}); }
  void putEncounter(int x, int y, std::uint32_t encounter) {
    put(x, y, {.tile_id = 1, .state = discovered, .content = /*not used up*/ 1, .encounter = encounter});
  }
  void putDeadBoss(int x, int y) {
    put(x, y, {.tile_id = 1, .state = discovered, .content = /*used up*/ 2, .encounter = boss});
  }
  void putLockedCell(int x, int y) { put(x, y, {.tile_id = 1, .state = locked}); }
  void put(int x, int y, Cell cell) { map->upsertStorageCell(x, y, cell.storageValue()); }

  // Taps a place on the display, and returns what the map has reported: what the player wants to do in a
  // cell, such as "discover 32 31;", or `nothingToDo`.
  std::string reportOfTap(Point place) {
    reported.clear();
    tap(place);
    return reported;
  }
  // Touches the first point, moves to the others, and releases the last one.
  void drag(const std::vector<Point>& way) {
    application.stage.press(way.front());
    runFrame();
    for (const Point& point : way) movePointer(point);
    application.stage.release(way.back());
    runFrame();
  }
  // Also returns what the map has reported, as for a tap.
  std::string reportOfDrag(const std::vector<Point>& way) {
    reported.clear();
    drag(way);
    return reported;
  }
  std::vector<std::uint32_t> picture() { return pictureOf(application, *widget); }

  static constexpr const char* nothingToDo = "nothing to do;";
  static constexpr core::OffsetCoord castle{32, 32};
  platform::OptionsManager options{application};
  runtime::PRNG rng{1};
  // The place on the map that is in the middle of the display. The map sets it whenever it is moved.
  std::optional<Point> placeInTheMiddle;
  std::shared_ptr<WorldMapWidget> widget;
  std::shared_ptr<WorldMap> map;
  std::string reported;
};

// The mouse pointer becomes a hand above cells where the player can do something.
TEST_F(MapView, worldMapReportsWhatIsTapped) {
  open(goblinAt(32, 33, blue));
  putEncounter(33, 31, chest);
  putDeadBoss(31, 31);
  putLockedCell(31, 32);

  const struct {
    const char* what;
    int x, y;
    const char* report;
  } cases[] = {{"unexplored cell beside the castle", 32, 31, "discover 32 31;"},
               {"chest", 33, 31, "touch 33 31;"},
               {"goblin", 32, 33, "goblin 32 33;"},
               {"dead boss, who can't be revived on this map", 31, 31, nothingToDo},
               {"cell that a boss blocks", 31, 32, nothingToDo},
               {"castle", 32, 32, nothingToDo},
               {"fog", 32, 29, nothingToDo}};
  for (const auto& [what, x, y, expected] : cases) {
    SCOPED_TRACE(what);
    EXPECT_EQ(reportOfTap(shownAt(x, y)), expected);

    movePointer(shownAt(x, y));
    const bool canDoSomething = expected != std::string(nothingToDo);
    EXPECT_EQ(application.stage.pointerTracker().showsHand(), canDoSomething);
  }
}

TEST_F(MapView, worldMapIgnoresTapsOnItsCompass) {
  open();

  const Point compass{50, 50}, besideTheCompass{50, 300};
  EXPECT_EQ(reportOfTap(besideTheCompass), nothingToDo) << "there is only fog";
  EXPECT_EQ(reportOfTap(compass), "");
}

TEST_F(MapView, cellCanBeDiscoveredAfterItsGoblinWasRemoved) {
  open(goblinAt(32, 33));

  widget->removeCustomObject();

  EXPECT_EQ(reportOfTap(shownAt(32, 33)), "discover 32 33;");
}

TEST_F(MapView, worldMapIgnoresTapsWhileMouseEventsAreDisabled) {
  open();

  widget->enableMouseEvents(false);
  EXPECT_EQ(reportOfTap(shownAt(32, 31)), "");

  widget->enableMouseEvents(true);
  EXPECT_EQ(reportOfTap(shownAt(32, 31)), "discover 32 31;");
}

// A boss's picture covers part of the cell behind it. Taps there, up to 104 points above the middle of the
// boss's cell, are meant for the boss if the cell behind is visible and contains nothing to tap.
TEST_F(MapView, bossCanBeTappedOnItsWholePicture) {
  open();
  putEncounter(33, 31, boss);
  const Point face = shownAt(33, 31) - Point{0, 85};
  const Point aboveTheBoss = shownAt(33, 31) - Point{0, 108};
  EXPECT_EQ(reportOfTap(face), nothingToDo) << "the cell behind the boss is in the fog";

  putLockedCell(33, 30);
  EXPECT_EQ(reportOfTap(face), "touch 33 31;") << "the boss blocks the cell behind";
  putEmptyCell(33, 30);
  EXPECT_EQ(reportOfTap(face), "touch 33 31;") << "the cell behind the boss is empty";
  EXPECT_EQ(reportOfTap(aboveTheBoss), nothingToDo);

  putEncounter(33, 30, mine);
  EXPECT_EQ(reportOfTap(face), "touch 33 30;") << "there is a mine behind the boss";
}

TEST_F(MapView, bossAtTheMapsEdgeCanBeTappedOnItsWholePicture) {
  placeInTheMiddle = centerOf({33, 0});
  open();
  putEncounter(33, 0, boss);
  const Point middle{400, 300}, face = middle - Point{0, 85};
  EXPECT_EQ(reportOfTap(face), "touch 33 0;");
}

TEST_F(MapView, worldMapShowsWhatThePlayerHasFound) {
  open();
  putEmptyCell(33, 31);
  const std::vector<std::uint32_t> pictureOfEmptyCell = picture();

  for (const std::uint32_t found : {boss, chest, mine}) {
    putEncounter(33, 31, found);
    EXPECT_FALSE(picture() == pictureOfEmptyCell) << "encounter " << found << " should be visible";
  }
}

// A chest is surrounded by rays of light, which brighten the land.
TEST_F(MapView, snowUnderAChestIsNotPlainWhite) {
  constexpr std::uint32_t snow = 3, plainWhite = 0xFFFFFFFF;
  open();
  Cell cell{.setting_id = snow, .tile_id = 1, .state = discovered};
  cell.content = 1;  // not used up
  cell.encounter = chest;
  put(33, 31, cell);

  EXPECT_LT(std::ranges::count(picture(), plainWhite), 1000) << "only the brightest rays should be white";
}

TEST_F(MapView, defeatedBossHasARedCross) {
  open();
  putDeadBoss(33, 31);
  picture();  // waits until the boss is shown

  const Point cross = shownAt(33, 31) - Point{0, 10};  // slightly above the middle of the cell
  const std::uint32_t colour =
      application.snapshot()->pixel(static_cast<int>(cross.x), static_cast<int>(cross.y));
  constexpr std::uint32_t red = 0xFFC22A26;
  EXPECT_LE(largestDifference({colour}, {red}), 9);
}

// If the pointer ends 10 points or more from where it began, to the side or up and down, it was a drag. The
// same is true if it has been more than 30 points away, or outside the window.
TEST_F(MapView, worldMapDistinguishesATapFromADrag) {
  open();
  const Point cell = shownAt(32, 31), beyondTheEdge{-5, 300};

  EXPECT_EQ(reportOfDrag({cell, beyondTheEdge, cell}), "");
  EXPECT_EQ(reportOfDrag({cell, cell + Point{31, 0}, cell}), "");
  EXPECT_EQ(reportOfDrag({cell, cell + Point{9, 9}}), "discover 32 31;");
  EXPECT_EQ(reportOfDrag({cell, cell + Point{10, 0}}), "");
}

// Exploring a cell costs a point, so it mustn't happen by accident.
TEST_F(MapView, touchIsNoTapIfASecondFingerFollows) {
  open();

  application.stage.press(shownAt(32, 31), /*id=*/1);
  runFrame();
  application.stage.press(shownAt(32, 29), /*id=*/2);
  runFrame();

  EXPECT_EQ(reported, "");
}

TEST_F(MapView, worldMapFollowsADragUntilItLeavesTheWindow) {
  open();
  const Point start{100, 100}, way{200, 50};
  drag({start, start + way});
  const Point placeAfterTheDrag = *placeInTheMiddle;
  EXPECT_EQ(placeAfterTheDrag, centerOf(castle) - way);

  const Point beyondTheEdge{-5, 300};
  drag({start, beyondTheEdge, start + way});
  EXPECT_EQ(*placeInTheMiddle, placeAfterTheDrag) << "the pointer returned, but the drag had ended";
}

TEST_F(MapView, worldMapReturnsToTheCastle) {
  open();
  drag({{100, 100}, {300, 150}});

  widget->gotoCenter();

  EXPECT_EQ(*placeInTheMiddle, centerOf(castle));
}

TEST_F(MapView, worldMapIgnoresTapsOnControlsAboveIt) {
  open();
  const Point unexploredCell = shownAt(32, 31);
  auto& control = application.stage.make<runtime::Container>();
  control.make<runtime::Image>(gui.picture("sign_plus"));
  control.setPosition(unexploredCell);

  const Point onTheControl = unexploredCell + Point{5, 5};
  EXPECT_EQ(reportOfTap(onTheControl), "");
}

TEST_F(MapView, worldMapIsRestoredAfterTheGraphicsDeviceIsLost) {
  open(goblinAt(33, 32));
  putEncounter(32, 31, boss);
  putEncounter(33, 31, chest);
  putEncounter(31, 32, mine);
  const std::vector<std::uint32_t> before = picture();

  application.window()->loseDevice();

  EXPECT_TRUE(picture() == before);
}

// While the map is dragged, most of the previous picture is reused, and only the rest is drawn.
TEST_F(MapView, worldMapAfterADragMatchesACompleteRedraw) {
  open(goblinAt(33, 32));  // beside the castle
  const auto dragTo = [&](Point point) {
    advanceGameClock(0.03s);
    movePointer(point);
    widget->update();
  };

  application.stage.press({400, 300});
  runFrame();
  dragTo({393, 311});
  map->discoverTile(31, 32);  // changes the picture during the drag
  dragTo({390, 311});
  // Long ways reveal new parts of the map at each edge.
  for (const Point farAway : {Point{150, 20}, {790, 590}, {5, 580}, {700, 10}, {20, 400}}) dragTo(farAway);
  dragTo({420, 250});  // shows the castle and the goblin again

  // Clouds and the goblin only move with the next picture, which is drawn in steps. This finishes the picture
  // that was begun during the drag, and draws another one.
  for (int i = 0; i < 2; ++i) {
    advanceGameClock(1s);
    widget->update();
  }

  const std::vector<std::uint32_t> dragged = picture();
  application.window()->loseDevice();  // forces a complete redraw
  const std::vector<std::uint32_t> redrawn = picture();
  EXPECT_LE(largestDifference(redrawn, dragged), 3) << "except for rounding errors";
}

TEST_F(MapView, worldMapOpensWhereItWasClosed) {
  open();
  const Point start{100, 100}, way{200, 50};
  drag({start, start + way});

  for (int visit = 0; visit < 9; ++visit) {  // even a slight movement would add up
    close();
    open();
  }

  EXPECT_EQ(*placeInTheMiddle, centerOf(castle) - way);
  const Point movedCell = shownAt(32, 31) + way;
  EXPECT_EQ(reportOfTap(movedCell), "discover 32 31;");
}

// What the player hasn't found for long becomes likelier. There are four chances: for nothing, a resource, a
// boss and a chest.
TEST_F(MapView, chancesOfEncountersAreKeptForTheNextVisit) {
  options.worldmap_encounter_generators = {1, 2, 3};  // saved by an older version of the game
  open();
  EXPECT_THAT(map->extraChances(), testing::ElementsAre(0, 0, 0, 0)) << "three chances should be ignored";

  map->discoverTile(32, 31);
  const WorldMap::ExtraChances chances = map->extraChances();
  EXPECT_NE(chances, WorldMap::ExtraChances()) << "the discovery should have changed them";
  close();
  open();
  EXPECT_EQ(map->extraChances(), chances);
}

// A widget that is removed saves the chances of its map. This one gets no map, so it logs an error when it is
// added.
TEST_F(MapView, widgetWithoutAMapKeepsTheEncounterChances) {
  const std::vector<std::uint32_t> chances{0, 15, 15, 15};
  options.worldmap_encounter_generators = chances;
  std::string log;
  application.log.sink = [&](const std::string& line) { log += line; };

  widget = std::make_shared<WorldMapWidget>(gui, options, rng, placeInTheMiddle);
  application.stage.addChild(widget);
  runFrame();
  EXPECT_THAT(log, testing::HasSubstr("a map has to be filled"));

  widget->removeFromParent();
  const std::vector<std::uint32_t> savedChances = options.worldmap_encounter_generators;
  EXPECT_EQ(savedChances, chances);
}

// The application's folder contains no pictures of the map.
struct WithoutPictures : LayoutFolder, MapView {
  WithoutPictures() : MapView(path) {}
};
TEST_F(WithoutPictures, worldMapOpensWithoutItsPicturesAndLogsThem) {
  std::string log;
  application.log.sink = [&](const std::string& line) { log += line; };

  open();
  widget->update();
  runFrame();

  EXPECT_THAT(log, testing::HasSubstr("assets/worldmap/")) << "the folder of the missing pictures";
}

// Returns the height of a cell on a phone whose display has this height, both in centimeters.
double cellHeightOnPhone(double displayHeight) {
  constexpr int dots = 600;  // from the top of the display to its bottom
  runtime::Device phone;
  phone.operatingSystem = "Android";
  phone.dotsPerInch = dots / displayHeight * 2.54;
  const runtime::Application application({.width = 800, .height = dots, .device = phone});
  const double dotsOfCell = TILE_HEIGHT_ws * Viewport(application).scale();
  return displayHeight * dotsOfCell / dots;
}

TEST(Phone, worldMapCellsAreLargeEnoughForFingers) {
  EXPECT_NEAR(cellHeightOnPhone(/*displayHeight=*/4), 0.8, 1e-6) << "cells shouldn't get smaller than this";
  EXPECT_NEAR(cellHeightOnPhone(/*displayHeight=*/20), 1.7, 1e-6) << "cells shouldn't get larger than this";
}

// The map of a clan war. It has 16 by 16 cells, and (8, 8) is in the middle of the display.
struct WarView : GuiFixture {
  WarView() {
    map = widget->fillupClanwar(*war.map_raw);
    widget->tile_clicked = [this](int x, int y, const Cell&) { tappedCell = {x, y}; };
    application.stage.addChild(widget);
    awaitPictures(*widget);
  }
  ~WarView() override { widget->removeFromParent(); }
  // Marks a cell as one that the player can choose.
  void mark(core::OffsetCoord cell) {
    constexpr std::uint32_t grass = 1, markedAndPassable = 1;
    const Cell marked{.setting_id = grass, .state = markedAndPassable};
    map->putStorageCellUnsafe(cell.col, cell.row, marked.storageValue());
  }
  // Returns where the middle of a cell is shown while (8, 8) is in the middle of the display.
  static Point shownAt(core::OffsetCoord cell) {
    constexpr double scale = 0.6;  // the smallest, since the map is larger than the display
    return Point{400, 300} + (centerOf(cell) - centerOf({8, 8})) * scale;
  }
  std::vector<std::uint32_t> picture() { return pictureOf(application, *widget); }

  ClanWar war{runtime::Record::parse(std::ifstream(projectFolder() / "tests/worldmap/war.json"))};
  std::shared_ptr<WorldMapWidgetClanWar> widget =
      std::make_shared<WorldMapWidgetClanWar>(gui, war, std::vector<runtime::TexturePtr>());
  std::shared_ptr<WorldMap> map;
  core::OffsetCoord tappedCell;  // the last one that the map has reported; (0, 0) before the first report
};

TEST_F(WarView, onlyMarkedCellsOfAClanWarCanBeTapped) {
  const Point middleOfDisplay{400, 300};  // shows the cell (8, 8)
  tap(middleOfDisplay);
  EXPECT_EQ(tappedCell, (core::OffsetCoord{0, 0})) << "no tap should be reported yet";

  mark({8, 8});
  tap(middleOfDisplay);
  EXPECT_EQ(tappedCell, (core::OffsetCoord{8, 8}));
}

// A player's picture covers the lower edge of the cell behind. A tap there is an order, which can't be taken
// back.
TEST_F(WarView, tapOnAPlayersForeheadChoosesThatPlayer) {
  const core::OffsetCoord enemy{7, 7}, cellBehind{7, 6}, cellBeside{6, 7};
  const Point placeOfEnemy = shownAt(enemy);
  const Point forehead = placeOfEnemy - Point{0, 36}, besideThePicture = placeOfEnemy - Point{36, 21};

  mark(cellBehind);
  tap(forehead);
  EXPECT_EQ(tappedCell, cellBehind) << "the enemy can't be chosen yet";

  mark(enemy);
  mark(cellBeside);
  tap(forehead);
  EXPECT_EQ(tappedCell, enemy);
  tap(shownAt(cellBehind));
  EXPECT_EQ(tappedCell, cellBehind) << "the middle of a cell should always belong to it";
  tap(besideThePicture);
  EXPECT_EQ(tappedCell, cellBeside);
}

// Taps on marked cells are reported, which shows where these cells are on the display of 800 x 600 points.
TEST_F(WarView, clanWarMapOnlyScrollsToCellsOutOfSight) {
  mark({8, 8});
  mark({0, 0});

  widget->reveal({7, 8});
  const Point middle{400, 300};  // where (8, 8) is shown at first
  tap(middle);
  EXPECT_EQ(tappedCell, (core::OffsetCoord{8, 8})) << "(7, 8) was visible, so the map shouldn't scroll";

  widget->reveal({0, 0});
  // The map stops as soon as the cell is only 40% of the width and 32% of the height away from the middle.
  const Point revealedCell = middle - Point{0.4 * 800, 0.32 * 600};
  tap(revealedCell);
  EXPECT_EQ(tappedCell, (core::OffsetCoord{0, 0}));
}

TEST_F(WarView, clanWarMapSurvivesALostGraphicsDeviceAndFollowsThePlayers) {
  const std::vector<std::uint32_t> before = picture();

  application.window()->loseDevice();
  EXPECT_TRUE(picture() == before);

  war.players[0].setTime(0.5);  // half of the way to the player's second cell
  EXPECT_FALSE(picture() == before) << "the player should be shown at another place";
}

TEST_F(WarView, clanWarMapShowsAPlannedMoveUpwards) {
  const std::vector<std::uint32_t> before = picture();
  ClanWarPlayer& player = war.players[1];  // who plans to stay in (6, 9)
  player.setMovementIntent(6, 8);
  EXPECT_GT(largestDifference(picture(), before), 100) << "an arrow should be visible";
}

// On the bright edge of the name's plate, the upper part of "Й" can't be seen, so it looks like "И".
TEST_F(WarView, namesOnAClanWarMapAreBelowTheEdgeOfTheirPlate) {
  gui::Symbol sign(gui, "asset_mc_clanwar_player");
  gui::TextField& name = sign.textField("lbl_name");
  name.setText("Й");
  const double topOfLetter = name.y + name.drawnBounds().y;
  constexpr double heightOfEdge = 13;
  EXPECT_GE(topOfLetter, heightOfEdge);
}

// Each player's sign shows the player's power. This one had more of it when the war began.
TEST_F(WarView, clanWarMapShowsThePowerAtTheSelectedTime) {
  war.players[3].setTime(0);
  const std::vector<std::uint32_t> withPresentPower = picture();  // signs are drawn again a moment later

  constexpr Seconds pulse{2 * std::numbers::pi / 3};  // everything else then looks the same again
  advanceGameClock(pulse);
  EXPECT_GT(largestDifference(picture(), withPresentPower), 3) << "not only rounding errors";
}

}  // namespace
}  // namespace lobby
