// What a view costs while the player only looks at it: the processor's time and the frames drawn, for each
// second of play.
#include <benchmark/benchmark.h>

#include <ctime>
#include <filesystem>
#include <functional>
#include <nlohmann/json.hpp>

#include "bridge/battle_kinds.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/dungeon_run.h"
#include "lobby/battles/trials.h"
#include "lobby/client.h"
#include "lobby/navigator.h"
#include "runtime/keys.h"
#include "server/game_server.h"
#include "tests/folders.h"

namespace {

const std::filesystem::path folder = std::filesystem::temp_directory_path() / "morvane_still_views";

double processorTime() {
  timespec time{};
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
  return 1e3 * static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e6;
}

struct Game {
  Game() {
    clock->startedAt = systemClock.unixTime();
    while (!application.isReady) turn();
    play(2);
    if (gui::Symbol* gift = client.frame.modalDialog()) client.frame.closeModalDialog(*gift);  // the day's
    play(1);
  }
  ~Game() { std::filesystem::remove_all(folder); }

  void turn() {
    server.turn(0);
    application.turn();
    clock->advance(1000 / application.frameRate);
  }
  void play(double seconds) {
    for (const double end = clock->milliseconds() + 1000 * seconds; clock->milliseconds() < end;) turn();
  }

  const server::Rules rules{applicationFolder() / "assets"};
  runtime::SystemClock systemClock;
  runtime::Log log;
  server::GameServer server{rules, systemClock, log, {.port = 0, .like = "rich"}};
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.display = runtime::Application::Display::offscreen,
                                    .clock = clock,
                                    .folder = applicationFolder(),
                                    .userFolder = folder}};
  lobby::Client client{application, {.server = server.address()}};
};

void look(benchmark::State& state, const std::function<void(lobby::Client& client)>& open,
          double seconds = 5) {
  Game game;
  open(game.client);
  game.play(seconds);
  const int before = game.application.framesDrawn();
  const double start = processorTime();
  for (auto _ : state) game.play(1);
  const auto rounds = static_cast<double>(state.iterations());
  state.counters["processor, ms"] = (processorTime() - start) / rounds;
  state.counters["frames"] = (game.application.framesDrawn() - before) / rounds;
}

// A duel on a middling board, in each land. The player has the first turn, and half an hour for it.
auto battleIn(const char* land) {
  return [land](lobby::Client& client) {
    runtime::PRNG chance(1);
    lobby::BattleData data = lobby::mortalTrial(*client.session, chance);
    data.kind = lobby::BattleKind::BOSSDUEL;
    data.snapshot_id = "l1_morv_4x4";
    data.setting = land;
    client.battles.bootstrapGameplayModule(std::move(data), {});
  };
}
void trial(lobby::Client& client) {
  runtime::PRNG chance(1);
  client.battles.bootstrapGameplayModule(lobby::mortalTrial(*client.session, chance), {});
}
void choiceOfHero(lobby::Client& client) {
  client.battles.bootstrapGameplayModule(
      lobby::dungeonRun(*client.session, lobby::DungeonEntry(runtime::Record({{"difficulty", 1}}))), {});
}
void worldMap(lobby::Client& client) { client.navigator.showWorldMap(false); }

BENCHMARK_CAPTURE(look, home, [](lobby::Client&) {})->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look, worldMap, worldMap)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look, worldMapUntouched, worldMap, 35)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look, trial, trial, 30)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look, battleOnEarth, battleIn("earth"), 30)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look, battleOnWater, battleIn("water"), 30)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look, battleInFire, battleIn("fire"), 30)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look, battleInAir, battleIn("air"), 30)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look, choiceOfHero, choiceOfHero, 30)->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
