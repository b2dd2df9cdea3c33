// Measures how long the server takes to save a change to a player's record, for a beginner and for a player
// who owns everything, and to find opponents for a raid. Targets: 20,000 changes a second, at most 15 ms for
// each, and 0.01 ms for finding opponents.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <filesystem>
#include <nlohmann/json.hpp>

#include "server/game_server.h"
#include "tests/folders.h"

using runtime::Record, server::Database;

static void change(benchmark::State& state, const char* like) {
  constexpr int numPlayers = 50;  // their records are changed in turn
  const auto file =
      std::filesystem::temp_directory_path() / ("morvane_saving" + std::to_string(getpid()) + ".db");
  const server::Rules rules(applicationFolder() / "assets");
  runtime::SystemClock clock;
  runtime::Log log;
  server::GameServer server(rules, clock, log, {.port = 0, .database = file.string()});
  server::Game& game = server.game();
  const auto idOf = [](int number) { return "se@player" + std::to_string(number % numPlayers); };
  game.runTransaction([&] {
    Record player = rules.value("players." + std::string(like));
    player["user"]["reg_date"] = player["registered"] = 0;
    player["session"].erase("clan");
    for (int i = 0; i < numPlayers; ++i) game.database.save(Database::Table::players, idOf(i), player);
  });
  int next = 0;
  double longest = 0;
  for (auto _ : state) {
    const double start = clock.milliseconds();
    game.runTransaction([&] { game.player(idOf(++next)).gain("softcurrency", 1); });
    longest = std::max(longest, clock.milliseconds() - start);
  }
  state.counters["longest, ms"] = longest;
  for (const char* end : {"", "-wal", "-shm"}) std::filesystem::remove(file.string() + end);
}
BENCHMARK_CAPTURE(change, beginner, "new")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(change, rich, "rich")->Unit(benchmark::kMicrosecond);

// Measures finding opponents for a raid. A third of the players have no rating yet.
static void findOpponents(benchmark::State& state) {
  Database database(":memory:");
  database.runTransaction([&] {
    for (int i = 0; i < state.range(0); ++i) {
      database.save(Database::Table::players, std::to_string(i),
                    {{"user", {{"rating", i % 3 ? i * 7919L % 3001 : 0}}}});
    }
  });
  for (auto _ : state) benchmark::DoNotOptimize(database.playersRated(700, 1300, 4));
}
BENCHMARK(findOpponents)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMicrosecond);
