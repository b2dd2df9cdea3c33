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

// Plays runs with consecutive seeds, and returns how many have failed. The runs are short: the boss or the
// treasure is in room 1, 2 or 3, counted from 0.
static int failuresInRuns(int runs, std::uint64_t firstSeed, Style style, std::ostream& out) {
  const Terms terms{.difficulty = 1, .firstRoom = 1, .lastRoom = 3};
  return playRuns(duel::library(), runs, firstSeed, style, out, terms);
}

// The seed of a run determines its hero and its boss. Any 160 seeds in a row contain each hero with each
// boss.
TEST(Crawl, wholeRunsCanBePlayedWithEveryHeroAndBoss) {
  std::ostringstream out;
  EXPECT_EQ(failuresInRuns(/*runs=*/160, /*firstSeed=*/1, Style::random, out), 0) << out.str();
}

// Sensible players beat more bosses than those who make random moves.
TEST(Crawl, wholeRunsCanBePlayedBySensiblePlayers) {
  std::ostringstream out;
  EXPECT_EQ(failuresInRuns(/*runs=*/80, /*firstSeed=*/1000, Style::sensible, out), 0) << out.str();
}

}  // namespace crawl
