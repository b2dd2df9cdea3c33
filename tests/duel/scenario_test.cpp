// Every scenario of the folder ends on the lines that it names.

#include <gmock/gmock.h>
#include <algorithm>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "peers.h"
#include "shared_library.h"

namespace {

using duel::Record;

// What is named is there; what isn't named doesn't matter.
bool matches(const Record& found, const Record& named) {
  if (named.is_object()) {
    for (const auto& [key, value] : named.items()) {
      if (!found.is_object() || !found.contains(key) || !matches(found[key], value)) return false;
    }
    return true;
  }
  if (!named.is_array()) return found == named;
  return found.size() == named.size() &&
         std::equal(named.begin(), named.end(), found.begin(),
                    [](const Record& one, const Record& other) { return matches(other, one); });
}

std::vector<Record> linesOf(const Record& scenario) {
  std::stringstream out;
  duel::playScenario(duel::library(), scenario, out);
  std::vector<Record> lines;
  for (std::string line; std::getline(out, line);) lines.push_back(Record::parse(line));
  return lines;
}

// Files without their ending, within the folder of scenarios
std::vector<std::string> filesIn(const std::string& folder) {
  std::vector<std::string> files;
  for (const auto& file : std::filesystem::directory_iterator(SCENARIO_FOLDER "/" + folder)) {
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
    std::ifstream file(SCENARIO_FOLDER "/" + GetParam() + ".json");
    return Record::parse(file);
  }();
};

TEST_P(Scenarios, endAsTheySay) {
  for (const Record& scenario : scenarios) {
    SCOPED_TRACE(scenario["shows"].get<std::string>());
    const auto lines = linesOf(scenario);
    const Record& ends = scenario["ends"];
    ASSERT_GE(lines.size(), ends.size());
    for (std::size_t i = 0; i < ends.size(); ++i) {
      const Record& line = lines[lines.size() - ends.size() + i];
      EXPECT_TRUE(matches(line, ends[i])) << line << "\nshould hold\n" << ends[i];
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Duel, Scenarios, testing::ValuesIn(filesIn("")), nameOf);
INSTANTIATE_TEST_SUITE_P(Cards, Scenarios, testing::ValuesIn(filesIn("cards/")), nameOf);

// Both players see the same come of a card.
using CardScenarios = Scenarios;

TEST_P(CardScenarios, areEqualAtBothEnds) {
  for (const Record& scenario : scenarios) {
    std::ostringstream out;
    EXPECT_NO_THROW(duel::playPeers(duel::library(), scenario, out)) << scenario["shows"];
  }
}

INSTANTIATE_TEST_SUITE_P(Duel, CardScenarios, testing::ValuesIn(filesIn("cards/")), nameOf);

}  // namespace
