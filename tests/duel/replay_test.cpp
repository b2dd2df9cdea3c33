// A replay ends with the same board as the duel that was recorded.

#include <gmock/gmock.h>

#include <ctime>

#include "battle/board/scene.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_plask.h"
#include "battle/modes/mode_replay.h"
#include "peers.h"
#include "shared_library.h"
#include "tests/shown.h"

namespace {

using battle::ModeReplay;

// Returns a recorded duel. Its "log" contains the moves, such as "1,0,turn,c_red_pirate,2,14,c_blue_naga;"
// for turn, side, event, card, the card's place in the hand, cell and drawn card.
duel::Record recordedDuel() { return duel::playRandomDuel(duel::library(), /*seed=*/11).replay; }

// A replay that has just been opened. Its first move can be played after `waitUntilAtRest`.
struct Replay {
  explicit Replay(const duel::Record& record)
      : scenario{{"session", {{"game_mode", "replay"}, {"language", "en"}, {"replay_content", record}}}},
        arena(duel::library(), duel::sessionOf(scenario, duel::library())),
        player(arena, scenario) {
    player.begin();
  }
  ModeReplay& mode() { return dynamic_cast<ModeReplay&>(*arena.game().mode); }
  duel::Record board() { return duel::stateOf(arena.game()); }
  bool showsResult() { return arena.game().gui.HasWindow<battle::WindowPlask>(); }
  std::string resultText() {
    const auto* box = arena.game().gui.GetWindow<battle::WindowPlask>();
    return box ? box->settings.descriptionText : "no result";
  }

  void waitUntilAtRest() { player.settle(); }
  void play(std::size_t moves) {
    for (std::size_t i = 0; i < moves; ++i) {
      mode().NextStep();
      waitUntilAtRest();
    }
  }
  // Restarts the replay as the button in the tool bar does.
  void restart() {
    const auto again = arena.game().restartFunction;
    arena.game().ClearAll(true);
    again();
    waitUntilAtRest();
  }

  const duel::Record scenario;
  duel::Arena arena;
  duel::Player player;
};

TEST(ReplayTest, replayEndsOnTheBoardOfTheDuelEvenAfterARestart) {
  for (const int seed : {11, 12, 13, 14}) {
    const duel::PlayedDuel duel = duel::playRandomDuel(duel::library(), seed);
    Replay replay(duel.replay);
    replay.waitUntilAtRest();
    const std::size_t allMoves = replay.arena.game().replay.log.size();

    replay.play(allMoves / 2);
    replay.restart();
    replay.play(allMoves);

    EXPECT_EQ(replay.board(), duel.lastState) << "seed " << seed;
    EXPECT_TRUE(replay.arena.errors.empty());
  }
}

TEST(ReplayTest, moveRequestedDuringTheFirstBannerIsPlayedAfterIt) {
  duel::Record record = recordedDuel();
  const std::string log = record["log"];
  const std::string firstMove = log.substr(0, log.find(';'));  // places a unit
  record["log"] = firstMove;
  Replay replay(record);
  replay.arena.waitUntil([&] { return replay.mode().isStarted; });
  replay.arena.wait(/*seconds=*/1.1);  // the banner stays for a second, and is now disappearing
  ASSERT_FALSE(replay.mode().isAtRest()) << "no move should be possible until the banner is gone";

  replay.mode().NextStep();
  replay.waitUntilAtRest();
  EXPECT_EQ(replay.arena.game().scene.units.size(), 1u) << "the move should have placed its unit";
  EXPECT_TRUE(replay.showsResult()) << "the result should follow the only move";
}

// A duel has no moves if a player gives up at once.
TEST(ReplayTest, replayWithoutMovesShowsTheResultAtOnce) {
  duel::Record record = recordedDuel();
  record["log"] = "";
  record["result"] = "P1_RETREAT";
  Replay replay(record);
  replay.arena.waitUntil([&] { return replay.mode().isStarted; });  // after the coin toss
  EXPECT_TRUE(replay.showsResult());
  replay.arena.wait(/*seconds=*/5);
  EXPECT_TRUE(replay.showsResult()) << "the result should stay";
}

TEST(ReplayTest, resultNamesThePlayerWhoDecidedTheDuel) {
  duel::Record record = recordedDuel();
  record["gamestart"]["nm"] = {"Ann", "Bob"};
  record["log"] = "";  // the result is shown at once
  for (const auto& [result, expectedText] :
       {std::pair{"P1_VICTORY", "PLAYER ANN WINS. EXIT?"}, {"P2_RETREAT", "PLAYER BOB RETREATS. EXIT?"}}) {
    record["result"] = result;
    Replay replay(record);
    replay.arena.waitUntil([&] { return replay.showsResult(); });
    EXPECT_EQ(replay.resultText(), expectedText);
  }
}

TEST(ReplayTest, replayShowsWhenTheDuelTookPlace) {
  std::tm noon{};
  strptime("2025-12-24 12:00", "%Y-%m-%d %H:%M", &noon);  // local time, as shown in replays
  duel::Record record = recordedDuel();
  record["creation"] = std::mktime(&noon) * 1000;  // milliseconds

  Replay replay(record);
  replay.waitUntilAtRest();
  EXPECT_THAT(textsIn(replay.arena.game().gui), testing::HasSubstr("24.12.2025 "));
}

// A player whose hand is empty passes without discarding a card.
TEST(ReplayTest, passWithoutACardOnlyEndsTheTurn) {
  duel::Record record = recordedDuel();
  const std::string firstSide = record["first_turn"].dump();
  // The fields are turn, side, event, discarded card, its place in the hand, and drawn card.
  const std::string passWithoutCard = "1," + firstSide + ",pass,,0,;";
  record["log"] = passWithoutCard + record["log"].get<std::string>();
  Replay replay(record);
  replay.waitUntilAtRest();
  const duel::Record before = replay.board();

  replay.play(/*moves=*/1);

  const duel::Record after = replay.board();
  EXPECT_NE(after["to_move"], before["to_move"]) << "the other side should have the turn";
  EXPECT_EQ(after["hands"], before["hands"]) << "no card should be discarded or drawn";
}

TEST(ReplayTest, replayStopsAtAMoveThatCantBePlayed) {
  duel::Record record = recordedDuel();
  const std::string unknownEvent = "0,0,dance,c_yellow_imp,0,0,;";
  record["log"] = unknownEvent + record["log"].get<std::string>();
  Replay replay(record);
  replay.waitUntilAtRest();
  const duel::Record before = replay.board();

  replay.play(/*moves=*/1);
  EXPECT_EQ(replay.board(), before) << "nothing should have happened";

  replay.mode().Exit();
  EXPECT_TRUE(replay.arena.isOver()) << "the player should still be able to close the replay";
}

}  // namespace
