// The folders of src/battle are layers: each only includes itself and the layers below it. Files outside any
// folder are the lowest layer, except those that put the battle together.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>

#include "tests/folders.h"

namespace {

const std::vector<std::string> folders = {"",       "board", "cards", "effects", "hud",
                                          "skills", "ai",    "modes", "dungeon", "harness"};
const std::vector<std::string> above = {"game.cpp", "game_mode.cpp", "main.cpp", "main.h"};

TEST(BattleFolders, foldersOnlyIncludeLowerLayers) {
  const std::filesystem::path root = projectFolder() / "src/battle";
  const auto place = [](const std::filesystem::path& file) {
    const std::string folder = file.has_parent_path() ? file.begin()->string() : "";
    return std::ranges::find(folders, folder) - folders.begin();
  };
  const std::regex include("#include \"battle/(.*)\"");
  std::vector<std::string> wrong;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) {
    const std::filesystem::path file = entry.path().lexically_relative(root);
    if (!entry.is_regular_file() || std::ranges::find(above, file.string()) != above.end()) continue;
    std::ifstream stream(entry.path());
    std::smatch match;
    for (std::string line; std::getline(stream, line);) {
      if (std::regex_search(line, match, include) && place(match[1].str()) > place(file)) {
        wrong.push_back(file.string() + " includes " + match[1].str());
      }
    }
  }
  EXPECT_THAT(wrong, testing::IsEmpty());
}

}  // namespace
