// What every start of the game pays for its cards.
#include <benchmark/benchmark.h>

#include "bridge/card_database.h"
#include "tests/folders.h"

static void loadCards(benchmark::State& state) {
  for (auto _ : state) {
    benchmark::DoNotOptimize(bridge::loadCardDatabase(applicationFolder() / "assets/data/cards.json"));
  }
}
BENCHMARK(loadCards)->Unit(benchmark::kMillisecond);
