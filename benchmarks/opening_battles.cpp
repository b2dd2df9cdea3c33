// Measures how long a player waits between the tap and the battle, for the first battle of a run and for
// later ones, and whether battles leak memory.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <chrono>
#include <filesystem>

#include "lobby/battles/battle_host.h"
#include "lobby/battles/trials.h"
#include "lobby/client.h"
#include "server/game_server.h"
#include "tests/folders.h"

static void openBattles(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  const auto folder = std::filesystem::temp_directory_path() / "morvane_opening_battles";
  const server::Rules rules(applicationFolder() / "assets");
  runtime::SystemClock clock;
  runtime::Log log;
  server::GameServer server(rules, clock, log, {.port = 0, .newPlayersModel = "rich"});
  runtime::Application application({.display = runtime::Application::Display::offscreen,
                                    .folder = applicationFolder(),
                                    .userFolder = folder});
  lobby::Client client(application, {.server = server.address()});
  const auto turn = [&] {
    server.turn(0);
    application.turn();
  };
  while (client.preloader) turn();

  const auto open = [&](lobby::BattleData data) {
    const auto start = Clock::now();
    client.battles.bootstrapGameplayModule(std::move(data), {});
    while (client.gui.displayList.container().visible) turn();
    turn();  // draws the battle
    const std::chrono::duration<double, std::milli> took = Clock::now() - start;
    client.battles.stop();
    turn();
    return took.count();
  };
  runtime::PRNG chance(1);
  const auto openAll = [&] {  // opens one battle of each kind
    double took = open(lobby::titanTrial(*client.session, chance));
    took += open(lobby::mortalTrial(*client.session, chance));
    return took + open(lobby::powerTrial(*client.session, chance));
  };
  const auto heap = [] { return static_cast<double>(mallinfo2().uordblks) / 1e6; };

  for (auto _ : state) {
    state.counters["first, ms"] = open(lobby::titanTrial(*client.session, chance));
    constexpr int rounds = 12;
    // After these rounds, the picture of every card has been decoded.
    for (int i = 0; i < rounds; ++i) openAll();
    const double before = heap();
    double later = 0;
    for (int i = 0; i < rounds; ++i) later += openAll();
    state.counters["later, ms"] = later / (3 * rounds);
    state.counters["left behind, MB"] = heap() - before;
  }
  std::filesystem::remove_all(folder);
}
BENCHMARK(openBattles)->Iterations(1)->Unit(benchmark::kMillisecond);
