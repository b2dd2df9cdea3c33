// Traps act between the hero and his enemies, and hurt only him.
#include "battle/dungeon/rooms/dungeon_trap.h"

#include "dungeon_fixture.h"

namespace battle {

using testing::ElementsAre;

struct TrapsTest : DungeonTest {
  DungeonTrap& trap() const { return *room().traps.at(0); }
  CardCell* placeOfTrap() {
    wait(2);  // a saw may still be on its way
    return room().cellAt(trap().position());
  }
  // The health that the hero loses in each turn while walking between two cells
  std::vector<int> losses(int turns) {
    return healthLostEachTime(hero(), turns,
                              [&] { hero().parentCell == &cell(0, 0) ? walkTo(1, 0) : walkTo(0, 0); });
  }
};

TEST_F(TrapsTest, spikesWithoutDelaysAreOutEveryOtherTurn) {
  drawRoom({"@.."});
  addTrap("trap_spike", 2, 0);
  enterDungeon();
  std::vector<bool> out;
  for (int turn = 0; turn < 6; ++turn) {
    out.push_back(trap().isOut());
    losses(1);
  }
  EXPECT_THAT(out, ElementsAre(true, false, true, false, true, false));
}

TEST_F(TrapsTest, spikesExtendAndRetractAfterTheirDelays) {
  drawRoom({"@.."});
  addTrap("trap_spike", 2, 0, {.delayOpened = 1, .delayClosed = 2});
  enterDungeon();
  std::string out;
  for (int turn = 0; turn < 10; ++turn) {
    out += trap().isOut() ? "o" : "-";
    losses(1);
  }
  EXPECT_EQ(out, "oo---oo---");
}

TEST_F(TrapsTest, trapsHurtTheHeroAtMostOnceATurnAndNeverInTheFirstTurn) {
  drawRoom({"@."});
  addTrap("trap_spike", 1, 0, {.delayOpened = 1000});
  enterDungeon();
  EXPECT_THAT(losses(4), ElementsAre(0, 0, 10, 0)) << "the trap should take a twentieth of the hero's health";
  game->random.always = 0;
  EXPECT_THAT(losses(2), ElementsAre(0, 0)) << "a knight should be able to block the trap";
}

TEST_F(TrapsTest, aSawFollowsItsPathAndArrowsPoisonUnlessEvaded) {
  drawRoom({"@..",  //
            "..."});
  addTrap("trap_saw", 2, 1, {.path = "5,2"});
  enterDungeon();
  losses(1);
  EXPECT_EQ(placeOfTrap(), &cell(2, 0));
  losses(1);
  EXPECT_EQ(placeOfTrap(), &cell(2, 1));

  game->ClearAll();
  drawRoom({".@.",  //
            "..."});
  addTrap("trap_saw", 0, 0, {.path = "0,2"});
  enterDungeon();
  walkTo(1, 1);
  const int health = hero().health;
  walkTo(1, 0);
  EXPECT_EQ(placeOfTrap(), &cell(0, 0));
  EXPECT_EQ(health - hero().health, 10) << "the saw should run over him";

  game->ClearAll();
  drawRoom({"@...."});
  addTrap("trap_arrows", 4, 0, {.path = "0"});
  enterDungeon();
  losses(1);
  EXPECT_THAT(losses(1), ElementsAre(4)) << "the arrow should take a fiftieth of the hero's health";
  EXPECT_TRUE(room().statuses.find(Status::poisoning, hero()));

  game->ClearAll();
  drawRoom({"@...."});
  addTrap("trap_arrows", 4, 0, {.path = "0"});
  enterDungeon();
  hero().evasion = 100;
  EXPECT_THAT(losses(4), ElementsAre(0, 0, 0, 0));
  EXPECT_FALSE(room().statuses.find(Status::poisoning, hero())) << "the arrow should miss";
}

TEST_F(TrapsTest, anArrowHitsAtAnyFrameRate) {
  for (const double frame : {10.0, 1000 / 40.0, 1000 / 30.0, 100.0}) {
    drawRoom({"@..."});
    addTrap("trap_arrows", 3, 0, {.path = "0"});
    enterDungeon();
    losses(1);
    const int health = hero().health;
    mode().UseCard(&cell(0, 0));
    for (double passed = 0; passed < 3000; passed += frame) runFrame(frame);
    EXPECT_EQ(health - hero().health, 4) << frame;
    game->ClearAll();
  }
}

TEST_F(TrapsTest, aRoomWithAnInvalidTrapIsRejected) {
  drawRoom({"@."});
  addTrap("trap_arrows", 1, 0);
  EXPECT_THROW(enterDungeon(), std::runtime_error);
  EXPECT_THAT(log, testing::Contains(testing::HasSubstr("map dung_0, cell at byte")));
}

}  // namespace battle
