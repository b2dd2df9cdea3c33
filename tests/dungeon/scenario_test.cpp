// Rooms of the game, played as build/crawl plays them.
#include <fstream>

#include "crawl.h"
#include "runs.h"
#include "scenario_ends.h"
#include "shared_library.h"
#include "tests/folders.h"

namespace crawl {

TEST(Crawl, endsAsItsScenariosSay) {
  std::ifstream file(projectFolder() / "tests/dungeon/scenarios/rooms.json");
  duel::expectEnds(Record::parse(file), [](const Record& scenario, std::ostream& out) {
    playRoom(duel::library(), scenario, out);
  });
}

// Every boss twice, and every hero many times
TEST(Crawl, playsWholeRunsWithEveryHeroAndBoss) {
  std::ostringstream out;
  EXPECT_EQ(playRuns(duel::library(), 160, 1, Style::random, out), 0) << out.str();
  EXPECT_EQ(playRuns(duel::library(), 80, 1000, Style::plain, out), 0) << out.str();
  EXPECT_EQ(playRuns(duel::library(), 1, 9008, Style::random, out), 0) << "a saw ends a knight's charge";
}

}  // namespace crawl
