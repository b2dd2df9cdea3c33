#include "manifest.h"

#include <fstream>
#include <map>
#include <regex>
#include <set>
#include <sstream>

#include "faults.h"
#include "files.h"

namespace {

// Reads a word such as "flame", or "flame=drawing" for a picture whose drawing has another name. `match`
// contains both names.
Picture readPlainPicture(const std::smatch& match, const Picture& settings) {
  const std::string name = match[1];
  const bool hasOtherDrawing = match[2].matched;
  Picture picture = settings;
  picture.name = name;
  picture.clip = name;
  picture.drawing = hasOtherDrawing ? match[2].str() : name;
  return picture;
}

// Reads a word such as "flame_[0000..0019]", or "flame_[0000..0018/3]" for every third number. `match`
// contains the prefix "flame_", both numbers, and the step.
std::vector<Picture> readClip(const std::smatch& match, const Picture& settings) {
  const std::string prefix = match[1];
  const int first = std::stoi(match[2]);
  const int last = std::stoi(match[3]);
  const int step = match[4].matched ? std::stoi(match[4]) : 1;
  if (last < first || step < 1) throw std::runtime_error("'" + match.str() + "' contains no frames");

  const int numFrames = (last - first) / step + 1;
  const size_t numDigits = match[2].length();  // numbers are as long as the first one, such as "0007"
  std::vector<Picture> frames;
  for (int frame = 0; frame < numFrames; ++frame) {
    std::string number = std::to_string(first + frame * step);
    while (number.size() < numDigits) number = "0" + number;

    Picture picture = settings;
    picture.clip = prefix;
    picture.name = prefix + number;
    picture.drawing = picture.name;
    picture.frame = frame;
    picture.frames = numFrames;
    frames.push_back(picture);
  }
  return frames;
}

// Returns the pictures that one word of the manifest lists: a single one, or the frames of a clip.
std::vector<Picture> readPictures(const std::string& word, const Picture& settings) {
  static const std::regex plainPicture(R"((\w+)(?:=(\w+))?)");            // such as "flame=drawing"
  static const std::regex clip(R"((\w+)\[(\d+)\.\.(\d+)(?:/(\d+))?\])");  // such as "flame_[00..18/3]"
  std::smatch match;
  if (std::regex_match(word, match, plainPicture)) return {readPlainPicture(match, settings)};
  if (std::regex_match(word, match, clip)) return readClip(match, settings);
  throw std::runtime_error("'" + word + "' is not a valid name");
}

// Reads a size such as "90x80".
void readSize(const std::string& size, int& width, int& height) {
  std::istringstream sides(size);
  char cross = 0;
  sides >> width >> cross >> height;
  const bool isValid = sides && cross == 'x' && width >= 1 && height >= 1;
  if (!isValid) throw std::runtime_error("'" + size + "' is not a valid size");
}

// Reads the settings of a section's pictures, such as
//   [gui]                                           saved in the folder "gui", from drawings in "art/gui"
//   [gui from lobby/icons]                          the same, from drawings in "art/lobby/icons"
//   [worldmap/glow 1024x1024 1.5 texture from sun]  packed into the sheet "worldmap/glow"
// A sheet has a maximum size. Its duration in seconds and its file format, "texture", may be missing.
Picture readSection(const std::string& line) {
  const size_t end = line.find(']');
  std::istringstream words(line.substr(1, end - 1));
  Picture settings;
  settings.folder = nextWord(words);
  std::string word = nextWord(words);
  const bool isPacked = !word.empty() && word != "from";
  if (isPacked) {
    Sheet sheet;
    sheet.file = settings.folder;
    const size_t lastSlash = sheet.file.rfind('/');
    settings.folder.resize(lastSlash);  // without the sheet's name
    readSize(word, sheet.width, sheet.height);
    const bool hasDuration = bool(words >> sheet.duration);
    if (!hasDuration) words.clear();  // otherwise, nothing more could be read

    word = nextWord(words);
    sheet.texture = word == "texture";
    if (sheet.texture) word = nextWord(words);
    settings.sheet = std::make_shared<Sheet>(sheet);
  }
  // Now, `word` is "from", and the folder of the drawings follows. Or else the line has ended.
  settings.source = nextWord(words);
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
  std::string word;
  while (std::getline(words, word, ',')) {
    const bool isColour = picture.room && word.size() == 6;  // such as "5A3CA8"
    if (flags.contains(word)) {
      bool Picture::*const flag = flags.at(word);  // a pointer such as &Picture::painted
      picture.*flag = true;
    } else if (picture.room && word == "close") {
      picture.close = true;
    } else if (isColour) {
      picture.light = std::stoul(word, nullptr, /*base=*/16);
    } else if (!picture.room && word == "tinted") {
      picture.tinted = true;
    } else if (word != "svg") {  // "svg" needs no flag
      throw std::runtime_error("'" + word + "' is an unknown way to draw");
    }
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
    const bool isClip = picture.frames > 1;
    if (isClip) clipPrefixes.insert(picture.clip);
  }

  for (const Picture& picture : pictures) {
    for (const std::string& prefix : clipPrefixes) {
      const bool isOwnPrefix = picture.clip == prefix;
      const bool looksLikeFrame = picture.name.starts_with(prefix);
      if (looksLikeFrame && !isOwnPrefix)
        faults.add(picture.name + ": would play as a frame of the clip '" + prefix + "'");
    }
  }
}

// Adds a picture. Players' avatars are added twice, as a triangle and as a square.
void addPicture(const Picture& picture, std::vector<Picture>& pictures) {
  const bool isAvatarOfPlayers = picture.folder.ends_with("default_avatars");
  if (!isAvatarOfPlayers) {
    pictures.push_back(picture);
    return;
  }

  Picture triangle = picture;
  triangle.triangle = true;
  pictures.push_back(triangle);

  Picture square = picture;
  square.folder = "../square_avatars";
  pictures.push_back(square);
}

// Adds the pictures of a line such as "90x80 svg,tinted coin flame_[0000..0019]".
void addPictures(const std::string& line, const Picture& section, std::vector<Picture>& pictures) {
  std::istringstream words(line);
  const std::string size = nextWord(words);
  const std::string look = nextWord(words);
  const Picture settings = readLook(section, size, look);
  std::string word;
  while (words >> word) {
    for (const Picture& picture : readPictures(word, settings)) addPicture(picture, pictures);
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
  std::string line;
  while (std::getline(in, line)) {
    ++lineNumber;
    const size_t start = line.find_first_not_of(" \t\r");
    const bool isEmpty = start == std::string::npos;
    if (isEmpty || line[start] == '#') continue;  // "#" begins a comment
    try {
      if (line[start] == '[') {
        section = readSection(line);
      } else {
        addPictures(line, section, pictures);
      }
    } catch (const std::exception& error) {
      faults.add("manifest line " + std::to_string(lineNumber) + ": " + error.what());
    }
  }

  std::map<std::string, std::vector<Picture>> groups;
  for (const Picture& picture : pictures) {
    const std::string key = loadingGroup(picture);
    groups[key].push_back(picture);
  }
  for (const auto& [key, group] : groups) checkNames(group, faults);
  faults.throwIfAny();
  return pictures;
}
