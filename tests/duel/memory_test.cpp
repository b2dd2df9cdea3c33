// Playing one battle after another doesn't use more and more memory.

#include <gtest/gtest.h>
#include <malloc.h>

#include "peers.h"
#include "shared_library.h"

namespace {

// Returns how many bytes the program uses after some more duels.
long memoryAfterPlaying(int duels) {
  for (int seed = 0; seed < duels; ++seed) duel::playRandomDuel(duel::library(), seed);
  return static_cast<long>(mallinfo2().uordblks);
}

TEST(MemoryTest, memoryDoesNotGrowWithTheNumberOfBattles) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer finds leaks itself";
#endif
  const long memoryBefore = memoryAfterPlaying(/*duels=*/10);
  const long memoryAfter = memoryAfterPlaying(/*duels=*/20);

  // Caches may still grow a little. A battle that isn't freed would take far more.
  constexpr long growthOfCaches = 50'000;  // bytes
  EXPECT_LT(memoryAfter - memoryBefore, growthOfCaches);
}

}  // namespace
