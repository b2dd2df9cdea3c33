// What a view costs while the player only looks at it: the processor's time and the frames drawn, for each
// second of play.
#include <benchmark/benchmark.h>

#include <ctime>
#include <filesystem>

#include "lobby/battles/battle_host.h"
#include "lobby/battles/trials.h"
#include "lobby/client.h"
#include "lobby/navigator.h"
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

void look(benchmark::State& state, void (*open)(lobby::Client& client), double seconds = 5) {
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

void battle(lobby::Client& client) {
  runtime::PRNG chance(1);
  client.battles.bootstrapGameplayModule(lobby::mortalTrial(*client.session, chance), {});
}
void worldMap(lobby::Client& client) { client.navigator.showWorldMap(false); }

BENCHMARK_CAPTURE(look, home, [](lobby::Client&) {})->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look, worldMap, worldMap)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look, worldMapUntouched, worldMap, 35)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look, battle, battle, 12)->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
