// Every scenario of the folder ends on the lines that it names.

#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

#include "shared.h"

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

class Scenarios : public testing::TestWithParam<std::string> {};

TEST_P(Scenarios, endAsTheySay) {
  std::ifstream file(SCENARIO_FOLDER "/" + GetParam() + ".json");
  for (const Record& scenario : Record::parse(file)) {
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

INSTANTIATE_TEST_SUITE_P(Duel, Scenarios, testing::Values("resolution", "turns", "modes", "elements"),
                         [](const auto& file) { return file.param; });

}  // namespace
