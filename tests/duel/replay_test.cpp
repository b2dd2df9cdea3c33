// A replay ends with the same board as the duel that was recorded.

#include <gtest/gtest.h>

#include "battle/board/scene.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_plask.h"
#include "battle/modes/mode_replay.h"
#include "peers.h"
#include "shared_library.h"

namespace {

using battle::ModeReplay;

struct Replay {
  explicit Replay(const duel::Record& record)
      : scenario{{"session", {{"game_mode", "replay"}, {"replay_content", record}}}},
        arena(duel::library(), duel::sessionOf(scenario, duel::library())),
        player(arena, scenario) {
    player.begin();
    player.settle();
  }
  void play(std::size_t moves) {
    for (std::size_t i = 0; i < moves; ++i) {
      dynamic_cast<ModeReplay&>(*arena.game().mode).NextStep();
      player.settle();
    }
  }
  // Restarts the replay as the button in the tool bar does.
  void restart() {
    const auto again = arena.game().restartFunction;
    arena.game().ClearAll(true);
    again();
    player.settle();
  }

  const duel::Record scenario;
  duel::Arena arena;
  duel::Player player;
};

TEST(ReplayTest, replayEndsOnTheBoardOfTheDuelEvenAfterARestart) {
  for (const int seed : {11, 12, 13, 14}) {
    const duel::PlayedDuel duel = duel::playRandomDuel(duel::library(), seed);
    Replay replay(duel.replay);
    const std::size_t moves = replay.arena.game().replay.log.size();
    replay.play(moves / 2);
    replay.restart();
    replay.play(moves);
    EXPECT_EQ(duel::stateOf(replay.arena.game()), duel.lastState) << "seed " << seed;
    EXPECT_TRUE(replay.arena.errors.empty());
  }
}

TEST(ReplayTest, moveRequestedDuringTheFirstBannerIsPlayedAfterIt) {
  duel::Record record = duel::playRandomDuel(duel::library(), 11).replay;
  const std::string log = record["log"];
  record["log"] = log.substr(0, log.find(';'));
  const duel::Record scenario{{"session", {{"game_mode", "replay"}, {"replay_content", record}}}};
  duel::Arena arena(duel::library(), duel::sessionOf(scenario, duel::library()));
  duel::Player player(arena, scenario);
  player.begin();
  auto& mode = dynamic_cast<ModeReplay&>(*arena.game().mode);
  arena.waitUntil([&] { return mode.isStarted; });
  arena.wait(1.1);
  ASSERT_EQ(mode.turnsTotal, 0) << "the banner should still be shown";
  mode.NextStep();
  player.settle();
  EXPECT_EQ(arena.game().scene.units.size(), 1u);
  EXPECT_TRUE(arena.game().gui.HasWindow<battle::WindowPlask>()) << "the result should follow the only move";
}

TEST(ReplayTest, replayWithoutMovesShowsTheResultAtOnce) {
  duel::Record record = duel::playRandomDuel(duel::library(), 11).replay;
  record["log"] = "";
  record["result"] = "P1_RETREAT";
  const duel::Record scenario{{"session", {{"game_mode", "replay"}, {"replay_content", record}}}};
  duel::Arena arena(duel::library(), duel::sessionOf(scenario, duel::library()));
  duel::Player player(arena, scenario);
  player.begin();
  arena.wait(5);
  EXPECT_TRUE(arena.game().gui.HasWindow<battle::WindowPlask>());
}

TEST(ReplayTest, passWithoutACardOnlyEndsTheTurn) {
  duel::Record record = duel::playRandomDuel(duel::library(), 11).replay;
  record["log"] = "1," + record["first_turn"].dump() + ",pass,,0,;" + record["log"].get<std::string>();
  Replay replay(record);
  const duel::Record before = duel::stateOf(replay.arena.game());
  replay.play(1);
  const duel::Record after = duel::stateOf(replay.arena.game());
  EXPECT_NE(after["to_move"], before["to_move"]);
  EXPECT_EQ(after["hands"], before["hands"]);
}

TEST(ReplayTest, replayStopsAtAMoveThatCantBePlayed) {
  duel::Record record = duel::playRandomDuel(duel::library(), 11).replay;
  record["log"] = "0,0,dance,c_yellow_imp,0,0,;" + record["log"].get<std::string>();
  Replay replay(record);
  const duel::Record before = duel::stateOf(replay.arena.game());
  replay.play(1);
  EXPECT_EQ(duel::stateOf(replay.arena.game()), before);
  dynamic_cast<ModeReplay&>(*replay.arena.game().mode).Exit();
  EXPECT_TRUE(replay.arena.isOver());
}

}  // namespace
