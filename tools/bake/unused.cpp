#include "unused.h"

#include <cctype>
#include <regex>
#include <set>

#include "files.h"

namespace fs = std::filesystem;

namespace {

// The words in the game's files that may name pictures.
struct Mentions {
  std::set<std::string> words;
  std::set<std::string> nameParts;  // such as "element_" and "_skill"; the code adds the rest at run time
};

// Adds the words of a file that may name pictures. In code and layouts, names are in quotation marks. In the
// dungeon's rooms, any word may be a name.
void addMentions(const fs::path& file, Mentions& mentions) {
  // The first group is the word, the second one its ending, which is always empty in rooms.
  static const std::regex quotedWord(R"re("(\w{3,})(\$|\.png)?)re");
  static const std::regex anyWord(R"((\w{3,})())");
  const bool isRoom = file.extension() == ".room" || file.filename() == "legend";
  const std::regex& expression = isRoom ? anyWord : quotedWord;

  const std::string text = readText(file);
  const std::sregex_iterator end;
  for (std::sregex_iterator match(text.begin(), text.end(), expression); match != end; ++match) {
    const std::string word = (*match)[1];
    const std::string ending = (*match)[2];
    mentions.words.insert(word);
    // Names are also joined at run time: "element_" + element, card + "_skill", or "rank_$n" with a number n.
    const bool isPart = word.starts_with('_') || word.ends_with('_') || ending == "$";
    if (isPart) mentions.nameParts.insert(word);
  }
}

// Reads the names from all files of the game that may use pictures.
Mentions readMentions(const fs::path& project) {
  Mentions mentions;
  for (const char* folder : {"src", "assets", "tools/rooms"}) {
    if (!fs::exists(project / folder)) continue;  // tests have projects without some of them
    for (const auto& entry : fs::recursive_directory_iterator(project / folder)) {
      if (entry.is_regular_file()) addMentions(entry, mentions);
    }
  }
  // Many names contain these, so they don't show that a picture is used.
  mentions.nameParts.erase("asset_");
  mentions.nameParts.erase("_png");
  return mentions;
}

// Whether the game may use a picture of this name.
bool isMentioned(const std::string& name, const Mentions& mentions) {
  if (mentions.words.contains(name)) return true;

  // The code may append the number of a name such as "seal_2" itself, so the part before it is enough.
  for (size_t i = 0; i < name.size(); ++i) {
    const std::string beforeDigit = name.substr(0, i);
    if (std::isdigit(name[i]) && mentions.words.contains(beforeDigit)) return true;
  }

  // Such as "troll_skill", of which the code only mentions "_skill"
  for (const std::string& part : mentions.nameParts) {
    if (name.find(part) != std::string::npos) return true;
  }
  return false;
}

}  // namespace

std::vector<std::string> unusedPictures(const std::vector<Picture>& pictures, const fs::path& project) {
  const Mentions mentions = readMentions(project);
  std::set<std::string> unused;
  for (const Picture& picture : pictures) {
    const bool isClip = picture.frames > 1;
    if (isClip && picture.sheet) {
      // Frames of a packed clip are never named in the code, only their sheet is.
      const std::string sheet = fs::path(picture.sheet->file).filename().string();
      if (!isMentioned(sheet, mentions)) unused.insert(sheet);
    } else if (!isMentioned(picture.name, mentions)) {
      unused.insert(isClip ? picture.clip : picture.name);
    }
  }
  return {unused.begin(), unused.end()};
}
