#include "battle/board/grid.h"

#include <stdexcept>

#include "battle/game.h"
#include "battle/intake.h"
#include "battle/mode_traits.h"
#include "battle/replay_data.h"
#include "runtime/assets.h"

namespace battle {

namespace {

constexpr const char* defaultMap = "l1_morv_5x5";
constexpr const char* startMarker = "99";
constexpr std::array startSides{"bottom", "right", "top", "left"};

std::string text(const pugi::xml_node& cell, const char* attribute) {
  return cell.attribute(attribute).value();
}

// Reads the cells of one map, and names map and cell when something is wrong with them.
class MapCells {
 public:
  explicit MapCells(const std::string& mapName) : map_("map " + mapName) {}

  int integer(const pugi::xml_node& cell, const char* attribute, int least, int most,
              const char* missing = "") const {
    const pugi::xml_attribute found = cell.attribute(attribute);
    return map_.whole("cell at byte " + std::to_string(cell.offset_debug()) + ", " + attribute,
                      std::string(found ? found.value() : missing), least, most);
  }
  int place(const pugi::xml_node& cell, const char* axis) const {
    return integer(cell, axis, -farthest, farthest);
  }
  int team(const pugi::xml_node& cell) const { return integer(cell, "team", 0, 1, "0"); }

 private:
  static constexpr int farthest = 100'000;
  const Intake map_;
};

}  // namespace

void Grid::Create(const std::string& altMapName) {
  std::string name = game_.traits().map;
  if (game_.isDuel())
    name = game_.current == GameMode::REPLAY ? game_.replay.map : game_.session.map_filename;
  if (!altMapName.empty()) name = altMapName;

  runtime::XmlPtr document = name.empty() ? nullptr : game_.assetManager->xml(name);
  if (!document && game_.isDuel()) {
    game_.application.log.write("There is no map " + name + ": " + defaultMap + " takes its place");
    name = defaultMap;
    document = game_.assetManager->xml(name);
  }
  if (!document) throw std::runtime_error("there is no map " + name);
  Read(name, *document);
}

void Grid::Read(const std::string& mapName, const pugi::xml_document& document) {
  Destroy();
  const MapCells cells(mapName);
  const auto forEach = [&](auto&& use) {
    for (const auto& group : document.document_element().children("cells")) {
      for (const auto& cell : group.children("cell")) use(cell);
    }
  };

  forEach([&](const pugi::xml_node& cell) {
    const bool isObject = text(cell, "dungeon") == "true";
    if (isObject) {
      ReadObject(cell);
    } else if (text(cell, "type") == "0") {
      points.push_back({cells.place(cell, "x"), cells.place(cell, "y"), 0, cells.team(cell),
                        text(cell, "element"), text(cell, "encounters")});
    }
  });
  forEach([&](const pugi::xml_node& cell) {
    if (text(cell, "type") != startMarker) return;
    for (std::size_t side = 0; side < startSides.size(); ++side) {
      if (text(cell, "startpoint") != startSides[side]) continue;
      for (std::size_t i = 0; i < points.size(); ++i) {
        if (points[i].x == cells.place(cell, "x") && points[i].y == cells.place(cell, "y")) {
          startPoints[side].push_back(static_cast<int>(i));
        }
      }
    }
  });
  forEach([&](const pugi::xml_node& cell) {
    if (text(cell, "dungeon") == "true" || text(cell, "type") != "1") return;
    points.push_back({cells.place(cell, "x"), cells.place(cell, "y"), 1, cells.team(cell), "", ""});
  });
  // So is a map whose file is broken.
  if (points.empty()) throw std::runtime_error("map " + mapName + " has no cells");
}

void Grid::ReadObject(const pugi::xml_node& cell) {
  RoomObject object;
  object.name = text(cell, "name");
  const auto holds = [&](const char* word) { return object.name.find(word) != std::string::npos; };
  if (holds("key")) {
    object.kind = RoomObject::key;
  } else if (object.name == "boss") {
    object.kind = RoomObject::boss;
  } else if (object.name == "trigger") {
    object.kind = RoomObject::trigger;
  } else if (holds("trap")) {
    object.kind = RoomObject::trap;
  } else if (text(cell, "type") == startMarker) {
    return;
  } else {
    object.kind = text(cell, "chest") == "0" ? RoomObject::tile : RoomObject::chest;
  }
  object.x = cell.attribute("x").as_int();
  object.y = cell.attribute("y").as_int();
  object.type = cell.attribute("type").as_int();
  object.scaleX = cell.attribute("scalex").as_double(1);
  object.scaleY = cell.attribute("scaley").as_double(1);
  object.rotation = cell.attribute("rotation").as_double();
  object.light = text(cell, "light");
  object.properties = text(cell, "properties");
  object.width = cell.attribute("w").as_int();
  object.height = cell.attribute("h").as_int();
  object.data = text(cell, "data");
  object.puzzle = text(cell, "key");
  roomObjects.push_back(std::move(object));
}

void Grid::Destroy() {
  points.clear();
  for (auto& side : startPoints) side.clear();
  roomObjects.clear();
}

}  // namespace battle
