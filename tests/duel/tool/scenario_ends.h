#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

#include "scenario.h"

namespace duel {

// Returns true if `found` contains all values of `named`. Objects may contain others, too.
inline bool matches(const Record& found, const Record& named) {
  if (named.is_object()) {
    for (const auto& [key, value] : named.items()) {
      const bool hasKey = found.is_object() && found.contains(key);
      if (!hasKey || !matches(found[key], value)) return false;
    }
    return true;
  }
  if (named.is_array()) {
    if (found.size() != named.size()) return false;
    return std::equal(found.begin(), found.end(), named.begin(), matches);
  }
  return found == named;
}

// Reads an output that has a JSON object in each line.
inline std::vector<Record> readLines(std::istream& output) {
  std::vector<Record> lines;
  for (std::string line; std::getline(output, line);) lines.push_back(runtime::parse(line));
  return lines;
}

// Plays each scenario, and checks that the output ends with the lines that the scenario lists as "expected".
// An expected line names only the values that matter.
template <class Play>
void expectLastLines(const Record& scenarios, Play play) {
  for (const Record& scenario : scenarios) {
    SCOPED_TRACE(scenario["shows"].get<std::string>());
    std::stringstream output;
    play(scenario, output);

    const std::vector<Record> lines = readLines(output);
    const Record& expected = scenario["expected"];
    ASSERT_GE(lines.size(), expected.size());
    const std::size_t numEarlierLines = lines.size() - expected.size();
    for (std::size_t i = 0; i < expected.size(); ++i) {
      const Record& line = lines[numEarlierLines + i];
      EXPECT_TRUE(matches(line, expected[i])) << line << "\nshould contain\n" << expected[i];
    }
  }
}

}  // namespace duel
