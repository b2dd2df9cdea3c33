// Plays every scenario in the folder. The last lines of the output must match those that the scenario lists.

#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "peers.h"
#include "scenario_ends.h"
#include "shared_library.h"
#include "tests/folders.h"

namespace {

using duel::Record;

std::filesystem::path scenariosFolder() { return projectFolder() / "tests/duel/scenarios"; }

// Returns the names of files, such as "cards/copies" for cards/copies.json.
std::vector<std::string> filesIn(const std::string& subfolder) {
  std::vector<std::string> files;
  for (const auto& entry : std::filesystem::directory_iterator(scenariosFolder() / subfolder)) {
    const std::filesystem::path& file = entry.path();
    if (file.extension() == ".json") files.push_back(subfolder + file.stem().string());
  }
  std::ranges::sort(files);
  return files;
}

std::string nameOf(const testing::TestParamInfo<std::string>& file) {
  return std::filesystem::path(file.param).filename();
}

// The parameter is the name of a file with several scenarios.
using Scenarios = testing::TestWithParam<std::string>;

Record readScenarios(const std::string& fileName) {
  std::ifstream file(scenariosFolder() / (fileName + ".json"));
  return Record::parse(file);
}

// Runs for each file in the folder. A scenario describes a battle, its moves and the expected last lines of
// the output, which show the board.
TEST_P(Scenarios, scenariosEndWithTheExpectedOutput) {
  const std::string& fileName = GetParam();
  const Record scenarios = readScenarios(fileName);
  const auto play = [](const Record& scenario, std::ostream& output) {
    duel::playScenario(duel::library(), scenario, output);
  };
  duel::expectLastLines(scenarios, play);
}

INSTANTIATE_TEST_SUITE_P(Duel, Scenarios, testing::ValuesIn(filesIn("")), nameOf);
INSTANTIATE_TEST_SUITE_P(Cards, Scenarios, testing::ValuesIn(filesIn("cards/")), nameOf);

using CardScenarios = Scenarios;

// Plays each scenario in two games, one for each player. `playPeers` throws if their boards differ.
TEST_P(CardScenarios, cardsHaveTheSameEffectForBothPlayers) {
  const std::string& fileName = GetParam();
  for (const Record& scenario : readScenarios(fileName)) {
    std::ostringstream ignoredOutput;
    EXPECT_NO_THROW(duel::playPeers(duel::library(), scenario, ignoredOutput)) << scenario["shows"];
  }
}

INSTANTIATE_TEST_SUITE_P(Duel, CardScenarios, testing::ValuesIn(filesIn("cards/")), nameOf);

}  // namespace
