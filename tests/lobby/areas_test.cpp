// The areas of the lobby communicate through Navigator, moments and the player's records. No area includes
// the files of another.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <regex>

#include "tests/folders.h"

namespace {

TEST(LobbyAreas, lobbyAreasIncludeNoFilesOfEachOther) {
  const std::vector<std::string> areas = {"cards",  "kingdom", "shop",    "clans",
                                          "people", "events",  "lessons", "battles"};
  // Battles may include lessons, because the first lesson is played in a battle.
  const auto mayInclude = [](const std::string& area, const std::string& other) {
    return area == other || (area == "battles" && other == "lessons");
  };
  const std::filesystem::path root = projectFolder() / "src/lobby";
  const std::regex include("#include \"lobby/([a-z]+)/.*\"");
  std::vector<std::string> forbiddenIncludes;
  for (const std::string& area : areas) {
    if (!exists(root / area)) continue;
    for (const auto& file : std::filesystem::directory_iterator(root / area)) {
      std::ifstream stream(file.path());
      std::smatch match;
      for (std::string line; std::getline(stream, line);) {
        if (!std::regex_search(line, match, include)) continue;
        const std::string includedFolder = match[1];
        const bool isArea = std::ranges::count(areas, includedFolder) > 0;
        if (isArea && !mayInclude(area, includedFolder))
          forbiddenIncludes.push_back(file.path().lexically_relative(root).string() + ": " + line);
      }
    }
  }
  EXPECT_THAT(forbiddenIncludes, testing::IsEmpty());
}

}  // namespace
