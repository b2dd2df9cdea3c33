// Plays rooms of the game in the same way as the tool build/crawl.
#include <fstream>

#include "crawl.h"
#include "runs.h"
#include "scenario_ends.h"
#include "shared_library.h"
#include "tests/folders.h"

namespace crawl {

TEST(Crawl, roomScenariosEndWithTheExpectedOutput) {
  std::ifstream file(projectFolder() / "tests/dungeon/scenarios/rooms.json");
  duel::expectLastLines(Record::parse(file), [](const Record& scenario, std::ostream& out) {
    playRoom(duel::library(), scenario, out);
  });
}

// Short runs: the boss or the treasure is in room 1, 2 or 3, counted from 0.
TEST(Crawl, wholeRunsCanBePlayedWithEveryHeroAndBoss) {
  const Terms terms{.difficulty = 1, .firstRoom = 1, .lastRoom = 3};
  std::ostringstream out;
  struct Runs {
    int count;
    std::uint64_t firstSeed;
    Style style;
  };
  const auto countFailures = [&](const Runs& runs) {
    return playRuns(duel::library(), runs.count, runs.firstSeed, runs.style, out, terms);
  };
  EXPECT_EQ(countFailures({.count = 160, .firstSeed = 1, .style = Style::random}), 0) << out.str();
  EXPECT_EQ(countFailures({.count = 80, .firstSeed = 1000, .style = Style::plain}), 0) << out.str();
  EXPECT_EQ(countFailures({.count = 1, .firstSeed = 9008, .style = Style::random}), 0)
      << "a saw kills a charging knight in this run";
}

}  // namespace crawl
