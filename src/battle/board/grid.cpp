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
constexpr std::array startSides{"bottom", "right", "top", "left"};  // in the order of Grid::startPoints

// Returns an attribute's value, or "" if the cell doesn't have this attribute.
std::string text(const pugi::xml_node& cell, const char* attribute) {
  return cell.attribute(attribute).value();
}

// Maps of dungeon rooms also list objects and the places where heroes enter as "cells".
bool isOfDungeon(const pugi::xml_node& cell) { return text(cell, "dungeon") == "true"; }
bool isStartMarker(const pugi::xml_node& cell) { return text(cell, "type") == "99"; }
bool isRoomObject(const pugi::xml_node& cell) { return isOfDungeon(cell) && !isStartMarker(cell); }
bool isUnitCell(const pugi::xml_node& cell) { return !isOfDungeon(cell) && text(cell, "type") == "0"; }
bool isSupportCell(const pugi::xml_node& cell) { return !isOfDungeon(cell) && text(cell, "type") == "1"; }

std::vector<pugi::xml_node> cellNodes(const pugi::xml_document& document) {
  std::vector<pugi::xml_node> cells;
  const pugi::xml_node map = document.document_element();
  for (const pugi::xml_node& group : map.children("cells")) {
    for (const pugi::xml_node& cell : group.children("cell")) cells.push_back(cell);
  }
  return cells;
}

RoomObject::Kind kindOfObject(const pugi::xml_node& cell) {
  const std::string name = text(cell, "name");
  const auto nameContains = [&](const char* word) { return name.find(word) != std::string::npos; };
  if (nameContains("key")) return RoomObject::key;
  if (name == "boss") return RoomObject::boss;
  if (name == "trigger") return RoomObject::trigger;
  if (nameContains("trap")) return RoomObject::trap;
  const bool isChest = text(cell, "chest") != "0";
  return isChest ? RoomObject::chest : RoomObject::tile;
}

// Reads the attributes of a map's cells. Errors name the map and the cell.
class CellReader {
 public:
  explicit CellReader(const std::string& mapName) : name_("map " + mapName), reader_(name_) {}

  // Without a default value, a missing attribute is an error.
  int integer(const pugi::xml_node& cell, const char* name, int least, int most,
              const char* defaultValue = "") const {
    const pugi::xml_attribute attribute = cell.attribute(name);
    const std::string value = attribute ? attribute.value() : defaultValue;
    return reader_.integer(nameOf(cell) + ", " + name, value, least, most);
  }
  double real(const pugi::xml_node& cell, const char* name, double defaultValue) const {
    const pugi::xml_attribute attribute = cell.attribute(name);
    if (!attribute) return defaultValue;
    return reader_.number(nameOf(cell) + ", " + name, attribute.value());
  }
  int coordinate(const pugi::xml_node& cell, const char* axis) const {
    return integer(cell, axis, -farthest, farthest);
  }
  // Whether both have the same position
  bool isAt(const pugi::xml_node& cell, const CellData& point) const {
    return point.x == coordinate(cell, "x") && point.y == coordinate(cell, "y");
  }
  int team(const pugi::xml_node& cell) const {
    return integer(cell, "team", /*least=*/0, /*most=*/1, /*defaultValue=*/"0");
  }
  // Maps contain the name of the element's picture, such as "ele_fire".
  static std::string element(const pugi::xml_node& cell) {
    const std::string picture = text(cell, "element");
    return picture.substr(picture.find('_') + 1);
  }
  CellData unitCell(const pugi::xml_node& cell) const {
    return {.x = coordinate(cell, "x"),
            .y = coordinate(cell, "y"),
            .type = CellData::FOR_UNITS,
            .team = team(cell),
            .element = element(cell),
            .encounters = text(cell, "encounters")};
  }
  CellData supportCell(const pugi::xml_node& cell) const {
    return {.x = coordinate(cell, "x"),
            .y = coordinate(cell, "y"),
            .type = CellData::FOR_SUPPORT,
            .team = team(cell)};
  }
  RoomObject object(const pugi::xml_node& cell) const;

 private:
  // Names the cell in error messages.
  static std::string nameOf(const pugi::xml_node& cell) {
    return "cell at byte " + std::to_string(cell.offset_debug());
  }
  static constexpr int farthest = 100'000;  // the largest coordinate that is accepted
  const std::string name_;
  const CheckedReader reader_;
};

// Reads an object of a dungeon room. Only its position is required; all other attributes have default values.
RoomObject CellReader::object(const pugi::xml_node& cell) const {
  RoomObject object;
  object.name = text(cell, "name");
  object.kind = kindOfObject(cell);
  object.x = coordinate(cell, "x");
  object.y = coordinate(cell, "y");
  object.type = integer(cell, "type", /*least=*/0, /*most=*/99, /*defaultValue=*/"0");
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
  const std::string& mapOfSession = game_.session.map_filename;
  if (game_.isDuel() || !mapOfSession.empty()) return mapOfSession;

  const std::string& mode = game_.current;
  const bridge::BattleRow* kindOfBattle = bridge::battleWithMode(mode);
  return kindOfBattle ? kindOfBattle->map : "";
}

void Grid::Create(const std::string& altMapName) {
  std::string name = altMapName;
  if (name.empty()) name = mapOfBattle();
  runtime::XmlPtr document;
  if (!name.empty()) document = game_.assetManager->xml(name);

  const bool isMissing = document == nullptr;
  if (isMissing && game_.isDuel()) {
    game_.application.log.write("There is no map " + name + ": " + defaultMap + " is used instead");
    name = defaultMap;
    document = game_.assetManager->xml(name);
  }
  if (!document) throw std::runtime_error("there is no map " + name);
  Read(name, *document);
}

void Grid::Read(const std::string& mapName, const pugi::xml_document& document) {
  Destroy();
  const CellReader reader(mapName);
  const std::vector<pugi::xml_node> cells = cellNodes(document);

  // Unit cells come first in `points`, because moves and replays refer to cells by their index.
  for (const pugi::xml_node& cell : cells) {
    if (isRoomObject(cell)) roomObjects.push_back(reader.object(cell));
    if (isUnitCell(cell)) points.push_back(reader.unitCell(cell));
  }

  // A start marker is at the same place as the unit cell that it marks. `points` contains no other cells yet.
  for (const pugi::xml_node& marker : cells) {
    std::vector<int>* cellsOfSide = startPointsFor(marker);
    if (!cellsOfSide) continue;  // this isn't a start marker
    for (std::size_t id = 0; id < points.size(); ++id) {
      const bool isMarked = reader.isAt(marker, points[id]);
      if (isMarked) cellsOfSide->push_back(static_cast<int>(id));
    }
  }

  for (const pugi::xml_node& cell : cells) {
    if (isSupportCell(cell)) points.push_back(reader.supportCell(cell));
  }
  // A damaged map file has no cells either.
  if (points.empty()) throw std::runtime_error("map " + mapName + " has no cells");
}

// Returns the list for the side of the room that the marker names, such as "left". Returns null if the cell
// isn't a start marker, or names no side.
std::vector<int>* Grid::startPointsFor(const pugi::xml_node& marker) {
  if (!isStartMarker(marker)) return nullptr;
  const std::string side = text(marker, "startpoint");
  for (std::size_t i = 0; i < startSides.size(); ++i) {
    if (side == startSides[i]) return &startPoints[i];
  }
  return nullptr;
}

void Grid::Destroy() {
  points.clear();
  for (auto& side : startPoints) side.clear();
  roomObjects.clear();
}

}  // namespace battle
