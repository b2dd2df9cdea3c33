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
  player.begin(battle::knight);
  const auto walkToRoom = [&](int room) {
    while (player.mode().roomIndex() < room) {
      const auto enemies = player.room().enemyUnitsList();  // a copy, because dead enemies leave the list
      for (battle::CardObjectUnitDungeon* enemy : enemies) enemy->DecreaseHP(enemy->health);
      player.mode().LeaveRoom(*player.room().exits().front());
      player.settle();
    }
  };
  const auto bytesInUse = [] { return static_cast<long>(mallinfo2().uordblks); };

  walkToRoom(20);
  const long early = bytesInUse();
  walkToRoom(120);
  const long late = bytesInUse();
  // Object pools grow when rare effects are first needed. A room that isn't freed would take far more.
  constexpr long growthOfPools = 200'000;
  EXPECT_LT(late - early, growthOfPools);
}

}  // namespace crawl
