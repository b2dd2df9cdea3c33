// The folders of src/battle are layers: each only includes itself and the layers below it. Files outside any
// folder are the lowest layer, except those that put the battle together.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>

#include "tests/folders.h"

namespace {

// From the lowest layer to the highest. "" stands for the files outside any folder.
const std::vector<std::string> layers = {"",       "board", "cards", "effects", "hud",
                                         "skills", "ai",    "modes", "dungeon", "harness"};
// These put the battle together, and may include everything.
const std::vector<std::string> filesAboveAllLayers = {"game.cpp", "game_mode.cpp", "main.cpp", "main.h"};

// Returns the index of the file's layer. The path is relative to src/battle, such as "cards/card_cell.h".
std::ptrdiff_t layerOf(const std::filesystem::path& file) {
  const std::string folder = file.has_parent_path() ? file.begin()->string() : "";
  return std::ranges::find(layers, folder) - layers.begin();
}

// Returns the files of src/battle that this one includes.
std::vector<std::string> includesOf(const std::filesystem::path& file) {
  const std::regex include("#include \"battle/(.*)\"");
  std::vector<std::string> includes;
  std::ifstream stream(file);
  std::smatch match;
  for (std::string line; std::getline(stream, line);) {
    if (std::regex_search(line, match, include)) includes.push_back(match[1]);
  }
  return includes;
}

TEST(BattleFolders, foldersOnlyIncludeLowerLayers) {
  const std::filesystem::path root = projectFolder() / "src/battle";
  std::vector<std::string> forbiddenIncludes;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) {
    const std::filesystem::path file = entry.path().lexically_relative(root);
    const bool mayIncludeAll =
        std::ranges::find(filesAboveAllLayers, file.string()) != filesAboveAllLayers.end();
    if (!entry.is_regular_file() || mayIncludeAll) continue;

    for (const std::string& included : includesOf(entry.path())) {
      const bool isForbidden = layerOf(included) > layerOf(file);
      if (isForbidden) forbiddenIncludes.push_back(file.string() + " includes " + included);
    }
  }
  EXPECT_THAT(forbiddenIncludes, testing::IsEmpty());
}

}  // namespace
