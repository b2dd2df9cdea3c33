// Measures how long a player waits for the game's first picture and for the lobby, with a server on this
// machine that handles requests at once, and with one that does so only every 100 ms.
#include <benchmark/benchmark.h>

#include <chrono>
#include <filesystem>

#include "lobby/client.h"
#include "server/game_server.h"
#include "tests/folders.h"

static void start(benchmark::State& state) {
  using Seconds = std::chrono::duration<double>;
  using std::chrono::steady_clock;
  const auto folder = std::filesystem::temp_directory_path() / "morvane_starting";
  const server::Rules rules(applicationFolder() / "assets");
  runtime::SystemClock clock;
  runtime::Log log;
  server::GameServer server(rules, clock, log, {.port = 0});
  double preloader = 0, afterAnswer = 0;
  for (auto _ : state) {
    const auto begin = steady_clock::now();
    runtime::Application application({.display = runtime::Application::Display::offscreen,
                                      .folder = applicationFolder(),
                                      .userFolder = folder});
    lobby::Client client(application, {.server = server.address()});
    application.turn();
    preloader += Seconds(steady_clock::now() - begin).count();
    auto turn = begin;
    for (double next = 0; client.preloader; application.turn()) {
      if (clock.milliseconds() >= next) {
        server.turn(0);
        next = clock.milliseconds() + static_cast<double>(state.range(0));
      }
      turn = steady_clock::now();
    }
    afterAnswer += Seconds(steady_clock::now() - turn).count();
    state.SetIterationTime(Seconds(steady_clock::now() - begin).count());
  }
  state.counters["first picture"] = preloader / static_cast<double>(state.iterations());
  state.counters["after the last answer"] = afterAnswer / static_cast<double>(state.iterations());
  std::filesystem::remove_all(folder);
}
BENCHMARK(start)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(5)->Arg(0)->Arg(100);
