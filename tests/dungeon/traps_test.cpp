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
  // Lets the hero walk to and fro between the first two cells, one step in each turn. Returns how much health
  // he loses in each.
  std::vector<int> walkToAndFro(int turns) {
    return healthLostEachTime(hero(), turns,
                              [&] { hero().parentCell == &cell(0, 0) ? walkTo(1, 0) : walkTo(0, 0); });
  }

  static constexpr int bladeDamage = heroKnightHealth / 20, arrowDamage = heroKnightHealth / 50;
};

TEST_F(TrapsTest, spikesWithoutDelaysAreOutEveryOtherTurn) {
  drawRoom({"@.."});
  addTrap("trap_spike", 2, 0);
  enterDungeon();
  std::vector<bool> wasOut;
  for (int turn = 0; turn < 6; ++turn) {
    wasOut.push_back(trap().isOut());
    walkToAndFro(1);
  }
  EXPECT_THAT(wasOut, ElementsAre(true, false, true, false, true, false));
}

TEST_F(TrapsTest, spikesExtendAndRetractAfterTheirDelays) {
  drawRoom({"@.."});
  addTrap("trap_spike", 2, 0, {.delayOpened = 1, .delayClosed = 2});
  enterDungeon();
  std::string states;  // "o" for each turn in which the spikes are out, "-" for the others
  for (int turn = 0; turn < 10; ++turn) {
    states += trap().isOut() ? "o" : "-";
    walkToAndFro(1);
  }
  EXPECT_EQ(states, "oo---oo---") << "the spikes should be out for 1 + 1 turns, then in for 2 + 1";
}

// The hero steps on the spikes in the first and the third turn, and leaves them in the others.
TEST_F(TrapsTest, trapsHurtTheHeroAtMostOnceATurnAndNeverInTheFirstTurn) {
  drawRoom({"@."});
  addTrap("trap_spike", 1, 0, {.delayOpened = 1000});
  enterDungeon();
  EXPECT_THAT(walkToAndFro(4), ElementsAre(0, 0, bladeDamage, 0));
  game->random.always = 0;  // so that everything that depends on chance happens
  EXPECT_THAT(walkToAndFro(2), ElementsAre(0, 0)) << "a knight should be able to block the trap";
}

// In each turn, the saw moves to the next cell of its path.
TEST_F(TrapsTest, aSawMovesAlongItsPathAndBack) {
  drawRoom({"@..",  //
            "..."});
  addTrap("trap_saw", 2, 1, {.path = "5,2"});  // the last cells of both rows
  enterDungeon();
  walkToAndFro(1);
  EXPECT_EQ(placeOfTrap(), &cell(2, 0));
  walkToAndFro(1);
  EXPECT_EQ(placeOfTrap(), &cell(2, 1));
}

TEST_F(TrapsTest, aSawHurtsTheHeroInPassing) {
  drawRoom({".@.",  //
            "..."});
  addTrap("trap_saw", 0, 0, {.path = "0,2"});  // the ends of the first row
  enterDungeon();
  walkTo(1, 1);  // out of the way of the saw, which moves to the right end
  const int health = hero().health;
  walkTo(1, 0);  // back into its way, before it returns to the left end
  EXPECT_EQ(placeOfTrap(), &cell(0, 0));
  EXPECT_EQ(health - hero().health, bladeDamage);
}

TEST_F(TrapsTest, anArrowHurtsAndPoisonsTheHero) {
  drawRoom({"@...."});
  addTrap("trap_arrows", 4, 0, {.path = "0"});  // shoots along the row
  enterDungeon();
  walkToAndFro(1);  // traps do no damage in the first turn
  EXPECT_THAT(walkToAndFro(1), ElementsAre(arrowDamage));
  EXPECT_TRUE(room().statuses.find(Status::poisoning, hero()));
}

TEST_F(TrapsTest, anEvadedArrowNeitherHurtsNorPoisons) {
  drawRoom({"@...."});
  addTrap("trap_arrows", 4, 0, {.path = "0"});  // shoots along the row
  enterDungeon();
  hero().evasion = 100;  // percent
  EXPECT_THAT(walkToAndFro(4), ElementsAre(0, 0, 0, 0));
  EXPECT_FALSE(room().statuses.find(Status::poisoning, hero()));
}

TEST_F(TrapsTest, anArrowHitsAtAnyFrameRate) {
  for (const double millisecondsPerFrame : {10.0, 1000 / 40.0, 1000 / 30.0, 100.0}) {
    drawRoom({"@..."});
    addTrap("trap_arrows", 3, 0, {.path = "0"});  // shoots along the row
    enterDungeon();
    walkToAndFro(1);  // traps do no damage in the first turn
    const int health = hero().health;
    mode().UseCard(&cell(0, 0));  // the hero walks there, then the trap shoots
    for (double passed = 0; passed < 3000; passed += millisecondsPerFrame) runFrame(millisecondsPerFrame);
    EXPECT_EQ(health - hero().health, arrowDamage) << millisecondsPerFrame << " ms per frame";
    game->ClearAll();
  }
}

TEST_F(TrapsTest, aRoomWithAnInvalidTrapIsRejected) {
  drawRoom({"@."});
  addTrap("trap_arrows", 1, 0);  // without a cell to shoot at
  EXPECT_THROW(enterDungeon(), std::runtime_error);
  EXPECT_THAT(log, testing::Contains(testing::HasSubstr("map dung_0, cell at byte")));
}

}  // namespace battle
