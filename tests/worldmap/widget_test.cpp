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
    widget->discoverable_clicked = [this](int x, int y, const Cell&) { note("discover", x, y); };
    widget->encounter_touched = [this](Cell, int x, int y, std::uint32_t slot, bool rises) {
      note(rises ? "revive" : "touch", x, y);
      EXPECT_EQ(slot, rises ? 0 : map->findEncounterCellIndex(x, y));
    };
    widget->object_picked = [this](const CustomObject& picked) {
      note("object", picked.cell.col, picked.cell.row);
    };
    widget->idle_clicked = [this](const Cell&) { isRefused = true; };
    application.stage.addChild(widget);
    EXPECT_EQ(reportOfTap(shownAt(32, 31)), "") << "the map isn't visible yet";
    awaitPictures(*widget);
  }
  void note(const std::string& what, int x, int y) {
    heard += what + " " + std::to_string(x) + " " + std::to_string(y) + ";";
  }
  // Returns where the middle of a cell is shown while the castle is in the middle of the display.
  Point shownAt(int x, int y) const { return centerOf({x, y}) - centerOf({32, 32}) + Point{400, 300}; }
  void put(int x, int y, Cell cell) { map->upsertStorageCell(x, y, cell.storageValue()); }
  std::string reportOfTap(Point place) {
    heard.clear();
    isRefused = false;
    tap(place);
    return heard;
  }
  void drag(const std::vector<Point>& way) {
    heard.clear();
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

  platform::OptionsManager options{application};
  runtime::PRNG rng{1};
  std::optional<Point> lastTarget;
  std::shared_ptr<WorldMapWidget> widget;
  std::shared_ptr<WorldMap> map;
  std::string heard;
  bool isRefused = false;
};

TEST_F(MapView, worldMapReportsWhatIsTapped) {
  open(CustomObject{{32, 33}, 1});
  const Cell chest{0, 1, 4, 1, 2, 0}, deadBoss{0, 1, 4, 2, 1, 0}, locked{0, 1, 3};
  put(33, 31, chest);
  put(31, 31, deadBoss);
  put(31, 32, locked);
  const struct {
    int x, y;
    const char* heard;
  } cases[] = {{32, 31, "discover 32 31;"},
               {33, 31, "touch 33 31;"},
               {32, 33, "object 32 33;"},
               {31, 31, ""},
               {31, 32, ""},
               {32, 32, ""},
               {32, 29, ""}};
  for (const auto& [x, y, expected] : cases) {
    EXPECT_EQ(reportOfTap(shownAt(x, y)), expected) << x << ", " << y;
    EXPECT_EQ(isRefused, *expected == 0) << x << ", " << y;
    movePointer(shownAt(x, y));
    EXPECT_EQ(application.stage.showsHand(), *expected != 0) << x << ", " << y;
  }
  widget->removeCustomObject();
  EXPECT_EQ(reportOfTap(shownAt(32, 33)), "discover 32 33;");
  EXPECT_EQ(reportOfTap({50, 50}) + std::to_string(isRefused), "0") << "the compass covers the field";
  widget->enableMouseEvents(false);
  EXPECT_EQ(reportOfTap(shownAt(32, 31)), "");
  widget->enableMouseEvents(true);
  EXPECT_EQ(reportOfTap(shownAt(32, 31)), "discover 32 31;");
}

// A boss's picture also covers the cells behind it.
TEST_F(MapView, bossCanBeTappedOnItsWholePicture) {
  open();
  const Cell boss{0, 1, 4, 1, 1, 0}, land{0, 1, 4, 0, 0, 0}, mine{0, 1, 4, 1, 3, 0};
  put(33, 31, boss);
  const Point face = shownAt(33, 31) - Point{0, 85};
  EXPECT_EQ(reportOfTap(face), "") << "the cell behind the boss is unexplored";
  put(33, 30, land);
  EXPECT_EQ(reportOfTap(face), "touch 33 31;");
  EXPECT_EQ(reportOfTap(shownAt(33, 30) - Point{0, 20}), "");
  put(33, 30, mine);
  EXPECT_EQ(reportOfTap(face), "touch 33 30;");
}

TEST_F(MapView, worldMapDistinguishesATapFromADrag) {
  open();
  const Point cell = shownAt(32, 31);
  drag({cell, cell + Point{9, 9}});
  EXPECT_EQ(heard, "discover 32 31;");
  drag({cell, cell + Point{10, 0}});
  EXPECT_EQ(heard, "");
  lastTarget.reset();
  widget->gotoCenter();
  drag({cell, cell + Point{31, 0}, cell});
  EXPECT_EQ(heard, "") << "a drag isn't a tap, even if it returns to the cell";
  drag({{100, 100}, {300, 150}});
  EXPECT_EQ(*lastTarget, centerOf({32, 32}) - (Point{200, 50}));
  drag({cell, {-5, 300}, cell});
  EXPECT_EQ(*lastTarget, centerOf({32, 32}) - (Point{200, 50})) << "the drag ended at the window's edge";
  EXPECT_EQ(heard, "");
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
  open(CustomObject{{33, 32}, 2});
  application.stage.press({400, 300});
  runFrame();
  for (const Point& point : std::vector<Point>{
           {393, 311}, {390, 311}, {150, 20}, {790, 590}, {5, 580}, {700, 10}, {20, 400}, {420, 250}}) {
    advanceGameClock(0.03s);
    movePointer(point);
    map->discoverTile(31, 32);
    widget->update();
  }
  for (int i = 0; i < 2; ++i) {  // finishes the current picture, and draws another one
    advanceGameClock(1s);
    widget->update();
  }
  const auto dragged = picture();
  application.window()->loseDevice();  // forces a complete redraw
  const auto anew = picture();
  int most = 0;
  for (std::size_t i = 0; i < anew.size(); ++i) {
    for (const int shift : {0, 8, 16}) {
      most = std::max(most, std::abs(int(anew[i] >> shift & 255) - int(dragged[i] >> shift & 255)));
    }
  }
  EXPECT_LE(most, 3) << "except for rounding errors";
}

TEST_F(MapView, closingTheMapKeepsOnlyItsPositionAndEncounterChances) {
  for (int visit = 0; visit < 10; ++visit) {
    open();
    if (visit == 0) {
      map->discoverTile(32, 31);
      widget->update();
      drag({{100, 100}, {300, 150}});
    }
    const std::weak_ptr<WorldMap> gone = map;
    widget->removeFromParent();
    const std::vector<std::uint32_t> saved = options.worldmap_encounter_generators;
    EXPECT_TRUE(std::ranges::equal(saved, map->extraChances()));
    widget.reset();
    map.reset();
    EXPECT_TRUE(gone.expired());
  }
  EXPECT_EQ(*lastTarget, centerOf({32, 32}) - (Point{200, 50}));
}

TEST_F(MapView, widgetWithoutAMapKeepsTheEncounterChances) {
  std::string log;
  application.log.sink = [&](const std::string& line) { log += line; };
  widget = std::make_shared<WorldMapWidget>(gui, options, rng, lastTarget);
  application.stage.addChild(widget);
  runFrame();
  widget->removeFromParent();
  EXPECT_NE(log.find("a map has to be filled"), log.npos) << log;
  EXPECT_EQ(std::vector<std::uint32_t>(options.worldmap_encounter_generators).size(), 3u);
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
  EXPECT_GE(height / dotsPerInch * 2.54, 0.8 - 1e-9);
  EXPECT_LE(height / dotsPerInch * 2.54, 1.7 + 1e-9);
}

struct WarView : GuiFixture {
  WarView() {
    map = widget->fillupClanwar(*war.map_raw);
    widget->tile_clicked = [this](int x, int y, const Cell&) { clicked = {x, y}; };
    application.stage.addChild(widget);
    awaitPictures(*widget);
  }
  ~WarView() override { widget->removeFromParent(); }
  std::vector<std::uint32_t> picture() {
    for (int i = 0; i < 30; ++i) widget->update();
    const auto shown = application.snapshot();
    return {shown->pixels(), shown->pixels() + shown->width() * shown->height()};
  }

  ClanWar war{runtime::Record::parse(std::ifstream(projectFolder() / "tests/worldmap/war.json"))};
  std::shared_ptr<WorldMapWidgetClanWar> widget =
      std::make_shared<WorldMapWidgetClanWar>(gui, war, std::vector<runtime::TexturePtr>());
  std::shared_ptr<WorldMap> map;
  core::OffsetCoord clicked;
};

TEST_F(WarView, onlyMarkedCellsOfAClanWarCanBeTapped) {
  tap({400, 300});
  EXPECT_EQ(clicked, core::OffsetCoord());
  map->putStorageCellUnsafe(8, 8, Cell{1, 0, Cell::STATE_CLANWAR_PASSABLE_SHOWN}.storageValue());
  tap({400, 300});
  EXPECT_EQ(clicked, (core::OffsetCoord{8, 8}));
}

TEST_F(WarView, clanWarMapOnlyScrollsToPlayersOutOfSight) {
  for (const core::OffsetCoord cell : {core::OffsetCoord{8, 8}, {0, 0}}) {
    map->putStorageCellUnsafe(cell.col, cell.row,
                              Cell{1, 0, Cell::STATE_CLANWAR_PASSABLE_SHOWN}.storageValue());
  }
  widget->reveal({7, 8});
  tap({400, 300});
  EXPECT_EQ(clicked, (core::OffsetCoord{8, 8})) << "the player was already visible";
  widget->reveal({0, 0});
  tap({80, 108});
  EXPECT_EQ(clicked, core::OffsetCoord());
}

TEST_F(WarView, clanWarMapSurvivesALostGraphicsDeviceAndFollowsThePlayers) {
  const auto before = picture();
  application.window()->loseDevice();
  EXPECT_TRUE(picture() == before);
  war.players[0].setTime(0.5);
  EXPECT_FALSE(picture() == before);
}

}  // namespace
}  // namespace lobby
