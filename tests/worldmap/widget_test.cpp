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

// Parts of cells, as stored
constexpr std::uint32_t lockedState = 3, discoveredState = 4, encounterContent = 1, usedContent = 2,
                        bossEncounter = 1, chestEncounter = 2, mineEncounter = 3;

// The player's world, of which only the castle in the middle has been explored. Reports of taps name the
// event and the cell, such as "discover 32 31;".
struct MapView : OwnSettings, GuiFixture {
  explicit MapView(const std::filesystem::path& folder = applicationFolder()) : GuiFixture("Linux", folder) {
    options.setAccountId("tester");
    options.worldmap_encounter_generators = {1, 2, 3};  // as saved by an older version of the game
  }
  ~MapView() override {
    if (widget) widget->removeFromParent();
  }

  void open(std::optional<CustomObject> object = {}) {
    widget = std::make_shared<WorldMapWidget>(gui, options, rng, lastTarget);
    map = widget->fillupBossWorldmap(7, {}, false, object);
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
  void put(int x, int y, Cell cell) { map->upsertStorageCell(x, y, cell.storageValue()); }
  std::string reportOfTap(Point place) {
    reported.clear();
    uselessCellWasTapped = false;
    tap(place);
    return reported;
  }
  void drag(const std::vector<Point>& way) {
    reported.clear();
    application.stage.press(way.front());
    runFrame();
    for (const Point& point : way) movePointer(point);
    application.stage.release(way.back());
    runFrame();
  }
  std::vector<std::uint32_t> picture() {
    for (int i = 0; i < 30; ++i) widget->update();  // its textures are loaded one after another
    const auto shown = application.snapshot();
    return {shown->pixels(), shown->pixels() + shown->width() * shown->height()};
  }

  static constexpr core::OffsetCoord castle{32, 32};
  platform::OptionsManager options{application};
  runtime::PRNG rng{1};
  std::optional<Point> lastTarget;
  std::shared_ptr<WorldMapWidget> widget;
  std::shared_ptr<WorldMap> map;
  std::string reported;
  bool uselessCellWasTapped = false;
};

TEST_F(MapView, worldMapReportsWhatIsTapped) {
  const core::OffsetCoord objectCell{32, 33};
  open(CustomObject{objectCell, 1});
  put(33, 31,
      {.tile_id = 1, .state = discoveredState, .content = encounterContent, .encounter = chestEncounter});
  put(31, 31, {.tile_id = 1, .state = discoveredState, .content = usedContent, .encounter = bossEncounter});
  put(31, 32, {.tile_id = 1, .state = lockedState});
  const struct {
    const char* what;
    int x, y;
    const char* report;
  } cases[] = {{"unexplored cell beside the castle", 32, 31, "discover 32 31;"},
               {"chest", 33, 31, "touch 33 31;"},
               {"object", 32, 33, "object 32 33;"},
               {"dead boss", 31, 31, ""},
               {"locked cell", 31, 32, ""},
               {"castle", 32, 32, ""},
               {"fog", 32, 29, ""}};
  for (const auto& [what, x, y, expected] : cases) {
    const bool isUseful = *expected != 0;
    EXPECT_EQ(reportOfTap(shownAt(x, y)), expected) << what;
    EXPECT_EQ(uselessCellWasTapped, !isUseful) << what;
    movePointer(shownAt(x, y));
    EXPECT_EQ(application.stage.pointerTracker().showsHand(), isUseful) << what;
  }

  widget->removeCustomObject();
  EXPECT_EQ(reportOfTap(shownAt(32, 33)), "discover 32 33;") << "the object no longer covers its cell";
  EXPECT_EQ(reportOfTap({50, 50}), "") << "the compass covers the field";
  EXPECT_FALSE(uselessCellWasTapped) << "the compass covers the field";

  widget->enableMouseEvents(false);
  EXPECT_EQ(reportOfTap(shownAt(32, 31)), "");
  widget->enableMouseEvents(true);
  EXPECT_EQ(reportOfTap(shownAt(32, 31)), "discover 32 31;");
}

// A boss's picture also covers part of the cell behind it. Taps there are meant for the boss if that cell is
// explored and contains nothing to tap.
TEST_F(MapView, bossCanBeTappedOnItsWholePicture) {
  open();
  put(33, 31,
      {.tile_id = 1, .state = discoveredState, .content = encounterContent, .encounter = bossEncounter});
  const Point face = shownAt(33, 31) - Point{0, 85};  // in front of the cell (33, 30)
  EXPECT_EQ(reportOfTap(face), "") << "the cell behind the boss is unexplored";
  put(33, 30, {.tile_id = 1, .state = discoveredState});
  EXPECT_EQ(reportOfTap(face), "touch 33 31;") << "the cell behind the boss is empty";
  EXPECT_EQ(reportOfTap(shownAt(33, 30) - Point{0, 20}), "") << "this is above the boss";
  put(33, 30,
      {.tile_id = 1, .state = discoveredState, .content = encounterContent, .encounter = mineEncounter});
  EXPECT_EQ(reportOfTap(face), "touch 33 30;") << "there is a mine behind the boss";
}

// The pointer may move by less than 10 points during a tap. The map follows it, and saves in `lastTarget`
// which place is in the middle of the display.
TEST_F(MapView, worldMapDistinguishesATapFromADrag) {
  open();
  const Point cell = shownAt(32, 31);
  drag({cell, cell + Point{9, 9}});
  EXPECT_EQ(reported, "discover 32 31;");
  drag({cell, cell + Point{10, 0}});
  EXPECT_EQ(reported, "");

  lastTarget.reset();
  widget->gotoCenter();  // to the castle
  drag({cell, cell + Point{31, 0}, cell});
  EXPECT_EQ(reported, "") << "a drag isn't a tap, even if it returns to the cell";
  drag({{100, 100}, {100 + 200, 100 + 50}});
  EXPECT_EQ(*lastTarget, centerOf(castle) - (Point{200, 50}));
  const Point beyondTheEdge{-5, 300};
  drag({cell, beyondTheEdge, cell});
  EXPECT_EQ(*lastTarget, centerOf(castle) - (Point{200, 50})) << "leaving the window should end the drag";
  EXPECT_EQ(reported, "");
}

TEST_F(MapView, worldMapIgnoresTapsOnControlsAboveIt) {
  open();
  auto& control = application.stage.make<runtime::Container>();
  control.make<runtime::Image>(gui.picture("sign_plus"));
  control.setPosition(shownAt(32, 31));
  EXPECT_EQ(reportOfTap(shownAt(32, 31) + Point{5, 5}), "");
}

TEST_F(MapView, worldMapIsRestoredAfterTheGraphicsDeviceIsLost) {
  open(CustomObject{{33, 32}, 2});
  for (const auto& [x, y] : {std::pair{32, 31}, {33, 31}, {31, 32}}) map->discoverTile(x, y);
  const auto before = picture();
  application.window()->loseDevice();
  EXPECT_TRUE(picture() == before);
}

// While the map is dragged, most of the previous picture is reused, and clouds move less often.
TEST_F(MapView, worldMapAfterADragMatchesACompleteRedraw) {
  open(CustomObject{.cell = {33, 32}, .element = 2});  // beside the castle
  application.stage.press({400, 300});
  runFrame();
  for (const Point& point : std::vector<Point>{
           {393, 311}, {390, 311}, {150, 20}, {790, 590}, {5, 580}, {700, 10}, {20, 400}, {420, 250}}) {
    advanceGameClock(0.03s);
    movePointer(point);
    map->discoverTile(31, 32);  // the first call changes the picture during the drag
    widget->update();
  }
  for (int i = 0; i < 2; ++i) {  // finishes the current picture, and draws another one
    advanceGameClock(1s);
    widget->update();
  }
  const auto dragged = picture();
  application.window()->loseDevice();  // forces a complete redraw
  const auto redrawn = picture();
  int largestDifference = 0;
  for (std::size_t i = 0; i < redrawn.size(); ++i) {
    for (const int color : {0, 8, 16}) {  // the lowest bits of blue, green and red
      const int difference = int(redrawn[i] >> color & 255) - int(dragged[i] >> color & 255);
      largestDifference = std::max(largestDifference, std::abs(difference));
    }
  }
  EXPECT_LE(largestDifference, 3) << "except for rounding errors";
}

// The first visit changes the position and the chances. The others only open and close the map.
TEST_F(MapView, closingTheMapKeepsOnlyItsPositionAndEncounterChances) {
  for (int visit = 0; visit < 10; ++visit) {
    open();
    if (visit == 0) {
      map->discoverTile(32, 31);  // changes the chances of encounters
      widget->update();
      drag({{100, 100}, {100 + 200, 100 + 50}});
    }
    const std::weak_ptr<WorldMap> closedMap = map;
    widget->removeFromParent();
    const std::vector<std::uint32_t> savedChances = options.worldmap_encounter_generators;
    EXPECT_TRUE(std::ranges::equal(savedChances, map->extraChances()));
    widget.reset();
    map.reset();
    EXPECT_TRUE(closedMap.expired()) << "something still holds the map";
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
  EXPECT_NE(log.find("a map has to be filled"), log.npos) << log;
  EXPECT_EQ(std::vector<std::uint32_t>(options.worldmap_encounter_generators).size(), 3u)
      << "the three chances that were saved before";
}

struct WithoutPictures : LayoutFolder, MapView {
  WithoutPictures() : MapView(path) {}
};
TEST_F(WithoutPictures, worldMapOpensWithoutItsPicturesAndLogsThem) {
  std::string log;
  application.log.sink = [&](const std::string& line) { log += line; };
  open();
  widget->update();
  runFrame();
  EXPECT_NE(log.find("assets/worldmap/"), log.npos) << log;
}

struct Phone : GuiFixture {
  Phone() : GuiFixture("Android") {}
};
TEST_F(Phone, worldMapCellsAreLargeEnoughForFingers) {
  const Viewport viewport(application);
  const double dotsPerInch = application.device.dotsPerInch, height = TILE_HEIGHT_ws * viewport.scale();
  constexpr double centimetersPerInch = 2.54, tolerance = 1e-9;
  EXPECT_GE(height / dotsPerInch * centimetersPerInch, 0.8 - tolerance);
  EXPECT_LE(height / dotsPerInch * centimetersPerInch, 1.7 + tolerance);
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
    constexpr std::uint32_t grass = 1;
    const Cell marked{.setting_id = grass, .state = Cell::STATE_CLANWAR_PASSABLE_SHOWN};
    map->putStorageCellUnsafe(cell.col, cell.row, marked.storageValue());
  }
  std::vector<std::uint32_t> picture() {
    for (int i = 0; i < 30; ++i) widget->update();
    const auto shown = application.snapshot();
    return {shown->pixels(), shown->pixels() + shown->width() * shown->height()};
  }

  ClanWar war{runtime::Record::parse(std::ifstream(projectFolder() / "tests/worldmap/war.json"))};
  std::shared_ptr<WorldMapWidgetClanWar> widget =
      std::make_shared<WorldMapWidgetClanWar>(gui, war, std::vector<runtime::TexturePtr>());
  std::shared_ptr<WorldMap> map;
  core::OffsetCoord tappedCell;  // (0, 0) before the first tap
};

TEST_F(WarView, onlyMarkedCellsOfAClanWarCanBeTapped) {
  const Point middleOfDisplay{400, 300};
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
  EXPECT_EQ(tappedCell, (core::OffsetCoord{8, 8})) << "the player was already visible";
  widget->reveal({0, 0});
  tap(revealedCorner);
  EXPECT_EQ(tappedCell, (core::OffsetCoord{0, 0})) << "the upper left corner should be visible now";
}

TEST_F(WarView, clanWarMapSurvivesALostGraphicsDeviceAndFollowsThePlayers) {
  const auto before = picture();
  application.window()->loseDevice();
  EXPECT_TRUE(picture() == before);
  war.players[0].setTime(0.5);  // half of the way to the player's second cell
  EXPECT_FALSE(picture() == before);
}

}  // namespace
}  // namespace lobby
