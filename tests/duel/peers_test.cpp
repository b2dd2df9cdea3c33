// Both players of a duel have the same board, even if their devices run at different speeds.

#include <gtest/gtest.h>

#include <sstream>

#include "peers.h"
#include "shared_library.h"

namespace {

TEST(PeersTest, bothPlayersSeeTheSameBoardInRandomDuels) {
  std::stringstream out;
  EXPECT_EQ(duel::playRandom(duel::library(), 36, 1, out), 0) << out.str();
}

}  // namespace
