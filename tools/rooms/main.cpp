// rooms FOLDER OUT_FOLDER: converts the drawing of each dungeon room, FOLDER/NAME.room, into the map
// OUT_FOLDER/NAME.xml. FOLDER/legend explains the drawings.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <numbers>
#include <pugixml.hpp>
#include <sstream>
#include <stdexcept>
#include <vector>

namespace {

namespace fs = std::filesystem;

constexpr int pitch = 360;  // distance between neighbouring cells, in map units
constexpr int columnWidth = pitch / 4, lineHeight = pitch / 2;  // of a drawing, in map units

struct Point {
  int x = 0, y = 0;
  bool operator==(const Point&) const = default;
};
struct Mark {  // a symbol of the drawing
  char symbol;
  Point at;
};

using Words = std::vector<std::string>;  // of a line in the legend

// Returns the word that follows another one, such as "2" in "closed 2", or an empty string. `distance` is 2
// for the second word after it, and so on.
const std::string& wordAfter(const Words& words, std::string_view word, std::ptrdiff_t distance = 1) {
  static const std::string missing;
  const auto found = std::ranges::find(words, word);
  return words.end() - found > distance ? found[distance] : missing;
}
bool has(const Words& words, std::string_view word) { return std::ranges::find(words, word) != words.end(); }

// The meanings of each symbol of a drawing. Each begins with a kind of thing, followed by its attributes.
using Legend = std::map<char, std::vector<Words>>;

// Reads a drawing and its legend from a file. Lines that begin with a blank belong to the drawing, others to
// the legend, such as "n ground crypt" and "n tile tile_coffin": a symbol can have several meanings.
void read(const fs::path& file, Legend& legend, std::vector<Mark>& drawing) {
  std::ifstream in(file);
  if (!in) throw std::runtime_error("can't be read");
  Legend newEntries;
  int row = 0;  // in the file; it doesn't matter where the drawing begins, since the room is centred later
  for (std::string text; std::getline(in, text); ++row) {
    const bool isComment = text.starts_with("//"), isDrawing = text.empty() || text[0] == ' ';
    if (isComment) continue;
    if (isDrawing) {
      for (int i = 0; i < static_cast<int>(text.size()); ++i)
        if (text[i] != ' ') drawing.push_back({text[i], {i * columnWidth, row * lineHeight}});
    } else {
      std::istringstream words(text);
      std::string symbols;  // all with the same meaning
      words >> symbols;
      const Words meaning{std::istream_iterator<std::string>(words), {}};
      if (meaning.empty()) throw std::runtime_error("'" + symbols + "' has no description");
      for (const char symbol : symbols) newEntries[symbol].push_back(meaning);
    }
  }
  for (auto& [symbol, meanings] : newEntries) legend[symbol] = meanings;  // replaces the common meanings
}

class Room {
 public:
  Room(Legend legend, std::vector<Mark> drawing) : legend_(std::move(legend)), drawing_(std::move(drawing)) {
    MoveOriginToCentre();
    // All cells are added first, since the paths of traps refer to them.
    for (const Mark& mark : drawing_)
      if (std::ranges::any_of(legend_[mark.symbol], hasCell)) AddCell(mark);
    for (const Mark& mark : drawing_)
      for (const Words& meaning : legend_[mark.symbol]) AddThing(mark.at, meaning);  // ignores mere cells
  }
  void save(const fs::path& file) const {
    if (!document_.save_file(file.c_str(), " ")) throw std::runtime_error("can't be written");
  }

 private:
  static bool hasCell(const Words& words) {
    static const Words kinds{"floor", "element", "enemy", "boss", "goal", "note", "trigger", "saw", "spikes"};
    return has(kinds, words[0]);
  }

  // Moves the origin to the middle of all cells, including exits.
  void MoveOriginToCentre() {
    const auto isCellOrExit = [](const Words& meaning) { return hasCell(meaning) || meaning[0] == "exit"; };
    std::vector<int> xs, ys;
    for (const Mark& mark : drawing_) {
      const auto entry = legend_.find(mark.symbol);
      if (entry == legend_.end())
        throw std::runtime_error(std::string("'") + mark.symbol + "' isn't in the legend");
      if (std::ranges::any_of(entry->second, isCellOrExit)) {
        xs.push_back(mark.at.x);
        ys.push_back(mark.at.y);
      }
    }
    if (xs.empty()) throw std::runtime_error("no cells");
    const auto [left, right] = std::ranges::minmax(xs);
    const auto [top, bottom] = std::ranges::minmax(ys);
    const Point centre{(left + right) / 2, (top + bottom) / 2};
    for (Mark& mark : drawing_) mark.at = {mark.at.x - centre.x, mark.at.y - centre.y};
  }

  static pugi::xml_node Put(pugi::xml_node layer, Point at) {
    pugi::xml_node cell = layer.append_child("cell");
    cell.append_attribute("x") = at.x;
    cell.append_attribute("y") = at.y;
    return cell;
  }
  static pugi::xml_node Put(pugi::xml_node layer, Point at, const std::string& name) {
    pugi::xml_node cell = Put(layer, at);
    cell.append_attribute("dungeon") = "true";
    cell.append_attribute("name") = name.c_str();
    return cell;
  }

  // Adds a cell with all meanings of its symbol, such as "floor crypt", "element fire" and "enemy 03".
  void AddCell(const Mark& mark) {
    const bool isKnown = std::ranges::find(cells_, mark.at) != cells_.end();
    if (isKnown) return;
    cells_.push_back(mark.at);
    pugi::xml_node cell = Put(board_, mark.at);
    cell.append_attribute("type") = 0;
    std::string floor = wordAfter(legend_['.'].at(0), "floor");  // that of plain cells, unless it has its own
    for (const Words& meaning : legend_[mark.symbol]) {
      const std::string &ownFloor = wordAfter(meaning, "floor"), &element = wordAfter(meaning, "element"),
                        &enemyClasses = wordAfter(meaning, "enemy");
      if (!ownFloor.empty()) floor = ownFloor;
      if (!element.empty()) cell.append_attribute("element") = ("ele_" + element).c_str();
      if (!enemyClasses.empty()) cell.append_attribute("encounters") = encountersOf(enemyClasses).c_str();
    }
    AddTile(ground_, mark.at, "floor_" + floor);
  }

  // Returns a flag for each class of enemies: "0101" for the classes "13".
  static std::string encountersOf(const std::string& classes) {
    std::string flags = "0000";
    for (const char number : classes) flags.at(static_cast<std::size_t>(number - '0')) = '1';
    return flags;
  }

  static constexpr int CENTRED = 5;  // a type of tile whose picture is centred
  pugi::xml_node AddTile(pugi::xml_node layer, Point at, const std::string& name, int type = CENTRED) {
    pugi::xml_node tile = Put(layer, at, name);
    tile.append_attribute("type") = type;
    tile.append_attribute("chest") = "0";
    return tile;
  }

  void AddScenery(Point at, const Words& words) {
    pugi::xml_node tile = AddTile(things_, at, words.at(1));
    if (!has(words, "light")) return;  // syntax: light STRENGTH RED:GREEN:BLUE RADIUS HEIGHT
    const std::string &strength = wordAfter(words, "light", 1), &color = wordAfter(words, "light", 2),
                      &radius = wordAfter(words, "light", 3);
    const int height = std::stoi(wordAfter(words, "light", 4));
    // The last three fields turn on its flickering, flare and glow.
    const std::string light = std::to_string(at.x) + "," + std::to_string(at.y - height) + "," + strength +
                              ",(" + color + ")," + radius + ",true,true,true";
    tile.append_attribute("light") = light.c_str();
  }

  // Returns the properties of a thing as a list of fields. Only those that rooms use are set.
  static std::string Properties(const Words& words, const std::string& pathOfCellIds = {}) {
    constexpr std::size_t GROUP = 0, DELAY_OPENED = 2, DELAY_CLOSED = 3, IS_ACTIVE = 4, IS_OUT = 5,
                          IS_VISIBLE = 6, PATH = 8, FOR_GROUPS = 15, NUM_FIELDS = 26;
    std::array<std::string, NUM_FIELDS> fields;
    fields[GROUP] = wordAfter(words, "group");
    fields[DELAY_OPENED] = wordAfter(words, "opened");
    fields[DELAY_CLOSED] = wordAfter(words, "closed");
    fields[IS_ACTIVE] = has(words, "idle") ? "0" : "1";
    fields[IS_OUT] = has(words, "in") ? "0" : "1";
    fields[IS_VISIBLE] = "1";
    fields[PATH] = pathOfCellIds;
    fields[FOR_GROUPS] = wordAfter(words, "for");
    std::string joined = fields[0];
    for (std::size_t i = 1; i < fields.size(); ++i) joined += ";" + fields[i];
    return joined;
  }

  Point placeOf(char symbol) const {
    const auto mark = std::ranges::find(drawing_, symbol, &Mark::symbol);
    if (mark == drawing_.end()) throw std::runtime_error(std::string("there is no '") + symbol + "'");
    return mark->at;
  }
  std::string cellIdAt(Point at) const {
    const auto cell = std::ranges::find(cells_, at);
    if (cell == cells_.end()) throw std::runtime_error("a trap's path leaves the floor");
    return std::to_string(cell - cells_.begin());
  }
  static int degreesBetween(Point from, Point to) {
    const double radians = std::atan2(to.y - from.y, to.x - from.x);
    return static_cast<int>(std::lround(radians * 180 / std::numbers::pi));
  }

  // Adds pieces of a trap's track, each in the middle between two cells.
  void AddTrack(const std::string& name, Point from, Point to) {
    const int pieces = std::max(std::abs(to.x - from.x), std::abs(to.y - from.y)) / pitch;
    for (int i = 0; i < pieces; ++i) {
      const auto between = [&](int start, int end) {
        return start + (end - start) * (2 * i + 1) / (2 * pieces);
      };
      const Point middle{between(from.x, to.x), between(from.y, to.y)};
      AddTile(ground_, middle, name).append_attribute("rotation") = degreesBetween(from, to);
    }
  }

  // Adds a trap: "saw abcd" runs in a circle from its own cell a through b, c and d, "saw ab" to and fro,
  // "launcher c" shoots arrows at the cell c, and "spikes" have no track.
  void AddTrap(Point at, const Words& words) {
    const bool isSaw = words[0] == "saw", isLauncher = words[0] == "launcher";
    const bool hasTrack = (isSaw || isLauncher) && words.size() > 1;
    const std::string& symbols = hasTrack ? words[1] : "";
    std::string cellIds;  // such as "4,12"
    Point last = at;
    for (const char symbol : symbols) {
      const Point next = placeOf(symbol);
      cellIds += (cellIds.empty() ? "" : ",") + cellIdAt(next);
      AddTrack(isSaw ? "track_saw" : "track_arrow", last, next);
      last = next;
    }
    const bool isCircle = symbols.size() > 2;
    if (isCircle) AddTrack("track_saw", last, at);

    pugi::xml_node trap = Put(things_, at, isSaw ? "trap_saw" : isLauncher ? "trap_arrows" : "trap_spike");
    if (isLauncher) trap.append_attribute("rotation") = degreesBetween(at, last);
    trap.append_attribute("properties") = Properties(words, cellIds).c_str();
  }

  // Only walls above a floor show their front. All cells have a floor, and "ground" is floor without a cell.
  void AddWall(Point at) {
    const auto isFloor = [](const Words& meaning) { return hasCell(meaning) || meaning[0] == "ground"; };
    const Point below{at.x, at.y + pitch};
    const bool isAboveFloor = std::ranges::any_of(drawing_, [&](const Mark& mark) {
      return mark.at == below && std::ranges::any_of(legend_[mark.symbol], isFloor);
    });
    AddTile(ground_, at, isAboveFloor ? "floor_wall" : "floor_rock");
  }

  // Adds a door in the wall, and the place in front of it where heroes enter the room.
  void AddDoor(Point at, const Words& words) {
    static const std::map<std::string, Point> stepsInwards{
        {"top", {0, pitch}}, {"right", {-pitch, 0}}, {"bottom", {0, -pitch}}, {"left", {pitch, 0}}};
    const std::string& side = words.at(1);
    const Point step = stepsInwards.at(side);
    pugi::xml_node start = Put(board_, {at.x + step.x, at.y + step.y});
    start.append_attribute("type") = 99;  // a starting place
    start.append_attribute("startpoint") = side.c_str();
    AddWall(at);
    AddTile(things_, at, "tile_door");
    AddTile(things_, at, "tile_exit", /*type=*/97);
  }

  void AddThing(Point at, const Words& words) {
    const std::string& kind = words[0];
    const bool isOnlyCell = kind == "floor" || kind == "element" || kind == "enemy";
    if (isOnlyCell) return;  // AddCell has already added it
    if (kind == "saw" || kind == "spikes" || kind == "launcher") {
      AddTrap(at, words);
    } else if (kind == "exit") {
      AddDoor(at, words);
    } else if (kind == "wall") {
      AddWall(at);
    } else if (kind == "ground") {
      AddTile(ground_, at, "floor_" + words.at(1));  // floor without a cell
    } else if (kind == "boss") {
      Put(things_, at, "boss");
    } else if (kind == "tile") {
      AddScenery(at, words);
    } else if (kind == "support") {
      Put(board_, at).append_attribute("type") = 1;  // a cell for support cards
    } else if (kind == "goal" || kind == "hoard") {
      Put(things_, at, "treasury").append_attribute("properties") = Properties(words).c_str();
    } else if (kind == "note") {
      pugi::xml_node note = Put(things_, at, "key");  // as maps call it: it shows the key to a puzzle
      note.append_attribute("key") = ("key_" + words.at(1)).c_str();
      note.append_attribute("properties") = Properties(words).c_str();
    } else if (kind == "trigger") {
      pugi::xml_node trigger = Put(things_, at, "trigger");
      for (const char* side : {"w", "h"}) trigger.append_attribute(side) = pitch;
      trigger.append_attribute("data") = has(words, "opens") ? "Open" : "";
      trigger.append_attribute("properties") = Properties(words).c_str();
    } else {
      throw std::runtime_error("unknown object '" + kind + "'");
    }
  }

  Legend legend_;
  std::vector<Mark> drawing_;
  std::vector<Point> cells_;  // the index is the cell's id
  pugi::xml_document document_;
  pugi::xml_node map_ = document_.append_child("map");
  pugi::xml_node board_ = map_.append_child("cells"), ground_ = map_.append_child("cells"),
                 things_ = map_.append_child("cells");
};

}  // namespace

int main(int count, char** arguments) {
  if (count != 3) {
    std::fputs("usage: rooms FOLDER OUT_FOLDER\n", stderr);
    return 2;
  }
  fs::path file;  // the one that is being converted
  try {
    const fs::path folder = arguments[1], out = arguments[2];
    Legend common;
    std::vector<Mark> noDrawing;
    file = folder / "legend";
    read(file, common, noDrawing);
    fs::create_directories(out);
    for (const auto& entry : fs::directory_iterator(folder)) {
      if (entry.path().extension() != ".room") continue;
      file = entry.path();
      Legend legend = common;
      std::vector<Mark> drawing;
      read(file, legend, drawing);
      Room(legend, drawing).save(out / (file.stem().string() + ".xml"));
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s: %s\n", file.c_str(), error.what());
    return 1;
  }
}
