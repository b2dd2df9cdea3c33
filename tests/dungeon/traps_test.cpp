// Traps act between the hero and his enemies, and hurt only him.
#include "battle/dungeon/rooms/dungeon_trap.h"

#include "dungeon_fixture.h"

namespace battle {

using testing::ElementsAre;

struct TrapsTest : DungeonTest {
  DungeonTrap& trap() const { return *mode().room->traps.at(0); }
  CardCell* placeOfTrap() {
    for (int frame = 0; frame < 100; ++frame) turn();  // a saw may still be on its way
    return mode().room->cellAt(trap().position());
  }
  // The health that the hero loses in each turn while walking between two cells
  std::vector<int> losses(int turns) {
    std::vector<int> lost;
    for (int turn = 0; turn < turns; ++turn) {
      const int health = hero().health;
      hero().parentCell == &cell(0, 0) ? walk(1, 0) : walk(0, 0);
      lost.push_back(health - hero().health);
    }
    return lost;
  }
};

TEST_F(TrapsTest, spikesWithoutDelaysAreOutEveryOtherTurn) {
  draw({"@.."});
  addTrap("trap_spike", 2, 0, 0, 0);
  enter();
  std::vector<bool> out;
  for (int turn = 0; turn < 6; ++turn) {
    out.push_back(trap().isOut());
    losses(1);
  }
  EXPECT_THAT(out, ElementsAre(true, false, true, false, true, false));
}

TEST_F(TrapsTest, spikesExtendAndRetractAfterTheirDelays) {
  draw({"@.."});
  addTrap("trap_spike", 2, 0, 1, 2);
  enter();
  std::string out;
  for (int turn = 0; turn < 10; ++turn) {
    out += trap().isOut() ? "o" : "-";
    losses(1);
  }
  EXPECT_EQ(out, "oo---oo---");
}

TEST_F(TrapsTest, trapsHurtTheHeroAtMostOnceATurnAndNeverInTheFirstTurn) {
  draw({"@."});
  addTrap("trap_spike", 1, 0, 1000, 0);
  enter();
  EXPECT_THAT(losses(4), ElementsAre(0, 0, 10, 0)) << "the trap should take a twentieth of the hero's health";
  game->random.always = 0;
  EXPECT_THAT(losses(2), ElementsAre(0, 0)) << "a knight should be able to block the trap";
}

TEST_F(TrapsTest, aSawFollowsItsPathAndArrowsPoisonUnlessEvaded) {
  draw({"@..",  //
        "..."});
  addTrap("trap_saw", 2, 1, 0, 0, "5,2");
  enter();
  losses(1);
  EXPECT_EQ(placeOfTrap(), &cell(2, 0));
  losses(1);
  EXPECT_EQ(placeOfTrap(), &cell(2, 1));

  game->ClearAll();
  room.reset();
  draw({".@.",  //
        "..."});
  addTrap("trap_saw", 0, 0, 0, 0, "0,2");
  enter();
  walk(1, 1);
  const int health = hero().health;
  walk(1, 0);
  EXPECT_EQ(placeOfTrap(), &cell(0, 0));
  EXPECT_EQ(health - hero().health, 10) << "the saw should run over him";

  game->ClearAll();
  room.reset();
  draw({"@...."});
  addTrap("trap_arrows", 4, 0, 0, 0, "0");
  enter();
  losses(1);
  EXPECT_THAT(losses(1), ElementsAre(4)) << "the arrow should take a fiftieth of the hero's health";
  EXPECT_TRUE(mode().room->statuses.find(Status::poisoning, hero()));

  game->ClearAll();
  room.reset();
  draw({"@...."});
  addTrap("trap_arrows", 4, 0, 0, 0, "0");
  enter();
  hero().evasion = 100;
  EXPECT_THAT(losses(4), ElementsAre(0, 0, 0, 0));
  EXPECT_FALSE(mode().room->statuses.find(Status::poisoning, hero())) << "the arrow should miss";
}

TEST_F(TrapsTest, anArrowHitsAtAnyFrameRate) {
  for (const double frame : {10.0, 1000 / 40.0, 1000 / 30.0, 100.0}) {
    room.reset();
    draw({"@..."});
    addTrap("trap_arrows", 3, 0, 0, 0, "0");
    enter();
    losses(1);
    const int health = hero().health;
    mode().UseCard(&cell(0, 0));
    for (double passed = 0; passed < 3000; passed += frame) turn(frame);
    EXPECT_EQ(health - hero().health, 4) << frame;
    game->ClearAll();
  }
}

TEST_F(TrapsTest, aRoomWithAnInvalidTrapIsRejected) {
  draw({"@."});
  addTrap("trap_arrows", 1, 0, 0, 0);
  EXPECT_THROW(enter(), std::runtime_error);
  EXPECT_THAT(log, testing::Contains(testing::HasSubstr("map dung_0, cell at byte")));
}

}  // namespace battle
