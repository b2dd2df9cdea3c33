// Measures loading the card database, which each start of the game does.
#include <benchmark/benchmark.h>

#include "bridge/card_database.h"
#include "tests/folders.h"

static void loadCards(benchmark::State& state) {
  for (auto _ : state) {
    benchmark::DoNotOptimize(bridge::loadCardDatabase(applicationFolder() / "assets/data/cards.json"));
  }
}
BENCHMARK(loadCards)->Unit(benchmark::kMillisecond);
