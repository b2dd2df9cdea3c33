#include "manifest.h"

#include <fstream>
#include <map>
#include <regex>
#include <set>
#include <sstream>

#include "faults.h"

namespace {

// The pictures that one word of the manifest lists: a single one, such as "flame", one whose drawing has
// another name, as in "flame=drawing", or the frames of "flame_[0000..0019]".
std::vector<Picture> expand(const std::string& word, const Picture& like) {
  static const std::regex clip(R"((\w+)\[(\d+)\.\.(\d+)(?:/(\d+))?\])");
  static const std::regex plain(R"((\w+)(?:=(\w+))?)");
  std::smatch match;
  if (std::regex_match(word, match, plain)) {
    Picture picture = like;
    picture.name = picture.clip = match[1];
    picture.drawing = match[match[2].matched ? 2 : 1];
    return {picture};
  }
  if (!std::regex_match(word, match, clip)) throw std::runtime_error("'" + word + "' is not a valid name");

  const int first = std::stoi(match[2]), last = std::stoi(match[3]),
            step = match[4].matched ? std::stoi(match[4]) : 1;
  if (last < first || step < 1) throw std::runtime_error("'" + word + "' contains no frames");
  std::vector<Picture> pictures;
  for (int number = first; number <= last; number += step) {
    const std::string digits = std::to_string(number);
    Picture picture = like;
    picture.clip = match[1];
    picture.name = picture.clip +
                   std::string(match[2].length() - std::min<size_t>(match[2].length(), digits.size()), '0') +
                   digits;
    picture.drawing = picture.name;
    picture.frame = static_cast<int>(pictures.size());
    picture.frames = (last - first) / step + 1;
    pictures.push_back(picture);
  }
  return pictures;
}

void readSize(const std::string& size, int& width, int& height) {
  char cross = 0;
  std::istringstream sides(size);
  if (!(sides >> width >> cross >> height) || cross != 'x' || width < 1 || height < 1)
    throw std::runtime_error("'" + size + "' is not a valid size");
}

// Reads what a section sets for its pictures: "[folder]", or "[folder/sheet 1024x1024 1.5]" for pictures that
// are packed together. "from FOLDER" at the end names the folder of their drawings.
Picture readSection(const std::string& line) {
  std::istringstream words(line.substr(1, line.find(']') - 1));
  Picture like;
  Sheet sheet;
  std::string size;
  words >> like.folder;
  if (words >> size && size != "from") {
    sheet.file = like.folder;
    like.folder.resize(like.folder.rfind('/'));
    readSize(size, sheet.width, sheet.height);
    words >> sheet.duration;
    words.clear();
    words >> size;
    if (size == "texture") {
      sheet.texture = true;
      size.clear();
      words >> size;
    }
    like.sheet = std::make_shared<Sheet>(sheet);
  }
  if (!(words >> like.source)) like.source = like.folder;
  return like;
}

Picture readKind(Picture picture, const std::string& size, const std::string& kinds) {
  readSize(size, picture.width, picture.height);
  std::istringstream words(kinds);
  for (std::string word; std::getline(words, word, ',');) {
    if (word == "painted")
      picture.painted = true;
    else if (word == "opaque")
      picture.opaque = true;
    else if (word == "avatar")
      picture.avatar = true;
    else if (word == "triangle")
      picture.avatar = picture.triangle = true;
    else if (word == "shard")
      picture.shard = true;
    else if (word == "card")
      picture.card = true;
    else if (word == "room")
      picture.room = picture.opaque = true;
    else if (picture.room && word == "close")
      picture.close = true;
    else if (picture.room && word.size() == 6)
      picture.light = std::stoul(word, nullptr, 16);
    else if (word == "quarter")
      picture.quarter = true;
    else if (word == "tinted")
      picture.tinted = true;
    else if (word == "added")
      picture.added = true;
    else if (word != "svg")
      throw std::runtime_error("'" + word + "' is an unknown way to draw");
  }
  return picture;
}

// Returns a key that is equal for pictures that are loaded together: the lobby's, those of a folder beside
// the assets, or all of the battle's.
std::string loadedWith(const Picture& picture) {
  return picture.folder.starts_with("gui") ? "gui" : picture.folder.starts_with("..") ? picture.folder : "";
}

// Reports names that collide. Textures that are loaded together share one namespace, in which the frames of a
// clip are found by their prefix. Packed pictures aren't part of it.
void checkNames(std::vector<Picture> pictures, Faults& faults) {
  std::erase_if(pictures, [](const Picture& picture) { return picture.sheet != nullptr; });
  std::set<std::string> names;
  std::map<std::string, const Picture*> clips;
  for (const Picture& picture : pictures) {
    if (!names.insert(picture.name).second) faults.add(picture.name + ": listed twice");
    if (picture.frames > 1) clips.emplace(picture.clip, &picture);
  }
  for (const Picture& picture : pictures)
    for (const auto& [prefix, first] : clips)
      if (picture.clip != prefix && picture.name.starts_with(prefix))
        faults.add(picture.name + ": would play as a frame of the clip '" + prefix + "'");
}

}  // namespace

std::vector<Picture> readManifest(const std::filesystem::path& file) {
  std::ifstream in(file);
  if (!in) throw std::runtime_error(file.string() + ": can't be read");

  Faults faults;
  std::vector<Picture> pictures;
  Picture section;
  int number = 0;
  for (std::string line; std::getline(in, line);) {
    ++number;
    std::istringstream words(line);
    std::string size, kinds;
    if (!(words >> size) || size[0] == '#') continue;
    try {
      if (size.front() == '[') {
        section = readSection(line);
        continue;
      }
      words >> kinds;
      const Picture like = readKind(section, size, kinds);
      for (std::string word; words >> word;)
        for (const Picture& picture : expand(word, like)) {
          pictures.push_back(picture);
          if (!picture.folder.ends_with("default_avatars")) continue;
          pictures.back().triangle = true;  // each avatar gets a triangular and a square picture
          pictures.push_back(picture);
          pictures.back().folder = "../square_avatars";
        }
    } catch (const std::exception& error) {
      faults.add("manifest line " + std::to_string(number) + ": " + error.what());
    }
  }
  std::map<std::string, std::vector<Picture>> together;
  for (const Picture& picture : pictures) together[loadedWith(picture)].push_back(picture);
  for (const auto& [_, loaded] : together) checkNames(loaded, faults);
  faults.raise();
  return pictures;
}
