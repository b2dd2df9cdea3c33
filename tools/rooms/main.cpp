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

constexpr int pitch = 360;                           // distance between neighbouring cells, in map units
constexpr int column = pitch / 4, line = pitch / 2;  // map units for each column and line of a drawing

struct Point {
  int x = 0, y = 0;
  bool operator==(const Point&) const = default;
};
struct Mark {
  char symbol;
  Point at;
};

using Words = std::vector<std::string>;  // of a line in the legend

// Returns the word that follows another one, such as "2" in "closed 2", or an empty string.
const std::string& after(const Words& words, std::string_view word, std::size_t place = 1) {
  static const std::string nothing;
  const auto found = std::ranges::find(words, word);
  const auto left = static_cast<std::size_t>(words.end() - found);
  return place < left ? found[static_cast<std::ptrdiff_t>(place)] : nothing;
}
bool has(const Words& words, std::string_view word) { return std::ranges::find(words, word) != words.end(); }

// The meanings of each symbol of a drawing. Each begins with a kind of thing, followed by its attributes.
using Legend = std::map<char, std::vector<Words>>;

// Reads a drawing and its legend from a file. Lines that begin with a blank belong to the drawing, the others
// to the legend.
void read(const fs::path& file, Legend& legend, std::vector<Mark>& drawing) {
  std::ifstream in(file);
  if (!in) throw std::runtime_error("can't be read");
  Legend own;
  int row = 0;
  for (std::string text; std::getline(in, text); ++row) {
    if (text.starts_with("//")) continue;
    if (text.empty() || text[0] == ' ') {
      for (int i = 0; i < static_cast<int>(text.size()); ++i)
        if (text[i] != ' ') drawing.push_back({text[i], {i * column, row * line}});
      continue;
    }
    std::istringstream line(text);
    std::string symbols;
    line >> symbols;
    const Words words{std::istream_iterator<std::string>(line), {}};
    if (words.empty()) throw std::runtime_error("'" + symbols + "' has no description");
    for (const char symbol : symbols) own[symbol].push_back(words);
  }
  for (auto& [symbol, meaning] : own) legend[symbol] = meaning;
}

class Room {
 public:
  Room(Legend legend, std::vector<Mark> drawing) : legend_(std::move(legend)), drawing_(std::move(drawing)) {
    Centre();
    for (const Mark& mark : drawing_) {
      for (const Words& words : legend_[mark.symbol])
        if (isCell(words)) AddCell(mark);
    }
    for (const Mark& mark : drawing_) {
      for (const Words& words : legend_[mark.symbol]) Add(mark.at, words);
    }
  }
  void save(const fs::path& file) const {
    if (!document_.save_file(file.c_str(), " ")) throw std::runtime_error("can't be written");
  }

 private:
  static bool isCell(const Words& words) {
    static const Words kinds{"floor", "element", "enemy", "boss", "goal", "note", "trigger", "saw", "spikes"};
    return has(kinds, words[0]);
  }

  // Moves the origin to the middle of all cells, including exits.
  void Centre() {
    std::vector<int> xs, ys;
    for (const Mark& mark : drawing_) {
      const auto meaning = legend_.find(mark.symbol);
      if (meaning == legend_.end())
        throw std::runtime_error(std::string("'") + mark.symbol + "' isn't in the legend");
      if (!std::ranges::any_of(meaning->second,
                               [](const Words& words) { return isCell(words) || words[0] == "exit"; }))
        continue;
      xs.push_back(mark.at.x);
      ys.push_back(mark.at.y);
    }
    if (xs.empty()) throw std::runtime_error("no cells");
    const auto [left, right] = std::ranges::minmax(xs);
    const auto [top, bottom] = std::ranges::minmax(ys);
    for (Mark& mark : drawing_) mark.at = {mark.at.x - (left + right) / 2, mark.at.y - (top + bottom) / 2};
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

  // A symbol can have several meanings, but its cell is added only once, with the attributes of all.
  void AddCell(const Mark& mark) {
    if (std::ranges::find(cells_, mark.at) != cells_.end()) return;
    cells_.push_back(mark.at);
    pugi::xml_node cell = Put(board_, mark.at);
    cell.append_attribute("type") = 0;
    std::string picture = after(legend_['.'].at(0), "floor");
    for (const Words& words : legend_[mark.symbol]) {
      if (const std::string& own = after(words, "floor"); !own.empty()) picture = own;
      if (const std::string& element = after(words, "element"); !element.empty())
        cell.append_attribute("element") = ("ele_" + element).c_str();
      if (const std::string& classes = after(words, "enemy"); !classes.empty()) {
        std::string code = "0000";
        for (const char number : classes) code.at(static_cast<std::size_t>(number - '0')) = '1';
        cell.append_attribute("encounters") = code.c_str();
      }
    }
    AddTile(ground_, mark.at, "floor_" + picture);
  }

  pugi::xml_node AddTile(pugi::xml_node layer, Point at, const std::string& name, int type = 5) {
    pugi::xml_node tile = Put(layer, at, name);
    tile.append_attribute("type") = type;
    tile.append_attribute("chest") = "0";
    return tile;
  }

  void AddScenery(Point at, const Words& words) {
    pugi::xml_node tile = AddTile(things_, at, words.at(1));
    if (!has(words, "light")) return;  // syntax: light STRENGTH RED:GREEN:BLUE RADIUS HEIGHT
    const int height = std::stoi(after(words, "light", 4));
    const std::string light = std::to_string(at.x) + "," + std::to_string(at.y - height) + "," +
                              after(words, "light") + ",(" + after(words, "light", 2) + ")," +
                              after(words, "light", 3) + ",true,true,true";
    tile.append_attribute("light") = light.c_str();
  }

  // Returns the properties of a thing as a list of fields. Only those that rooms use are set.
  static std::string Properties(const Words& words, const std::string& path = {}) {
    std::array<std::string, 26> fields;
    constexpr std::pair<const char*, std::size_t> values[] = {
        {"group", 0}, {"opened", 2}, {"closed", 3}, {"for", 15}};
    for (const auto& [word, place] : values) fields[place] = after(words, word);
    fields[4] = has(words, "idle") ? "0" : "1";
    fields[5] = has(words, "in") ? "0" : "1";
    fields[6] = "1";  // the thing is visible
    fields[8] = path;
    std::string text = fields[0];
    for (std::size_t i = 1; i < fields.size(); ++i) text += ";" + fields[i];
    return text;
  }

  Point Marked(char symbol) const {
    const auto mark = std::ranges::find(drawing_, symbol, &Mark::symbol);
    if (mark == drawing_.end()) throw std::runtime_error(std::string("there is no '") + symbol + "'");
    return mark->at;
  }
  std::string Id(Point at) const {
    const auto cell = std::ranges::find(cells_, at);
    if (cell == cells_.end()) throw std::runtime_error("a trap's path leaves the floor");
    return std::to_string(cell - cells_.begin());
  }
  void AddTrack(const std::string& name, Point from, Point to) {
    const double angle = std::atan2(to.y - from.y, to.x - from.x) * 180 / std::numbers::pi;
    const int pieces = std::max(std::abs(to.x - from.x), std::abs(to.y - from.y)) / pitch;
    for (int i = 0; i < pieces; ++i) {
      const auto between = [&](int start, int end) {
        return start + (end - start) * (2 * i + 1) / (2 * pieces);
      };
      AddTile(ground_, {between(from.x, to.x), between(from.y, to.y)}, name).append_attribute("rotation") =
          static_cast<int>(std::lround(angle));
    }
  }

  void AddTrap(Point at, const Words& words) {
    const std::string& way = words.size() > 1 && words[0] != "spikes" ? words[1] : "";
    std::string path;
    Point from = at;
    for (const char symbol : way) {
      const Point to = Marked(symbol);
      path += (path.empty() ? "" : ",") + Id(to);
      AddTrack(words[0] == "saw" ? "track_saw" : "track_arrow", from, to);
      from = to;
    }
    if (way.size() > 2) AddTrack("track_saw", from, at);
    pugi::xml_node trap = Put(things_, at,
                              words[0] == "saw"      ? "trap_saw"
                              : words[0] == "spikes" ? "trap_spike"
                                                     : "trap_arrows");
    if (words[0] == "launcher") {
      const double angle = std::atan2(from.y - at.y, from.x - at.x) * 180 / std::numbers::pi;
      trap.append_attribute("rotation") = static_cast<int>(std::lround(angle));
    }
    trap.append_attribute("properties") = Properties(words, path).c_str();
  }

  // Only walls above a floor show their front.
  void AddWall(Point at) {
    const bool isAbove = std::ranges::any_of(drawing_, [&](const Mark& mark) {
      return mark.at == Point{at.x, at.y + pitch} &&
             std::ranges::any_of(legend_[mark.symbol],
                                 [](const Words& words) { return isCell(words) || words[0] == "ground"; });
    });
    AddTile(ground_, at, isAbove ? "floor_wall" : "floor_rock");
  }

  void AddDoor(Point at, const Words& words) {
    static const std::map<std::string, Point> inwards{
        {"top", {0, pitch}}, {"right", {-pitch, 0}}, {"bottom", {0, -pitch}}, {"left", {pitch, 0}}};
    const std::string& side = words.at(1);
    const Point step = inwards.at(side);
    pugi::xml_node start = Put(board_, {at.x + step.x, at.y + step.y});
    start.append_attribute("type") = 99;
    start.append_attribute("startpoint") = side.c_str();
    AddWall(at);
    AddTile(things_, at, "tile_door");
    AddTile(things_, at, "tile_exit", 97);
  }

  void Add(Point at, const Words& words) {
    const std::string& kind = words[0];
    if (kind == "floor" || kind == "element" || kind == "enemy") return;
    if (kind == "saw" || kind == "spikes" || kind == "launcher") return AddTrap(at, words);
    if (kind == "exit") return AddDoor(at, words);
    if (kind == "wall") return AddWall(at);
    if (kind == "ground") return void(AddTile(ground_, at, "floor_" + words.at(1)));  // floor without a cell
    if (kind == "boss") {
      Put(things_, at, "boss");
    } else if (kind == "tile") {
      AddScenery(at, words);
    } else if (kind == "support") {
      Put(board_, at).append_attribute("type") = 1;
    } else if (kind == "goal" || kind == "hoard") {
      Put(things_, at, "treasury").append_attribute("properties") = Properties(words).c_str();
    } else if (kind == "note") {
      pugi::xml_node key = Put(things_, at, "key");
      key.append_attribute("key") = ("key_" + words.at(1)).c_str();
      key.append_attribute("properties") = Properties(words).c_str();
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
  if (count != 3) return std::fputs("usage: rooms FOLDER OUT_FOLDER\n", stderr), 2;
  fs::path file;
  try {
    const fs::path folder = arguments[1], out = arguments[2];
    Legend common;
    std::vector<Mark> none;
    read(file = folder / "legend", common, none);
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
    return std::fprintf(stderr, "%s: %s\n", file.c_str(), error.what()), 1;
  }
}
