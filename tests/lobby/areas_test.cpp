// The areas of the lobby communicate through Navigator, moments and the player's records. No area includes
// the files of another.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <regex>
#include <set>

#include "tests/folders.h"

namespace {

struct LobbyInclude {
  std::string line;    // such as #include "lobby/cards/fusing.h"
  std::string folder;  // such as "cards"
};

// Returns the lines with which a file includes others of the lobby's folders.
std::vector<LobbyInclude> lobbyIncludesOf(const std::filesystem::path& file) {
  static const std::regex include("#include \"lobby/([a-z]+)/.*\"");
  std::vector<LobbyInclude> includes;
  std::ifstream stream(file);
  for (std::string line; std::getline(stream, line);) {
    std::smatch match;
    if (std::regex_search(line, match, include)) includes.push_back({.line = line, .folder = match[1]});
  }
  return includes;
}

TEST(LobbyAreas, lobbyAreasIncludeNoFilesOfEachOther) {
  const std::set<std::string> areas = {"cards",  "kingdom", "shop",    "clans",
                                       "people", "events",  "lessons", "battles"};
  const std::filesystem::path lobbyFolder = projectFolder() / "src/lobby";
  std::vector<std::string> forbiddenIncludes;
  for (const std::string& area : areas) {
    for (const auto& file : std::filesystem::directory_iterator(lobbyFolder / area)) {
      for (const LobbyInclude& include : lobbyIncludesOf(file.path())) {
        const bool isOtherArea = areas.contains(include.folder) && include.folder != area;
        // Battles may include lessons, because the first lesson is played in a battle.
        const bool isAllowed = area == "battles" && include.folder == "lessons";
        const std::string fileName = file.path().lexically_relative(lobbyFolder).string();
        if (isOtherArea && !isAllowed) forbiddenIncludes.push_back(fileName + ": " + include.line);
      }
    }
  }
  EXPECT_THAT(forbiddenIncludes, testing::IsEmpty());
}

}  // namespace
