#include "battle/board/grid.h"

#include <stdexcept>

#include "battle/checked_reader.h"
#include "battle/game.h"
#include "battle/mode_traits.h"
#include "battle/replay_data.h"
#include "bridge/battle_kinds.h"
#include "runtime/assets.h"

namespace battle {

namespace {

constexpr const char* defaultMap = "l1_morv_5x5";
constexpr const char* startMarker = "99";
constexpr std::array startSides{"bottom", "right", "top", "left"};

std::string text(const pugi::xml_node& cell, const char* attribute) {
  return cell.attribute(attribute).value();
}

// Reads the cells of a map. Errors name the map and the cell.
class MapCells {
 public:
  explicit MapCells(const std::string& mapName) : name_("map " + mapName), map_(name_) {}

  int integer(const pugi::xml_node& cell, const char* attribute, int least, int most,
              const char* missing = "") const {
    const pugi::xml_attribute found = cell.attribute(attribute);
    return map_.integer(nameOf(cell) + ", " + attribute, std::string(found ? found.value() : missing), least,
                        most);
  }
  double real(const pugi::xml_node& cell, const char* attribute, double missing) const {
    const pugi::xml_attribute found = cell.attribute(attribute);
    return found ? map_.number(nameOf(cell) + ", " + attribute, found.value()) : missing;
  }
  int place(const pugi::xml_node& cell, const char* axis) const {
    return integer(cell, axis, -farthest, farthest);
  }
  int team(const pugi::xml_node& cell) const { return integer(cell, "team", 0, 1, "0"); }
  RoomObject object(const pugi::xml_node& cell) const;

 private:
  static std::string nameOf(const pugi::xml_node& cell) {
    return "cell at byte " + std::to_string(cell.offset_debug());
  }
  static constexpr int farthest = 100'000;
  const std::string name_;
  const CheckedReader map_;
};

RoomObject MapCells::object(const pugi::xml_node& cell) const {
  RoomObject object;
  object.name = text(cell, "name");
  const auto holds = [&](const char* word) { return object.name.find(word) != std::string::npos; };
  object.kind = holds("key")                 ? RoomObject::key
                : object.name == "boss"      ? RoomObject::boss
                : object.name == "trigger"   ? RoomObject::trigger
                : holds("trap")              ? RoomObject::trap
                : text(cell, "chest") == "0" ? RoomObject::tile
                                             : RoomObject::chest;
  object.x = place(cell, "x");
  object.y = place(cell, "y");
  object.type = integer(cell, "type", 0, 99, "0");
  object.scaleX = real(cell, "scalex", 1);
  object.scaleY = real(cell, "scaley", 1);
  object.rotation = real(cell, "rotation", 0);
  object.light = text(cell, "light");
  object.properties = text(cell, "properties");
  object.width = integer(cell, "w", 0, farthest, "0");
  object.height = integer(cell, "h", 0, farthest, "0");
  object.data = text(cell, "data");
  object.puzzle = text(cell, "key");
  object.source = name_ + ", " + nameOf(cell);
  return object;
}

}  // namespace

// Returns the name of the map that the session or the replay specifies. If the session specifies none, duels
// return "", and other battles the map of their mode.
std::string Grid::mapOfBattle() const {
  if (game_.traits().has(REPLAYED)) return game_.replay.map;
  const std::string& map = game_.session.map_filename;
  if (game_.isDuel() || !map.empty()) return map;
  const bridge::BattleRow* kind = bridge::battleWithMode(game_.current);
  return kind ? kind->map : "";
}

void Grid::Create(const std::string& altMapName) {
  std::string name = altMapName.empty() ? mapOfBattle() : altMapName;

  runtime::XmlPtr document = name.empty() ? nullptr : game_.assetManager->xml(name);
  if (!document && game_.isDuel()) {
    game_.application.log.write("There is no map " + name + ": " + defaultMap + " is used instead");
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
      if (text(cell, "type") != startMarker) roomObjects.push_back(cells.object(cell));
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
  // A damaged map file has no cells either.
  if (points.empty()) throw std::runtime_error("map " + mapName + " has no cells");
}

void Grid::Destroy() {
  points.clear();
  for (auto& side : startPoints) side.clear();
  roomObjects.clear();
}

}  // namespace battle
