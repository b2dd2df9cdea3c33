#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

#include "scenario.h"

namespace duel {

// Returns true if `found` contains all values of `named`. It may contain others, too.
inline bool matches(const Record& found, const Record& named) {
  if (named.is_object()) {
    for (const auto& [key, value] : named.items()) {
      if (!found.is_object() || !found.contains(key) || !matches(found[key], value)) return false;
    }
    return true;
  }
  if (!named.is_array()) return found == named;
  return found.size() == named.size() && std::equal(found.begin(), found.end(), named.begin(), matches);
}

// Plays each scenario, and checks that the output ends with the lines that the scenario lists as "expected".
// An expected line names only the values that matter.
template <class Play>
void expectLastLines(const Record& scenarios, Play play) {
  for (const Record& scenario : scenarios) {
    SCOPED_TRACE(scenario["shows"].get<std::string>());
    std::stringstream out;
    play(scenario, out);
    std::vector<Record> lines;
    for (std::string line; std::getline(out, line);) lines.push_back(runtime::parse(line));
    const Record& expected = scenario["expected"];
    ASSERT_GE(lines.size(), expected.size());
    for (std::size_t i = 0; i < expected.size(); ++i) {
      const Record& line = lines[lines.size() - expected.size() + i];
      EXPECT_TRUE(matches(line, expected[i])) << line << "\nshould contain\n" << expected[i];
    }
  }
}

}  // namespace duel
