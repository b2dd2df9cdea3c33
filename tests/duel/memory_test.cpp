// Playing one battle after another doesn't use more and more memory.

#include <gtest/gtest.h>
#include <malloc.h>

#include "peers.h"
#include "shared_library.h"

namespace {

TEST(MemoryTest, memoryDoesNotGrowWithTheNumberOfBattles) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer finds leaks itself";
#endif
  const auto memoryAfterPlaying = [](int battles) {
    for (int seed = 0; seed < battles; ++seed) duel::playRandomDuel(duel::library(), seed);
    return static_cast<long>(mallinfo2().uordblks);
  };
  const long memoryBefore = memoryAfterPlaying(10);
  // Caches may still grow a little. A battle that isn't freed would take far more.
  constexpr long growthOfCaches = 50'000;  // bytes
  EXPECT_LT(memoryAfterPlaying(20) - memoryBefore, growthOfCaches);
}

}  // namespace
