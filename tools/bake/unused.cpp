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
    for (size_t i = 0; i <= name.size(); ++i)  // the name may be followed by a number
      if ((i == name.size() || std::isdigit(name[i])) && names.contains(name.substr(0, i))) return true;
    return std::ranges::any_of(parts, [&](const std::string& part) { return name.find(part) != name.npos; });
  };
  std::set<std::string> unused;
  for (const Picture& picture : pictures) {
    const bool isFrame = picture.sheet && picture.frames > 1;  // only the sheet's name is in the code
    const std::string name = isFrame ? fs::path(picture.sheet->file).filename().string() : picture.name;
    if (!asked(name)) unused.insert(picture.frames > 1 && !isFrame ? picture.clip : name);
  }
  return {unused.begin(), unused.end()};
}
