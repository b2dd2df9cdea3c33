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

// Paths without extension, relative to the folder of scenarios
std::vector<std::string> filesIn(const std::string& folder) {
  std::vector<std::string> files;
  for (const auto& file :
       std::filesystem::directory_iterator(projectFolder() / "tests/duel/scenarios" / folder)) {
    if (file.path().extension() == ".json") files.push_back(folder + file.path().stem().string());
  }
  std::ranges::sort(files);
  return files;
}

std::string nameOf(const testing::TestParamInfo<std::string>& file) {
  return std::filesystem::path(file.param).filename();
}

struct Scenarios : testing::TestWithParam<std::string> {
  const Record scenarios = [] {
    std::ifstream file(projectFolder() / "tests/duel/scenarios" / (GetParam() + ".json"));
    return Record::parse(file);
  }();
};

// A scenario describes a battle, its moves and the expected last lines of the output, which show the board.
TEST_P(Scenarios, scenariosEndWithTheExpectedOutput) {
  duel::expectLastLines(scenarios, [](const Record& scenario, std::ostream& out) {
    duel::playScenario(duel::library(), scenario, out);
  });
}

INSTANTIATE_TEST_SUITE_P(Duel, Scenarios, testing::ValuesIn(filesIn("")), nameOf);
INSTANTIATE_TEST_SUITE_P(Cards, Scenarios, testing::ValuesIn(filesIn("cards/")), nameOf);

using CardScenarios = Scenarios;

// Plays each scenario in two games, one for each player. `playPeers` throws if their boards differ.
TEST_P(CardScenarios, cardsHaveTheSameEffectForBothPlayers) {
  for (const Record& scenario : scenarios) {
    std::ostringstream ignoredOutput;
    EXPECT_NO_THROW(duel::playPeers(duel::library(), scenario, ignoredOutput)) << scenario["shows"];
  }
}

INSTANTIATE_TEST_SUITE_P(Duel, CardScenarios, testing::ValuesIn(filesIn("cards/")), nameOf);

}  // namespace
