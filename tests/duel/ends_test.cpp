// The box at the end of a duel against the computer shows the true reason for the result.
#include <gtest/gtest.h>

#include "battle/hud/gui.h"
#include "battle/hud/window_plask.h"
#include "battle/mode.h"
#include "shared_library.h"

namespace {

using duel::Record;

// A duel against the computer, which has 3 health. The player has 5 seconds for each turn.
struct DuelAgainstComputer {
  explicit DuelAgainstComputer(unsigned playersHealth, const Record& board = Record::array())
      : scenario{{"session",
                  {{"game_mode", "bossduel"},
                   {"language", "en"},
                   {"map", "l1_morv_4x4"},
                   {"turn_timeout", 5u},
                   {"my_hp", playersHealth},
                   {"enemy_hp", 3u},
                   {"enemy_hand", {"c_yellow_imp", "c_yellow_imp", "c_yellow_imp", "c_yellow_imp"}}}},
                 {"board", board}},
        arena(duel::library(), duel::sessionOf(scenario, duel::library())),
        player(arena, scenario) {
    player.begin();
    player.settle();
  }

  // Waits until the duel has ended. The player makes no move, so each of the player's turns runs out.
  void waitForResult() {
    arena.waitUntil([&] { return arena.game().mode->isEnded; });
    arena.wait(/*seconds=*/1);  // until the box is shown
  }
  std::string textOfResultBox() {
    const auto* box = arena.game().gui.GetWindow<battle::WindowPlask>();
    EXPECT_TRUE(box);
    return box ? box->settings.descriptionText : "";
  }

  const Record scenario;
  duel::Arena arena;
  duel::Player player;
};

TEST(DuelEnds, resultBoxExplainsWhyATieOnAFullBoardIsLost) {
  // The map has 12 cells for units. The computer has taken six of them, and the player five.
  Record board = Record::array();
  for (int cell = 1; cell < 12; ++cell) {
    const int side = cell % 2 == 0 ? duel::playerSide : duel::opponentSide;
    // With 99 lives, no unit falls.
    board.push_back({{"cell", cell}, {"card", "c_yellow_imp"}, {"side", side}, {"lives", 99}});
  }
  // The player has more health than the computer, but on a full board only the number of units counts.
  DuelAgainstComputer fullBoard(/*playersHealth=*/6, board);

  fullBoard.player.place(duel::playerSide, "c_yellow_imp", /*cellID=*/0);  // the last free cell
  fullBoard.waitForResult();

  EXPECT_EQ(fullBoard.textOfResultBox(),
            "THE BATTLEFIELD IS FULL, AND BOTH SIDES HAVE THE SAME NUMBER OF UNITS. ONLY THE SIDE WITH MORE "
            "WINS.");
}

TEST(DuelEnds, resultBoxShowsThatThePlayerHasSkippedThreeTurns) {
  DuelAgainstComputer weakerPlayer(/*playersHealth=*/2);
  weakerPlayer.waitForResult();
  EXPECT_EQ(weakerPlayer.textOfResultBox(), "YOU HAVE LOST AFTER 3 TIMEOUTS");

  DuelAgainstComputer strongerPlayer(/*playersHealth=*/99);
  strongerPlayer.waitForResult();
  EXPECT_EQ(strongerPlayer.textOfResultBox(),
            "THE BATTLE ENDED WITH YOUR THIRD TIMEOUT. YOU HAD MORE HEALTH LEFT THAN YOUR ENEMY.");
}

}  // namespace
