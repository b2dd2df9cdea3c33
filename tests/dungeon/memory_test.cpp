// A long run needs no more memory than a short one.
#include <gtest/gtest.h>
#include <malloc.h>

#include "crawl.h"
#include "shared_library.h"

namespace crawl {

TEST(Crawl, memoryDoesNotGrowWithTheNumberOfRooms) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer finds leaks itself";
#endif
  duel::Arena arena(duel::library(), crawlSessionOf(Record::object(), duel::library()));
  Player player(arena);
  player.begin(0);
  // Walks on to this room, and returns the number of bytes that are then in use.
  const auto memoryInRoom = [&](int room) {
    while (player.mode().roomIndex < room) {
      const auto enemies = player.room().enemyUnitsList;
      for (battle::CardObjectUnitDungeon* enemy : enemies) enemy->DecreaseHP(enemy->health);
      player.mode().LeaveRoom(*player.room().exits.front());
      player.settle();
    }
    return static_cast<long>(mallinfo2().uordblks);
  };
  const long early = memoryInRoom(20);
  const long late = memoryInRoom(120);
  // Object pools grow when rare effects are first needed. A room that isn't freed would take far more.
  constexpr long growthOfPools = 200'000;
  EXPECT_LT(late - early, growthOfPools);
}

}  // namespace crawl
