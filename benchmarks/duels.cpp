// Measures how much faster than real time whole duels run, including both players' games, without drawing.
#include <benchmark/benchmark.h>

#include "peers.h"
#include "tests/folders.h"

static void playDuels(benchmark::State& state) {
  const duel::Library library(applicationFolder());
  double seconds = 0;
  std::uint64_t seed = 1;
  for (auto _ : state) seconds += duel::playRandomDuel(library, seed++).seconds;
  state.counters["times_real_time"] = benchmark::Counter(seconds, benchmark::Counter::kIsRate);
}
BENCHMARK(playDuels)->Unit(benchmark::kMillisecond);
