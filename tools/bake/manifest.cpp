#include "manifest.h"

#include <fstream>
#include <map>
#include <regex>
#include <set>
#include <sstream>

#include "faults.h"

namespace {

// Reads a word such as "flame", or "flame=drawing" for a picture whose drawing has another name.
Picture readPlainPicture(const std::smatch& nameAndDrawing, const Picture& settings) {
  Picture picture = settings;
  picture.name = picture.clip = nameAndDrawing[1];
  picture.drawing = nameAndDrawing[2].matched ? nameAndDrawing[2] : nameAndDrawing[1];
  return picture;
}

// Reads a word such as "flame_[0000..0019]", or "flame_[0000..0018/3]" for every third number.
std::vector<Picture> readClip(const std::smatch& parts, const Picture& settings) {
  const int first = std::stoi(parts[2]), last = std::stoi(parts[3]);
  const int step = parts[4].matched ? std::stoi(parts[4]) : 1;
  if (last < first || step < 1) throw std::runtime_error("'" + parts.str() + "' contains no frames");

  const size_t numDigits = parts[2].length();
  std::vector<Picture> frames;
  for (int number = first; number <= last; number += step) {
    std::string digits = std::to_string(number);
    if (digits.size() < numDigits) digits.insert(0, numDigits - digits.size(), '0');
    Picture picture = settings;
    picture.clip = parts[1];
    picture.name = picture.drawing = picture.clip + digits;
    picture.frame = static_cast<int>(frames.size());
    picture.frames = (last - first) / step + 1;
    frames.push_back(picture);
  }
  return frames;
}

// Returns the pictures that one word of the manifest lists: a single one, or the frames of a clip.
std::vector<Picture> readPictures(const std::string& word, const Picture& settings) {
  static const std::regex plain(R"((\w+)(?:=(\w+))?)");
  static const std::regex clip(R"((\w+)\[(\d+)\.\.(\d+)(?:/(\d+))?\])");
  std::smatch match;
  if (std::regex_match(word, match, plain)) return {readPlainPicture(match, settings)};
  if (std::regex_match(word, match, clip)) return readClip(match, settings);
  throw std::runtime_error("'" + word + "' is not a valid name");
}

void readSize(const std::string& size, int& width, int& height) {
  char cross = 0;
  std::istringstream sides(size);
  if (!(sides >> width >> cross >> height) || cross != 'x' || width < 1 || height < 1)
    throw std::runtime_error("'" + size + "' is not a valid size");
}

// Reads the settings of a section's pictures, such as
//   [gui]                                           saved in the folder "gui", from drawings in "art/gui"
//   [gui from lobby/icons]                          the same, from drawings in "art/lobby/icons"
//   [worldmap/glow 1024x1024 1.5 texture from sun]  packed into the sheet "worldmap/glow"
// A sheet has a maximum size. Its duration in seconds and its file format, "texture", may be missing.
Picture readSection(const std::string& line) {
  std::istringstream words(line.substr(1, line.find(']') - 1));
  const auto takeWord = [&words] {
    std::string word;  // stays empty at the end of the line
    words >> word;
    return word;
  };
  Picture settings;
  settings.folder = takeWord();
  std::string word = takeWord();
  const bool isPacked = !word.empty() && word != "from";
  if (isPacked) {
    Sheet sheet;
    sheet.file = settings.folder;
    settings.folder.resize(sheet.file.rfind('/'));  // without the sheet's name
    readSize(word, sheet.width, sheet.height);
    const bool hasDuration = bool(words >> sheet.duration);
    if (!hasDuration) words.clear();  // otherwise, nothing more could be read
    word = takeWord();
    sheet.texture = word == "texture";
    if (sheet.texture) word = takeWord();
    settings.sheet = std::make_shared<Sheet>(sheet);
  }
  // Now, `word` is "from", and the folder of the drawings follows. Or else the line has ended.
  settings.source = takeWord();
  if (settings.source.empty()) settings.source = settings.folder;
  return settings;
}

// Adds a line's size, such as "90x80", and its look: how its pictures are drawn, shown and saved. Examples:
//   svg,quarter,added   an SVG drawing of the upper left quarter, mirrored into the others; shown as light
//   room,close,5A3CA8   a screen's background, zoomed in and lit in this colour; "room" has to come first
//   shard               a splinter of a card's portrait
Picture readLook(Picture picture, const std::string& size, const std::string& look) {
  static const std::map<std::string, bool Picture::*> flags = {
      {"painted", &Picture::painted},   {"opaque", &Picture::opaque},   {"avatar", &Picture::avatar},
      {"triangle", &Picture::triangle}, {"shard", &Picture::shard},     {"card", &Picture::card},
      {"room", &Picture::room},         {"quarter", &Picture::quarter}, {"added", &Picture::added}};
  readSize(size, picture.width, picture.height);
  std::istringstream words(look);
  for (std::string word; std::getline(words, word, ',');) {
    if (const auto flag = flags.find(word); flag != flags.end())
      picture.*flag->second = true;
    else if (picture.room && word == "close")
      picture.close = true;
    else if (picture.room && word.size() == 6)  // a colour
      picture.light = std::stoul(word, nullptr, 16);
    else if (!picture.room && word == "tinted")
      picture.tinted = true;
    else if (word != "svg")
      throw std::runtime_error("'" + word + "' is an unknown way to draw");
  }
  if (picture.triangle) picture.avatar = true;
  if (picture.room) picture.opaque = true;
  return picture;
}

// Returns a key that is equal for pictures that are loaded together: the lobby's, those of a folder beside
// the assets, or all of the battle's.
std::string loadingGroup(const Picture& picture) {
  if (picture.folder.starts_with("gui")) return "gui";
  if (picture.folder.starts_with("..")) return picture.folder;
  return "";
}

// Reports names that collide. Textures that are loaded together share one namespace, in which the frames of a
// clip are found by their prefix. Packed pictures aren't part of it.
void checkNames(std::vector<Picture> pictures, Faults& faults) {
  std::erase_if(pictures, [](const Picture& picture) { return picture.sheet != nullptr; });
  std::set<std::string> names;
  std::set<std::string> clipPrefixes;
  for (const Picture& picture : pictures) {
    const bool isNew = names.insert(picture.name).second;
    if (!isNew) faults.add(picture.name + ": listed twice");
    if (picture.frames > 1) clipPrefixes.insert(picture.clip);
  }
  for (const Picture& picture : pictures)
    for (const std::string& prefix : clipPrefixes)
      if (picture.clip != prefix && picture.name.starts_with(prefix))
        faults.add(picture.name + ": would play as a frame of the clip '" + prefix + "'");
}

// Adds the pictures of a line such as "90x80 svg,tinted coin flame_[0000..0019]".
void addPictures(const std::string& line, const Picture& section, std::vector<Picture>& pictures) {
  std::istringstream words(line);
  std::string size, look;
  words >> size >> look;
  const Picture settings = readLook(section, size, look);
  for (std::string word; words >> word;)
    for (const Picture& picture : readPictures(word, settings)) {
      pictures.push_back(picture);
      if (!picture.folder.ends_with("default_avatars")) continue;
      pictures.back().triangle = true;
      pictures.push_back(picture);  // each avatar also gets a square picture
      pictures.back().folder = "../square_avatars";
    }
}

}  // namespace

std::vector<Picture> readManifest(const std::filesystem::path& file) {
  std::ifstream in(file);
  if (!in) throw std::runtime_error(file.string() + ": can't be read");

  Faults faults;
  std::vector<Picture> pictures;
  Picture section;  // settings for all pictures of the current section
  int lineNumber = 0;
  for (std::string line; std::getline(in, line);) {
    ++lineNumber;
    const size_t start = line.find_first_not_of(" \t\r");
    if (start == std::string::npos || line[start] == '#') continue;
    try {
      if (line[start] == '[')
        section = readSection(line);
      else
        addPictures(line, section, pictures);
    } catch (const std::exception& error) {
      faults.add("manifest line " + std::to_string(lineNumber) + ": " + error.what());
    }
  }

  std::map<std::string, std::vector<Picture>> groups;
  for (const Picture& picture : pictures) groups[loadingGroup(picture)].push_back(picture);
  for (const auto& [_, group] : groups) checkNames(group, faults);
  faults.throwIfAny();
  return pictures;
}
