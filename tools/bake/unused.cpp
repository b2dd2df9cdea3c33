#include "unused.h"

#include <algorithm>
#include <cctype>
#include <regex>
#include <set>

#include "files.h"

namespace fs = std::filesystem;

std::vector<std::string> unusedPictures(const std::vector<Picture>& pictures, const fs::path& project) {
  std::set<std::string> names, parts;
  const std::regex quoted(R"re("(\w{3,})(\$|\.png)?)re"), any(R"((\w{3,})($)?)");
  for (const char* folder : {"src", "assets", "tools/rooms"}) {
    if (!fs::exists(project / folder)) continue;
    for (const auto& entry : fs::recursive_directory_iterator(project / folder)) {
      if (!entry.is_regular_file()) continue;
      const std::string text = readText(entry);
      const bool isRoom = entry.path().extension() == ".room" || entry.path().filename() == "legend";
      const std::regex& form = isRoom ? any : quoted;
      for (std::sregex_iterator word(text.begin(), text.end(), form), end; word != end; ++word) {
        const std::string name = (*word)[1];
        names.insert(name);
        if (name.starts_with('_') || name.ends_with('_') || (*word)[2] == "$") parts.insert(name);
      }
    }
  }
  std::erase_if(parts, [](const std::string& part) { return part == "asset_" || part == "_png"; });

  const auto asked = [&](const std::string& name) {
    // The code may append the number of a name such as "seal_2" itself, so the part before it is enough.
    for (size_t i = 0; i <= name.size(); ++i)
      if ((i == name.size() || std::isdigit(name[i])) && names.contains(name.substr(0, i))) return true;
    return std::ranges::any_of(parts, [&](const std::string& part) { return name.find(part) != name.npos; });
  };
  std::set<std::string> unused;
  for (const Picture& picture : pictures) {
    // Frames of a packed clip are never named in the code, only their sheet is.
    const bool isFrame = picture.sheet && picture.frames > 1;
    const std::string name = isFrame ? fs::path(picture.sheet->file).filename().string() : picture.name;
    if (!asked(name)) unused.insert(picture.frames > 1 && !isFrame ? picture.clip : name);
  }
  return {unused.begin(), unused.end()};
}
