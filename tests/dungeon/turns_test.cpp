// The turn in a room: what the hero may do, and how his enemies answer.
#include "dungeon_fixture.h"

namespace battle {

using testing::IsEmpty;
using testing::Pair;

TEST_F(DungeonTest, aHeroWalksStrikesIsStruckAndDies) {
  configuration["hp"] = 10;
  draw({"@..0"});
  enter();
  ASSERT_EQ(hero().health, 20);
  for (CardObjectUnitDungeon* unit : {&hero(), &enemy()}) unit->block = unit->crit = 0;
  EXPECT_TRUE(cell(1, 0).isGlowed() && !cell(2, 0).isGlowed()) << "a knight walks one cell";

  tap(cell(1, 0));
  EXPECT_THAT(placeOf(hero()), Pair(1, 0));
  EXPECT_THAT(placeOf(enemy()), Pair(2, 0)) << "it has come nearer, and struck";
  EXPECT_EQ(hero().health, 15);

  const int health = enemy().health;
  tap(enemy());
  EXPECT_EQ(enemy().health, health - 15);
  EXPECT_EQ(hero().health, 10);
  while (!mode().isEnded && !mode().room->enemyUnitsList.empty()) tap(enemy());
  EXPECT_THAT(errors, IsEmpty());
}

}  // namespace battle
