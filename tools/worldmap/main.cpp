// worldmap [--seed 7] [--storage FILE] [--explored 400] [--goblin red]: a world to explore without a server.
// A tap discovers a cell, takes a chest or a mine, defeats a boss, or revives it. The file stores what was
// discovered.
// worldmap --war FILE.json: a clan war. A tap on a marked cell plans the next player's move to it.
// Keys: C goes to the castle, T replays the war, L loses the graphics device, which must not change the
// picture.
#include <algorithm>
#include <cstdio>
#include <fstream>
#include <nlohmann/json.hpp>
#include <optional>

#include "core/cell.h"
#include "gui/gui.h"
#include "lobby/data/clan_war.h"
#include "lobby/worldmap/world_map_widget.h"
#include "lobby/worldmap/world_map_widget_clan_war.h"
#include "runtime/program.h"
#include "runtime/window.h"

namespace {

using core::Cell, core::CellWord;

struct Options {
  std::uint32_t seed = 7;
  int explored = 0;
  std::string storage, war;
  std::optional<std::uint32_t> goblin;
};

Options parse(const std::vector<std::string>& arguments) {
  Options options;
  for (std::size_t i = 0; i < arguments.size(); i += 2) {
    const std::string &name = arguments[i], value = i + 1 < arguments.size() ? arguments[i + 1] : "";
    const std::vector<std::string> colors{"red", "blue", "green", "yellow"};
    if (name == "--seed") {
      options.seed = static_cast<std::uint32_t>(std::stoul(value));
    } else if (name == "--explored") {
      options.explored = std::stoi(value);
    } else if (name == "--storage") {
      options.storage = value;
    } else if (name == "--war") {
      options.war = value;
    } else if (const auto color = std::find(colors.begin(), colors.end(), value);
               name == "--goblin" && color != colors.end()) {
      options.goblin = static_cast<std::uint32_t>(color - colors.begin());
    } else {
      throw runtime::WrongOption("unknown option or value: " + name + " " + value +
                                 "; --help lists the options");
    }
  }
  return options;
}

std::string read(const std::string& file) {
  std::ifstream stream(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

// Stores the explored world, in place of a game server.
class Storage {
 public:
  explicit Storage(std::string file) : file_(std::move(file)) {
    if (std::ifstream(file_)) words = CellWord::unpack(read(file_));
  }

  void commit(lobby::WorldMap& map) {
    const auto queue = map.storageQueue();
    for (std::size_t i = 0; i < queue.size(); i += 2) put(queue[i], queue[i + 1]);
    map.flushStorageQueue();
    save();
  }
  void consume(lobby::WorldMap& map, Cell cell, int x, int y, std::uint32_t slot) {
    cell.content = Cell::CONTENT_CONSUMED_ENCOUNTER;
    put(slot, CellWord::PackCellWithCoords(cell.storageValue(), x, y));
    map.putStorageCellUnsafe(x, y, cell.storageValue());
    save();
  }

  std::vector<std::uint32_t> words;

 private:
  void put(std::uint32_t slot, std::uint32_t word) {
    words.resize(std::max<std::size_t>(words.size(), slot + 1));
    words[slot] = word;
  }
  void save() const {
    if (!file_.empty()) std::ofstream(file_, std::ios::binary) << CellWord::pack(words);
  }

  const std::string file_;
};

struct Program {
  explicit Program(runtime::Application& application)
      : application(application), http(application), loop(*application.clock, application.errors) {
    loop.clock.setGametime(1000);
    key = application.stage.keyDown.add([this](runtime::KeyEvent& event) { press(event.code); });
    frame = application.stage.frame.add([this](double) {
      loop.frame();
      map().update();
    });
  }
  virtual ~Program() = default;

  virtual lobby::HexMapWidget& map() = 0;
  virtual void press(int code) {
    if (code == 'C') map().gotoCenter();
    if (code == 'L' && application.window()) application.window()->loseDevice();
  }

  runtime::Application& application;
  runtime::HttpClient http;
  core::FrameLoop loop;
  const core::Language language = core::Language::of(application.device.language);
  gui::Gui gui{application, http, loop, language};
  runtime::Listener key, frame;
};

struct Exploration : Program {
  Exploration(runtime::Application& application, const Options& options)
      : Program(application), storage(options.storage), rng(options.seed + 1) {
    settings.setAccountId("explorer");
    std::optional<lobby::CustomObject> goblin;
    if (options.goblin) goblin = {{33, 30}, *options.goblin};
    world = widget->fillupBossWorldmap(options.seed, storage.words, true, goblin);
    widget->discoverable_clicked = [this](int x, int y, const Cell&) {
      world->discoverTile(x, y);
      storage.commit(*world);
    };
    widget->encounter_touched = [this](Cell cell, int x, int y, std::uint32_t slot, bool rises) {
      if (rises) {
        world->ressurectBoss(cell, x, y);
        storage.commit(*world);
      } else {
        take(cell, x, y, slot);
      }
    };
    widget->object_picked = [this](const lobby::CustomObject&) { widget->removeCustomObject(); };
    for (int i = 0; i < options.explored; ++i) explore();
    application.stage.addChild(widget);
  }
  // Removes the widget before the settings are destroyed, since it uses them.
  ~Exploration() override { widget->removeFromParent(); }
  lobby::HexMapWidget& map() override { return *widget; }

  void take(const Cell& cell, int x, int y, std::uint32_t slot) {
    if (cell.encounter == Cell::ENCOUNTER_BOSS) world->unlockBossNeighbors(x, y);
    storage.commit(*world);
    storage.consume(*world, cell, x, y, slot);
  }

  // Discovers the nearest cell to the castle. If there is none left, defeats the nearest boss.
  void explore() {
    const auto nearest = [this](auto&& wanted) {
      std::optional<core::OffsetCoord> best;
      for (int y = 0; y < world->size(); ++y) {
        for (int x = 0; x < world->size(); ++x) {
          if (!wanted(Cell::Decode(world->storageCell(x, y)))) continue;
          const core::OffsetCoord here{x, y};
          if (!best ||
              lobby::distanceFromCenterWorldspace(here) < lobby::distanceFromCenterWorldspace(*best)) {
            best = here;
          }
        }
      }
      return best;
    };
    if (const auto open = nearest([](Cell cell) { return cell.state == Cell::STATE_DISCOVERABLE; })) {
      world->discoverTile(open->col, open->row);
      storage.commit(*world);
    } else if (const auto boss = nearest([](Cell cell) {
                 return cell.content == Cell::CONTENT_ENCOUNTER && cell.encounter == Cell::ENCOUNTER_BOSS;
               })) {
      const auto [x, y] = *boss;
      take(Cell::Decode(world->storageCell(x, y)), x, y, world->findEncounterCellIndex(x, y));
    }
  }

  Storage storage;
  runtime::PRNG rng;
  platform::OptionsManager settings{application};
  std::optional<runtime::Point> lastTarget;
  std::shared_ptr<lobby::WorldMap> world;
  std::shared_ptr<lobby::WorldMapWidget> widget =
      std::make_shared<lobby::WorldMapWidget>(gui, settings, rng, lastTarget);
};

struct War : Program {
  War(runtime::Application& application, const std::string& file)
      : Program(application), war(runtime::parse(read(file))) {
    std::vector<runtime::TexturePtr> pictures;
    for (const lobby::ClanWarPlayer& player : war.players) pictures.push_back(gui.picture(player.avatar));
    widget = std::make_shared<lobby::WorldMapWidgetClanWar>(gui, war, pictures);
    if (!war.map_raw) throw std::runtime_error(file + " has no map");
    field = widget->fillupClanwar(*war.map_raw);
    widget->tile_clicked = [this](int x, int y, const Cell&) {
      mark(false);
      war.players[actor].setMovementIntent(x, y);
      actor = (actor + 1) % war.players.size();
      mark(true);
    };
    mark(true);
    application.stage.addChild(widget);
  }
  ~War() override { widget->removeFromParent(); }
  lobby::HexMapWidget& map() override { return *widget; }

  // Marks the cells around the next living player, or removes the marks.
  void mark(bool shown) {
    for (std::size_t i = 0; i < war.players.size() && war.players[actor].dead(); ++i) {
      actor = (actor + 1) % war.players.size();
    }
    const lobby::ClanWarPlayerState& at = war.players[actor].state();
    field->scanTileNeighbors(at.x, at.y, [&](int x, int y, Cell cell) {
      cell.state = (cell.state & ~1u) | (shown ? 1 : 0);
      field->putStorageCellUnsafe(x, y, cell.storageValue());
    });
  }

  void press(int code) override {
    Program::press(code);
    if (code != 'T') return;
    mark(false);
    loop.task.namedProcess(
        "turn",
        [this](double progress) {
          for (lobby::ClanWarPlayer& player : war.players)
            player.setTime(progress * war.turns_data_available);
          if (progress >= 1) mark(true);
        },
        3);
  }

  lobby::ClanWar war;
  std::size_t actor = 0;
  std::shared_ptr<lobby::WorldMapWidgetClanWar> widget;
  std::shared_ptr<lobby::WorldMap> field;
};

}  // namespace

int main(int argc, char** argv) {
  const auto scene = [](runtime::Application& application,
                        const std::vector<std::string>& arguments) -> std::shared_ptr<void> {
    const Options options = parse(arguments);
    if (!options.war.empty()) return std::make_shared<War>(application, options.war);
    return std::make_shared<Exploration>(application, options);
  };
  return runtime::runProgram(
      argc, argv, "worldmap", scene,
      "worldmap [OPTION VALUE]...\n"
      "Shows a world without a server. Tap a cell to discover it.\n\n"
      "  --seed 7              number from which the world is generated\n"
      "  --storage FILE        keeps what was discovered\n"
      "  --explored 400        number of cells that are already discovered\n"
      "  --goblin red          puts a red, blue, green or yellow goblin into the world\n"
      "  --war FILE.json       shows the map of a clan war instead\n");
}
