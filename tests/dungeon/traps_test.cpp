// Traps act between the hero and his enemies, and hurt only him.
#include "battle/dungeon/rooms/dungeon_trap.h"

#include "dungeon_fixture.h"

namespace battle {

using testing::ElementsAre;

struct TrapsTest : DungeonTest {
  static constexpr int bladeDamage = heroKnightHealth / 20, arrowDamage = heroKnightHealth / 50;

  // These add a trap to the cell that is drawn as `sign`.
  // The spikes are out in the first turns, then in, then out again.
  void addSpikes(char sign, int turnsOut, int turnsIn) {
    addObject("trap_spike", sign, {.delayOpened = turnsOut - 1, .delayClosed = turnsIn - 1});
  }
  // In each turn, the saw moves from one of these cells to the other.
  void addSaw(char sign, char otherEnd) {
    addObject("trap_saw", sign, {.path = idOf(sign) + "," + idOf(otherEnd)});
  }
  // The launcher shoots an arrow in each turn.
  void addArrowLauncher(char sign, char target) { addObject("trap_arrows", sign, {.path = idOf(target)}); }

  DungeonTrap& trap() const { return *room().traps().at(0); }
  CardCell* cellOfSaw() {
    wait(2);  // the saw may still be on its way
    return room().cells.at(trap().position());
  }

  // Ends the hero's turn: he walks to the cell on the right of his first one, or back.
  void stepRightOrBack() {
    if (hero().parentCell == &cell('@')) {
      walkRight();
    } else {
      walkLeft();
    }
  }
  // Lets the hero do so several times, and returns how much health he loses in each turn.
  std::vector<int> damageInTurns(int turns) {
    return healthLostEachTime(hero(), turns, [&] { stepRightOrBack(); });
  }
  // Whether the spikes are "out" or "in", in each of the next turns
  std::vector<std::string> spikesInTurns(int turns) {
    std::vector<std::string> states;
    for (int turn = 0; turn < turns; ++turn) {
      states.push_back(trap().isOut() ? "out" : "in");
      stepRightOrBack();
    }
    return states;
  }
};

TEST_F(TrapsTest, spikesStayOutAndInForTheirNumberOfTurns) {
  struct Case {
    int turnsOut, turnsIn;
    std::vector<std::string> states;  // in each turn
  };
  const std::string out = "out", in = "in";
  for (const Case& test :
       {Case{.turnsOut = 1, .turnsIn = 1, .states = {out, in, out, in, out, in}},
        Case{.turnsOut = 2, .turnsIn = 3, .states = {out, out, in, in, in, out, out, in, in, in}}}) {
    drawRoom({"@.S"});
    addSpikes('S', test.turnsOut, test.turnsIn);
    enterDungeon();
    EXPECT_EQ(spikesInTurns(test.states.size()), test.states);
    game->ClearAll();
  }
}

// The hero steps on the spikes in the first and the third turn, and leaves them in the others. Spikes hit
// when the hero arrives, and again when the traps act after his walk, but only one of these hits may count.
TEST_F(TrapsTest, trapsHurtTheHeroAtMostOnceATurnAndNeverInTheFirstTurn) {
  drawRoom({"@S"});
  addSpikes('S', /*turnsOut=*/1000, /*turnsIn=*/1);
  enterDungeon();
  EXPECT_THAT(damageInTurns(4), ElementsAre(0, 0, bladeDamage, 0));
}

TEST_F(TrapsTest, retractedSpikesDontHurt) {
  drawRoom({"@S"});
  addSpikes('S', /*turnsOut=*/1, /*turnsIn=*/1000);
  enterDungeon();
  EXPECT_THAT(damageInTurns(4), ElementsAre(0, 0, 0, 0));
}

TEST_F(TrapsTest, blockedSpikesDontHurt) {
  drawRoom({"@S"});
  addSpikes('S', /*turnsOut=*/1000, /*turnsIn=*/1);
  enterDungeon();
  hero().block = 100;  // percent
  EXPECT_THAT(damageInTurns(4), ElementsAre(0, 0, 0, 0));
}

TEST_F(TrapsTest, aSawMovesAlongItsPathAndBack) {
  drawRoom({"@.B",  //
            "..A"});
  addSaw('A', /*otherEnd=*/'B');
  enterDungeon();
  stepRightOrBack();
  EXPECT_EQ(cellOfSaw(), &cell('B'));
  stepRightOrBack();
  EXPECT_EQ(cellOfSaw(), &cell('A'));
}

TEST_F(TrapsTest, aSawHurtsTheHeroInPassing) {
  drawRoom({"A@B",  //
            "..."});
  addSaw('A', /*otherEnd=*/'B');
  enterDungeon();
  walkDown();  // out of the way of the saw, which moves to B
  const int health = hero().health;
  walkUp();  // back into its way, before it returns to A
  EXPECT_EQ(cellOfSaw(), &cell('A'));
  EXPECT_EQ(health - hero().health, bladeDamage);
}

TEST_F(TrapsTest, anArrowHurtsAndPoisonsTheHero) {
  drawRoom({"@...L"});
  addArrowLauncher('L', /*target=*/'@');
  enterDungeon();
  stepRightOrBack();  // traps do no damage in the first turn
  EXPECT_THAT(damageInTurns(1), ElementsAre(arrowDamage));
  EXPECT_TRUE(isPoisoned(hero()));
}

TEST_F(TrapsTest, arrowsHurtHeroesWithLittleHealth) {
  configuration["hp"] = 10;
  drawRoom({"@...L"});
  addArrowLauncher('L', /*target=*/'@');
  enterDungeon();
  stepRightOrBack();  // traps do no damage in the first turn
  EXPECT_THAT(damageInTurns(1), ElementsAre(1)) << "2% of the hero's health would be less";
}

TEST_F(TrapsTest, anEvadedArrowNeitherHurtsNorPoisons) {
  drawRoom({"@...L"});
  addArrowLauncher('L', /*target=*/'@');
  enterDungeon();
  hero().evasion = 100;  // percent
  EXPECT_THAT(damageInTurns(4), ElementsAre(0, 0, 0, 0));
  EXPECT_FALSE(isPoisoned(hero()));
}

TEST_F(TrapsTest, anArrowHitsAtAnyFrameRate) {
  for (const double millisecondsPerFrame : {10.0, 1000 / 40.0, 1000 / 30.0, 100.0}) {
    drawRoom({"@..L"});
    addArrowLauncher('L', /*target=*/'@');
    enterDungeon();
    stepRightOrBack();  // traps do no damage in the first turn
    const int health = hero().health;

    mode().UseCard(cell('@'));  // the hero walks back, then the trap shoots
    for (double passed = 0; passed < 3000; passed += millisecondsPerFrame) runFrame(millisecondsPerFrame);
    EXPECT_EQ(health - hero().health, arrowDamage) << millisecondsPerFrame << " ms per frame";
    game->ClearAll();
  }
}

TEST_F(TrapsTest, aRoomWithAnInvalidTrapIsRejected) {
  drawRoom({"@L"});
  addObject("trap_arrows", 'L', {.path = ""});  // without a cell to shoot at
  EXPECT_THROW(enterDungeon(), std::runtime_error);
  EXPECT_THAT(log, testing::Contains(testing::HasSubstr("map dung_0, cell at byte")))
      << "the log should contain the trap's position in the map's file";
}

}  // namespace battle
