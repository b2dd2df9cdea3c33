#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <nlohmann/json.hpp>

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

// The player's world, of which only the castle in the middle has been explored: the cell (32, 32). Reports of
// taps name the event and the cell, such as "discover 32 31;".
struct MapView : OwnSettings, GuiFixture {
  explicit MapView(const std::filesystem::path& folder = applicationFolder()) : GuiFixture("Linux", folder) {
    options.setAccountId("tester");
    options.worldmap_encounter_generators = {1, 2, 3};  // as saved by an older version of the game
  }
  ~MapView() override {
    if (widget) widget->removeFromParent();
  }

  // Opens the map, with an object on one of its cells if `object` is set.
  void open(std::optional<CustomObject> object = {}) {
    widget = std::make_shared<WorldMapWidget>(gui, options, rng, lastTarget);
    map = widget->fillupBossWorldmap(/*tile_seed=*/7, /*storage=*/{}, /*boss_ressurection_allowed=*/false,
                                     object);
    widget->discoverable_clicked = [this](int x, int y, const Cell&) { report("discover", x, y); };
    widget->encounter_touched = [this](Cell, int x, int y, std::uint32_t slot, bool rises) {
      report(rises ? "revive" : "touch", x, y);
      EXPECT_EQ(slot, rises ? 0 : map->findEncounterCellIndex(x, y));
    };
    widget->object_picked = [this](const CustomObject& picked) {
      report("object", picked.cell.col, picked.cell.row);
    };
    widget->idle_clicked = [this](const Cell&) { uselessCellWasTapped = true; };
    application.stage.addChild(widget);
    EXPECT_EQ(reportOfTap(shownAt(32, 31)), "") << "the map isn't visible yet";
    awaitPictures(*widget);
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

  // Taps a place on the display, and returns what the map has reported.
  std::string reportOfTap(Point place) {
    reported.clear();
    uselessCellWasTapped = false;
    tap(place);
    return reported;
  }
  // Touches the first point, moves to the others, and releases the last one. Returns what the map has
  // reported.
  std::string reportOfDrag(const std::vector<Point>& way) {
    reported.clear();
    application.stage.press(way.front());
    runFrame();
    for (const Point& point : way) movePointer(point);
    application.stage.release(way.back());
    runFrame();
    return reported;
  }
  std::vector<std::uint32_t> picture() { return pictureOf(application, *widget); }

  static constexpr core::OffsetCoord castle{32, 32};
  platform::OptionsManager options{application};
  runtime::PRNG rng{1};
  std::optional<Point> lastTarget;  // the place on the map that is in the middle of the display
  std::shared_ptr<WorldMapWidget> widget;
  std::shared_ptr<WorldMap> map;
  std::string reported;
  bool uselessCellWasTapped = false;
};

TEST_F(MapView, worldMapReportsWhatIsTapped) {
  open(CustomObject{.cell = {32, 33}, .element = 1});
  putEncounter(33, 31, chest);
  putDeadBoss(31, 31);
  putLockedCell(31, 32);

  const struct {
    const char* what;
    int x, y;
    const char* report;
  } cases[] = {{"unexplored cell beside the castle", 32, 31, "discover 32 31;"},
               {"chest", 33, 31, "touch 33 31;"},
               {"object", 32, 33, "object 32 33;"},
               {"dead boss, which can't be revived now", 31, 31, ""},
               {"locked cell", 31, 32, ""},
               {"castle", 32, 32, ""},
               {"fog", 32, 29, ""}};
  for (const auto& [what, x, y, expected] : cases) {
    SCOPED_TRACE(what);
    const bool isUseful = expected != std::string();
    EXPECT_EQ(reportOfTap(shownAt(x, y)), expected);
    EXPECT_EQ(uselessCellWasTapped, !isUseful);

    movePointer(shownAt(x, y));
    EXPECT_EQ(application.stage.pointerTracker().showsHand(), isUseful);
  }

  const Point compass{50, 50};
  EXPECT_EQ(reportOfTap(compass), "");
  EXPECT_FALSE(uselessCellWasTapped) << "the compass covers the cell";

  widget->removeCustomObject();
  EXPECT_EQ(reportOfTap(shownAt(32, 33)), "discover 32 33;") << "the object no longer covers its cell";

  widget->enableMouseEvents(false);
  EXPECT_EQ(reportOfTap(shownAt(32, 31)), "");
  widget->enableMouseEvents(true);
  EXPECT_EQ(reportOfTap(shownAt(32, 31)), "discover 32 31;");
}

// A boss's picture also covers part of the cell behind it. Taps there are meant for the boss if that cell is
// explored and contains nothing to tap.
TEST_F(MapView, bossCanBeTappedOnItsWholePicture) {
  open();
  putEncounter(33, 31, boss);
  const Point face = shownAt(33, 31) - Point{0, 85};  // in front of the cell (33, 30)
  EXPECT_EQ(reportOfTap(face), "") << "the cell behind the boss is unexplored";

  putEmptyCell(33, 30);
  EXPECT_EQ(reportOfTap(face), "touch 33 31;") << "the cell behind the boss is empty";
  const Point aboveTheBoss = shownAt(33, 30) - Point{0, 20};
  EXPECT_EQ(reportOfTap(aboveTheBoss), "");

  putEncounter(33, 30, mine);
  EXPECT_EQ(reportOfTap(face), "touch 33 30;") << "there is a mine behind the boss";
}

// The pointer may move by less than 10 points during a tap.
TEST_F(MapView, worldMapDistinguishesATapFromADrag) {
  open();
  const Point cell = shownAt(32, 31);

  EXPECT_EQ(reportOfDrag({cell, cell + Point{9, 9}}), "discover 32 31;");
  EXPECT_EQ(reportOfDrag({cell, cell + Point{10, 0}}), "");

  widget->gotoCenter();  // to the castle, since the map has been dragged
  EXPECT_EQ(reportOfDrag({cell, cell + Point{31, 0}, cell}), "")
      << "a drag isn't a tap, even if it returns to the cell";
}

TEST_F(MapView, worldMapFollowsADragUntilItLeavesTheWindow) {
  open();
  const Point start{100, 100}, way{200, 50};
  const Point placeAfterTheDrag = centerOf(castle) - way;

  reportOfDrag({start, start + way});
  EXPECT_EQ(*lastTarget, placeAfterTheDrag);

  const Point unexploredCell = shownAt(32, 31) + way;  // since the map has moved
  const Point beyondTheEdge{-5, 300};
  EXPECT_EQ(reportOfDrag({unexploredCell, beyondTheEdge, unexploredCell}), "");
  EXPECT_EQ(*lastTarget, placeAfterTheDrag) << "leaving the window should end the drag";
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
  open(CustomObject{.cell = {33, 32}, .element = 2});
  map->discoverTile(32, 31);
  map->discoverTile(33, 31);
  map->discoverTile(31, 32);
  const std::vector<std::uint32_t> before = picture();

  application.window()->loseDevice();

  EXPECT_TRUE(picture() == before);
}

// While the map is dragged, most of the previous picture is reused, and clouds move less often.
TEST_F(MapView, worldMapAfterADragMatchesACompleteRedraw) {
  open(CustomObject{.cell = {33, 32}, .element = 2});  // beside the castle

  const Point start{400, 300};
  const std::vector<Point> way{{393, 311}, {390, 311}, {150, 20}, {790, 590},
                               {5, 580},   {700, 10},  {20, 400}, {420, 250}};
  application.stage.press(start);
  runFrame();
  for (const Point& point : way) {
    advanceGameClock(0.03s);
    movePointer(point);
    map->discoverTile(31, 32);  // the first call changes the picture during the drag
    widget->update();
  }
  for (int i = 0; i < 2; ++i) {  // finishes the current picture, and draws another one
    advanceGameClock(1s);
    widget->update();
  }

  const std::vector<std::uint32_t> dragged = picture();
  application.window()->loseDevice();  // forces a complete redraw
  const std::vector<std::uint32_t> redrawn = picture();
  EXPECT_LE(largestDifference(redrawn, dragged), 3) << "except for rounding errors";
}

// What the player hasn't found for long becomes likelier. The map saves these chances when it is closed.
TEST_F(MapView, closingTheMapKeepsOnlyItsPositionAndEncounterChances) {
  const auto close = [this] {
    const std::weak_ptr<WorldMap> closedMap = map;
    widget->removeFromParent();
    const std::vector<std::uint32_t> savedChances = options.worldmap_encounter_generators;
    EXPECT_TRUE(std::ranges::equal(savedChances, map->extraChances()));
    widget.reset();
    map.reset();
    EXPECT_TRUE(closedMap.expired()) << "something still holds the map";
  };

  open();
  map->discoverTile(32, 31);  // changes the chances of encounters
  widget->update();
  reportOfDrag({{100, 100}, {100 + 200, 100 + 50}});
  close();

  for (int visit = 0; visit < 9; ++visit) {
    open();
    close();
  }
  EXPECT_EQ(*lastTarget, centerOf(castle) - (Point{200, 50}))
      << "the position should be that of the first visit";
}

// When a widget is removed, it saves the chances of its map.
TEST_F(MapView, widgetWithoutAMapKeepsTheEncounterChances) {
  std::string log;
  application.log.sink = [&](const std::string& line) { log += line; };
  widget = std::make_shared<WorldMapWidget>(gui, options, rng, lastTarget);
  application.stage.addChild(widget);
  runFrame();

  widget->removeFromParent();

  EXPECT_THAT(log, testing::HasSubstr("a map has to be filled"));
  const std::vector<std::uint32_t> savedChances = options.worldmap_encounter_generators;
  EXPECT_EQ(savedChances.size(), 3u) << "the three chances that were saved before";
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

struct Phone : GuiFixture {
  Phone() : GuiFixture("Android") {}
};
TEST_F(Phone, worldMapCellsAreLargeEnoughForFingers) {
  const Viewport viewport(application);
  const double heightInDots = TILE_HEIGHT_ws * viewport.scale();
  const double heightInInches = heightInDots / application.device.dotsPerInch;
  const double centimeters = heightInInches * 2.54;

  constexpr double roundingError = 1e-9;
  EXPECT_GE(centimeters, 0.8 - roundingError);
  EXPECT_LE(centimeters, 1.7 + roundingError);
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

TEST_F(WarView, clanWarMapOnlyScrollsToPlayersOutOfSight) {
  const Point middleOfDisplay{400, 300}, revealedCorner{80, 108};
  mark({8, 8});  // in the middle of the display
  mark({0, 0});

  widget->reveal({7, 8});
  tap(middleOfDisplay);
  EXPECT_EQ(tappedCell, (core::OffsetCoord{8, 8}))
      << "the map shouldn't scroll, since (7, 8) was already visible";

  widget->reveal({0, 0});
  tap(revealedCorner);
  EXPECT_EQ(tappedCell, (core::OffsetCoord{0, 0})) << "the upper left corner should be visible now";
}

TEST_F(WarView, clanWarMapSurvivesALostGraphicsDeviceAndFollowsThePlayers) {
  const std::vector<std::uint32_t> before = picture();

  application.window()->loseDevice();
  EXPECT_TRUE(picture() == before);

  war.players[0].setTime(0.5);  // half of the way to the player's second cell
  EXPECT_FALSE(picture() == before) << "the player should be shown at another place";
}

}  // namespace
}  // namespace lobby
