// worldmap [--seed 7] [--storage FILE] [--explored 400] [--goblin red]: a world to explore without a server.
// A tap discovers a cell, takes a chest or a mine, defeats a boss, or revives it. The file stores what was
// discovered.
// worldmap --war FILE.json: a clan war. A tap on a marked cell plans the next player's move to it.
// Keys: C goes to the castle, T replays the war, L loses the graphics device, which must not change the
// picture.
#include <fstream>
#include <limits>
#include <nlohmann/json.hpp>
#include <optional>

#include "core/cell.h"
#include "gui/gui.h"
#include "lobby/data/clan_war.h"
#include "lobby/rules/enums.h"
#include "lobby/worldmap/world_map_widget.h"
#include "lobby/worldmap/world_map_widget_clan_war.h"
#include "runtime/program.h"
#include "runtime/window.h"

namespace {

using core::Cell, core::CellWord;

struct Options {
  std::uint32_t seed = 7;
  int explored = 0;
  std::string storage, war;             // files; "" if not given
  std::optional<std::uint32_t> goblin;  // its element; not set if there is no goblin
};

// Returns the number of the element with this colour. Not set for other colours.
std::optional<std::uint32_t> elementOf(const std::string& color) {
  if (color == "red") return lobby::CardElementType::FIRE;
  if (color == "blue") return lobby::CardElementType::WATER;
  if (color == "green") return lobby::CardElementType::EARTH;
  if (color == "yellow") return lobby::CardElementType::AIR;
  return {};
}

// Reads the options that `help` describes. `arguments` are names and values in turn.
Options parse(const std::vector<std::string>& arguments) {
  Options options;
  for (std::size_t i = 0; i < arguments.size(); i += 2) {
    const std::string& name = arguments[i];
    const bool hasValue = i + 1 < arguments.size();
    const std::string value = hasValue ? arguments[i + 1] : "";
    if (name == "--seed") {
      options.seed = static_cast<std::uint32_t>(std::stoul(value));
    } else if (name == "--explored") {
      options.explored = std::stoi(value);
    } else if (name == "--storage") {
      options.storage = value;
    } else if (name == "--war") {
      options.war = value;
    } else if (name == "--goblin" && elementOf(value)) {
      options.goblin = elementOf(value);
    } else {
      throw runtime::WrongOption("unknown option or value: " + name + " " + value +
                                 "; --help lists the options");
    }
  }
  return options;
}

// Returns the whole content of the file.
std::string read(const std::string& file) {
  std::ifstream stream(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

// Stores the explored world, in place of a game server.
class Storage {
 public:
  explicit Storage(std::string file) : file_(std::move(file)) {
    const bool exists = std::ifstream(file_).is_open();
    if (exists) knownCells = CellWord::unpack(read(file_));
  }

  // Stores all cells that have changed on the map since the last call.
  void storeChanges(lobby::WorldMap& map) {
    const std::span<const std::uint32_t> queue = map.changes().storageQueue();  // slot, word, slot, word ...
    for (std::size_t i = 0; i < queue.size(); i += 2) {
      const std::uint32_t slot = queue[i];
      const std::uint32_t word = queue[i + 1];
      setWord(slot, word);
    }
    map.flushStorageQueue();
    save();
  }
  // Marks an encounter as used up, on the map and in the file, where the cell is the word number `slot`.
  void consumeEncounter(lobby::WorldMap& map, Cell cell, int x, int y, std::uint32_t slot) {
    cell.content = Cell::CONTENT_CONSUMED_ENCOUNTER;
    const std::uint32_t consumedCell = cell.storageValue();
    setWord(slot, CellWord::PackCellWithCoords(consumedCell, x, y));
    map.putStorageCellUnsafe(x, y, consumedCell);  // needn't be stored again
    save();
  }

  std::vector<std::uint32_t> knownCells;  // with their coordinates, in the order of their discovery

 private:
  // A word is a cell with its coordinates. If the slot is new, `knownCells` grows.
  void setWord(std::uint32_t slot, std::uint32_t word) {
    const bool isNew = slot >= knownCells.size();
    if (isNew) knownCells.resize(std::size_t{slot} + 1);
    knownCells[slot] = word;
  }
  void save() const {
    if (file_.empty()) return;  // the world is only kept until the program ends
    std::ofstream(file_, std::ios::binary) << CellWord::pack(knownCells);
  }

  const std::string file_;  // "" if the world isn't stored
};

// What the two kinds of map have in common
struct Program {
  explicit Program(runtime::Application& application)
      : application(application), http(application), loop(*application.clock, application.errors) {
    loop.clock.setGametime(1000);  // any time will do; in the game, the login sets it
    key = application.stage.keyDown.add([this](runtime::KeyEvent& event) { handleKey(event.code); });
    frame = application.stage.frame.add([this](double) {
      loop.frame();
      map().update();
    });
  }
  virtual ~Program() = default;

  virtual lobby::HexMapWidget& map() = 0;
  virtual void handleKey(int code) {
    if (code == 'C') map().gotoCenter();
    runtime::Window* window = application.window();  // null if the program only saves a picture
    if (code == 'L' && window) window->loseDevice();
  }

  runtime::Application& application;
  runtime::HttpClient http;
  core::FrameLoop loop;
  const core::Language language = core::Language::of(application.device.language);
  gui::Gui gui{application, http, loop, language};
  runtime::Listener key, frame;
};

// A player's own world
struct Exploration : Program {
  Exploration(runtime::Application& application, const Options& options)
      : Program(application), storage(options.storage), rng(options.seed + 1) {  // seed 0 gives only zeros
    settings.setAccountId("explorer", /*serverId=*/"");
    std::optional<lobby::CustomObject> goblin;  // stands on the map until it is tapped
    if (options.goblin) goblin = {.cell = {33, 30}, .element = *options.goblin};  // near the castle
    world = widget->fillupBossWorldmap(options.seed, storage.knownCells, /*boss_ressurection_allowed=*/true,
                                       goblin);

    widget->discoverable_clicked = [this](int x, int y, const Cell&) { discover(x, y); };
    widget->encounter_touched = [this](const Cell& cell, int x, int y, std::uint32_t slot) {
      takeEncounter(cell, x, y, slot);
    };
    widget->dead_boss_touched = [this](const Cell& cell, int x, int y) { reviveBoss(cell, x, y); };
    widget->object_picked = [this](const lobby::CustomObject&) { widget->removeCustomObject(); };

    for (int i = 0; i < options.explored; ++i) exploreNearest();
    application.stage.addChild(widget);
  }
  // Removes the widget before the settings are destroyed, since it uses them.
  ~Exploration() override { widget->removeFromParent(); }
  lobby::HexMapWidget& map() override { return *widget; }

  void discover(int x, int y) {
    world->discoverTile(x, y);
    storage.storeChanges(*world);
  }

  void reviveBoss(Cell cell, int x, int y) {
    world->ressurectBoss(cell, x, y);
    storage.storeChanges(*world);
  }

  // Takes a chest or a mine, or defeats a boss. `slot` is the cell's number in the storage.
  void takeEncounter(const Cell& cell, int x, int y, std::uint32_t slot) {
    const bool isBoss = cell.encounter == Cell::ENCOUNTER_BOSS;
    if (isBoss) world->unlockBossNeighbors(x, y);
    storage.storeChanges(*world);
    storage.consumeEncounter(*world, cell, x, y, slot);
  }

  // Discovers the nearest cell to the castle. If there is none left, defeats the nearest boss.
  void exploreNearest() {
    const auto isDiscoverable = [](const Cell& cell) { return cell.state == Cell::STATE_DISCOVERABLE; };
    const std::optional<core::OffsetCoord> place = nearestCell(isDiscoverable);
    if (place) {
      discover(place->col, place->row);
      return;
    }

    const auto hasBoss = [](const Cell& cell) {
      return cell.content == Cell::CONTENT_ENCOUNTER && cell.encounter == Cell::ENCOUNTER_BOSS;
    };
    const std::optional<core::OffsetCoord> bossPlace = nearestCell(hasBoss);
    if (!bossPlace) return;  // the whole world is known
    const auto [x, y] = *bossPlace;
    const Cell boss = Cell::Decode(world->storageCell(x, y));
    const std::uint32_t slot = world->changes().findEncounterCellIndex(x, y);
    takeEncounter(boss, x, y, slot);
  }

  // Returns the place nearest to the castle whose cell fits, or nothing. `fits` is a function that returns
  // whether a cell does.
  template <class Fits>
  std::optional<core::OffsetCoord> nearestCell(const Fits& fits) const {
    std::optional<core::OffsetCoord> nearest;
    double shortestDistance = std::numeric_limits<double>::infinity();
    for (int y = 0; y < world->size(); ++y) {
      for (int x = 0; x < world->size(); ++x) {
        const Cell cell = Cell::Decode(world->storageCell(x, y));
        if (!fits(cell)) continue;
        const core::OffsetCoord place{x, y};
        const double distance = lobby::distanceFromCenterWorldspace(place);
        if (distance >= shortestDistance) continue;
        nearest = place;
        shortestDistance = distance;
      }
    }
    return nearest;
  }

  Storage storage;
  runtime::PRNG rng;
  platform::OptionsManager settings{application};
  std::optional<runtime::Point> lastTarget;  // the view's position; not set before the first visit
  std::shared_ptr<lobby::WorldMap> world;
  std::shared_ptr<lobby::WorldMapWidget> widget =
      std::make_shared<lobby::WorldMapWidget>(gui, settings, rng, lastTarget);
};

// The field of a clan war
struct War : Program {
  War(runtime::Application& application, const std::string& file)
      : Program(application), war(runtime::parse(read(file))) {
    std::vector<runtime::TexturePtr> avatars;
    for (const lobby::ClanWarPlayer& player : war.players) avatars.push_back(gui.picture(player.avatar));
    widget = std::make_shared<lobby::WorldMapWidgetClanWar>(gui, war, avatars);
    if (!war.map_raw) throw std::runtime_error(file + " has no map");
    field = widget->fillupClanwar(*war.map_raw);
    widget->tile_clicked = [this](int x, int y, const Cell&) { planMove(x, y); };
    markTargets();
    application.stage.addChild(widget);
  }
  ~War() override { widget->removeFromParent(); }
  lobby::HexMapWidget& map() override { return *widget; }

  // Called when a marked cell is tapped. Plans the player's move to it, and continues with the next player.
  void planMove(int x, int y) {
    unmarkTargets();
    war.players[mover].setMovementIntent(x, y);
    mover = (mover + 1) % war.players.size();
    markTargets();
  }

  // Marks the cells around the next player. The map offers those that can be passed as targets of a move.
  void markTargets() { setMarksAround(nextLivingPlayer(), /*isMarked=*/true); }
  void unmarkTargets() { setMarksAround(nextLivingPlayer(), /*isMarked=*/false); }

  void setMarksAround(const lobby::ClanWarPlayer& player, bool isMarked) {
    const auto setMark = [&](int x, int y, Cell neighbor) {
      if (isMarked) {
        neighbor.state |= Cell::HIGHLIGHT_BIT;
      } else {
        neighbor.state &= ~Cell::HIGHLIGHT_BIT;
      }
      field->putStorageCellUnsafe(x, y, neighbor.storageValue());
    };
    const lobby::ClanWarPlayerState& state = player.state();
    field->scanTileNeighbors(state.x, state.y, setMark);
  }

  // Returns the player whose move is planned next, after skipping dead ones. If all are dead, returns any.
  const lobby::ClanWarPlayer& nextLivingPlayer() {
    for (std::size_t numSkipped = 0; numSkipped < war.players.size(); ++numSkipped) {
      const bool isAlive = !war.players[mover].dead();
      if (isAlive) break;
      mover = (mover + 1) % war.players.size();
    }
    return war.players[mover];
  }

  void handleKey(int code) override {
    Program::handleKey(code);
    if (code == 'T') replayWar();
  }

  // Shows all turns of the war within three seconds.
  void replayWar() {
    unmarkTargets();
    const auto showMoment = [this](double progress) {  // 0 to 1
      const double historyPosition = progress * war.turns_data_available;
      for (lobby::ClanWarPlayer& player : war.players) player.setTime(historyPosition);
      if (progress >= 1) markTargets();
    };
    constexpr double seconds = 3;
    loop.task.namedProcess("turn", showMoment, seconds);
  }

  lobby::ClanWar war;
  std::size_t mover = 0;  // index of the player whose move is planned next
  std::shared_ptr<lobby::WorldMapWidgetClanWar> widget;
  std::shared_ptr<lobby::WorldMap> field;
};

constexpr char help[] =
    "worldmap [OPTION VALUE]...\n"
    "Shows a world without a server. Tap a cell to discover it.\n\n"
    "  --seed 7              number from which the world is generated\n"
    "  --storage FILE        keeps what was discovered\n"
    "  --explored 400        number of cells that are already discovered\n"
    "  --goblin red          puts a red, blue, green or yellow goblin into the world\n"
    "  --war FILE.json       shows the map of a clan war instead\n";

std::shared_ptr<void> openMap(runtime::Application& application, const std::vector<std::string>& arguments) {
  const Options options = parse(arguments);
  if (!options.war.empty()) return std::make_shared<War>(application, options.war);
  return std::make_shared<Exploration>(application, options);
}

}  // namespace

int main(int argc, char** argv) { return runtime::runProgram(argc, argv, "worldmap", openMap, help); }
