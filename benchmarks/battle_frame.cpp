// Measures a battle without a window: its start and its interface. `still_views` measures its frames.
#include <benchmark/benchmark.h>

#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_plask.h"
#include "battle/main.h"
#include "host/sessions.h"
#include "host/willing_lobby.h"
#include "tests/folders.h"

namespace {

// The members are built in the order they are declared, and each needs the ones above it: the
// clock goes to the application, and the application to the sessions and the lobby. `main` stands
// last, so it is destroyed first, while everything it was given still exists.
struct Table {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = applicationFolder()}};
  host::Sessions sessions{application};
  bridge::Session session = sessions.make();
  host::WillingLobby lobby{application};
  bridge::BattleAssets assets;
  bool finished = false;
  std::unique_ptr<battle::Main> main;

  Table() {
    session.map_filename = "l1_morv_5x5";
    // The handler keeps `this`, so a table must not be moved or copied. With `|=`, commands that
    // follow "loading.finish" leave the flag set until the next `start`.
    lobby.commandReceived = [this](const std::string& command, const auto&) {
      finished |= command == "loading.finish";
    };
  }
  void turn() {
    clock->advance(16);
    application.turn();
  }
  void start() {
    // The flag must be cleared before the battle exists. A flag left from an earlier battle would
    // end the loop below at once.
    finished = false;
    main = std::make_unique<battle::Main>(application, application.stage, lobby, session, assets);
    while (!finished) turn();
  }
  void end() {
    // The turn after the battle's destruction charges any work left for the next turn to this
    // battle instead of the next start.
    main.reset();
    turn();
  }
};

void startFromFiles(benchmark::State& state) {
  Table table;
  for (auto _ : state) {
    // No battle exists here, so nothing uses the assets while they are replaced. Empty assets make
    // every start load them again.
    table.assets = {};
    table.start();
    table.end();
  }
}
BENCHMARK(startFromFiles)->Unit(benchmark::kMillisecond);

void startOnLoadedAssets(benchmark::State& state) {
  Table table;
  // This start isn't measured. It fills `table.assets`, which `end` leaves in place for the starts
  // in the loop.
  table.start();
  table.end();
  for (auto _ : state) {
    table.start();
    table.end();
  }
}
BENCHMARK(startOnLoadedAssets)->Unit(benchmark::kMillisecond);

// A battle with a window also paints both atlases, from pictures that must first be decoded.
void paintAtlases(benchmark::State& state) {
  for (auto _ : state) {
    state.PauseTiming();
    Table table;
    table.start();
    table.end();
    state.ResumeTiming();
    for (const auto& atlas : {table.assets.unitAtlas, table.assets.spellAtlas}) {
      benchmark::DoNotOptimize(std::as_const(*atlas->whole().picture()).pixels());
    }
  }
}
BENCHMARK(paintAtlases)->Unit(benchmark::kMillisecond);

// The interface

void clearAndBuildTheInterface(benchmark::State& state) {
  Table table;
  table.start();
  battle::GUI& gui = table.main->game().gui;
  for (auto _ : state) {
    gui.Clear();
    gui.Create();
  }
}
BENCHMARK(clearAndBuildTheInterface)->Unit(benchmark::kMillisecond)->Iterations(200);

void openTheLongestMessage(benchmark::State& state) {
  Table table;
  // The language must be set before `start`, which passes the session to the battle.
  table.session.language = "ru";
  table.start();
  battle::Game& game = table.main->game();
  battle::WindowPlask::Settings box;
  box.titleText = game.Text(battle::TextBank::BATTLE_RESULT_DEFEAT);
  box.descriptionText = game.Text("DUNGEON_BOSS_SKILL_ANGEL");
  for (auto _ : state) game.gui.CloseWindow(game.gui.OpenWindow<battle::WindowPlask>(box));
}
BENCHMARK(openTheLongestMessage)->Unit(benchmark::kMicrosecond);

}  // namespace
