// Both players of a duel have the same board, even if their devices run at different speeds.

#include <gtest/gtest.h>

#include <sstream>

#include "peers.h"
#include "shared_library.h"

namespace {

TEST(PeersTest, bothPlayersSeeTheSameBoardInRandomDuels) {
  constexpr int duels = 36, seed = 1;
  std::stringstream report;
  const int duelsWithDifferentBoards = duel::playRandom(duel::library(), duels, seed, report);
  EXPECT_EQ(duelsWithDifferentBoards, 0) << report.str();
}

}  // namespace
