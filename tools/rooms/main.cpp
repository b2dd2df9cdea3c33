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

constexpr int pitch = 360;              // distance between neighbouring cells, in map units
constexpr int columnWidth = pitch / 4;  // of a drawing, in map units
constexpr int lineHeight = pitch / 2;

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
  const std::ptrdiff_t wordsLeft = words.end() - found;  // with the found one; 0 if there is none
  if (wordsLeft <= distance) return missing;
  return found[distance];
}
bool has(const Words& words, std::string_view word) { return std::ranges::find(words, word) != words.end(); }

// The meanings of each symbol of a drawing. Each begins with a kind of thing, followed by its attributes.
using Legend = std::map<char, std::vector<Words>>;

// Adds the symbols of a line to a drawing. `row` is the line's number in the file. It doesn't matter where
// the drawing begins, since the room is centred later.
void addLineOfDrawing(const std::string& text, int row, std::vector<Mark>& drawing) {
  const int length = static_cast<int>(text.size());
  for (int column = 0; column < length; ++column) {
    const char symbol = text[column];
    const bool isBlank = symbol == ' ';
    if (isBlank) continue;
    const Point place{column * columnWidth, row * lineHeight};
    drawing.push_back({symbol, place});
  }
}

// Adds a line of the legend, such as "n ground crypt". "nm ground crypt" gives two symbols the same meaning.
void addLineOfLegend(const std::string& text, Legend& legend) {
  std::istringstream words(text);
  std::string symbols;
  words >> symbols;
  Words meaning;
  std::string word;
  while (words >> word) meaning.push_back(word);
  if (meaning.empty()) throw std::runtime_error("'" + symbols + "' has no description");
  for (const char symbol : symbols) legend[symbol].push_back(meaning);
}

// Reads a drawing and its legend from a file. Lines that begin with a blank belong to the drawing, others to
// the legend, such as "n ground crypt" and "n tile tile_coffin": a symbol can have several meanings.
void read(const fs::path& file, Legend& legend, std::vector<Mark>& drawing) {
  std::ifstream in(file);
  if (!in) throw std::runtime_error("can't be read");
  Legend newEntries;
  std::string text;
  for (int row = 0; std::getline(in, text); ++row) {
    const bool isComment = text.starts_with("//");
    const bool isDrawing = text.empty() || text[0] == ' ';
    if (isComment) continue;
    if (isDrawing) {
      addLineOfDrawing(text, row, drawing);
    } else {
      addLineOfLegend(text, newEntries);
    }
  }
  // If a symbol has a meaning in all rooms already, the new one replaces it.
  for (const auto& [symbol, meanings] : newEntries) legend[symbol] = meanings;
}

// The map of a room, made from its drawing
class Room {
 public:
  // Makes the map from a drawing, whose symbols the legend explains.
  Room(Legend legend, std::vector<Mark> drawing) : legend_(std::move(legend)), drawing_(std::move(drawing)) {
    MoveOriginToCentre();
    // All cells are added first, since the paths of traps refer to them.
    for (const Mark& mark : drawing_) {
      const bool isCell = std::ranges::any_of(legend_[mark.symbol], hasCell);
      if (isCell) AddCell(mark);
    }
    for (const Mark& mark : drawing_) {
      for (const Words& meaning : legend_[mark.symbol]) AddThing(mark.at, meaning);
    }
  }
  void save(const fs::path& file) const {
    const bool isSaved = document_.save_file(file.c_str(), /*indent=*/" ");
    if (!isSaved) throw std::runtime_error("can't be written");
  }

 private:
  // Whether a thing is on a cell, which heroes can enter. `words` describe it, such as "enemy 03".
  static bool hasCell(const Words& words) {
    static const Words kinds{"floor", "element", "enemy", "boss", "goal", "note", "trigger", "saw", "spikes"};
    const std::string& kind = words[0];
    return has(kinds, kind);
  }

  // Moves the origin to the middle of all cells, including exits.
  void MoveOriginToCentre() {
    const auto isCellOrExit = [](const Words& meaning) { return hasCell(meaning) || meaning[0] == "exit"; };
    std::vector<int> xs, ys;
    for (const Mark& mark : drawing_) {
      const auto entry = legend_.find(mark.symbol);
      if (entry == legend_.end())
        throw std::runtime_error(std::string("'") + mark.symbol + "' isn't in the legend");
      const std::vector<Words>& meanings = entry->second;
      const bool counts = std::ranges::any_of(meanings, isCellOrExit);
      if (!counts) continue;
      xs.push_back(mark.at.x);
      ys.push_back(mark.at.y);
    }
    if (xs.empty()) throw std::runtime_error("no cells");

    const auto [left, right] = std::ranges::minmax(xs);
    const auto [top, bottom] = std::ranges::minmax(ys);
    const Point centre{(left + right) / 2, (top + bottom) / 2};
    for (Mark& mark : drawing_) mark.at = {mark.at.x - centre.x, mark.at.y - centre.y};
  }

  // Adds an element to a layer of the map. Maps call all of them cells, even scenery.
  static pugi::xml_node Put(pugi::xml_node layer, Point at) {
    pugi::xml_node cell = layer.append_child("cell");
    cell.append_attribute("x") = at.x;
    cell.append_attribute("y") = at.y;
    return cell;
  }

  // Adds a thing of the dungeon to a layer, such as "treasury".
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
    constexpr int UNIT_CELL = 0;  // a type of cell: units can stand there
    cell.append_attribute("type") = UNIT_CELL;

    // Cells have the same floor as the symbol ".", unless their own symbol names another one.
    const Words& plainCell = legend_['.'].at(0);  // such as "floor crypt"
    std::string floor = wordAfter(plainCell, "floor");
    for (const Words& meaning : legend_[mark.symbol]) {
      const std::string& ownFloor = wordAfter(meaning, "floor");
      const std::string& element = wordAfter(meaning, "element");
      const std::string& enemyClasses = wordAfter(meaning, "enemy");
      if (!ownFloor.empty()) floor = ownFloor;
      if (!element.empty()) cell.append_attribute("element") = ("ele_" + element).c_str();
      if (!enemyClasses.empty()) cell.append_attribute("encounters") = encountersOf(enemyClasses).c_str();
    }
    AddTile(ground_, mark.at, "floor_" + floor);
  }

  // Returns a flag for each class of enemies: "0101" for the classes "13".
  static std::string encountersOf(const std::string& classes) {
    std::string flags = "0000";
    for (const char digit : classes) {
      const int number = digit - '0';
      flags.at(static_cast<std::size_t>(number)) = '1';
    }
    return flags;
  }

  static constexpr int CENTRED = 5;  // a type of tile whose picture is centred

  // Adds a picture of the ground or of the scenery, such as "floor_crypt".
  pugi::xml_node AddTile(pugi::xml_node layer, Point at, const std::string& name, int type = CENTRED) {
    pugi::xml_node tile = Put(layer, at, name);
    tile.append_attribute("type") = type;
    tile.append_attribute("chest") = "0";
    return tile;
  }

  // `words` are such as "tile tile_coffin". They may end with "light STRENGTH RED:GREEN:BLUE RADIUS HEIGHT".
  void AddScenery(Point at, const Words& words) {
    const std::string& picture = words.at(1);
    pugi::xml_node tile = AddTile(things_, at, picture);
    if (!has(words, "light")) return;
    const std::string& strength = wordAfter(words, "light", 1);
    const std::string& color = wordAfter(words, "light", 2);
    const std::string& radius = wordAfter(words, "light", 3);
    const int height = std::stoi(wordAfter(words, "light", 4));
    const std::string x = std::to_string(at.x);
    const std::string y = std::to_string(at.y - height);
    // The last three fields turn on its flickering, flare and glow.
    const std::string light = x + "," + y + "," + strength + ",(" + color + ")," + radius + ",true,true,true";
    tile.append_attribute("light") = light.c_str();
  }

  // Returns the properties of a thing as a list of fields. Only those that rooms use are set.
  static std::string Properties(const Words& words, const std::string& pathOfCellIds = {}) {
    constexpr std::size_t GROUP = 0;
    constexpr std::size_t DELAY_OPENED = 2;
    constexpr std::size_t DELAY_CLOSED = 3;
    constexpr std::size_t IS_ACTIVE = 4;
    constexpr std::size_t IS_OUT = 5;
    constexpr std::size_t IS_VISIBLE = 6;
    constexpr std::size_t PATH = 8;
    constexpr std::size_t FOR_GROUPS = 15;
    constexpr std::size_t NUM_FIELDS = 26;
    std::array<std::string, NUM_FIELDS> fields;
    fields[GROUP] = wordAfter(words, "group");
    fields[DELAY_OPENED] = wordAfter(words, "opened");
    fields[DELAY_CLOSED] = wordAfter(words, "closed");
    fields[IS_ACTIVE] = has(words, "idle") ? "0" : "1";
    fields[IS_OUT] = has(words, "in") ? "0" : "1";  // whether a trap is extended at first
    fields[IS_VISIBLE] = "1";
    fields[PATH] = pathOfCellIds;
    fields[FOR_GROUPS] = wordAfter(words, "for");
    std::string joined = fields[0];
    for (std::size_t i = 1; i < fields.size(); ++i) joined += ";" + fields[i];
    return joined;
  }

  // Returns the first place where the drawing contains this symbol.
  Point placeOf(char symbol) const {
    const auto mark = std::ranges::find(drawing_, symbol, &Mark::symbol);
    if (mark == drawing_.end()) throw std::runtime_error(std::string("there is no '") + symbol + "'");
    return mark->at;
  }

  // Returns the number by which maps refer to the cell at this place.
  std::string cellIdAt(Point at) const {
    const auto cell = std::ranges::find(cells_, at);
    if (cell == cells_.end()) throw std::runtime_error("a trap's path leaves the floor");
    const auto index = cell - cells_.begin();
    return std::to_string(index);
  }

  // Returns the direction from one place to another: 0 is to the right, 90 down.
  static int degreesBetween(Point from, Point to) {
    const double radians = std::atan2(to.y - from.y, to.x - from.x);
    return static_cast<int>(std::lround(radians * 180 / std::numbers::pi));
  }

  // Adds pieces of a trap's track, each in the middle between two cells.
  void AddTrack(const std::string& name, Point from, Point to) {
    const int distanceX = to.x - from.x;
    const int distanceY = to.y - from.y;
    const int pieces = std::max(std::abs(distanceX), std::abs(distanceY)) / pitch;
    for (int i = 0; i < pieces; ++i) {
      const int halfPieces = 2 * i + 1;  // from the start to the middle of this piece
      const int x = from.x + distanceX * halfPieces / (2 * pieces);
      const int y = from.y + distanceY * halfPieces / (2 * pieces);
      pugi::xml_node piece = AddTile(ground_, {x, y}, name);
      piece.append_attribute("rotation") = degreesBetween(from, to);
    }
  }

  // Adds a trap: "saw abcd" runs in a circle from its own cell a through b, c and d, "saw ab" to and fro,
  // "launcher c" shoots arrows at the cell c, and "spikes" have no track.
  void AddTrap(Point at, const Words& words) {
    const bool isSaw = words[0] == "saw";
    const bool isLauncher = words[0] == "launcher";
    const bool hasTrack = (isSaw || isLauncher) && words.size() > 1;
    const std::string symbols = hasTrack ? words[1] : "";
    std::string cellIds;  // such as "4,12"
    Point last = at;
    for (const char symbol : symbols) {
      const Point next = placeOf(symbol);
      if (!cellIds.empty()) cellIds += ",";
      cellIds += cellIdAt(next);
      AddTrack(isSaw ? "track_saw" : "track_arrow", last, next);
      last = next;
    }
    const bool isCircle = symbols.size() > 2;
    if (isCircle) AddTrack("track_saw", last, at);

    std::string name = "trap_spike";
    if (isSaw) name = "trap_saw";
    if (isLauncher) name = "trap_arrows";
    pugi::xml_node trap = Put(things_, at, name);
    if (isLauncher) trap.append_attribute("rotation") = degreesBetween(at, last);
    trap.append_attribute("properties") = Properties(words, cellIds).c_str();
  }

  // Only walls above a floor show their front.
  void AddWall(Point at) {
    const Point below{at.x, at.y + pitch};
    AddTile(ground_, at, hasFloor(below) ? "floor_wall" : "floor_rock");
  }

  // Whether there is a floor at this place. All cells have one, and "ground" is floor without a cell.
  bool hasFloor(Point place) {
    const auto isFloor = [](const Words& meaning) { return hasCell(meaning) || meaning[0] == "ground"; };
    for (const Mark& mark : drawing_) {
      if (mark.at != place) continue;
      if (std::ranges::any_of(legend_[mark.symbol], isFloor)) return true;
    }
    return false;
  }

  // Adds a door in the wall, and the place in front of it where heroes enter the room.
  void AddDoor(Point at, const Words& words) {
    static const std::map<std::string, Point> stepsInwards{
        {"top", {0, pitch}}, {"right", {-pitch, 0}}, {"bottom", {0, -pitch}}, {"left", {pitch, 0}}};
    const std::string& side = words.at(1);
    const Point step = stepsInwards.at(side);
    const Point inFrontOfDoor{at.x + step.x, at.y + step.y};
    pugi::xml_node start = Put(board_, inFrontOfDoor);
    start.append_attribute("type") = 99;  // a starting place
    start.append_attribute("startpoint") = side.c_str();
    AddWall(at);
    AddTile(things_, at, "tile_door");
    constexpr int EXIT = 97;  // the type by which the game recognises exits
    AddTile(things_, at, "tile_exit", EXIT);
  }

  // Adds one of the meanings of a symbol, such as "exit top" or "tile tile_coffin".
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
      pugi::xml_node cell = Put(board_, at);
      cell.append_attribute("type") = 1;  // for support cards
    } else if (kind == "goal" || kind == "hoard") {
      pugi::xml_node treasury = Put(things_, at, "treasury");
      treasury.append_attribute("properties") = Properties(words).c_str();
    } else if (kind == "note") {
      pugi::xml_node note = Put(things_, at, "key");  // as maps call it: it shows the key to a puzzle
      note.append_attribute("key") = ("key_" + words.at(1)).c_str();
      note.append_attribute("properties") = Properties(words).c_str();
    } else if (kind == "trigger") {
      pugi::xml_node trigger = Put(things_, at, "trigger");
      trigger.append_attribute("w") = pitch;  // as large as a cell
      trigger.append_attribute("h") = pitch;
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
  // The map's layers, in this order
  pugi::xml_node board_ = map_.append_child("cells");
  pugi::xml_node ground_ = map_.append_child("cells");
  pugi::xml_node things_ = map_.append_child("cells");
};

}  // namespace

int main(int count, char** arguments) {
  if (count != 3) {
    std::fputs("usage: rooms FOLDER OUT_FOLDER\n", stderr);
    return 2;
  }
  fs::path file;  // the one that is being converted
  try {
    const fs::path folder = arguments[1];
    const fs::path out = arguments[2];
    Legend common;                // for all rooms
    std::vector<Mark> noDrawing;  // stays empty
    file = folder / "legend";
    read(file, common, noDrawing);
    fs::create_directories(out);
    for (const auto& entry : fs::directory_iterator(folder)) {
      if (entry.path().extension() != ".room") continue;
      file = entry.path();
      Legend legend = common;
      std::vector<Mark> drawing;
      read(file, legend, drawing);
      const Room room(legend, drawing);
      room.save(out / (file.stem().string() + ".xml"));
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s: %s\n", file.c_str(), error.what());
    return 1;
  }
}
